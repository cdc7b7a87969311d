// Which places to offer for the beginning of a website, and in what order.
import { hasEveryWord, plainLetters } from '#shared/text/every-word.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { WebsiteSource, WebsiteSuggestion } from '../../contracts/core/orvan-dialog.ts';

export interface WebsiteCandidate {
  readonly source: WebsiteSource;
  readonly url: string;
  readonly title?: string;
  readonly faviconUrl?: string;
  readonly pageId?: string;
  /** Further names of an open tab's site. */
  readonly matchLabels?: readonly string[];
  /**
   * Each visit adds 18 points up to 240, so from the 14th on further visits change nothing.
   */
  readonly visitCount?: number;
  readonly lastVisitedAt?: string;
}

export interface RankedWebsite extends WebsiteCandidate {
  /**
   * True for a typed address and for a match of at least 2000 before any penalty. Only such a row
   * lets the typed text be completed to its host.
   */
  readonly highConfidenceNavigation: boolean;
}

export interface RankingRequest {
  readonly query: string;
  readonly candidates?: readonly WebsiteCandidate[];
  readonly directSuggestion?: WebsiteCandidate | null;
  readonly searchSuggestion?: WebsiteCandidate | null;
  /**
   * Counts all rows, the search among them. Zero or nothing means five, and a negative number
   * still gives one row.
   */
  readonly limit?: number;
  readonly now?: number;
}

interface Placed {
  readonly item: WebsiteCandidate;
  readonly hostname: string;
  readonly highConfidence: boolean;
}

interface Scored extends Placed {
  /** How well the text fits, without what is known of the user's habits. */
  readonly matchScore: number;
  /**
   * The match with bonus, visits and recency added. It decides only between candidates with equal
   * matchScore that are both tabs or both not, so habits never lift a weaker match over a better
   * one.
   */
  readonly score: number;
}

/**
 * Compared with whole parts of the path: "/login" is a sign-in page, "/logins" isn't.
 */
const SIGN_IN_SEGMENTS = ['auth', 'authorize', 'login', 'signin', 'sign-in'];
const SIGN_IN_END_SEGMENTS = ['callback', 'login-success', 'oauth', 'oauth2', 'logout'];
/**
 * The whole name must match, in upper or lower case. Only "utm_" stands for every name that begins
 * with it.
 */
const TRACKING_PARAMETER =
  /^(utm_.*|gclid|gbraid|wbraid|gad_source|dclid|fbclid|msclkid|yclid|twclid|mc_cid|mc_eid|igshid|srsltid|_hsenc|_hsmi|mkt_tok)$/is;
const SOURCE_BONUS = new Map<WebsiteSource, number>([
  ['saved app', 180],
  ['app', 180],
  ['bookmark', 150],
  ['imported history', 40],
]);
/**
 * All pages of these hosts share one key, so they get a single row, open tabs excepted.
 */
const SERVICE_KEYS = new Map([
  ['mail.google.com', 'service:gmail'],
  ['gmail.com', 'service:gmail'],
  ['calendar.google.com', 'service:google-calendar'],
]);
const MOST_ROWS_OF_A_HOST = 3;
/** A tab that fits this well stands before the search. */
const WORD_OF_A_TITLE = 950;
const HOUR_MS = 3_600_000;

let words: Intl.Segmenter | undefined;

