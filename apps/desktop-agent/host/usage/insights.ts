// Turns the stored sums into what is told of one period, beside the same stretch of the period before.
import { isFilledText, isOneOf } from '#shared/checks.ts';
import {
  BROWSING_INSIGHT_RANGES,
  type BrowsingInsightRange,
  type BrowsingInsightSummary,
  type BrowsingInsightsAnswer,
  type SpaceTotals,
} from '#shared/usage/browsing-insights.ts';
import { type BrowsingActivity, type BrowsingActivityStore, localDayKey } from './activity-store.ts';

export interface BrowsingPeriods {
  readonly current: readonly string[];
  readonly previous: readonly string[];
}

export interface SummaryOptions {
  readonly range?: BrowsingInsightRange;
  readonly now: number;
  readonly spaceKey?: string | null;
  readonly siteLimit?: number;
}

interface Totals {
  total: number;
  readonly spaces: Map<string, number>;
  readonly sites: Map<string, { ms: number; bySpace: SpaceTotals }>;
  readonly days: { day: string; totalMs: number; bySpace: SpaceTotals }[];
}

/** Days on the calendar, oldest first. Weeks begin on Monday. */
export function browsingInsightPeriods(range: BrowsingInsightRange, now: number): BrowsingPeriods {
  const today = new Date(now);
  const [year, month, date] = [today.getFullYear(), today.getMonth(), today.getDate()];
  const sinceMonday = (today.getDay() + 6) % 7;
  /** The days of a month from one to another. The calendar takes care of months and years that end. */
  const days = (inMonth: number, first: number, last: number) =>
    Array.from({ length: last - first + 1 }, (_, index) =>
      localDayKey(new Date(year, inMonth, first + index, 12).getTime()),
    );
  const lastOf = (inMonth: number) => new Date(year, inMonth + 1, 0).getDate();
  const monday = date - sinceMonday;

  switch (range) {
    case 'today':
      return { current: days(month, date, date), previous: days(month, date - 1, date - 1) };
    case 'yesterday':
      return { current: days(month, date - 1, date - 1), previous: days(month, date - 2, date - 2) };
    case 'week':
      return { current: days(month, monday, date), previous: days(month, monday - 7, date - 7) };
    case 'last_week':
      return {
        current: days(month, monday - 7, monday - 1),
        previous: days(month, monday - 14, monday - 8),
      };
    case 'month':
      return {
        current: days(month, 1, date),
        previous: days(month - 1, 1, Math.min(date, lastOf(month - 1))),
      };
    case 'last_month':
      return {
        current: days(month - 1, 1, lastOf(month - 1)),
        previous: days(month - 2, 1, lastOf(month - 2)),
      };
  }
}

export function summarizeBrowsingActivity(
  activity: BrowsingActivity,
  { range = 'week', now, spaceKey = null, siteLimit = 10 }: SummaryOptions,
): BrowsingInsightSummary {
  if (!isOneOf(range, BROWSING_INSIGHT_RANGES)) throw new Error('Unsupported browsing insights range.');
  const { current, previous } = browsingInsightPeriods(range, now);
  const [period, before] = [current, previous].map((days) => totalsForDays(activity, days, spaceKey)) as [
    Totals,
    Totals,
  ];
  const mostFirst = <Entry>(entries: Iterable<Entry>, ms: (entry: Entry) => number) =>
    [...entries].sort((one, other) => ms(other) - ms(one));
  const gone = mostFirst(
    [...before.sites].filter(([siteKey]) => !period.sites.has(siteKey)),
    ([, { ms }]) => ms,
  );
  const [from = '', to = from] = [current[0], current.at(-1)];

  return {
    range,
    spaceKey,
    from,
    to,
    totalMs: period.total,
    previousTotalMs: before.total,
    changePercent: changePercent(period.total, before.total),
    dailyAverageMs: Math.round(period.total / current.length),
    days: period.days,
    hours: current.length === 1 ? hourlyTotals(activity, from, spaceKey) : null,
    spaces: mostFirst(period.spaces, ([, ms]) => ms).map(([key, ms]) => ({ spaceKey: key, ms })),
    siteCount: period.sites.size,
    sites: mostFirst(period.sites, ([, { ms }]) => ms)
      .slice(0, siteLimit)
      .map(([siteKey, { ms, bySpace }]) => {
        const earlier = before.sites.get(siteKey);
        const previousMs = earlier?.ms ?? 0;
        return {
          siteKey,
          ms,
          previousMs,
          changePercent: changePercent(ms, previousMs),
          iconUrl: activity.icons[siteKey] ?? null,
          bySpace: splitBySpace(bySpace, earlier?.bySpace),
        };
      }),
    previousOnlySiteCount: gone.length,
    previousOnlySites: gone.slice(0, siteLimit).map(([siteKey, { ms, bySpace }]) => ({
      siteKey,
      previousMs: ms,
      bySpace: splitBySpace({}, bySpace),
    })),
  };
}

