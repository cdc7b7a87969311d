// Makes of what was imported which sites matter most, and what that suggests.
import { BRAND_NAME } from '#shared/brand-config.ts';
import {
  type BrowserImportSummary,
  CHROME_IMPORT_SCHEMA_VERSION,
  type DomainScore,
  type ImportedBookmark,
  type ImportedProfile,
} from '#shared/browser-import/contract.ts';
import { withoutAbsent } from '#shared/checks.ts';
import { matchesDomain } from '#shared/policy/domain-rules.ts';
import { chromePatternSummary } from '#shared/policy/suggestions/chrome-pattern-summary.ts';
import type { ChromeSuggestionPolicy } from '#shared/policy/suggestions/chrome-suggestion-policy.ts';
import { normalizeSuggestionContextUrl } from '#shared/web/suggestion-context-url.ts';
import {
  type ImportEntry,
  normalizePendingHistory,
  normalizeProfile,
  type PendingVisit,
} from './import-entries.ts';

type Ranking = ChromeSuggestionPolicy['ranking'];
/**
 * The writable form of a score, which lets totals grow in place while they are being added up.
 */
type Draft = { -readonly [Field in keyof DomainScore]: DomainScore[Field] };
type Suggestion = BrowserImportSummary['suggestions'][number];

export interface ImportedData {
  readonly source: string;
  readonly profile: ImportedProfile;
  readonly bookmarks: readonly ImportedBookmark[];
  /** Most visited first. */
  readonly history: readonly PendingVisit[];
}

/** An import as it is kept. Without a ranking the history waits with it until there is one. */
export function buildImportEntry(
  { source, profile, bookmarks, history }: ImportedData,
  ranking: Ranking | undefined,
): ImportEntry {
  // `counts.domains` takes the number of all scored sites, before `rankDomains` cuts the list.
  // With 120 sites and a limit of 50, the count is 120 and `topDomains` has 50.
  const scores = ranking ? scoreDomains(bookmarks, history, ranking) : [];
  return {
    schemaVersion: CHROME_IMPORT_SCHEMA_VERSION,
    importedAt: new Date().toISOString(),
    source,
    profile: normalizeProfile(profile),
    needsReimport: false,
    counts: { bookmarks: bookmarks.length, history: history.length, domains: scores.length },
    bookmarks,
    topDomains: rankDomains(scores, ranking),
    ...(ranking
      ? { rankingPending: false }
      : { rankingPending: true, pendingHistory: normalizePendingHistory(history) }),
  };
}

/**
 * Whether an import is still to be ranked, also one that an earlier version made without a policy, and then lost the
 * ranking of.
 */
export function needsRankingRecovery(entry: ImportEntry): boolean {
  // Ranking even one bookmark yields a domain, so bookmarks with a domain count of 0 mean that no
  // ranking took place. The count also keeps an entry whose top list is empty because of a limit
  // of 0 from being ranked again at every read.
  const isUnranked =
    entry.topDomains.length === 0 && entry.bookmarks.length > 0 && entry.counts.domains === 0;
  return entry.rankingPending || isUnranked;
}

/** Ranks an entry that had to wait. It stays the import that it was. */
export function recoverRanking(entry: ImportEntry, ranking: Ranking): ImportEntry {
  // Without a pending history the ranking rests on bookmarks alone. The import time and history
  // count are then put back, because the rebuilt entry would otherwise look newly imported and
  // count only the visits that were set aside.
  const rebuilt = buildImportEntry({ ...entry, history: entry.pendingHistory ?? [] }, ranking);
  return {
    ...rebuilt,
    importedAt: entry.importedAt,
    counts: { ...rebuilt.counts, history: entry.counts.history },
    rankingRecoveredAt: new Date().toISOString(),
  };
}

/**
 * Adds up one score per domain. With a bookmark weight of 5 and a visit cap of 20, a site with one
 * bookmark and one page visited 80 times gets 5 + 20 = 25.
 */
function scoreDomains(
  bookmarks: readonly ImportedBookmark[],
  history: readonly PendingVisit[],
  { bookmarkWeight, maxVisitWeight }: Ranking,
): DomainScore[] {
  const scores = new Map<string, Draft>();

  // Returns the draft so that each loop can raise its own counter, bookmarks or history.
  function add({ domain, url, title }: Pick<DomainScore, 'domain' | 'url' | 'title'>, score: number): Draft {
    const known = scores.get(domain) ?? { domain, title: '', url: '', score: 0, bookmarks: 0, history: 0 };
    scores.set(domain, known);
    known.score += score;
    // A site that was ever reached safely is opened so.
    const isSafer = known.url.startsWith('http:') && url.startsWith('https:');
    // Address and title change together, so they describe the same page. Otherwise the first one
    // stays, and as bookmarks are added first, a bookmarked page goes before a visited one.
    if (!known.url || isSafer) Object.assign(known, { url, title });
    return known;
  }

  for (const bookmark of bookmarks) {
    add(bookmark, bookmarkWeight).bookmarks += 1;
  }
  for (const visited of history) {
    // The cap keeps one heavily used page from outweighing everything else, and the lower bound
    // gives a record with a visit count of 0 still 1 point.
    add(visited, Math.max(1, Math.min(visited.visitCount, maxVisitWeight))).history += 1;
  }
  return [...scores.values()];
}

