// Where the person has been: the navigation history, and the tabs closed lately.
import { removeSecretParameters } from '../secrets/secret-parameters.ts';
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
  readonly spaceId: string | null;
  /** It was the page of this task. */
  readonly taskOwnerId: string | null;
  /** Milliseconds since 1970. */
  readonly closedAt: number;
}

/** A web address as it may be kept and suggested: without login, secrets and sign-in codes. Else the empty text. */
export function safeHistoryUrl(value: unknown): string {
  const url = parseWebUrl(value);
  // Frames embedded in Google Workspace tell of their own navigations with these two; those are no visits.
  if (!url || (url.searchParams.has('_gfid') && url.searchParams.has('parent'))) return '';
  url.username = '';
  url.password = '';
  removeSecretParameters(url);
  return withoutHandoffFragment(url).href;
}
