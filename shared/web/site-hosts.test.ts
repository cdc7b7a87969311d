import { expect, test } from 'vitest';
import { isSameSite } from './registrable-site.ts';
import { findRule, normalizeHost, siteOf } from './site-hosts.ts';

test.each([
  ['Shop.Example.', 'shop.example'],
  ['https://shop.example/cart', 'shop.example'],
  ['localhost', 'localhost'],
  ['https://me@shop.example', ''],
  ['shop.example:8080', ''],
  ['https://shop.example:8080', ''],
  ['ftp://shop.example', ''],
  ['intranet', ''],
  [`${'a'.repeat(293)}.example`, ''],
  [undefined, ''],
])('%j is kept as the host %j', (typed, host) => expect(normalizeHost(typed)).toBe(host));

test.each([
  ['https://shop.example:8443/cart', 'shop.example'],
  ['http://127.0.0.1:8080/', '127.0.0.1'],
  ['shop.example', 'shop.example'],
  ['shop.example:8443', ''],
  ['ftp://shop.example/', ''],
  ['http://intranet/', ''],
])('a page at %j belongs to %j', (address, host) => expect(siteOf(address)).toBe(host));

test('the rule of the nearest domain counts, and none of a domain that only ends alike', () => {
  const rules = ['example.org', 'shop.example.org'];
  expect(findRule(rules, 'a.b.shop.example.org')).toBe('shop.example.org');
  expect(findRule(rules, 'news.example.org')).toBe('example.org');
  expect(findRule(rules, 'myexample.org')).toBe('');
});

test.each([
  ['a.example.co.uk', 'b.example.co.uk', true],
  ['one.github.io', 'other.github.io', false],
  ['10.0.0.1', '10.0.0.1', true],
  ['10.0.0.1', '11.0.0.1', false],
  ['', '', false],
])('%s and %s are one site: %s', (one, other, same) => expect(isSameSite(one, other)).toBe(same));