function totalsForDays(activity: BrowsingActivity, days: readonly string[], only: string | null): Totals {
  const totals: Totals = { total: 0, spaces: new Map(), sites: new Map(), days: [] };
  for (const day of days) {
    const entry = { day, totalMs: 0, bySpace: {} as SpaceTotals };
    totals.days.push(entry);
    for (const [space, sites] of Object.entries(activity.days[day] ?? {})) {
      for (const [siteKey, ms] of Object.entries(sites)) {
        if (!(ms > 0)) continue;
        totals.spaces.set(space, (totals.spaces.get(space) ?? 0) + ms);
        if (only && space !== only) continue;
        const site = totals.sites.get(siteKey) ?? { ms: 0, bySpace: {} };
        totals.sites.set(siteKey, site);
        site.ms += ms;
        site.bySpace[space] = (site.bySpace[space] ?? 0) + ms;
        entry.bySpace[space] = (entry.bySpace[space] ?? 0) + ms;
        entry.totalMs += ms;
      }
    }
    totals.total += entry.totalMs;
  }
  return totals;
}

/** The time in every Space in which the site was used in either period. */
function splitBySpace(now: SpaceTotals, before: SpaceTotals = {}) {
  return [...new Set([...Object.keys(now), ...Object.keys(before)])]
    .map((spaceKey) => ({ spaceKey, ms: now[spaceKey] ?? 0, previousMs: before[spaceKey] ?? 0 }))
    .sort((one, other) => other.ms - one.ms || other.previousMs - one.previousMs);
}

function hourlyTotals({ hours }: BrowsingActivity, day: string, only: string | null) {
  return Array.from({ length: 24 }, (_, hour) => {
    const spaces = Object.entries(hours[day]?.[hour] ?? {}).filter(
      ([space, ms]) => ms > 0 && (!only || space === only),
    );
    return {
      hour,
      totalMs: spaces.reduce((sum, [, ms]) => sum + ms, 0),
      bySpace: Object.fromEntries(spaces),
    };
  });
}

const changePercent = (now: number, before: number) =>
  before > 0 ? Math.round(((now - before) / before) * 100) : null;

/** The answer for whoever asks, with ranges and limits that exist. */
export async function browsingInsightsFor(
  store: BrowsingActivityStore | undefined,
  enabled: boolean | null,
  asked: { readonly range?: unknown; readonly spaceKey?: unknown; readonly siteLimit?: unknown } = {},
): Promise<BrowsingInsightsAnswer> {
  if (!store) return { ok: false };
  const now = Date.now();
  const range = isOneOf(asked.range, BROWSING_INSIGHT_RANGES) ? asked.range : 'week';
  const spaceKey = isFilledText(asked.spaceKey, 120) ? asked.spaceKey : null;
  const siteLimit = asked.siteLimit === 500 ? 500 : 10;
  const { current, previous } = browsingInsightPeriods(range, now);
  const activity = await store.readRange(previous[0] ?? '', current.at(-1) ?? '');
  const summary = summarizeBrowsingActivity(activity, { range, now, spaceKey, siteLimit });
  return { ok: true, enabled, summary };
}
