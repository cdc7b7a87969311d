import { expect, test } from 'vitest';

import { discoveryDomain } from './discovery-domain.ts';
import { canonicalSiteHost, canonicalSiteKey } from './site-key.ts';

test.each([
  ['https://www.Example.com:443/a?b#c', 'https://example.com', 'example.com'],
  ['http://example.com:8080/', 'http://example.com:8080', 'example.com'],
  ['https://ada@example.com/', null, null],
  ['file:///a', null, null],
])('%s belongs to the site %s', (address, key, host) => {
  expect([canonicalSiteKey(address), canonicalSiteHost(address)]).toEqual([key, host]);
});

test.each([
  ['https://docs.shop.example.co.uk/', 'example.co.uk'],
  ['https://ada.github.io/', 'ada.github.io'],
  ['https://notes.ada.workers.dev/', 'ada.workers.dev'],
  ['https://github.io/', null],
  ['https://co.uk/', null],
  ['https://host.unknowntld/', null],
  ['https://93.184.216.34/', null],
  ['https://ada:secret@example.com/', null],
])('%s is on the registered domain %s', (address, domain) => {
  expect(discoveryDomain(address)).toBe(domain);
});
