import { listOf, membersOf } from '#shared/checks.ts';
import type { PasswordImportAnswer } from '#shared/passwords/contract.ts';
import {
  isSavedLogin,
  LONGEST_PASSWORD,
  LONGEST_USERNAME,
  MOST_RECORDS,
  normalizePasswordOrigin,
  type PasswordRecords,
  type SavedLogin,
} from '../records.ts';

export const CANCELED = Object.freeze({ ok: false, canceled: true }) satisfies PasswordImportAnswer;
export const ALREADY_IMPORTING = Object.freeze({
  ok: false,
  error: 'A password import is already waiting. Finish or cancel it first.',
}) satisfies PasswordImportAnswer;

export interface ImportTarget {
  readonly records: PasswordRecords;
  /** The profile that was active when the import began. */
  readonly destination: string;
  /** Whether whoever asked for the import still waits for it. */
  readonly current: () => boolean;
  readonly available: () => boolean;
  /** Existing logins are kept unless the person wants them replaced. */
  readonly replaceExisting?: boolean;
}

/** Adds logins from elsewhere to a profile's, all in one change or none. Fails for more than a profile can hold. */
export async function mergeImportedPasswords(
  source: { readonly records: unknown; readonly skipped?: unknown },
  { records, destination, current, available, replaceExisting = false }: ImportTarget,
): Promise<PasswordImportAnswer> {
  if (!Array.isArray(source.records) || source.records.length > MOST_RECORDS)
    throw new Error('Invalid result');
  const { logins, unusable } = readLogins(source.records);
  const skippedBefore = Number.isSafeInteger(source.skipped) ? Math.max(0, Number(source.skipped)) : 0;
  if (!current() || !available()) return CANCELED;

  let answer: PasswordImportAnswer = CANCELED;
  await records.change(destination, (list) => {
    if (!current()) return list;
    const merged = [...list];
    const places = new Map(
      list.flatMap((record, place) => (isSavedLogin(record) ? [[keyOf(record), place] as const] : [])),
    );
    const neverSaved = new Set(list.flatMap((record) => ('neverSave' in record ? [record.origin] : [])));
    const skippedSites = [...unusable];
    let [conflicts, replaced, imported] = [0, 0, 0];
    for (const [key, login] of logins) {
      const place = places.get(key);
      if (neverSaved.has(login.origin)) skippedSites.push(hostOf(login.origin));
      else if (place !== undefined && !replaceExisting) conflicts += 1;
      else {
        merged[place ?? merged.length] = login;
        imported += 1;
        if (place !== undefined) replaced += 1;
      }
    }
    if (merged.length > MOST_RECORDS) {
      const error = 'This profile can store up to 5,000 website passwords. No passwords were imported.';
      answer = { ok: false, error };
      return list;
    }
    const total = merged.length;
    const skipped = skippedBefore + skippedSites.length;
    const known = [...new Set(skippedSites)].filter(Boolean);
    answer = {
      ok: true,
      imported,
      replaced,
      skipped,
      total,
      ...(known.length > 0 && { skippedSites: known }),
      ...(conflicts > 0 && { conflicts }),
    };
    return imported > 0 ? merged : list;
  });
  return answer;
}

/** Reads the logins of a file. The later of two for the same account counts. */
function readLogins(entries: readonly unknown[]) {
  const createdAt = Date.now();
  const logins = new Map<string, SavedLogin>();
  const unusable: string[] = [];
  for (const entry of listOf(entries)) {
    const { origin: address, username, password } = membersOf(entry);
    const origin = normalizePasswordOrigin(address);
    const isValid =
      typeof username === 'string' &&
      username.trim() !== '' &&
      username.length <= LONGEST_USERNAME &&
      typeof password === 'string' &&
      password !== '' &&
      password.length <= LONGEST_PASSWORD;
    if (!origin || !isValid) unusable.push(hostOf(address));
    else logins.set(keyOf({ origin, username }), { origin, username, password, createdAt });
  }
  return { logins, unusable };
}

/** The host of an address. Empty for what is no address. */
const hostOf = (address: unknown) => URL.parse(String(address))?.host ?? '';

const keyOf = ({ origin, username }: Pick<SavedLogin, 'origin' | 'username'>) => `${origin}\n${username}`;