/** The tab or the page that the text surely means, then the search, then the rest by how well they fit. */
export function rankWebsiteSuggestions(request: RankingRequest): RankedWebsite[] {
  const { candidates = [], directSuggestion, searchSuggestion, limit, now = Date.now() } = request;
  const query = request.query.trim().toLowerCase();
  const direct = parseWebUrl(directSuggestion?.url);
  const sorted = candidates
    .flatMap((item, index) => scoreWebsiteCandidate(item, query, index, now, direct?.href) ?? [])
    .sort((a, b) => b.matchScore - a.matchScore || Number(isTab(b)) - Number(isTab(a)) || b.score - a.score);

  // With a typed address only a tab at exactly that address wins. Otherwise it must be among the
  // best matches of all: a tab with 950 loses its place at the top when a page from the history
  // has 2000.
  const wins = (tab: Scored) =>
    direct
      ? addressOf(tab) === direct.href
      : tab.matchScore >= WORD_OF_A_TITLE && tab.matchScore === sorted[0]?.matchScore;
  const head: Placed[] = query ? sorted.filter((scored) => isTab(scored) && wins(scored)) : [];
  const won = new Set(head.map(addressOf));
  // Visits to the address of a winning tab go, since the tab stands for them. Without a winner
  // this is `sorted` itself, which the splice below shortens, so `wins` must not be called after
  // that.
  const rest = won.size > 0 ? sorted.filter((scored) => !won.has(addressOf(scored))) : sorted;

  // A typed address leads only if no tab has won. A file has no web address to parse, hence the
  // separate test and the empty hostname.
  if (head.length === 0 && directSuggestion && (direct || directSuggestion.url.startsWith('file:')))
    head.push({
      item: directSuggestion,
      hostname: direct ? plainHostname(direct) : '',
      highConfidence: true,
    });
  else if (head.length === 0 && rest[0]?.highConfidence) head.push(...rest.splice(0, 1));
  // Comes after the sure match, or first if there is none.
  if (searchSuggestion) head.push({ item: searchSuggestion, hostname: '', highConfidence: false });
  // The head goes first because the first row with a key is the one that stays.
  return withoutRepeats([...head, ...rest], Math.max(1, limit || 5));
}

/** Null for what doesn't fit the text, and for the last steps of a sign-in, to which nobody wants to return. */
function scoreWebsiteCandidate(
  item: WebsiteCandidate,
  query: string,
  index: number,
  now: number,
  directAddress?: string,
): Scored | null {
  const url = parseWebUrl(item.url);
  const segments = url?.pathname.toLowerCase().split('/') ?? [];
  if (!url || segments.some((segment) => SIGN_IN_END_SEGMENTS.includes(segment))) return null;
  // A tab at the typed address gets the full value even if the text itself wouldn't match it.
  const tier = isTab({ item }) && url.href === directAddress ? 2200 : matchTier(item, url, query);
  if (tier === 0) return null;

  // Takes a host match from 2000 to 1300: behind other such hosts, but still before a title that
  // begins with the text at 1050.
  const penalty = segments.some((segment) => SIGN_IN_SEGMENTS.includes(segment)) ? 700 : 0;
  const visits = Math.min(240, 18 * Math.max(0, item.visitCount ?? 0));
  // A missing or unreadable date gives NaN here. A date in the future counts as now.
  const hours = Math.max(0, now - Date.parse(item.lastVisitedAt ?? '')) / HOUR_MS;
  // Falls from 140 for a visit just now to 0 after 127 hours, as log2(128) is 7. The last zero
  // replaces NaN, which would make the comparison in the sort meaningless.
  const recency = Math.max(0, 140 - 20 * Math.log2(hours + 1)) || 0;
  const matchScore = tier - penalty;
  return {
    item,
    hostname: plainHostname(url),
    highConfidence: tier >= 2000,
    matchScore,
    score: matchScore + (SOURCE_BONUS.get(item.source) ?? 0) + visits + recency - index / 1000,
  };
}

/** Candidates with the same key are one place. */
function websiteSuggestionKey({ source, url: address }: WebsiteCandidate): string {
  if (source === 'search') return `search:${address}`;
  // Rows for its copies couldn't be told apart.
  if (source === 'open tab') return `tab:${address}`;
  // With tracking parameters and a closing slash removed, "/x/" and "/x?gclid=1" have the same key
  // as "/x".
  const url = withoutTracking(address);
  if (!url) return address;
  return (
    SERVICE_KEYS.get(plainHostname(url)) ??
    url.origin + url.pathname.replace(/\/$/, '') + url.search + url.hash
  );
}

/** The host that the typed beginning surely stands for, or the empty text. */
export function domainCompletion(typed: string, first: WebsiteSuggestion | undefined): string {
  const text = typed.trim().toLowerCase();
  const url = parseWebUrl(first?.url);
  // A blank or an @ can't be part of a host name, so such text isn't the beginning of one.
  if (!url || !first?.highConfidenceNavigation || !text || /[ @]/.test(text)) return '';
  const host = plainHostname(url);
  return host.startsWith(text) && host.length > text.length ? host : '';
}

