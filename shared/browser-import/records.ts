// The ceilings of an import, and the records that every browser's reader makes.
import { textOf } from '../checks.ts';
import { pluralize } from '../text/pluralize.ts';
import { LONGEST_ADDRESS, webHost } from '../web/web-url.ts';

export const CHROME_IMPORT_LIMITS = Object.freeze({
  bookmarks: 500,
  historyDefault: 120,
  historyMin: 25,
  historyMax: 250,
  /** How many apps may be pinned at most. The policy says how many, up to this. */
  pinnedApps: 5,
});

export const CHROME_IMPORT_SCHEMA_VERSION = 3;
/** The largest file of another browser that is read. Each is read whole. */
export const MAX_BOOKMARK_FILE_BYTES = 64 * 1024 * 1024;

export interface ImportedBookmark {
  readonly title: string;
  readonly url: string;
  readonly domain: string;
  readonly folder: string;
}

export interface ImportedHistoryRecord {
  readonly url: string;
  readonly title: string;
  readonly domain: string;
  readonly visitCount: number;
  readonly lastVisitedAt: string | null;
}

export function normalizeChromeHistoryLimit(value: unknown): number {
  const { historyDefault, historyMin, historyMax } = CHROME_IMPORT_LIMITS;
  const limit = Math.trunc(Number(value));
  return Number.isFinite(limit) ? Math.min(Math.max(limit, historyMin), historyMax) : historyDefault;
}

/** A number of bookmarks in words. The highest possible says that more may have stayed behind. */
export function countedBookmarks(count: number): string {
  const isFull = count === CHROME_IMPORT_LIMITS.bookmarks;
  return pluralize(count, 'bookmark') + (isFull ? ' (the most from one browser)' : '');
}

/** Gathers bookmarks, each address once, until it is `full`. */
export function createBookmarkCollector(limit: number = CHROME_IMPORT_LIMITS.bookmarks) {
  const collected = new Map<string, ImportedBookmark>();
  return {
    get items(): ImportedBookmark[] {
      return [...collected.values()];
    },
    get full(): boolean {
      return collected.size >= limit;
    },
    add(address: unknown, title: unknown, folderNames: readonly string[] = []): void {
      const url = textOf(address);
      const domain = keptDomain(url);
      if (!domain || collected.size >= limit || collected.has(url)) return;
      const folder = folderNames.filter(Boolean).join(' / ').slice(0, 240);
      collected.set(url, { title: textOf(title).trim().slice(0, 160) || domain, url, domain, folder });
    },
  };
}

export function historyRecord(
  address: unknown,
  title: unknown,
  visitCount: unknown,
  lastVisitedAt: string | null,
): ImportedHistoryRecord | null {
  const url = textOf(address);
  const domain = keptDomain(url);
  if (!domain) return null;
  return {
    url,
    title: textOf(title).slice(0, 160),
    domain,
    visitCount: Number(visitCount) || 0,
    lastVisitedAt,
  };
}

/** The time of a visit as text; null for what is no moment. */
export function timeOfVisit(milliseconds: number): string | null {
  const time = new Date(milliseconds);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}

function keptDomain(url: string): string {
  return url.length > LONGEST_ADDRESS ? '' : webHost(url);
}
