// Takes over the passwords of a file that the person exported from another browser or password manager.

import { membersOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { FILE_PROTECTION_ONLY, type PasswordImportAnswer } from '#shared/passwords/contract.ts';
import type { Dialogs, ShellWindow } from '#shell/types/index.ts';
import type { AuthorizeOwner } from '../owner-check/authorization.ts';
import type { PasswordRecords } from '../records.ts';
import { parsePasswordCsv, readPasswordCsvFile } from './csv-file.ts';
import { ALREADY_IMPORTING, CANCELED, mergeImportedPasswords } from './merge-imported-passwords.ts';

/** Takes over the passwords of an exported file. `ownsPage` tells whether the page that asked is still there. */
export type ImportCsv = (
  ownsPage: () => boolean,
  window: ShellWindow | undefined,
) => Promise<PasswordImportAnswer>;

const FAILED =
  'Couldn’t import this file. Choose a password CSV with up to 5,000 accounts (16 MB maximum). No passwords were imported.';

/**
 * Imports passwords from a file, one import at a time. Nothing is read before the owner of the device has
 * confirmed, and nothing kept before the person has.
 */
export function createPasswordCsvImporter(parts: {
  readonly available: () => boolean;
  readonly storageAvailable: () => boolean;
  readonly hasFileProtectionOnly: () => Promise<boolean>;
  /** Fails with words for the person. */
  readonly enableStorage: () => void;
  readonly currentProfile: () => string | null;
  readonly authorize: AuthorizeOwner;
  readonly dialogs: Pick<Dialogs, 'openFiles' | 'message'>;
  readonly records: PasswordRecords;
}): ImportCsv {
  const { storageAvailable, currentProfile, dialogs, records } = parts;
  let running = false;

  return async (ownsPage, window) => {
    if (running) return ALREADY_IMPORTING;
    const destination = currentProfile();
    if (!parts.available() || !ownsPage() || !destination)
      return { ok: false, error: 'Password import requires OS-protected storage on this device.' };
    const current = () => ownsPage() && currentProfile() === destination;
    running = true;
    try {
      if (!(await parts.authorize()) || !current()) return CANCELED;
      const refusal = prepareStorage();
      if (refusal) return refusal;
      const path = await chooseFile(window);
      if (!path || !current()) return CANCELED;
      const logins = parsePasswordCsv(await readPasswordCsvFile(path));
      const consent = await askConsent(window);
      if (!consent || !current()) return CANCELED;
      return await mergeImportedPasswords(
        { records: logins },
        { records, destination, current, available: storageAvailable, ...consent },
      );
    } catch {
      return current() ? { ok: false, error: FAILED } : CANCELED;
    } finally {
      running = false;
    }
  };

  function prepareStorage(): PasswordImportAnswer | undefined {
    try {
      parts.enableStorage();
    } catch (failure) {
      const { code } = membersOf(failure);
      return { ok: false, ...(typeof code === 'string' && { code }), error: errorMessage(failure) };
    }
    return storageAvailable() ? undefined : { ok: false, error: 'Protected storage is unavailable.' };
  }

  async function chooseFile(window: ShellWindow | undefined): Promise<string | undefined> {
    const paths = await dialogs.openFiles({
      window,
      title: 'Choose exported password CSV',
      message:
        'Select the CSV file exported from your browser’s password manager. Export your passwords first if you haven’t already.',
      filters: [{ name: 'Password CSV', extensions: ['csv'] }],
    });
    return paths.length === 1 ? paths[0] : undefined;
  }

  async function askConsent(
    window: ShellWindow | undefined,
  ): Promise<{ readonly replaceExisting: boolean } | undefined> {
    const protection = (await parts.hasFileProtectionOnly())
      ? FILE_PROTECTION_ONLY
      : 'Passwords stay encrypted on this device';
    const { button } = await dialogs.message({
      window,
      kind: 'warning',
      title: 'Import passwords?',
      message: 'Import passwords from this CSV?',
      detail: `Existing saved accounts are kept unless you choose Replace matching accounts. ${protection}. Delete the exported CSV from your computer after importing because it contains unencrypted passwords.`,
      buttons: ['Cancel', 'Import passwords', 'Replace matching accounts'],
      defaultButton: 0,
      cancelButton: 0,
    });
    return button === 1 || button === 2 ? { replaceExisting: button === 2 } : undefined;
  }
}
