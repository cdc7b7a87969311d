import { parse } from 'tldts';

import { hasUserInfo, parseWebUrl } from './web-url.ts';

/**
 * The domain that belongs to a site's owner, or null. Below a shared hosting domain, such as `github.io`, that is each
 * customer's own name.
 */
export function discoveryDomain(value: unknown): string | null {
  const url = parseWebUrl(value);
  if (!url || hasUserInfo(url)) return null;
  const { domain, isIcann, isPrivate, isIp } = parse(url.hostname, { allowPrivateDomains: true });
  return (isIcann || isPrivate) && !isIp ? domain : null;
}
