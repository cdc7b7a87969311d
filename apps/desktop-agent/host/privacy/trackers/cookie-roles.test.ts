import { expect, test } from 'vitest';

import { classifyCookie } from './cookie-roles.ts';
import { isExpiring, traitsFromSetCookie } from './cookie-traits.ts';
import { classifyTracker } from './tracker-hosts.ts';

test.each([
  ['Stats.G.DoubleClick.net.', 'advertising'],
  ['notdoubleclick.net', undefined],
  ['hotjar.com', undefined],
  ['static.hotjar.com', 'analytics'],
])('%s is a tracker for %s', (host, category) => expect(classifyTracker(host)).toBe(category));

const login = { httpOnly: true, persistence: 'session' } as const;

test.each([
  [{ name: '_ga' }, 'analytics'],
  [{ name: '_ga_' }, ''],
  [{ name: '_ga_ABC' }, 'analytics'],
  [{ name: '_gallery' }, ''],
  [{ name: 'anything', domain: '.adnxs.com' }, 'advertising'],
  [{ name: 'sid', domain: 'shop.example', ...login }, 'functional'],
  [{ name: 'sid', domain: 'other.example', ...login }, ''],
])('on a page of shop.example, %j is %j', (cookie, role) =>
  expect(classifyCookie(cookie, 'www.shop.example')).toBe(role),
);

const NOW = Date.UTC(2030, 0, 1);

test.each([
  ['a=1; Max-Age=-1; Expires=Fri, 01 Jan 2100 00:00:00 GMT', true, 0],
  ['a=1; Expires=Fri, 01 Jan 2100 00:00:00 GMT; Max-Age=0', true, 0],
  ['a=1; Expires=soon', false, undefined],
  ['a=1; Max-Age=1.5', false, undefined],
  ['a=1; Expires=Thu, 03 Jan 2030 00:00:00 GMT', false, 2],
])('%s only forgets: %s', (setCookie, forgets, lifetimeDays) => {
  expect(isExpiring(setCookie, NOW)).toBe(forgets);
  expect(traitsFromSetCookie(setCookie, NOW).lifetimeDays).toBe(lifetimeDays);
});
