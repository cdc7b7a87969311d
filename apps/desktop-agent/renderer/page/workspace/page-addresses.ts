// Rules for the addresses of the pages that tabs show.
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import type { TabState } from '#shared/tabs/pages.ts';
import { plainHostname } from '#shared/web/web-url.ts';

/** Sites that keep an account or a workspace in their path: each has a page of its own. */
const ACCOUNT_PATHS = new Map([
  ['mail.google.com', /^\/mail\/u\/[^/]+/i],
  ['app.slack.com', /^\/client\/[^/]+/],
]);

/** The name under which the page for an address is remembered. One page serves a whole site. */
export function browserViewKey(address: string): string {
  if (!address || address === BLANK_URL) return BLANK_URL;
  const url = URL.parse(address);
  if (!url) return address;
  const host = plainHostname(url).toLowerCase();
  const account = ACCOUNT_PATHS.get(host)?.exec(url.pathname)?.[0] ?? '';
  // Local files have no site in common.
  return host ? host + account.toLowerCase() : address;
}

/** The address to show for a page: the one being opened, as long as the page is still blank. */
export function browserUrlForState(state: Partial<Pick<TabState, 'url' | 'loading'>>, fallback = ''): string {
  const url = state.url ?? '';
  const isBlank = url === '' || url === BLANK_URL;
  return state.loading && isBlank && isWebUrl(fallback) ? fallback : url;
}

/** Whether `shown` is the destination, or a page below it. */
export function sameBrowserDestination(destination: string, shown: string): boolean {
  const [wanted, there] = [URL.parse(destination), URL.parse(shown)];
  if (!wanted || wanted.origin !== there?.origin) return false;
  return `${there.pathname}/`.startsWith(`${wanted.pathname.replace(/\/$/, '')}/`);
}

/** The address of a command "open ADDRESS"; the empty text for any other command. */
export function urlFromOpenCommand(command: string | undefined): string {
  return /^open\s+(https?:\/\/\S+)$/i.exec(command?.trim() ?? '')?.[1] ?? '';
}
