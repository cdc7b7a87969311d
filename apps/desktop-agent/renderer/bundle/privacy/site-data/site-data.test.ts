import { expect, test } from 'vitest';
import { cookieExpiryLabel, siteInsightText, trackerRequestSummary } from './site-data-texts.ts';

test.each([
  [cookieExpiryLabel(-12 * 3_600_000, 0), 'Expires today'],
  [cookieExpiryLabel(-36 * 3_600_000, 0), 'Expired'],
  [cookieExpiryLabel(60 * 86_400_000, 0), 'Expires in 2 months'],
  [cookieExpiryLabel(720 * 86_400_000, 0), 'Expires in 2 years'],
  [trackerRequestSummary({ count: 3, blocked: 5 }), '3 requests · blocked'],
  [trackerRequestSummary({ count: 4, blocked: 1 }), '4 requests · 1 blocked'],
  [
    siteInsightText({ kind: 'storage', cookies: 1, localStorage: 2 })?.detail,
    'We detected 1 cookie and 2 local storage entries on this website.',
  ],
])('words: %s', (text, expected) => expect(text).toBe(expected));
