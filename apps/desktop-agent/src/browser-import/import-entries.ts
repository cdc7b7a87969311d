// What is kept of each imported browser profile.
import { join } from 'node:path';

import { normalizeProfileEmail } from '#common/browser-import/chromium.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import {
  CHROME_IMPORT_LIMITS,
  CHROME_IMPORT_SCHEMA_VERSION,
  createBookmarkCollector,
  type DomainScore,
  type ImportedBookmark,
  type ImportedHistoryRecord,
  type ImportedProfile,
  type ImportSource,
} from '#shared/browser-import/contract.ts';
import {
  type EveryMember,
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  withoutAbsent,
} from '#shared/checks.ts';

export interface ImportEntry extends ImportSource {
  readonly schemaVersion: number;
  readonly bookmarks: readonly ImportedBookmark[];
  readonly topDomains: readonly DomainScore[];
  /** Waits with the entry for the policy that ranks it. */
  readonly pendingHistory?: readonly PendingVisit[] | undefined;
  /** When the ranking that had to wait was made. */
  readonly rankingRecoveredAt?: string | undefined;
}

export type PendingVisit = Pick<ImportedHistoryRecord, 'domain' | 'url' | 'title' | 'visitCount'>;

interface ImportDocument {
  readonly imports: readonly unknown[];
}

/** Named after the only browser that there was at first. */
const STORE_FILE = 'chrome-profile-summary.local.json';
const MAX_IMPORT_SOURCES = 32;

const store: VersionedStoreOptions<ImportDocument> = {
  version: 2,
  holds: null,
  createDefault: () => ({ imports: [] }),
  migrate(document, storedVersion) {
    if (storedVersion >= 2) return document;
    const summary = storedVersion === 1 ? membersOf<unknown>(document).summary : document;
    return { imports: isRecord(summary) ? [{ ...summary, source: 'chrome' }] : [] };
  },
  validate({ imports }) {
    if (!Array.isArray(imports)) throw new Error('Browser imports must be an array.');
  },
};

/** The imports of a profile, newest first. What isn't changed is written back as it was found. */
export function openImportEntries(rootDir: string) {
  const file = join(rootDir, 'data', STORE_FILE);

  async function change(edit: (stored: readonly unknown[]) => readonly unknown[]): Promise<ImportEntry[]> {
    const { imports } = await updateVersionedStore(file, store, ({ imports }) => ({
      imports: edit(imports),
    }));
    return readEntries(imports);
  }

  return {
    read: async (): Promise<ImportEntry[]> => readEntries((await readVersionedStore(file, store)).imports),

    /**
     * Adds an import in place of an earlier one of the same browser profile, whose bookmarks stay: people
     * tidy up or give up a browser that they have moved out of.
     */
    add: (entry: ImportEntry) =>
      change((stored) => {
        const { earlier = [], others = [] } = Object.groupBy(stored, (item) => {
          const known = normalizeEntry(item);
          return known?.source === entry.source && known.profile.id === entry.profile.id
            ? 'earlier'
            : 'others';
        });
        const kept = earlier.flatMap((item) => normalizeEntry(item)?.bookmarks ?? []);
        const bookmarks = normalizeBookmarks([...entry.bookmarks, ...kept]);
        return [storedForm({ ...entry, bookmarks }), ...others].slice(0, MAX_IMPORT_SOURCES);
      }),

    /**
     * Replaces the imports for which `replacement` gives another one. It looks at the file again, so that a newer
     * import isn't lost.
     */
    replaceEach: (replacement: (entry: ImportEntry) => ImportEntry | undefined) =>
      change((stored) =>
        stored.map((item) => {
          const entry = normalizeEntry(item);
          const replaced = entry && replacement(entry);
          return replaced ? storedForm(replaced) : item;
        }),
      ),
  };
}

/** An import as the file has it, without what a reader finds out from the rest. */
function storedForm({ needsReimport, rankingPending, ...entry }: ImportEntry): object {
  return rankingPending ? { ...entry, rankingPending } : entry;
}

const readEntries = (stored: readonly unknown[]) => stored.flatMap((item) => normalizeEntry(item) ?? []);

function normalizeEntry(item: unknown): ImportEntry | undefined {
  if (!isRecord(item)) return undefined;
  const counts = membersOf(item.counts);
  const isSearchable = Array.isArray(item.bookmarks);
  const bookmarks = normalizeBookmarks(item.bookmarks);
  const storedBookmarks = numberOf(counts.bookmarks);
  const rankingPending = item.rankingPending === true;
  const source = textOf(item.source) || 'chrome';
  return withoutAbsent({
    schemaVersion: isSearchable ? CHROME_IMPORT_SCHEMA_VERSION : numberOf(item.schemaVersion) || 1,
    importedAt: textOf(item.importedAt),
    source: source === 'google_chrome' ? 'chrome' : source,
    profile: normalizeProfile(membersOf(item.profile)),
    needsReimport: !isSearchable && storedBookmarks > 0,
    counts: {
      bookmarks: isSearchable ? bookmarks.length : storedBookmarks,
      history: numberOf(counts.history),
      domains: numberOf(counts.domains),
    },
    bookmarks,
    topDomains: listOf(item.topDomains).flatMap(normalizeDomain),
    rankingPending,
    pendingHistory: rankingPending ? normalizePendingHistory(item.pendingHistory) : undefined,
    rankingRecoveredAt: typeof item.rankingRecoveredAt === 'string' ? item.rankingRecoveredAt : undefined,
  } satisfies EveryMember<ImportEntry>);
}

export function normalizeProfile(profile: JsonRecord | ImportedProfile): ImportedProfile {
  return {
    id: textOf(profile.id) || 'Default',
    name: textOf(profile.name),
    displayName: textOf(profile.displayName),
    email: normalizeProfileEmail(profile.email),
    nameEmailMatched: profile.nameEmailMatched === true,
  };
}

function normalizeBookmarks(stored: unknown): ImportedBookmark[] {
  // An import has its limit; what several of them brought has none.
  const bookmarks = createBookmarkCollector(Number.POSITIVE_INFINITY);
  for (const { url, title, folder } of listOf(stored).map(membersOf)) {
    bookmarks.add(textOf(url).trim(), title, [textOf(folder).trim()]);
  }
  return bookmarks.items;
}

function normalizeDomain(stored: unknown): DomainScore | [] {
  const { domain, title, url, score, bookmarks, history } = membersOf(stored);
  if (typeof domain !== 'string' || !domain) return [];
  return {
    domain,
    title: textOf(title),
    url: textOf(url),
    score: numberOf(score),
    bookmarks: numberOf(bookmarks),
    history: numberOf(history),
  };
}

export function normalizePendingHistory(records: unknown): PendingVisit[] {
  return listOf(records)
    .slice(0, CHROME_IMPORT_LIMITS.historyMax)
    .map(membersOf)
    .flatMap(({ domain, url, title, visitCount }) =>
      typeof domain === 'string' && domain
        ? { domain, url: textOf(url), title: textOf(title), visitCount: numberOf(visitCount) }
        : [],
    );
}

const numberOf = (value: unknown) => Number(value) || 0;
