// Whether this build has a Password Manager, and what pages are told of it.
import type { PasswordImportStatus, PasswordManagerUnavailable } from '#shared/passwords/contract.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { SecureStorage } from '../profile/credentials/secure-storage.ts';

export interface PasswordManagerRelease {
  readonly enabled: boolean;
  readonly plannedRelease: 'v3';
}

/**
 * Whether a build has a Password Manager: only where the system can be asked whether its owner is there, and never in a
 * build of the Mac App Store.
 */
export function passwordManagerRelease(build: {
  readonly platform: NodeJS.Platform;
  readonly isMacAppStore: boolean;
  readonly env: EnvironmentVariables;
}): PasswordManagerRelease {
  const hasOwnerCheck = ['darwin', 'win32', 'linux'].includes(build.platform);
  const isForStore = build.isMacAppStore || build.env.ORVAN_MAC_APP_STORE === '1';
  return Object.freeze({ enabled: hasOwnerCheck && !isForStore, plannedRelease: 'v3' });
}

export const PASSWORD_MANAGER_UNAVAILABLE: PasswordManagerUnavailable = Object.freeze({
  ok: false,
  available: false,
  enabled: false,
  plannedRelease: 'v3',
});

/** Answers whether saved passwords can be read and written now. What has failed waits for the person to want it again. */
export function createStorageTest(release: PasswordManagerRelease, storage: SecureStorage): () => boolean {
  return () => {
    if (!release.enabled || !storage.setup.status().enabled) return false;
    if (storage.isReady()) return true;
    storage.setup.defer();
    return false;
  };
}

/** The ways to bring passwords in from other browsers. They don't depend on the storage, so that they stay in view. */
export function passwordImportStatus(state: {
  readonly release: PasswordManagerRelease;
  readonly platform: NodeJS.Platform;
  readonly storageAvailable: boolean;
  readonly storageState: ReturnType<SecureStorage['state']>;
}): PasswordImportStatus {
  const { release, platform, storageAvailable, storageState } = state;
  const isMac = platform === 'darwin';
  const direct = isMac ? 'direct' : 'csv';
  const usable = storageAvailable ? 'ready' : 'waiting_for_storage';
  return {
    browserPasswordImports: release.enabled
      ? { chrome: direct, edge: 'csv', comet: direct, dia: direct, ...(isMac && { safari: 'csv' as const }) }
      : {},
    directChromeImportAvailable: release.enabled && isMac,
    safariPasswordImportAvailable: release.enabled && isMac,
    passwordImportState: !release.enabled ? 'unavailable' : storageState === 'checking' ? 'checking' : usable,
  };
}
