import { parseWebUrl } from '../web/web-url.ts';

export const BLANK_URL = 'about:blank';

/**
 * The form in which two web addresses of one page are equal: without fragment and trailing slash. The empty text for
 * anything that is no web address.
 */
export function comparableBrowserUrl(value: unknown): string {
  const url = parseWebUrl(value);
  if (!url) return '';
  url.hash = '';
  if (url.pathname !== '/') url.pathname = url.pathname.replace(/\/$/, '');
  return url.href;
}

export function isWebUrl(value: string): boolean {
  return parseWebUrl(value) !== null;
}

/** Whether it is written like the address of one of the application's own pages; there may be no such page. */
export function isInternalUrl(value: string): boolean {
  return /^orvanta:\/\//i.test(value);
}
