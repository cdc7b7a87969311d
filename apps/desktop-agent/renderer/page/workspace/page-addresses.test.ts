/*
 * Checks under which key an address is remembered, and when a shown address counts as having
 * reached its destination.
 */
import { expect, it } from 'vitest';

import { browserViewKey, sameBrowserDestination } from './page-addresses.ts';

it.each([
  ['', 'about:blank'],
  ['https://www.Example.com/a?b', 'example.com'],
  ['https://mail.google.com/mail/u/1/#inbox', 'mail.google.com/mail/u/1'],
  ['https://app.slack.com/client/T01/C02', 'app.slack.com/client/t01'],
  ['file:///notes/a.pdf', 'file:///notes/a.pdf'],
  ['no address', 'no address'],
])('remembers the page for "%s" as "%s"', (address, key) => {
  expect(browserViewKey(address)).toBe(key);
});

// Paths are compared with a closing slash, so "/docs-old/" does not start with "/docs/". Two empty
// addresses don't match either, since neither parses as a URL.
it.each([
  ['https://a.example/', 'https://a.example/deep/page', true],
  ['https://a.example/docs/', 'https://a.example/docs', true],
  ['https://a.example/docs', 'https://a.example/docs-old', false],
  ['https://a.example/', 'https://b.example/', false],
  ['', '', false],
])('knows whether "%s" is reached at "%s"', (destination, shown, isReached) => {
  expect(sameBrowserDestination(destination, shown)).toBe(isReached);
});
