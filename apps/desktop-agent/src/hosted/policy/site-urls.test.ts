/*
 * Checks that page addresses come from the policy only while it is valid, and how search queries
 * are written into them.
 */
import { expect, test } from 'vitest';

import { openTestPolicy } from './open-test-policy.ts';
import { createSiteAddresses, siteSearchUrl } from './site-urls.ts';

test('the policy says where pages are, as long as it is valid', () => {
  const siteUrls = { webSearch: 'https://www.google.com/search?hl=en&q=old' };
  const policy = openTestPolicy({ siteUrls });
  const sites = createSiteAddresses(policy);
  // The old `q` is replaced and `hl` stays. The space becomes `+`, and `&` is escaped so that it
  // cannot start another parameter.
  expect(sites.googleSearchUrl('a b&c')).toBe('https://www.google.com/search?hl=en&q=a+b%26c');
  const { expiresAt } = policy.getDesktopProductPolicySnapshot();
  expect(sites.getSiteUrlSnapshot()).toEqual({ siteUrls, expiresAt });

  const unavailable = expect.objectContaining({
    code: 'PRODUCT_POLICY_UNAVAILABLE',
    message: 'Refresh navigation configuration before continuing.',
  });
  // The policy is still valid here but has no such address; below, the address is there but the
  // policy has run out. Both fail alike.
  expect(() => sites.siteUrl('calendarHome')).toThrow(unavailable);
  policy.clock.now = expiresAt;
  expect(() => sites.siteUrl('webSearch')).toThrow(unavailable);
  expect(sites.getSiteUrlSnapshot()).toBeNull();
});

test('a query may also stand at the end of an address', () => {
  // Unlike `URLSearchParams`, this encoding writes a space as `%20`. A slash becomes `%2F`, so the
  // query stays one path segment.
  expect(siteSearchUrl('https://music.example/search', 'a b')).toBe('https://music.example/search?q=a%20b');
  expect(siteSearchUrl('https://music.example/search', 'a/b', '/')).toBe(
    'https://music.example/search/a%2Fb',
  );
});
