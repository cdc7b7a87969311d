import { randomUUID } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

import { sha256 } from '#common/sha256.ts';
import { isNewerReleaseVersion } from '../../app/newer-install.ts';
import { createUiPreferenceStore } from '../../app/preferences/ui-preference-store.ts';
import type { UiPreferences } from '../../app/preferences/ui-preferences.ts';

/** How long an update that was about to be installed may take until the new version starts. */
const HAND_OFF_LIMIT_MS = 24 * 3600 * 1000;
const LONGEST_VERSION = 64;
const LONGEST_RECEIPT = 120;

/**
 * Tells a new installation of the application from an update of the old one. Whoever installs it anew is welcomed
 * again, in each profile once.
 */
export interface InstallationOnboarding {
  /** True when the profile's welcome begins anew. */
  applyProfile(dataFolder: string, choices: OnboardingChoices): boolean;
  /** Remembers which version is about to take this one's place. */
  prepareUpdate(targetVersion: string | null): void;
  cancelUpdate(): void;
}

export type OnboardingChoices = Pick<UiPreferences, 'getUiPreference' | 'writeUiPreference'>;

/**
 * What tells this installation from another. The same for as long as this copy lies on the disk, wherever it is moved.
 * Null where nothing could tell.
 */
export function directInstallationIdentity(options: {
  readonly platform: NodeJS.Platform;
  /** The installation as a whole. */
  readonly folder: string;
}): string | null {
  const { platform, folder } = options;
  if (platform === 'darwin') {
    const { dev, ino, birthtimeNs } = statSync(folder, { bigint: true });
    return sha256(`${dev}:${ino}:${birthtimeNs}`);
  }
  if (platform !== 'win32') return null;
  // The installer writes a new one each time.
  const receipt = readFileSync(join(folder, 'installation-instance'), 'utf8').trim();
  if (!receipt || receipt.length > LONGEST_RECEIPT) throw new Error('Invalid installation receipt.');
  return sha256(receipt);
}

const STATE_KEYS = [
  'identity',
  'generation',
  'legacyGeneration',
  'version',
  'pendingIdentity',
  'pendingVersion',
  'pendingAt',
] as const;
type State = Readonly<Record<(typeof STATE_KEYS)[number], string>>;

export function createInstallationOnboarding(options: {
  readonly userDataFolder: string;
  readonly identity: string;
  readonly version: string;
  readonly now?: () => number;
}): InstallationOnboarding {
  const { userDataFolder, identity, version, now = Date.now } = options;
  const file = join(userDataFolder, 'installation-onboarding.json');
  const store = createUiPreferenceStore(file, { allowedStringKeys: STATE_KEYS });
  const previous = Object.fromEntries(STATE_KEYS.map((key) => [key, store.getString(key) ?? ''])) as State;

  const wasReplaced = previous.identity !== identity;
  const isUpdate =
    wasReplaced &&
    previous.generation !== '' &&
    (isNewerReleaseVersion(version, previous.version) || wasHandedOver());
  const generation = previous.generation && (!wasReplaced || isUpdate) ? previous.generation : randomUUID();
  const legacyGeneration =
    !previous.generation || isUpdate || previous.legacyGeneration === generation ? generation : '';
  write();

  function wasHandedOver(): boolean {
    const { pendingIdentity, pendingVersion, pendingAt } = previous;
    const age = now() - Number(pendingAt || Number.NaN);
    return (
      pendingIdentity === previous.identity &&
      pendingVersion === version &&
      age >= 0 &&
      age <= HAND_OFF_LIMIT_MS
    );
  }

  function write(pendingVersion = ''): void {
    const pending = pendingVersion
      ? { pendingIdentity: identity, pendingVersion, pendingAt: String(now()) }
      : { pendingIdentity: '', pendingVersion: '', pendingAt: '' };
    store.setStrings({ identity, version, generation, legacyGeneration, ...pending } satisfies State);
  }

  function applyProfile(dataFolder: string, choices: OnboardingChoices): boolean {
    const marker = createUiPreferenceStore(join(dataFolder, 'onboarding-installation.json'), {
      allowedStringKeys: ['generation'],
    });
    const known = marker.getString('generation');
    if (known === generation) return false;
    const wasWelcomed = WELCOME.some((key) => choices.getUiPreference(key));
    // A profile from before there were markers keeps what it had.
    const isKept = !known && (isUpdate || (legacyGeneration === generation && wasWelcomed));
    if (!isKept && !WELCOME.every((key) => choices.writeUiPreference(key, '')))
      throw new Error('Cannot reset onboarding preferences.');
    marker.setString('generation', generation);
    return !isKept;
  }

  return Object.freeze({
    applyProfile,
    prepareUpdate(targetVersion) {
      if (!targetVersion || targetVersion.length > LONGEST_VERSION)
        throw new Error('The update target version is unavailable.');
      write(targetVersion);
    },
    cancelUpdate: () => write(),
  } satisfies InstallationOnboarding);
}

const WELCOME = ['onboardingState', 'onboardingTourState'] as const;
