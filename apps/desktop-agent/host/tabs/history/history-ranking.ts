import type { HistoryMatch, NavigationHistoryEntry } from '#shared/tabs/history.ts';
import { hasEveryWord, plainLetters } from '#shared/text/every-word.ts';
import { plainHostname } from '#shared/web/web-url.ts';

const HOUR_MS = 3_600_000;

/** The entries that best fit what is being typed: by where it matches, how often and how lately they were visited. */
export function rankHistory(
  newestFirst: readonly NavigationHistoryEntry[],
  query: string,
  limit: number,
): HistoryMatch[] {
  const wanted = plainLetters(query.trim());
  const now = Date.now();
  return newestFirst
    .map((entry) => ({ entry, score: historyScore(entry, wanted, now) }))
    .filter(({ score }) => score >= 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, limit)
    .map(({ entry }) => {
      const faviconUrl = entry.faviconUrl ?? iconOfSite(newestFirst, entry.url);
      return { ...entry, ...(faviconUrl && { faviconUrl }), source: 'history' };
    });
}

/** Negative for an entry that doesn't match. */
function historyScore(entry: NavigationHistoryEntry, query: string, now: number): number {
  const match = matchScore(entry, query);
  if (match < 0) return match;
  const hours = Math.max(now - Date.parse(entry.lastVisitedAt), 0) / HOUR_MS;
  return match + Math.min(18 * entry.visitCount, 250) + Math.max(180 - 24 * Math.log2(hours + 1), 0);
}

function matchScore(entry: NavigationHistoryEntry, query: string): number {
  if (!query) return 100;
  const title = plainLetters(entry.title);
  if (!title.includes(query) && !entry.url.toLowerCase().includes(query))
    return hasEveryWord(`${title} ${entry.url}`, query) ? 200 : -1;
  const host = plainHostname(new URL(entry.url));
  if (host.startsWith(query)) return 1_200;
  if (title.startsWith(query)) return 900;
  if (host.split(/[.-]/).some((part) => part.startsWith(query))) return 750;
  if (host.includes(query)) return 600;
  return title.includes(query) ? 450 : 300;
}

function iconOfSite(entries: readonly NavigationHistoryEntry[], url: string): string | undefined {
  const site = `${new URL(url).origin}/`;
  return entries.find((other) => other.faviconUrl && other.url.startsWith(site))?.faviconUrl;
}
