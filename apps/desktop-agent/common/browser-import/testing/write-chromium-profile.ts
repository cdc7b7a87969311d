import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';

export interface WrittenVisit {
  readonly url: string;
  readonly title?: string;
  readonly visits?: number;
  /** In microseconds since 1601. */
  readonly lastVisit?: number;
}

/** Writes what a Chromium browser keeps of a profile. A root knows its profiles by `writeLocalState`. */
export async function writeChromiumProfile(
  root: string,
  {
    id = 'Default',
    bookmarks = [],
    history = [],
    accounts = [],
  }: {
    id?: string;
    /** In the bookmark bar, by name. */
    bookmarks?: readonly { name: string; url: string }[];
    history?: readonly WrittenVisit[];
    accounts?: readonly object[];
  } = {},
): Promise<string> {
  const folder = join(root, id);
  await mkdir(folder, { recursive: true });
  const children = bookmarks.map((bookmark) => ({ type: 'url', ...bookmark }));
  const roots = { bookmark_bar: { type: 'folder', name: 'Bookmarks bar', children } };
  await writeFile(join(folder, 'Bookmarks'), JSON.stringify({ roots }));
  await writeFile(join(folder, 'Preferences'), JSON.stringify({ account_info: accounts }));

  const database = new DatabaseSync(join(folder, 'History'));
  database.exec('CREATE TABLE urls (url, title, visit_count, last_visit_time)');
  const insert = database.prepare('INSERT INTO urls VALUES (?, ?, ?, ?)');
  for (const { url, title = '', visits = 1, lastVisit = 0 } of history)
    insert.run(url, title, visits, lastVisit);
  database.close();
  return folder;
}

/** The names of its profiles and of the people signed in to them. */
export function writeLocalState(root: string, infoCache: object, lastUsed = ''): Promise<void> {
  const profile = { info_cache: infoCache, last_used: lastUsed };
  return writeFile(join(root, 'Local State'), JSON.stringify({ profile }));
}
