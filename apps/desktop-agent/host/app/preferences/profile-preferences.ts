import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { UI_PREFERENCES, type UiPreferenceTexts } from '#shared/app/ui-preferences.ts';
import type { ProfileFolder, ProfileMember } from '../../profile/local-profile.ts';
import type { PreferenceKeys } from './preference-keys.ts';
import { createUiPreferenceStore, type UiPreferenceStore } from './ui-preference-store.ts';

/** Opens the choices of whichever profile is active. */
export interface ProfilePreferences extends ProfileMember {
  readonly active: UiPreferenceStore | undefined;
}

/** What holds after the file of choices was damaged: whoever had choices has been here before. */
const WELCOMED = {
  onboardingState: 'completed',
  onboardingTourState: 'dismissed',
} satisfies UiPreferenceTexts;

export function createProfilePreferences(keys: PreferenceKeys): ProfilePreferences {
  let active: UiPreferenceStore | undefined;

  function enter({ data }: ProfileFolder): void {
    const file = join(data, 'ui-preferences.json');
    const existed = existsSync(file);
    active = createUiPreferenceStore(file, {
      allowedStringKeys: Object.keys(UI_PREFERENCES),
      allowedBooleanKeys: Object.keys(keys.switches),
      afterDamage: WELCOMED,
    });
    keys.initialize(active, existed);
  }

  return Object.freeze({
    get active() {
      return active;
    },
    enter,
  });
}
