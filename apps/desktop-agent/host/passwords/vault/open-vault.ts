// A profile's saved passwords, as the Password Manager may use them.
import { writeFile } from 'node:fs/promises';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf } from '#shared/checks.ts';
import type { VaultAnswer } from '#shared/passwords/vault.ts';
import type { Dialogs, ShellWindow } from '#shell/types/index.ts';
import type { OpenVault } from './vault-page.ts';
import { createPasswordVaultService, type PasswordVaultParts } from './vault-service.ts';

type Shared = Pick<PasswordVaultParts, 'records' | 'authorize' | 'copy' | 'settings' | 'setAutofill'>;

export function createProfilePasswordVault(
  parts: Shared & {
    readonly dialogs: Pick<Dialogs, 'message' | 'saveFile'>;
    readonly activeProfile: () => string | null;
    readonly passwordStorageAvailable: () => boolean;
    readonly importChrome: (
      profileId: string,
      current: () => boolean,
      window: ShellWindow | undefined,
    ) => ReturnType<PasswordVaultParts['importChrome']>;
    readonly importCsv: (
      current: () => boolean,
      window: ShellWindow | undefined,
    ) => ReturnType<PasswordVaultParts['importCsv']>;
  },
): OpenVault {
  const { dialogs, activeProfile, passwordStorageAvailable, importChrome, importCsv, ...shared } = parts;

  return (profileId, isCurrent, window) => {
    async function confirm(message: string, detail: string): Promise<boolean> {
      const { button } = await dialogs.message({
        window,
        kind: 'warning',
        title: `${BRAND_NAME} Passwords`,
        message,
        detail,
        buttons: ['Cancel', 'Continue'],
        defaultButton: 0,
        cancelButton: 0,
      });
      return button === 1;
    }

    async function exportFile(text: string, current: () => boolean): Promise<VaultAnswer> {
      const path = await dialogs.saveFile({
        window,
        title: 'Export unencrypted passwords',
        defaultPath: `${BRAND_NAME}-passwords.csv`,
        filters: [{ name: 'CSV', extensions: ['csv'] }],
      });
      if (!path || !current()) return { ok: false, canceled: true };
      try {
        await writeFile(path, text, { flag: 'wx', mode: 0o600 });
        return { ok: true };
      } catch (failure) {
        if (membersOf(failure).code !== 'EEXIST') throw failure;
        const error = 'Choose a new filename. Password export does not overwrite existing files.';
        return { ok: false, error };
      }
    }

    return createPasswordVaultService({
      ...shared,
      profileId,
      current: () => isCurrent() && activeProfile() === profileId && passwordStorageAvailable(),
      confirm,
      exportFile,
      importChrome: (source, current) => importChrome(source, current, window),
      importCsv: (current) => importCsv(current, window),
    });
  };
}
