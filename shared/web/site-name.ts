import { parse } from 'tldts';

import { plainHostname } from './web-url.ts';

/** What people call a site: "example" for www.example.com, docs.example.co.uk and example.github.io. */
export function siteName(url: URL): string {
  const host = plainHostname(url);
  const { domainWithoutSuffix, isIp } = parse(host, { allowPrivateDomains: true });
  if (isIp) return host;
  // Some sites are a suffix themselves, like github.io and gov.uk.
  return domainWithoutSuffix ?? parse(host).domainWithoutSuffix ?? host.split('.')[0] ?? '';
}
