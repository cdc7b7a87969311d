import { isWithinDomain, parseWebUrlWithoutLogin, plainHostname } from './web-url.ts';

/**
 * The address that a suggestion may carry: without login, query and fragment, and on the site that it names.
 * Without an address, that site's front page.
 */
export function normalizeSuggestionContextUrl(value: unknown, domain = ''): string | null {
  const url = parseWebUrlWithoutLogin(value || `https://${domain}/`);
  const expected = domain.toLowerCase().replace(/^www\./, '');
  if (!url || (expected && !isWithinDomain(plainHostname(url), expected))) return null;
  return Object.assign(url, { search: '', hash: '' }).href;
}
