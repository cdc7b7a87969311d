import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { type EveryMember, listOf, membersOf, textOf, type Unread, withoutAbsent } from '#shared/checks.ts';
import { createSequence } from '#shared/sequence.ts';
import { type HistoryMatch, type NavigationHistoryEntry, safeHistoryUrl } from '#shared/tabs/history.ts';
import { shortText } from '../tab.ts';
import { rankHistory } from './history-ranking.ts';

export const MOST_HISTORY_ENTRIES = 3_000;
const LONGEST_FAVICON_URL = 4_096;

const STORE: VersionedStoreOptions<{ entries: readonly unknown[] }> = {
  version: 1,
  holds: 'history',
  keepsCopy: true,
  createDefault: () => ({ entries: [] }),
  migrate: ({ entries }) => ({ entries: listOf(entries) }),
};

export interface Visit {
  readonly url: string;
  readonly title?: string;
  /** Until the address is known by a better one. */
  readonly firstTitle?: string;
  readonly faviconUrl?: string;
  /** ISO 8601; now when left out. */
  readonly visitedAt?: string;
  /** An address that makes room for this one, unless it has been visited before. */
  readonly instead?: string;
  /** Where the page has come from by itself: whoever has deleted that doesn't get it back under another address. */
  readonly ledFrom?: string;
}

/** Where one profile has been. A change settles when it is on the disk; false where it names no safe address. */
export interface NavigationHistoryStore {
  record(visit: Visit): Promise<boolean>;
  updateTitle(url: string, title: string): Promise<boolean>;
  updateFavicon(url: string, faviconUrl: string): Promise<boolean>;
  /** What the address is called before any later change. */
  titleOf(url: string): Promise<string>;
  /** The best first. */
  search(query: string, limit?: number): Promise<readonly HistoryMatch[]>;
  /** The newest first. */
  list(limit?: number): Promise<readonly NavigationHistoryEntry[]>;
  clear(): Promise<true>;
  /** These, and where their pages have gone from there by themselves: a list that shows them may be older. */
  withLaterAddresses(urls: readonly unknown[]): readonly unknown[];
  /** Answers how many entries went. */
  remove(urls: readonly unknown[]): Promise<number>;
  /** Settles when the changes so far have been written, or have failed. */
  flush(): Promise<unknown>;
}

type Entries = readonly NavigationHistoryEntry[];

