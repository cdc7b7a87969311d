import { parse } from 'tldts';

import { plainHostname } from './web-url.ts';

/**
 * What people call a site: "example" for www.example.com, docs.example.co.uk and example.github.io. Below a shared
 * hosting domain it is what comes first, for an account's name may follow.
 */
export function siteName(url: URL): string {
  const host = plainHostname(url);
  const [first = ''] = host.split('.');
  const { isIp, isPrivate, domain } = parse(host, { allowPrivateDomains: true });
  if (isIp) return host;
  if (isPrivate && domain) return first;
  // Some sites are a suffix themselves, like gov.uk.
  return parse(host).domainWithoutSuffix ?? first;
}
