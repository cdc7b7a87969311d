import { isWithinDomain, parseWebUrl, plainHostname } from './web-url.ts';

/** The domain a page came from, or the empty text for addresses that belong to no site. */
export function siteDomainFromUrl(value: unknown): string {
  const url = parseWebUrl(value);
  const domain = url ? plainHostname(url) : '';
  return domain.includes('.') && !/^\d+(?:\.\d+){3}$/.test(domain) ? domain : '';
}

/** Whether the address is on the domain or below it. */
export function sourceUrlMatchesDomain(value: unknown, domain: unknown): boolean {
  const expected = String(domain ?? '')
    .trim()
    .toLowerCase()
    .replace(/^\./, '');
  const host = URL.parse(String(value ?? ''))?.hostname.toLowerCase();
  return expected !== '' && host !== undefined && isWithinDomain(host, expected);
}

/** The first web address that a person wrote in a text, with or without its scheme, or null. */
export function explicitWebsiteUrl(value: unknown): string | null {
  const text = String(value ?? '').trim();
  const address = text.match(/https?:\/\/\S+/i)?.[0] ?? bareAddress(text);
  const url = parseWebUrl(address);
  return url?.hostname.includes('.') ? url.href : null;
}

function bareAddress(text: string): string | null {
  const found = text.match(/(?:^|\s)((?:[a-z0-9-]+\.)+[a-z]{2,}(?:\/\S*)?)(?!\S)/i);
  return found ? `https://${found[1]}` : null;
}
