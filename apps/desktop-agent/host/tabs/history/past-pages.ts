// What a person deletes from the history goes from where Back and Forward lead, too.
import { safeHistoryUrl } from '#shared/tabs/history.ts';
import type { PageHistory } from '#shared/tabs/pages.ts';

/** An address as the history has it, which leaves secrets out and has none of conversations. */
const listedUrl = (url: unknown) => safeHistoryUrl(url) || url;

/** Tells the pages with one of these addresses, as the history gives it; every page when they are left out. */
export function pagesAt(urls: readonly unknown[] | undefined): (url: unknown) => boolean {
  const listed = new Set(urls?.map(listedUrl));
  return (url) => !urls || listed.has(listedUrl(url));
}

export interface ShortenedHistory {
  readonly history: PageHistory;
  /** Where the pages that are left stood before. */
  readonly places: readonly number[];
}

/** A tab's history without some pages. The current one stays in any case. Undefined when all do. */
export function historyWithout(
  isGone: (url: string) => boolean,
  history: PageHistory | undefined,
): ShortenedHistory | undefined {
  if (!history) return undefined;
  const { entries, current } = history;
  const places = entries.flatMap(({ url }, place) => (place === current || !isGone(url) ? place : []));
  if (places.length === entries.length) return undefined;
  const left = entries.filter((_, place) => places.includes(place));
  return { history: { entries: left, current: places.indexOf(current) }, places };
}
