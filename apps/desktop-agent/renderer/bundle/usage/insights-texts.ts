// How the Browsing time page words times, days and trends.
import type { BrowsingInsightSummary, SpaceTotals } from '#shared/usage/browsing-insights.ts';
import type { InsightSpace, ShownRange } from './insights-store.ts';

export const RANGE_NAMES: Readonly<Record<ShownRange, string>> = {
  today: 'Today',
  week: 'This week',
  month: 'This month',
};
/** What each period is compared with. One in progress is set against an equally long one. */
export const COMPARISONS: Readonly<Record<ShownRange, string>> = {
  today: 'vs all of yesterday',
  week: 'vs the same days last week',
  month: 'vs the same days last month',
};

export interface ChartColumn {
  readonly name: string;
  /** Empty where the axis has no room for it. */
  readonly label: string;
  readonly totalMs: number;
  readonly bySpace: SpaceTotals;
}

export function formatActiveDuration(ms: number): string {
  const seconds = Math.round(Math.max(0, ms || 0) / 1000);
  if (seconds < 60) return seconds === 0 ? '0m' : `${seconds}s`;
  const [hours, minutes, rest] = [
    Math.floor(seconds / 3600),
    Math.floor((seconds % 3600) / 60),
    seconds % 60,
  ];
  if (hours > 0) return minutes > 0 ? `${hours}h ${minutes}m` : `${hours}h`;
  return minutes < 10 && rest > 0 ? `${minutes}m ${rest}s` : `${minutes}m`;
}

const localDate = (day: string) => new Date(`${day}T12:00:00`);
const dated = (day: string, options: Intl.DateTimeFormatOptions) =>
  localDate(day).toLocaleDateString(undefined, options);

export function periodHeading(range: ShownRange, { from, to }: BrowsingInsightSummary): string {
  const short = (day: string) => dated(day, { day: 'numeric', month: 'short' });
  const dates =
    from === to
      ? dated(from, { weekday: 'short', day: 'numeric', month: 'short' })
      : `${short(from)} – ${short(to)}`;
  return `${RANGE_NAMES[range]} · ${dates}`;
}

export function chartColumns({ range, hours, days }: BrowsingInsightSummary): ChartColumn[] {
  if (hours) {
    return hours.map(({ hour, totalMs, bySpace }) => {
      const name = new Date(2000, 0, 1, hour).toLocaleTimeString(undefined, { hour: 'numeric' });
      return { name, label: hour % 6 === 0 ? name : '', totalMs, bySpace };
    });
  }
  return days.map(({ day, totalMs, bySpace }, index) => {
    const isMonth = range === 'month';
    const name = isMonth ? String(localDate(day).getDate()) : dated(day, { weekday: 'short' });
    return { name, label: !isMonth || index % 7 === 0 ? name : '', totalMs, bySpace };
  });
}

/** Spaces of one name are told apart by their place among them. */
export function spaceDisplayName(spaces: readonly InsightSpace[], key: string): string {
  const space = spaces.find((one) => one.key === key);
  if (!space) return 'Removed Space';
  const namesakes = spaces.filter(({ name }) => name === space.name);
  return namesakes.length > 1 ? `${space.name} (${namesakes.indexOf(space) + 1})` : space.name;
}
