// How long each site was used, by day, Space and hour. Only sums are kept: no address, no title, no single visit.
import { readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { isIntegerWithin, isRecord, matches } from '#shared/checks.ts';
import { createSequence } from '#shared/sequence.ts';

/** Milliseconds of active time. */
type Durations = Record<string, number>;

export interface BrowsingActivity {
  /** By day, Space and site. */
  readonly days: Record<string, Record<string, Durations>>;
  /** By day, hour and Space. */
  readonly hours: Record<string, Record<string, Durations>>;
  /** As the sites themselves declare them. */
  readonly icons: Record<string, string>;
}

/** One stretch on one site. */
export interface ActiveTime {
  readonly siteKey: string;
  readonly spaceKey: string;
  readonly startedAt: number;
  readonly endedAt: number;
  readonly iconUrl: string;
}

export interface BrowsingActivityStore {
  /** Kept in memory until the next `flush`. */
  record(time: ActiveTime): Promise<void>;
  flush(): Promise<void>;
  /** Either everything is gone afterwards, or it fails and nothing is. */
  clear(): Promise<void>;
  /** What was counted from one day to another, both included. */
  readRange(from: string, to: string): Promise<BrowsingActivity>;
}

const DAY_MS = 24 * 60 * 60 * 1000;
const DAY_KEY = /^\d{4}-\d{2}-\d{2}$/;
const HOUR_KEY = /^(?:1?\d|2[0-3])$/;
const LONGEST_ICON_URL = 2048;
const HOME_NETWORK = /(?:^|\.)(?:localhost|local|internal|lan|home\.arpa)$/;

const empty = (): BrowsingActivity => ({ days: {}, hours: {}, icons: {} });
const isDurations = (value: unknown) =>
  isRecord(value) && Object.values(value).every((ms) => isIntegerWithin(ms, 0, Number.MAX_SAFE_INTEGER));

const STORE: VersionedStoreOptions<BrowsingActivity> = {
  version: 2,
  holds: 'browsingTime',
  createDefault: empty,
  migrate: ({ days, hours, icons }) => ({
    days: isRecord(days) ? days : {},
    hours: isRecord(hours) ? hours : {},
    icons: isRecord(icons) ? icons : {},
  }),
  validate({ days, hours, icons }) {
    if (!isRecord(days) || !isRecord(hours) || !isRecord(icons)) {
      throw new Error('Browsing activity must contain days, hours and icons objects.');
    }
    const hold = (totals: object, isInner: (key: string) => boolean) =>
      Object.entries(totals).every(
        ([day, inner]) =>
          matches(day, DAY_KEY) &&
          isRecord(inner) &&
          Object.entries(inner).every(([key, durations]) => isInner(key) && isDurations(durations)),
      );
    if (!hold(days, () => true)) throw new Error('Browsing activity contains invalid daily totals.');
    if (!hold(hours, (hour) => HOUR_KEY.test(hour))) {
      throw new Error('Browsing activity contains invalid hourly totals.');
    }
    if (!Object.values(icons).every((icon) => typeof icon === 'string')) {
      throw new Error('Browsing activity contains invalid icons.');
    }
  },
};

/** The local calendar date, as "2025-03-02". */
export function localDayKey(instant: number): string {
  const date = new Date(instant);
  const two = (value: number) => String(value).padStart(2, '0');
  return `${String(date.getFullYear()).padStart(4, '0')}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

export function createBrowsingActivityStore(
  file: string,
  { retentionDays = 400, now = Date.now }: { retentionDays?: number; now?: () => number } = {},
): BrowsingActivityStore {
  let data: BrowsingActivity | undefined;
  let isDirty = false;
  let hasRemovedCopies = false;
  const inTurn = createSequence();

  async function load(): Promise<BrowsingActivity> {
    if (data) return data;
    const { days, hours, icons } = await readVersionedStore(file, STORE);
    data = { days, hours, icons };
    isDirty = prune(data);
    return data;
  }

  function prune({ days, hours, icons }: BrowsingActivity): boolean {
    const oldest = localDayKey(now() - retentionDays * DAY_MS);
    const sites = new Set<string>();
    let hasDropped = false;
    const drop = (record: object, key: string) => {
      hasDropped = true;
      Reflect.deleteProperty(record, key);
    };
    for (const totals of [days, hours])
      for (const day of Object.keys(totals)) if (day < oldest) drop(totals, day);
    for (const spaces of Object.values(days))
      for (const durations of Object.values(spaces))
        for (const site of Object.keys(durations)) sites.add(site);
    for (const site of Object.keys(icons)) if (!sites.has(site)) drop(icons, site);
    return hasDropped;
  }

  /**
   * Removes copies of the file. What an older version or a damaged file left would keep history out of reach
   * of Clear.
   */
  async function removeCopies(): Promise<void> {
    const folder = dirname(file);
    const names = await readdir(folder).catch(() => undefined);
    if (!names) return;
    const copies = ['.backup-', '.corrupt-'].map((mark) => basename(file) + mark);
    const old = names.filter((name) =>
      copies.some((start) => name.length > start.length && name.startsWith(start)),
    );
    await Promise.all(old.map((name) => rm(join(folder, name), { force: true })));
    hasRemovedCopies = true;
  }

  return Object.freeze({
    record: ({ siteKey, spaceKey, startedAt, endedAt, iconUrl }) =>
      inTurn(async () => {
        if (!siteKey || !spaceKey || !(endedAt > startedAt)) return;
        const { days, hours, icons } = await load();
        for (let from = startedAt; from < endedAt; ) {
          const to = Math.min(endedAt, nextHour(from));
          const day = localDayKey(from);
          add(within(within(days, day), spaceKey), siteKey, to - from);
          add(within(within(hours, day), String(new Date(from).getHours())), spaceKey, to - from);
          from = to;
        }
        const icon = safeIconUrl(iconUrl);
        if (icon) icons[siteKey] = icon;
        isDirty = true;
      }),

    flush: () =>
      inTurn(async () => {
        const current = await load();
        if (!hasRemovedCopies) await removeCopies();
        if (prune(current)) isDirty = true;
        if (!isDirty) return;
        isDirty = false;
        await writeVersionedStore(file, current, STORE).catch((error) => {
          isDirty = true;
          throw error;
        });
      }),

    clear: () =>
      inTurn(async () => {
        await writeVersionedStore(file, empty(), STORE);
        data = empty();
        isDirty = false;
        await removeCopies();
      }),

    readRange: (from, to) =>
      inTurn(async () => {
        const all = await load();
        const inRange = <Totals extends object>(totals: Record<string, Totals>) =>
          Object.fromEntries(Object.entries(totals).filter(([day]) => day >= from && day <= to));
        const days = inRange(all.days);
        const sites = new Set(
          Object.values(days).flatMap((spaces) => Object.values(spaces).flatMap(Object.keys)),
        );
        // An icon may have been stored under an older rule.
        const icons = Object.entries(all.icons).filter(
          ([site, url]) => sites.has(site) && safeIconUrl(url) === url,
        );
        return structuredClone({ days, hours: inRange(all.hours), icons: Object.fromEntries(icons) });
      }),
  } satisfies BrowsingActivityStore);
}

function nextHour(instant: number): number {
  const date = new Date(instant);
  date.setMinutes(60, 0, 0);
  // Where the clocks go back, the next hour on the clock may lie behind.
  return date.getTime() > instant ? date.getTime() : instant + 60 * 60 * 1000;
}

function within<Inner extends object>(record: Record<string, Inner>, key: string): Inner {
  const known = Object.hasOwn(record, key) ? record[key] : undefined;
  if (known) return known;
  const created = {} as Inner;
  record[key] = created;
  return created;
}

function add(durations: Durations, key: string, ms: number): void {
  durations[key] = Math.round((Object.hasOwn(durations, key) ? (durations[key] ?? 0) : 0) + ms);
}

/**
 * The address of a site's icon, as far as it may be kept. Icons are shown long after the visit, so only
 * public addresses are. Empty for any other.
 */
export function safeIconUrl(value: string): string {
  const url = URL.parse(value);
  if (url?.protocol !== 'https:' || url.port !== '') return '';
  const { hostname } = url;
  const isPublic =
    hostname.includes('.') && !/^(?:\[|[\d.]+$)/.test(hostname) && !HOME_NETWORK.test(hostname);
  const plain = `${url.origin}${url.pathname}`;
  return isPublic && plain.length <= LONGEST_ICON_URL ? plain : '';
}
