import { hasUserInfo, parseWebUrl, plainHostname } from './web-url.ts';

/** What the pages of one site have in common: scheme, host without `www.` and a port of its own; or null. */
export function canonicalSiteKey(value: unknown): string | null {
  const url = parseWebUrl(value);
  if (!url || hasUserInfo(url) || !plainHostname(url)) return null;
  return `${url.protocol}//${plainHostname(url)}${url.port && `:${url.port}`}`;
}

export function canonicalSiteHost(value: unknown): string | null {
  const key = canonicalSiteKey(value);
  return key && (URL.parse(key)?.hostname ?? null);
}
