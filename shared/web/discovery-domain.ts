import { parse } from 'tldts';

import { hasUserInfo, parseWebUrl } from './web-url.ts';

/**
 * The domain that somebody registered for a site, or null. Sites below a shared hosting domain have none:
 * their neighbours belong to others.
 */
export function discoveryDomain(value: unknown): string | null {
  const url = parseWebUrl(value);
  if (!url || hasUserInfo(url)) return null;
  const { domain, isIcann, isIp } = parse(url.hostname, { allowPrivateDomains: true });
  return isIcann && !isIp ? domain : null;
}
