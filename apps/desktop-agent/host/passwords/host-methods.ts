// What pages of the application may ask about saved passwords.
import type { PasswordManagerStatus } from '#shared/passwords/contract.ts';
import type { UiPreferences } from '../app/preferences/ui-preferences.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import type { SecureStorage } from '../profile/credentials/secure-storage.ts';
import type { LocalProfile } from '../profile/local-profile.ts';
import { PASSWORD_MANAGER_UNAVAILABLE, passwordImportStatus } from './availability.ts';
import type { Passwords } from './contract.ts';
import { isSavedLogin } from './records.ts';

export function answerPasswordMethods(
  mainIpc: MainIpc,
  parts: Pick<
    Passwords,
    'release' | 'records' | 'passwordStorageAvailable' | 'setWebsitePasswordPreference'
  > & {
    readonly platform: NodeJS.Platform;
    readonly storage: Pick<SecureStorage, 'state'>;
    readonly profile: Pick<LocalProfile, 'activeLocalProfileId'>;
    readonly preferences: Pick<UiPreferences, 'isEnabled'>;
    /** The storage works as far as anybody knows. */
    readonly awaitsFirstUse: () => boolean;
    readonly hasFileProtectionOnly: () => Promise<boolean>;
    readonly openManager: () => void;
    /** Asks about the last sign-in in the selected tab. False when there is none. */
    readonly reviewSelected: () => Promise<boolean>;
  },
): void {
  const { release, profile, passwordStorageAvailable } = parts;

  async function status(): Promise<PasswordManagerStatus> {
    const nothing = { available: false, autofillEnabled: false, savedCount: 0, savedPasswords: [] };
    if (!release.enabled)
      return { enabled: false, ...nothing, neverSaveCount: 0, plannedRelease: release.plannedRelease };
    const profileId = profile.activeLocalProfileId;
    const list = profileId ? await parts.records.read(profileId).catch(() => []) : [];
    if (profile.activeLocalProfileId !== profileId) return nothing;
    const storageAvailable = passwordStorageAvailable();
    const savedPasswords = list
      .filter(isSavedLogin)
      .map(({ origin, username }) => ({ id: `${origin}\n${username}`, origin, username }));
    return {
      enabled: true,
      available: storageAvailable || parts.awaitsFirstUse(),
      fileProtectionOnly: await parts.hasFileProtectionOnly(),
      ...passwordImportStatus({ ...parts, storageAvailable, storageState: parts.storage.state() }),
      csvImportAvailable: true,
      savedCount: savedPasswords.length,
      savedPasswords,
      neverSaveCount: list.filter((record) => 'neverSave' in record).length,
      autofillEnabled: parts.preferences.isEnabled('passwordAutofillEnabled'),
    };
  }

  mainIpc.handle('orvan-passwords:status', status);
  mainIpc.handle('orvan-passwords:set-autofill', (_caller, enabled) =>
    parts.setWebsitePasswordPreference(enabled),
  );
  mainIpc.handle('orvan-passwords:open-manager', () => {
    if (!release.enabled) return PASSWORD_MANAGER_UNAVAILABLE;
    parts.openManager();
    return { ok: true };
  });
  mainIpc.handle('orvan-passwords:review', async () => {
    if (!release.enabled) return PASSWORD_MANAGER_UNAVAILABLE;
    if (!(await parts.reviewSelected())) parts.openManager();
    return { ok: true };
  });
}
