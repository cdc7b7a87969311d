// What Safari keeps in its folder: bookmarks, history and the tabs of its last session.
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { normalizeOpenTabs } from '#common/browser-import/open-tabs.ts';
import { readImportFile } from '#common/browser-import/source-file.ts';
import { querySqliteSnapshot } from '#common/browser-import/sqlite-snapshot.ts';
import { unlessMissing } from '#common/storage/unless-missing.ts';
import {
  createBookmarkCollector,
  historyRecord,
  type ImportedBookmark,
  type ImportedHistoryRecord,
  MAX_BOOKMARK_FILE_BYTES,
  normalizeChromeHistoryLimit,
  type OpenTab,
  type SafariData,
  type SafariReply,
  type SafariStatus,
  timeOfVisit,
} from '#shared/browser-import/contract.ts';
import { isOneOf, isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import { parseBinaryPlist } from './binary-plist.ts';

export const SAFARI_FILES = Object.freeze({ bookmarks: 'Bookmarks.plist', history: 'History.db' });

export const UNREADABLE = Object.freeze({
  ok: false,
  reason: 'safari_folder_unreadable',
  message:
    'Safari data could not be accessed. Choose the Safari folder again and allow access when macOS asks.',
} as const);
export const BOOKMARKS_UNREADABLE = Object.freeze({
  ok: false,
  reason: 'bookmarks_unreadable',
  message: 'Safari bookmarks could not be read. Quit Safari and try again.',
} as const);

const CORE_DATA_EPOCH_MS = 978_307_200_000;
/** The names of Safari's collections. Safari names its own collections by these. */
const COLLECTION_TITLES = new Map([
  ['BookmarksBar', 'Favorites'],
  ['BookmarksMenu', 'Bookmarks Menu'],
  ['com.apple.ReadingList', 'Reading List'],
]);

const HISTORY_SQL =
  'SELECT items.url, items.visit_count, visits.title, MAX(visits.visit_time) AS last_visit FROM ' +
  "(SELECT id, url, visit_count FROM history_items WHERE url LIKE 'http%' ORDER BY visit_count DESC LIMIT ?) AS items " +
  'LEFT JOIN history_visits AS visits ON visits.history_item = items.id ' +
  'GROUP BY items.id ORDER BY items.visit_count DESC, last_visit DESC';

/** Which data there is, and whether the system lets us read it. Null when there is none. */
export async function probeSafariFolder(
  folder: string,
): Promise<(SafariStatus & { accessRequired: boolean }) | null> {
  const [bookmarks, history] = await Promise.all([
    probeRead(join(folder, SAFARI_FILES.bookmarks)),
    probeRead(join(folder, SAFARI_FILES.history)),
  ]);
  if (bookmarks === 'missing' && history === 'missing') return null;
  return {
    hasBookmarks: bookmarks === 'readable',
    hasHistory: history === 'readable',
    accessRequired: bookmarks === 'denied' || history === 'denied',
  };
}

async function probeRead(path: string): Promise<'readable' | 'denied' | 'missing'> {
  try {
    await (await open(path)).close();
    return 'readable';
  } catch (error) {
    return isPermissionDenied(error) ? 'denied' : 'missing';
  }
}

const isPermissionDenied = (error: unknown) => isOneOf(errorCode(error), ['EACCES', 'EPERM']);
const isUnsafe = (error: unknown) => isOneOf(errorCode(error), ['ELOOP', 'EMLINK', 'ENOTFILE']);

/** Reads Safari's bookmarks, history and tabs. Without the bookmarks the import is none; the others may be missing. */
export async function readSafariProfile(
  folder: string,
  { limit, includeOpenTabs }: { limit: number; includeOpenTabs: boolean },
): Promise<SafariReply<SafariData>> {
  const [bookmarks, history] = await Promise.allSettled([
    readSafariBookmarks(folder),
    readSafariHistory(folder, normalizeChromeHistoryLimit(limit)),
  ]);
  const failures = [bookmarks, history].flatMap((read) => (read.status === 'rejected' ? [read.reason] : []));
  if (failures.some((error) => isPermissionDenied(error) || isUnsafe(error))) return UNREADABLE;
  if (bookmarks.status === 'rejected') return BOOKMARKS_UNREADABLE;
  const openTabs = includeOpenTabs ? await readSafariOpenTabs(folder).catch(() => null) : null;
  return {
    ok: true,
    bookmarks: bookmarks.value,
    history: history.status === 'fulfilled' ? history.value : [],
    historyUnreadable: history.status === 'rejected',
    ...(includeOpenTabs && { openTabs: openTabs ?? [], openTabsUnreadable: !openTabs }),
  };
}

async function readSafariBookmarks(folder: string): Promise<ImportedBookmark[]> {
  const file = await unlessMissing(readPlist(join(folder, SAFARI_FILES.bookmarks)));
  const bookmarks = createBookmarkCollector();
  /** The folders that have been read: a file may name one again and again. */
  const seen = new Set<unknown>();

  function walk(node: unknown, folders: readonly string[]): void {
    if (!isRecord(node) || bookmarks.full || seen.has(node)) return;
    seen.add(node);
    if (node.WebBookmarkType === 'WebBookmarkTypeLeaf') {
      bookmarks.add(node.URLString, membersOf(node.URIDictionary).title, folders);
    }
    if (node.WebBookmarkType === 'WebBookmarkTypeList') {
      const title = textOf(node.Title);
      const inside = [...folders, COLLECTION_TITLES.get(title) ?? title.trim()];
      for (const child of listOf(node.Children)) walk(child, inside);
    }
  }

  walk(file, []);
  return bookmarks.items;
}

async function readSafariHistory(folder: string, limit: number): Promise<ImportedHistoryRecord[]> {
  const database = join(folder, SAFARI_FILES.history);
  const rows = await unlessMissing(
    querySqliteSnapshot(database, HISTORY_SQL, [limit], { noFollowAll: true }),
  );
  return listOf(rows).flatMap((row) => {
    const { url, title, visit_count, last_visit } = membersOf(row);
    const lastVisit =
      typeof last_visit === 'number' ? timeOfVisit(last_visit * 1000 + CORE_DATA_EPOCH_MS) : null;
    return historyRecord(url, title, visit_count, lastVisit) ?? [];
  });
}

async function readSafariOpenTabs(folder: string): Promise<OpenTab[]> {
  const { SessionWindows } = membersOf(await readPlist(join(folder, 'LastSession.plist')));
  if (!Array.isArray(SessionWindows)) throw new Error('Unsupported Safari session.');
  const windows = SessionWindows.map((window) => membersOf(window).TabStates);
  if (!windows.every(Array.isArray)) throw new Error('Unsupported Safari window.');
  const tabs = [...new Set(windows)].flat().map(membersOf);
  return normalizeOpenTabs(tabs.map(({ TabURL, TabTitle }) => ({ url: TabURL, title: TabTitle })));
}

const readPlist = async (path: string) =>
  parseBinaryPlist(await readImportFile(path, MAX_BOOKMARK_FILE_BYTES, { noFollowAll: true }));
