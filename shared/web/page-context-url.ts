import { hasUserInfo, parseWebUrl } from './web-url.ts';

/** The address of a page that a request may be about, or the empty text. */
export function pageContextUrl(value: unknown): string {
  const url = parseWebUrl(value);
  if (!url) return localPageUrl(value);
  return hasUserInfo(url) ? '' : url.href;
}

/** The address of a page or PDF on this machine, or the empty text. It names an open document and opens no other. */
export function localPageUrl(value: unknown): string {
  const url = URL.parse(String(value ?? ''));
  if (url?.protocol !== 'file:' || url.host !== '' || hasUserInfo(url)) return '';
  return /\.(?:html?|xhtml|pdf)$/i.test(decoded(url.pathname)) ? url.href : '';
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return '';
  }
}

/** The address of a page as the user sees it. A tab loads a local file from the host's file server. */
export function shownPageUrl(loadedUrl: string): string {
  const path = /^https?:\/\/file-[0-9a-f]{32}\.localhost(\/.*)$/s.exec(loadedUrl)?.[1];
  return path ? `file://${path}` : loadedUrl;
}
