/** The periods of browsing time that can be asked for. */
export const BROWSING_INSIGHT_RANGES = [
  'today',
  'yesterday',
  'week',
  'last_week',
  'month',
  'last_month',
] as const;
export type BrowsingInsightRange = (typeof BROWSING_INSIGHT_RANGES)[number];

/** Milliseconds by Space. */
export type SpaceTotals = Record<string, number>;

/** The time of one period beside that of the period before. All times are milliseconds of active use. */
export interface BrowsingInsightSummary {
  readonly range: BrowsingInsightRange;
  /** The only Space that counts, where one was asked for. */
  readonly spaceKey: string | null;
  /** First and last day, as "2025-03-02". */
  readonly from: string;
  readonly to: string;
  readonly totalMs: number;
  readonly previousTotalMs: number;
  /** Null when there was nothing before. */
  readonly changePercent: number | null;
  readonly dailyAverageMs: number;
  readonly days: readonly { readonly day: string; readonly totalMs: number; readonly bySpace: SpaceTotals }[];
  /** Of a period of one day. */
  readonly hours:
    | readonly { readonly hour: number; readonly totalMs: number; readonly bySpace: SpaceTotals }[]
    | null;
  /** Of all Spaces, whichever was asked for. */
  readonly spaces: readonly { readonly spaceKey: string; readonly ms: number }[];
  readonly siteCount: number;
  readonly sites: readonly SiteTime[];
  readonly previousOnlySiteCount: number;
  readonly previousOnlySites: readonly Pick<SiteTime, 'siteKey' | 'previousMs' | 'bySpace'>[];
}

export interface SiteTime {
  readonly siteKey: string;
  readonly ms: number;
  readonly previousMs: number;
  readonly changePercent: number | null;
  readonly iconUrl: string | null;
  readonly bySpace: readonly {
    readonly spaceKey: string;
    readonly ms: number;
    readonly previousMs: number;
  }[];
}

export interface BrowsingInsightsAnswer {
  readonly ok: boolean;
  /** Null when the setting can't be read. */
  readonly enabled?: boolean | null;
  readonly summary?: BrowsingInsightSummary;
}
