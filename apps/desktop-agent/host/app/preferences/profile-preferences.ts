import { existsSync } from 'node:fs';
import { join } from 'node:path';

import type { ProfileFolder, ProfileMember } from '../../profile/local-profile.ts';
import { initializeAskPreferences } from './ask-preferences.ts';
import { SWITCH_PREFERENCES, UI_PREFERENCE_KEYS } from './preference-keys.ts';
import { createUiPreferenceStore, type UiPreferenceStore } from './ui-preference-store.ts';

/** Opens the choices of whichever profile is active. */
export interface ProfilePreferences extends ProfileMember {
  readonly active: UiPreferenceStore | undefined;
}

export function createProfilePreferences(): ProfilePreferences {
  let active: UiPreferenceStore | undefined;

  function enter({ data }: ProfileFolder): void {
    const file = join(data, 'ui-preferences.json');
    const existed = existsSync(file);
    active = createUiPreferenceStore(file, {
      allowedStringKeys: UI_PREFERENCE_KEYS,
      allowedBooleanKeys: Object.keys(SWITCH_PREFERENCES),
    });
    initializeAskPreferences(active, existed);
  }

  return Object.freeze({
    get active() {
      return active;
    },
    enter,
  });
}
