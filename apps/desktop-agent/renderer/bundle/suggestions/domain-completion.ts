import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { WebsiteSuggestion } from '../../contracts/core/orvan-dialog.ts';

/** The host that the typed beginning surely stands for, or the empty text. */
export function domainCompletion(typed: string, first: WebsiteSuggestion | undefined): string {
  const text = typed.trim().toLowerCase();
  if (!first?.highConfidenceNavigation || !text || /[ @]/.test(text)) return '';
  const host = websiteHost(first.url);
  return host.startsWith(text) && host.length > text.length ? host : '';
}

/** The host of a web address without its "www.", or the empty text. */
function websiteHost(address: string): string {
  const url = parseWebUrl(address);
  return url ? plainHostname(url) : '';
}
