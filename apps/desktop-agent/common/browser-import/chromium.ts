// What the browsers of the Chromium family keep: their profiles, with bookmarks and history.
import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import {
  createBookmarkCollector,
  historyRecord,
  type ImportedBookmark,
  type ImportedHistoryRecord,
  type ImportedProfile,
  MAX_BOOKMARK_FILE_BYTES,
  timeOfVisit,
} from '#shared/browser-import/contract.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { isEmailAddress } from '#shared/text/email-address.ts';
import { unlessMissing } from '../storage/unless-missing.ts';
import { readImportFile } from './source-file.ts';
import { querySqliteSnapshot } from './sqlite-snapshot.ts';

export interface SourceProfile extends ImportedProfile {
  /** Never leaves the process. */
  readonly path: string;
  readonly hasBookmarks: boolean;
  readonly hasHistory: boolean;
}

/** Chromium counts from 1601. */
const WEBKIT_EPOCH_OFFSET_MS = 11_644_473_600_000;
/** Nobody nests folders so deep; a file that does is made to exhaust its reader. */
const DEEPEST_FOLDER = 256;

// The division keeps the time within the numbers that JavaScript can hold.
const HISTORY_SQL =
  'SELECT url, title, visit_count, CAST(last_visit_time / 1000 AS INTEGER) AS last_visit_ms FROM urls ' +
  "WHERE url LIKE 'http%' ORDER BY visit_count DESC, last_visit_time DESC LIMIT ?";
const TITLES_SQL =
  "SELECT url, title FROM urls WHERE title <> '' AND url IN (SELECT value FROM json_each(?))";

/** The profiles of the first folder that has any: the last used one, then the first one, then the others. */
export async function detectChromiumProfiles(roots: readonly string[]): Promise<SourceProfile[]> {
  for (const root of roots) {
    const profiles = (await isFolder(root)) ? await listProfiles(root) : [];
    if (profiles.length > 0) return profiles;
  }
  return [];
}

async function listProfiles(root: string): Promise<SourceProfile[]> {
  const { info_cache, last_used } = membersOf(
    (await readJson(join(root, 'Local State')).catch(() => null))?.profile,
  );
  const known = membersOf(info_cache);
  const lastUsed = textOf(last_used);
  const ids = [...new Set(['Default', ...Object.keys(known)])].filter(isFolderName);
  const ordered = ids.includes(lastUsed) ? [lastUsed, ...ids.filter((id) => id !== lastUsed)] : ids;
  const profiles = await Promise.all(ordered.map((id) => readProfile(root, id, membersOf(known[id]))));
  return profiles.filter((profile) => profile !== null);
}

async function readProfile(root: string, id: string, entry: JsonRecord): Promise<SourceProfile | null> {
  const path = join(root, id);
  if (!(await isFolder(path))) return null;
  const [{ displayName, email }, hasBookmarks, hasHistory] = await Promise.all([
    readChromeProfileIdentity(entry, path),
    isFile(join(path, 'Bookmarks')),
    isFile(join(path, 'History')),
  ]);
  return {
    id,
    name: textOf(entry.name) || id,
    displayName,
    email,
    nameEmailMatched: displayName !== '' && email !== '',
    path,
    hasBookmarks,
    hasHistory,
  };
}

/** The first name and the address of the signed-in person, both of one account. */
export async function readChromeProfileIdentity(
  entry: JsonRecord,
  profileFolder: string,
): Promise<{ displayName: string; email: string }> {
  let name = textOf(entry.gaia_given_name || entry.gaia_name).trim();
  let email = normalizeProfileEmail(entry.user_name);
  if (!name || !email) {
    const preferences = await readJson(join(profileFolder, 'Preferences')).catch(() => null);
    const accounts = listOf(preferences?.account_info).map(membersOf);
    const emailOf = (account: JsonRecord) => normalizeProfileEmail(account.email);
    const account = accounts.find((each) => (email ? emailOf(each) === email : emailOf(each)));
    const accountName = textOf(account?.given_name || account?.full_name).trim();
    if (email) name ||= accountName;
    else if (account) [name, email] = [accountName, emailOf(account)];
  }
  return { displayName: name.split(/\s+/)[0] ?? '', email };
}

/** An address of a profile in lower case; empty for what is no address. */
export function normalizeProfileEmail(value: unknown): string {
  const email = textOf(value).trim().toLowerCase();
  return email.length <= 254 && isEmailAddress(email) ? email : '';
}

/** The bookmarks of a profile, in the order in which its folders show them. */
export async function readChromiumBookmarks(profileFolder: string): Promise<ImportedBookmark[]> {
  const file = await unlessMissing(readJson(join(profileFolder, 'Bookmarks')));
  const bookmarks = createBookmarkCollector();

  function walk(value: unknown, folders: readonly string[], depth = 0): void {
    if (!isRecord(value) || bookmarks.full || depth > DEEPEST_FOLDER) return;
    const { type, name, url, children } = value;
    if (type === 'url') bookmarks.add(url, name, folders);
    const inside = type === 'folder' ? [...folders, textOf(name).trim()] : folders;
    for (const child of listOf(children)) walk(child, inside, depth + 1);
  }

  for (const top of Object.values(membersOf(file?.roots))) walk(top, []);
  return bookmarks.items;
}

/** What was visited most. */
export async function readChromiumHistory(
  profileFolder: string,
  limit: number,
): Promise<ImportedHistoryRecord[]> {
  const rows = await unlessMissing(querySqliteSnapshot(join(profileFolder, 'History'), HISTORY_SQL, [limit]));
  return listOf(rows).flatMap((row) => {
    const { url, title, visit_count, last_visit_ms } = membersOf(row);
    const since1601 = Number(last_visit_ms);
    const lastVisit = since1601 > 0 ? timeOfVisit(since1601 - WEBKIT_EPOCH_OFFSET_MS) : null;
    return historyRecord(url, title, visit_count, lastVisit) ?? [];
  });
}

/** The titles of pages by address, for those that were visited and have one. */
export async function readVisitedTitles(
  profileFolder: string,
  urls: readonly string[],
): Promise<Map<string, string>> {
  const rows = await querySqliteSnapshot(join(profileFolder, 'History'), TITLES_SQL, [JSON.stringify(urls)]);
  return new Map(rows.map(({ url, title }) => [textOf(url), textOf(title)]));
}

async function readJson(file: string): Promise<JsonRecord> {
  return membersOf(JSON.parse((await readImportFile(file, MAX_BOOKMARK_FILE_BYTES)).toString()));
}

function isFolderName(id: string): boolean {
  return id !== '' && id !== '.' && id !== '..' && basename(id) === id;
}

const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
const isFile = (path: string) =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );
