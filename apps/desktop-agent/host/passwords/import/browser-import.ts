// Takes over the passwords of another browser on this Mac. A native program reads them, as soon as the person agrees.
import { execFile } from 'node:child_process';

import { isOneOf, membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { PasswordImportAnswer } from '#shared/passwords/contract.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { SourceProfile } from '../../browser-import/contract.ts';
import type { PasswordRecords } from '../records.ts';
import type { ConfirmPasswordImport } from './import-consent.ts';
import { ALREADY_IMPORTING, CANCELED, mergeImportedPasswords } from './merge-imported-passwords.ts';

/**
 * Takes over the passwords of another browser's profile: without an id that of the one used last. `ownsPage` tells
 * whether the page that asked is still there.
 */
export type ImportBrowserPasswords = (
  browserId: string,
  profileId: string,
  ownsPage: () => boolean,
  window: ShellWindow | undefined,
) => Promise<PasswordImportAnswer>;

/** Runs a program to its end, in the manner of `execFile`. */
export type RunReader = (
  program: string,
  args: readonly string[],
  limits: typeof READER_LIMITS,
  ended: (error: unknown, stdout: string) => void,
) => void;

const BROWSERS: ReadonlyMap<string, string> = new Map([
  ['chrome', 'Chrome'],
  ['comet', 'Comet'],
  ['dia', 'Dia'],
]);

/**
 * Limits for the program that reads the passwords. The system may ask for one meanwhile, so there is none of
 * time.
 */
const READER_LIMITS = Object.freeze({ maxBuffer: 64 * 1024 * 1024, windowsHide: true });

const REASONS: Readonly<Record<string, (browser: string) => string>> = {
  denied: (browser) =>
    `Keychain access was canceled or denied. Allow ${browser} Safe Storage access to retry.`,
  locked: (browser) => `${browser}'s password database is busy. Close ${browser} and try again.`,
  changing: (browser) => `${browser} is updating its passwords. Retry, or quit ${browser} and try again.`,
  database: (browser) =>
    `${browser}’s password database could not be read. No passwords were imported. Update ${browser} and try again.`,
  unsupported: (browser) => `This ${browser} encryption format is not supported. No passwords were imported.`,
  limit: (browser) =>
    `This ${browser} profile exceeds the 5,000-password import limit. No passwords were imported.`,
  missing: (browser) => `No local password database was found in this ${browser} profile.`,
};

export function createBrowserPasswordImporter(parts: {
  readonly available: () => boolean;
  readonly helperPath: string;
  readonly run?: RunReader;
  readonly detectProfiles: (browserId: string) => Promise<readonly SourceProfile[]>;
  readonly currentProfile: () => string | null;
  readonly confirm: ConfirmPasswordImport;
  /** Fails when it can't be had. */
  readonly enableStorage: () => void;
  readonly records: PasswordRecords;
}): ImportBrowserPasswords {
  const { available, currentProfile, records, run = runProgram } = parts;
  let running = false;

  return async (browserId, profileId, ownsPage, window) => {
    // No other browser stands in for one that can't be read.
    const browserName = BROWSERS.get(browserId);
    if (!browserName) return refused('Direct import is unavailable for this browser.');
    const destination = currentProfile();
    if (!available() || !destination)
      return refused(`Direct ${browserName} password import requires macOS and OS-protected storage.`);
    if (running) return ALREADY_IMPORTING;
    running = true;
    const current = () => ownsPage() && currentProfile() === destination;
    try {
      const profiles = await parts.detectProfiles(browserId);
      const profile = profileId ? profiles.find(({ id }) => id === profileId) : profiles[0];
      if (!profile || !/^(Default|Profile \d+)$/.test(profile.id))
        return refused(`Choose an available ${browserName} profile and try again.`);
      if (!current()) return CANCELED;
      const profileName = profile.displayName || profile.name || profile.id;
      if (!(await parts.confirm({ browserName, profileName }, window)) || !current()) return CANCELED;

      const source = membersOf(await readNativeChromePasswords(parts.helperPath, profile.id, run, browserId));
      if (!current()) return CANCELED;
      if (source.ok !== true) return failureOf(source.reason, browserName);
      if (Array.isArray(source.records) && source.records.length === 0) {
        const skipped = Number.isSafeInteger(source.skipped) ? Number(source.skipped) : 0;
        const total = (await records.read(destination)).length;
        return { ok: true, imported: 0, replaced: 0, skipped, total };
      }
      parts.enableStorage();
      return await mergeImportedPasswords(
        { records: source.records, skipped: source.skipped },
        { records, destination, current, available },
      );
    } catch {
      if (!current()) return CANCELED;
      return refused('Passwords could not be imported into protected storage. Try again.');
    } finally {
      running = false;
    }
  };
}

/** What the program printed, as far as it is JSON. Nothing of it is logged or leaves the host. */
export function readNativeChromePasswords(
  helperPath: string,
  profileId: string,
  run: RunReader,
  browserId = 'chrome',
): Promise<unknown> {
  const args = browserId === 'chrome' ? [profileId] : [profileId, browserId];
  return new Promise((resolve) => {
    run(helperPath, args, READER_LIMITS, (error, stdout) => resolve(error ? undefined : parseJson(stdout)));
  });
}

const refused = (error: string): PasswordImportAnswer => ({ ok: false, error });

function failureOf(reason: unknown, browserName: string): PasswordImportAnswer {
  if (isOneOf(reason, Object.keys(REASONS)))
    return { ok: false, code: reason, error: REASONS[reason]?.(browserName) ?? '' };
  return {
    ok: false,
    code: 'database',
    error: `${browserName} passwords could not be read. Try again.`,
  };
}

const runProgram: RunReader = (program, args, limits, ended) =>
  void execFile(program, args, { ...limits, encoding: 'utf8' }, ended);
