// Where the person has been: the navigation history, and the tabs closed lately.
import { withoutHandoffFragment } from '../web/handoff-fragment.ts';
import { parseWebUrl } from '../web/web-url.ts';

export interface NavigationHistoryEntry {
  /** Without login and secrets; see `safeHistoryUrl`. */
  readonly url: string;
  /** May be empty. */
  readonly title: string;
  readonly visitCount: number;
  /** ISO 8601. */
  readonly lastVisitedAt: string;
  readonly faviconUrl?: string;
}

/** An entry that a search found. Without an icon of its own it has that of its site. */
export interface HistoryMatch extends NavigationHistoryEntry {
  readonly source: 'history';
}

export interface RecentlyClosedEntry {
  /** What `reopenRecentlyClosed` takes; 0 is the tab closed last. */
  readonly index: number;
  readonly title: string;
  readonly url: string;
}

const SENSITIVE_KEYS = new Set([
  'access_token',
  'auth',
  'code',
  'id_token',
  'otp',
  'password',
  'secret',
  'token',
]);

/** A web address as it may be kept and suggested: without login, secrets and sign-in codes. Else the empty text. */
export function safeHistoryUrl(value: unknown): string {
  const url = parseWebUrl(value);
  // Frames embedded in Google Workspace tell of their own navigations with these two; those are no visits.
  if (!url || (url.searchParams.has('_gfid') && url.searchParams.has('parent'))) return '';
  url.username = '';
  url.password = '';
  for (const key of [...url.searchParams.keys()]) if (isSensitive(key)) url.searchParams.delete(key);
  if (url.hash) url.hash = withoutSecrets(url.hash.slice(1));
  return withoutHandoffFragment(url).href;
}

const isSensitive = (key: string) => SENSITIVE_KEYS.has(key.toLowerCase());

/** A fragment may be a list of pairs, or a path with such a list behind it. A bare word is only a place on the page. */
function withoutSecrets(fragment: string): string {
  const isSecret = (pair: string) =>
    pair.includes('=') && [...new URLSearchParams(pair).keys()].some(isSensitive);
  const [, path = '', list = ''] = /^([^?=]*\?)?(.*)$/s.exec(fragment) ?? [];
  const pairs = list.split('&');
  const kept = pairs.filter((pair) => !isSecret(pair));
  if (kept.length === pairs.length) return fragment;
  return kept.length > 0 ? `${path}${kept.join('&')}` : path.slice(0, -1);
}
