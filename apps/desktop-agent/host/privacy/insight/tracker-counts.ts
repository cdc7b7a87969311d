// Which trackers each page has reached since it was loaded. It reads hosts, and nothing else of an address.
import type { TrackerCategory, TrackerHost } from '#shared/privacy/contract.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { PageView, RequestInfo } from '#shell/types/index.ts';
import { classifyTracker } from '../trackers/tracker-hosts.ts';

const MAX_TRACKER_HOSTS = 200;

type Entry = { -readonly [Field in keyof TrackerHost]: TrackerHost[Field] };

interface PageTrackerRecord {
  /** The page's host when it began. */
  readonly site: string;
  /** In the order of their first request. */
  readonly hosts: Map<string, Entry>;
  /** The latest requests without encryption, by their ids, and where they went. */
  readonly plain: Map<number, string>;
  observed: number;
  blocked: number;
  /** Not all hosts fitted. */
  truncated: boolean;
}

export interface Protection {
  /** The page is protected from trackers. */
  readonly block?: boolean;
  readonly strict?: boolean;
  /** When the request belongs to a page that is only just arriving. */
  readonly pageHost?: string;
}

export interface TrackerCounts {
  /** Notes a request that a page sends; `block` when it is to be cancelled. */
  observeRequest(request: RequestInfo, protection?: Protection): 'block' | undefined;
  /** Of the site that the page shows now. */
  of(view: PageView): PageTrackerRecord | undefined;
  blockedCount(view: PageView): number;
}

export function createTrackerCounts({
  isBrowsablePage,
  now = Date.now,
}: {
  readonly isBrowsablePage: (view: PageView) => boolean;
  readonly now?: () => number;
}): TrackerCounts {
  const records = new WeakMap<PageView, PageTrackerRecord>();

  function begin(view: PageView, site: string): PageTrackerRecord {
    const record = { site, hosts: new Map(), plain: new Map(), observed: 0, blocked: 0, truncated: false };
    records.set(view, record);
    return record;
  }

  function of(view: PageView, pageHost = hostOf(view.state.url)): PageTrackerRecord | undefined {
    const record = records.get(view);
    return record && isSameSite(record.site, pageHost) ? record : undefined;
  }

  function observeRequest(
    { id, view, url, type }: RequestInfo,
    { block, strict, pageHost }: Protection = {},
  ): 'block' | undefined {
    if (!view || view.state.closed || !isBrowsablePage(view)) return undefined;
    const host = hostOf(url);
    if (type === 'main-frame') {
      begin(view, host);
      return undefined;
    }
    const category = classifyTracker(host);
    const site = category && (pageHost ?? hostOf(view.state.url));
    if (!site || isSameSite(host, site)) return undefined;
    const record = of(view, site) ?? begin(view, site);
    if (isUpgrade(record, id, url, host)) return undefined;
    record.observed += 1;
    const entry = note(record, host, category);
    // Social widgets are also buttons for sharing and signing in.
    if (!block || (category === 'social' && !strict)) return undefined;
    record.blocked += 1;
    if (entry) entry.blocked += 1;
    return 'block';
  }

  function note(record: PageTrackerRecord, host: string, category: TrackerCategory): Entry | undefined {
    const entry = record.hosts.get(host) ?? { host, category, count: 0, blocked: 0, lastSeen: 0 };
    if (entry.count === 0 && record.hosts.size >= MAX_TRACKER_HOSTS) {
      record.truncated = true;
      return undefined;
    }
    entry.count += 1;
    entry.lastSeen = now();
    record.hosts.set(host, entry);
    return entry;
  }

  return Object.freeze({ observeRequest, of, blockedCount: (view: PageView) => of(view)?.blocked ?? 0 });
}

/**
 * Whether a request only repeats one with encryption. For a site that is known to want that the engine tells of two
 * requests, of which only the second is sent.
 */
function isUpgrade({ plain }: PageTrackerRecord, id: number, url: string, host: string): boolean {
  if (url.startsWith('https:')) return plain.get(id) === host && plain.delete(id);
  plain.set(id, host);
  const [oldest] = plain.keys();
  if (plain.size > MAX_TRACKER_HOSTS && oldest !== undefined) plain.delete(oldest);
  return false;
}

/** The host of a web address, else the empty text. */
export function hostOf(url: string): string {
  return parseWebUrl(url)?.hostname ?? '';
}