function rankDomains(scores: readonly DomainScore[], ranking: Ranking | undefined): DomainScore[] {
  // Sorts a copy, and equal scores keep the order in which they came. Without a ranking the limit
  // is 0 and the list is empty.
  return scores.toSorted((one, other) => other.score - one.score).slice(0, ranking?.topDomainLimit ?? 0);
}

/** All imports as one; null when there are none. */
export function mergeImports(
  entries: readonly ImportEntry[],
  policy: ChromeSuggestionPolicy | null,
): BrowserImportSummary | null {
  // The times are ISO strings in UTC, which sort as text in the order of time. The order matters
  // below: the newest import supplies the details wherever several know the same bookmark or
  // domain.
  const newestFirst = entries.toSorted((one, other) => compare(other.importedAt, one.importedAt));
  const [newest] = newestFirst;
  if (!newest) return null;
  // Who is greeted by name stays so when a browser without an account is imported, too.
  const { source, profile } = newestFirst.find((entry) => entry.profile.displayName) ?? newest;

  const bookmarks = new Map<string, ImportedBookmark>();
  const domains = new Map<string, Draft>();
  for (const entry of newestFirst) {
    for (const bookmark of entry.bookmarks) {
      if (!bookmarks.has(bookmark.url)) bookmarks.set(bookmark.url, bookmark);
    }
    for (const scored of entry.topDomains) {
      // Starts from a copy with zeroed totals, so the entries themselves aren't changed. Title and
      // address are those of the newest import, while scores add up: 25 in one browser and 10 in
      // another make 35.
      const merged = domains.get(scored.domain) ?? { ...scored, score: 0, bookmarks: 0, history: 0 };
      domains.set(scored.domain, merged);
      merged.score += scored.score;
      merged.bookmarks += scored.bookmarks;
      merged.history += scored.history;
    }
  }
  const topDomains = rankDomains([...domains.values()], policy?.ranking);
  // Entries of which only the number of bookmarks is known. That number is added to the total
  // below, so 30 distinct bookmarks and a lost entry of 12 count as 42.
  const lost = entries.filter(({ needsReimport }) => needsReimport);

  return withoutAbsent({
    schemaVersion: Math.min(...entries.map(({ schemaVersion }) => schemaVersion)),
    importedAt: newest.importedAt,
    source,
    profile,
    sources: newestFirst.map((entry) => ({
      source: entry.source,
      profile: entry.profile,
      importedAt: entry.importedAt,
      counts: entry.counts,
      needsReimport: entry.needsReimport,
      rankingPending: entry.rankingPending,
    })),
    needsReimport: lost.length > 0,
    rankingPending: entries.some(needsRankingRecovery),
    rankingRecoveredAt: entries
      .flatMap(({ rankingRecoveredAt }) => rankingRecoveredAt ?? [])
      .sort()
      .at(-1),
    counts: {
      bookmarks: bookmarks.size + sum(lost.map(({ counts }) => counts.bookmarks)),
      history: sum(entries.map(({ counts }) => counts.history)),
      domains: domains.size,
    },
    bookmarks: [...bookmarks.values()],
    topDomains,
    patternSummary: chromePatternSummary(topDomains, policy?.onboarding, BRAND_NAME),
    suggestions: policy ? buildSuggestions(topDomains, policy) : [],
  }) as BrowserImportSummary;
}

/** Suggests tasks for the sites, then tasks for what goes along with them. Each command occurs once. */
function buildSuggestions(
  topDomains: readonly DomainScore[],
  { domainRules, companionGroups, suggestionLimit }: ChromeSuggestionPolicy,
): Suggestion[] {
  // Keyed by command, and the first to bring one keeps it. Sites come in order of score, so the
  // highest one gives a shared command its domain and address.
  const suggestions = new Map<string, Suggestion>();
  const add = (suggestion: Suggestion) => {
    if (!suggestions.has(suggestion.command)) suggestions.set(suggestion.command, suggestion);
  };

  for (const { domain, url, score } of topDomains) {
    // Only the first matching rule counts, so the order of the rules in the policy decides.
    const template = domainRules.find((rule) => matchesDomain(domain, rule))?.template;
    if (template) {
      add({ ...template, domain, score, contextUrl: normalizeSuggestionContextUrl(url, domain) });
    }
  }
  for (const group of companionGroups) {
    // A group joins in only if one of its domains already has a suggestion; a top site without a
    // rule doesn't bring it in. Suggestions added by earlier groups are looked at as well, so the
    // order of groups matters.
    const isWanted = [...suggestions.values()].some(({ domain }) => group.domains.includes(domain));
    if (isWanted) for (const companion of group.suggestions) add(companion);
  }
  // Cut last, so that companions, which were added after the sites, are the first to go.
  return [...suggestions.values()].slice(0, suggestionLimit);
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);
const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);
