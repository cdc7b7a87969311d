import { expect, test } from 'vitest';

import { explicitWebsiteUrl, siteDomainFromUrl, sourceUrlMatchesDomain } from './source-url.ts';

test.each([
  ['https://WWW.www.Example.com/a', 'www.example.com'],
  ['http://127.0.0.1/', ''],
  ['http://0x7f000001/', ''],
  ['http://[::1]/', ''],
  ['http://localhost:3000', ''],
  ['ftp://example.com', ''],
  [undefined, ''],
])('%s belongs to the site "%s"', (address, domain) => {
  expect(siteDomainFromUrl(address)).toBe(domain);
});

test.each([
  ['https://docs.example.com/', ' .Example.com', true],
  ['https://example.com/', 'example.com', true],
  ['https://badexample.com/', 'example.com', false],
  ['https://example.com/', '.', false],
  ['example.com', 'example.com', false],
])('%s is on "%s": %s', (address, domain, expected) => {
  expect(sourceUrlMatchesDomain(address, domain)).toBe(expected);
});

test.each([
  ['look at example.com/a?b=1 please', 'https://example.com/a?b=1'],
  ['first shop.example.org then HTTP://Example.com/x, ok', 'http://example.com/x,'],
  ['I like example.com.', null],
  ['see https://localhost/ now', null],
  ['write to ada@example.com', null],
  [null, null],
])('"%s" names %s', (text, expected) => {
  expect(explicitWebsiteUrl(text)).toBe(expected);
});
