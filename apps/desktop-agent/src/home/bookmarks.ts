import { withoutMarks } from '#common/storage/told-secrets.ts';
import type { Found } from '#common/storage/versioned-store.ts';
import { type EveryMember, listOf, membersOf, type Unread } from '#shared/checks.ts';
import type { BookmarkRecord } from '#shared/home/contract.ts';
import { LONGEST_ADDRESS, parseWebUrlWithoutLogin, plainHostname } from '#shared/web/web-url.ts';
import type { BodyOf } from '../runtime/body-readers.ts';
import { derivedId, firstOfEach, openStore, refuse, trimmed } from './store.ts';

interface StoredBookmarks {
  /** The newest first. */
  added: BookmarkRecord[];
  /** Keeps an imported bookmark hidden through later imports. */
  removedUrls: string[];
}

export type Bookmarks = ReturnType<typeof createBookmarks>;

/** The bookmarks added by hand, listed together with the imported ones, which stay with their import. */
export function createBookmarks(rootDir: string) {
  const store = openStore(rootDir, 'bookmarks.local.json', {
    version: 1,
    holds: 'bookmarks',
    keepsCopy: true,
    secretsIn: 'addresses',
    createDefault: () => readBookmarks({}),
    migrate: readBookmarks,
  });

  return Object.freeze({
    listBookmarks: async (imported: unknown) => merge(await store.read(), imported),

    addBookmark: (input: BodyOf<'POST /api/bookmarks'>, imported: unknown) =>
      store.change((stored) => {
        const given = bookmarkFrom(input, 'manual') ?? refuse('Enter a valid URL.');
        const known = merge(stored, imported).find(({ url }) => url === given.url);
        const bookmark = { ...given, folder: given.folder || (known?.folder ?? '') };
        stored.added = distinct([bookmark, ...stored.added]);
        stored.removedUrls = stored.removedUrls.filter((url) => url !== bookmark.url);
        return { bookmark, bookmarks: merge(stored, imported) };
      }),

    removeBookmark: (id: string, imported: unknown) =>
      store.change((stored) => {
        const bookmark =
          merge(stored, imported).find((listed) => listed.id === id.trim()) ??
          refuse('Bookmark was not found.');
        stored.added = stored.added.filter(({ url }) => url !== bookmark.url);
        stored.removedUrls = [...new Set([...stored.removedUrls, bookmark.url])];
        return { bookmark, bookmarks: merge(stored, imported) };
      }),
  });
}

function readBookmarks(stored: Found<StoredBookmarks>): StoredBookmarks {
  return {
    added: bookmarksFrom(stored.added, 'manual'),
    removedUrls: listOf(stored.removedUrls).flatMap((url) => parseWebUrlWithoutLogin(url)?.href ?? []),
  };
}

function merge({ added, removedUrls }: StoredBookmarks, imported: unknown): BookmarkRecord[] {
  const removed = new Set(removedUrls);
  return distinct([
    ...added,
    ...bookmarksFrom(imported, 'chrome_import').filter(({ url }) => !removed.has(url)),
  ]);
}

const distinct = (bookmarks: BookmarkRecord[]) => firstOfEach(bookmarks, ({ url }) => url);

function bookmarksFrom(list: unknown, source: BookmarkRecord['source']): BookmarkRecord[] {
  return distinct(
    listOf(list).flatMap((entry) => bookmarkFrom(membersOf(entry as Unread<BookmarkRecord>), source) ?? []),
  );
}

function bookmarkFrom(
  input: BodyOf<'POST /api/bookmarks'>,
  source: BookmarkRecord['source'],
): BookmarkRecord | null {
  const url = parseWebUrlWithoutLogin(input.url);
  if (!url || withoutMarks(url.href).length > LONGEST_ADDRESS) return null;
  const domain = plainHostname(url);
  return {
    id: derivedId('bookmark', url.href),
    title: trimmed(input.title, 160) || domain,
    url: url.href,
    domain,
    folder: trimmed(input.folder, 240),
    source,
  } satisfies EveryMember<BookmarkRecord>;
}
