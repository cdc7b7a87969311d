// A profile's saved sign-ins: one list, sealed as one text.
import { parseJson } from '#shared/parse-json.ts';
import { createSequence } from '#shared/sequence.ts';
import type { SealedTexts } from '../profile/credentials/sealed-texts.ts';

export type WebsitePasswordRecord = SavedLogin | GeneratedDraft | NeverSaveMarker;

export interface SavedLogin {
  /** The website's origin, as `normalizePasswordOrigin` gives it. */
  readonly origin: string;
  readonly username: string;
  readonly password: string;
  readonly createdAt: number;
  /** Imported ones have none. */
  readonly updatedAt?: number;
}

/** A generated password that was filled into a form, until the person saves the account that it became. */
export interface GeneratedDraft extends Omit<SavedLogin, 'updatedAt'> {
  readonly generatedDraft: true;
  readonly draftId: string;
}

/** A website for which no passwords are offered to be saved, generated or imported. */
export interface NeverSaveMarker {
  readonly origin: string;
  readonly neverSave: true;
}

export const MOST_RECORDS = 5_000;
export const LONGEST_USERNAME = 512;
export const LONGEST_PASSWORD = 2_048;

export interface PasswordRecords {
  /** For display and filling: empty while the storage can't be used. Fails for any but the active profile. */
  read(profileId: string): Promise<readonly WebsitePasswordRecord[]>;
  /**
   * The one way to change the list, one change after the other. `update` gets the latest list and gives the next; it
   * refuses by failing, and leaves everything as it is by returning the list it got. Give the profile that the work
   * began with.
   *
   * Whoever adds a record keeps to `MOST_RECORDS`, to one saved login for an origin and username, and to one marker
   * for an origin. New records stand at the end.
   */
  change(
    profileId: string,
    update: (records: readonly WebsitePasswordRecord[]) => readonly WebsitePasswordRecord[],
  ): Promise<void>;
}

const SERVICE = 'website_passwords';

export function createPasswordRecords(texts: SealedTexts, passwordStorageAvailable: () => boolean) {
  const inTurn = createSequence();

  async function readStored(profileId: string): Promise<readonly WebsitePasswordRecord[]> {
    const text = await texts.read(SERVICE, profileId);
    if (text === undefined) return [];
    const records = parseJson(text);
    if (records === undefined) throw new Error('The saved passwords could not be read.');
    return Array.isArray(records) ? records : [];
  }

  async function changeNow(...[profileId, update]: Parameters<PasswordRecords['change']>): Promise<void> {
    // An empty list in place of one that is only locked would replace it.
    if (!passwordStorageAvailable()) throw new Error('OS-protected password storage is unavailable.');
    const records = await readStored(profileId);
    const next = update(records);
    if (next !== records) await texts.write(SERVICE, profileId, JSON.stringify(next));
  }

  return Object.freeze({
    read: async (profileId) => (passwordStorageAvailable() ? readStored(profileId) : []),
    change: (profileId, update) => inTurn(() => changeNow(profileId, update)),
    /** Settles when every change that has begun is kept or has failed. */
    settled: () => inTurn(() => {}),
  } satisfies PasswordRecords & { settled(): Promise<unknown> });
}

/** The site that an address belongs to, as records name it. Null for all but plain HTTPS addresses. */
export function normalizePasswordOrigin(value: unknown): string | null {
  const url = URL.parse(String(value ?? ''));
  return url?.protocol === 'https:' && !url.username && !url.password ? url.origin : null;
}

export function isSavedLogin(record: WebsitePasswordRecord): record is SavedLogin {
  return !('neverSave' in record) && !('generatedDraft' in record);
}

export function isNeverSaved(records: readonly WebsitePasswordRecord[], origin: string): boolean {
  return records.some((record) => 'neverSave' in record && record.origin === origin);
}

export function findLogin(
  records: readonly WebsitePasswordRecord[],
  origin: string,
  username: string,
): SavedLogin | undefined {
  return records
    .filter(isSavedLogin)
    .find((record) => record.origin === origin && record.username === username);
}
