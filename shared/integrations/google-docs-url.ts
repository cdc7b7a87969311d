// The addresses of a Google Doc. The host knows them too, without loading the reader.

import { textOf } from '../checks.ts';
import { SITE_URL_HOSTS } from '../policy/site-url-contract.ts';
import { oneLine } from '../text/one-line.ts';
import { parseSecureUrl } from '../web/web-url.ts';

const DOCUMENT_PATH = /^\/document\/(?:u\/\d+\/)?d\/([\w-]+)/i;

/** The id of the Google document at an address: the same for every account, tab and view in which it is open. */
export function googleDocumentId(value: unknown): string | null {
  const url = parseSecureUrl(value);
  return (url?.hostname === SITE_URL_HOSTS.docsHome && DOCUMENT_PATH.exec(url.pathname)?.[1]) || null;
}

export function isGoogleDocsDocumentUrl(value: unknown): boolean {
  return googleDocumentId(value) !== null;
}

/**
 * The address at which the document's text can be had. It keeps the account and the document's tab that the first one
 * names.
 */
export function googleDocsExportUrl(value: unknown, format: 'txt' | 'html' = 'txt'): string | null {
  if (!isGoogleDocsDocumentUrl(value)) return null;
  const { origin, pathname, searchParams } = new URL(textOf(value));
  const url = new URL(`${origin}${DOCUMENT_PATH.exec(pathname)?.[0]}/export?format=${format}`);
  for (const name of ['tab', 'authuser']) {
    const given = searchParams.get(name);
    if (given) url.searchParams.set(name, given);
  }
  return url.href;
}

/** The form in which two texts of a document are compared. */
export function collapseGoogleDocWhitespace(value: unknown): string {
  return oneLine(value);
}