const isTab = ({ item }: Pick<Placed, 'item'>) => item.source === 'open tab';
const addressOf = ({ item }: Placed) => parseWebUrl(item.url)?.href;

/**
 * Goes from the strongest kind of match to the weakest and returns at the first that fits, so the
 * order of the tests matters. From 2000 on a match counts as sure; 0 drops the candidate.
 */
function matchTier(item: WebsiteCandidate, url: URL, query: string): number {
  // Nothing is typed yet: all are equal, and tabs, bonus, visits and recency decide.
  if (!query) return 100;
  const plain = (text: string) => plainLetters(text.trim());
  // A host is another one without the marks on its letters.
  const host = plainHostname(url);
  const wanted = plain(query);
  const labels = isTab({ item }) ? (item.matchLabels ?? []).map(plain) : [];
  const texts = [plain(item.title ?? ''), ...labels].filter((text) => text.includes(wanted));

  if (host === query || labels.includes(wanted)) return 2200;
  if (host.startsWith(query)) return 2000;
  // Begins a later part of the host, as "tide" does in "my-tide.example". That is a good match but
  // not a sure one.
  if (host.split(/[.-]/).some((part) => part.startsWith(query))) return 1600;
  if (texts.some((text) => text.startsWith(wanted))) return 1050;
  if (texts.some((text) => beginsAWord(text, wanted))) return WORD_OF_A_TITLE;
  if (host.includes(query)) return 850;
  if (texts.length > 0) return 600;
  if (url.href.toLowerCase().includes(query)) return 350;
  // The last chance: the words may stand in any order, spread over title, labels and address.
  return hasEveryWord([item.title, ...labels, url.href].join(' '), query) ? 200 : 0;
}

/**
 * In "The tides" the text "tide" is found at 4, where the word "tides" begins. In "Yuletide" it is
 * also at 4, but that word begins at 0, so it doesn't count.
 */
function beginsAWord(text: string, query: string): boolean {
  // Made at the first use and kept for all later calls.
  words ??= new Intl.Segmenter(undefined, { granularity: 'word' });
  const segments = words.segment(text);
  for (let at = text.indexOf(query); at >= 0; at = text.indexOf(query, at + 1)) {
    const word = segments.containing(at);
    if (word?.isWordLike && word.index === at) return true;
  }
  return false;
}

function withoutRepeats(list: readonly Placed[], limit: number): RankedWebsite[] {
  const isTyped = ({ item }: Placed) => item.source === 'direct' || item.source === 'search';
  const keys = new Set<string>();
  const hosts: string[] = [];
  const rows: RankedWebsite[] = [];

  /** A page known with and without tracking parameters is offered without. */
  function cleanAddress(placed: Placed): string {
    // Takes the shorter address only if another entry of the list has it; otherwise the row keeps
    // its own, parameters included. So "?id=1&UTM_source=x" is offered as "?id=1" when both are
    // known. What was typed stays as it is.
    const clean = withoutTracking(placed.item.url)?.href;
    if (isTyped(placed) || clean === addressOf(placed)) return placed.item.url;
    return (list.find((other) => !isTyped(other) && addressOf(other) === clean) ?? placed).item.url;
  }

  for (const placed of list) {
    const key = websiteSuggestionKey(placed.item);
    // Counts only rows that were taken, so skipped repeats use up none of the three places.
    const isHostFull = hosts.filter((host) => host === placed.hostname).length >= MOST_ROWS_OF_A_HOST;
    if (!key || keys.has(key) || isHostFull) continue;
    keys.add(key);
    hosts.push(placed.hostname);
    rows.push({ ...placed.item, url: cleanAddress(placed), highConfidenceNavigation: placed.highConfidence });
    if (rows.length >= limit) break;
  }
  return rows;
}

/** The other parameters stay exactly as they are written. */
function withoutTracking(address: string): URL | null {
  const url = parseWebUrl(address);
  if (!url?.search) return url;
  const pairs = url.search.slice(1).split('&');
  // The name is decoded just for the test. The pair itself is kept as it was written.
  const kept = pairs.filter(
    (pair) => !TRACKING_PARAMETER.test([...new URLSearchParams(pair).keys()][0] ?? ''),
  );
  if (kept.length < pairs.length) url.search = kept.join('&');
  return url;
}