export function createNavigationHistoryStore(file: string): NavigationHistoryStore {
  let entries: Entries = [];
  let onDisk = entries;
  let loading: Promise<void> | undefined;
  /** The addresses that came in the places of others, by those. What is in the list leads no further. */
  const replacements = new Map<string, string>();
  const inTurn = createSequence();

  function load(): Promise<void> {
    loading ??= readVersionedStore(file, STORE).then(
      (stored) => {
        entries = stored.entries.flatMap(readEntry);
        onDisk = entries;
      },
      (error: unknown) => {
        loading = undefined;
        throw error;
      },
    );
    return loading;
  }

  /**
   * Changes the history and writes it. A page brings its visit, its title and its icon at once: whatever
   * changes during a write shares the next one.
   */
  async function change(edit: (entries: Entries) => Entries): Promise<true> {
    await load();
    entries = edit(entries);
    await inTurn(async () => {
      const latest = entries;
      if (latest !== onDisk) await writeVersionedStore(file, { entries: latest }, STORE);
      onDisk = latest;
    });
    return true;
  }

  async function record(visit: Visit): Promise<boolean> {
    const url = safeHistoryUrl(visit.url);
    if (!url) return false;
    const lastVisitedAt = visit.visitedAt || new Date().toISOString();
    const passed = safeHistoryUrl(visit.instead);
    const ledFrom = safeHistoryUrl(visit.ledFrom);
    return change((all) => {
      const isGone = (address: string) => address !== '' && !all.some((entry) => entry.url === address);
      if (isGone(passed) || isGone(ledFrom)) return all;
      const known = all.find((entry) => entry.url === url);
      const replaced = all.find((entry) => entry.url === passed && entry.visitCount === 1);
      replacements.delete(url);
      if (replaced && !known) rememberReplacement(passed, url);
      const faviconUrl = safeFaviconUrl(visit.faviconUrl) || known?.faviconUrl;
      const entry = {
        url,
        title: shortText(visit.title) || known?.title || shortText(visit.firstTitle),
        visitCount: (known?.visitCount ?? 0) + 1,
        lastVisitedAt,
        ...(faviconUrl && { faviconUrl }),
      };
      const others = all.filter((other) => other !== known && other !== replaced);
      const place = others.findIndex((other) => Date.parse(other.lastVisitedAt) <= Date.parse(lastVisitedAt));
      return others.toSpliced(place < 0 ? others.length : place, 0, entry).slice(0, MOST_HISTORY_ENTRIES);
    });
  }

  function rememberReplacement(passed: string, url: string): void {
    replacements.set(passed, url);
    const [oldest] = replacements.keys();
    if (oldest !== undefined && replacements.size > MOST_HISTORY_ENTRIES) replacements.delete(oldest);
  }

  function laterAddress(address: unknown): string {
    let url = safeHistoryUrl(address);
    for (let next = replacements.get(url); next !== undefined; next = replacements.get(next)) url = next;
    return url;
  }

  async function update(address: string, member: 'title' | 'faviconUrl', value: string): Promise<boolean> {
    const url = safeHistoryUrl(address);
    if (!url || !value) return false;
    return change((all) => {
      const entry = all.find((one) => one.url === url);
      return entry && entry[member] !== value
        ? all.with(all.indexOf(entry), { ...entry, [member]: value })
        : all;
    });
  }

  async function remove(addresses: readonly unknown[]): Promise<number> {
    const urls = new Set(addresses.map(safeHistoryUrl));
    let removed = 0;
    await change((all) => {
      const kept = all.filter(({ url }) => !urls.has(url));
      removed = all.length - kept.length;
      return removed > 0 ? kept : all;
    });
    return removed;
  }

  return Object.freeze({
    record,
    updateTitle: (url, title) => update(url, 'title', shortText(title)),
    updateFavicon: (url, faviconUrl) => update(url, 'faviconUrl', safeFaviconUrl(faviconUrl)),
    async titleOf(address) {
      await load();
      const url = safeHistoryUrl(address);
      return entries.find((entry) => entry.url === url)?.title ?? '';
    },
    async search(query, limit) {
      await load();
      return rankHistory(entries, query, historyLimit(limit, 7));
    },
    async list(limit) {
      await load();
      return entries.slice(0, historyLimit(limit, MOST_HISTORY_ENTRIES));
    },
    clear: () => change(() => []),
    withLaterAddresses: (urls) => [...urls, ...urls.map(laterAddress).filter(Boolean)],
    remove,
    async flush() {
      await loading?.catch(() => {});
      await inTurn(() => {});
    },
  } satisfies NavigationHistoryStore);
}

export function historyLimit(wanted: unknown, otherwise: number): number {
  return Math.min(Math.max(Math.floor(Number(wanted) || otherwise), 1), MOST_HISTORY_ENTRIES);
}

function safeFaviconUrl(value: unknown): string {
  return textOf(value).length <= LONGEST_FAVICON_URL ? safeHistoryUrl(value) : '';
}

function readEntry(value: unknown): NavigationHistoryEntry | readonly [] {
  const stored = membersOf(value as Unread<NavigationHistoryEntry>);
  const url = safeHistoryUrl(stored.url);
  if (!url) return [];
  return withoutAbsent({
    url,
    title: shortText(stored.title),
    visitCount: Math.max(Math.floor(Number(stored.visitCount) || 1), 1),
    lastVisitedAt: new Date(Date.parse(textOf(stored.lastVisitedAt)) || 0).toISOString(),
    faviconUrl: safeFaviconUrl(stored.faviconUrl) || undefined,
  } satisfies EveryMember<NavigationHistoryEntry>);
}
