import { parse } from 'tldts';

import { plainHostname } from './web-url.ts';

/** What people call a site: "example" for www.example.com and for docs.example.co.uk. */
export function siteName(url: URL): string {
  const host = plainHostname(url);
  const { domainWithoutSuffix, isIp } = parse(host);
  if (isIp) return host;
  // Some sites are a suffix themselves, like gov.uk.
  return domainWithoutSuffix ?? host.split('.')[0] ?? '';
}
