import { expect, test, vi } from 'vitest';

import type { OutgoingRequest, PageView } from '#shell/types/index.ts';
import { createCookieControls } from '../cookies/cookie-controls.ts';
import { createTrackerCounts } from '../insight/tracker-counts.ts';
import { createEmbeds } from './embeds.ts';
import { createRequestBlocking } from './request-blocking.ts';

/** Blocking as a page of shop.example meets it. */
function openPage({ strict = false, signingIn = false } = {}) {
  const view = { state: { closed: false, loading: false, url: 'https://shop.example/' } } as PageView;
  const controls = createCookieControls();
  controls.update({ enabled: true, blockCookies: { enabled: true, keepNecessary: !strict } });
  const deferHeaders = vi.fn();
  const trackers = createTrackerCounts({ isBrowsablePage: () => true });
  const blocking = createRequestBlocking({
    controls,
    journeys: {
      prepare: () => undefined,
      protectsRequest: () => signingIn,
      protectsCookie: () => false,
      deferHeaders,
      deferStoredCookie() {},
    },
    trackers,
    embeds: createEmbeds(),
    isBrowsablePage: () => true,
    onSuspectedBreakage() {},
  });
  const request = (host: string, headers: OutgoingRequest['headers'] = []): OutgoingRequest => ({
    id: 1,
    url: `https://${host}/path`,
    method: 'GET',
    type: 'image',
    view,
    frame: undefined,
    referrer: '',
    headers,
  });
  return { blocking, request, deferHeaders, trackers, view };
}

const COOKIES = 'login=1; _ga=2; theme=dark';
const KEPT = 'login=1; theme=dark';

test.each([
  ['the own site', 'cdn.shop.example', {}, KEPT],
  ['the own site, strictly', 'cdn.shop.example', { strict: true }, KEPT],
  ['another site', 'widget.example', {}, KEPT],
  ['another site, strictly', 'widget.example', { strict: true }, undefined],
  ['a social tracker', 'static.ads-twitter.com', {}, undefined],
  ['a sign-in', 'widget.example', { strict: true, signingIn: true }, COOKIES],
])('the cookies that go to %s', (_, host, how, sent) => {
  const { blocking, request } = openPage(how);
  const given = request(host, [
    ['Accept', '*/*'],
    ['cookie', COOKIES],
    ['dnt', '0'],
  ]);
  const change = blocking.beforeSend(given) as { headers: OutgoingRequest['headers'] } | undefined;
  const headers = change?.headers ?? given.headers;
  expect(headers.find(([name]) => /^cookie$/i.test(name))?.[1]).toBe(sent);
  if (change) expect(headers.filter(([name]) => /^dnt$/i.test(name))).toEqual([['DNT', '1']]);
});

test('a forget instruction passes, and is kept in its place among what was withheld', () => {
  const { blocking, request, deferHeaders } = openPage();
  const setCookies = ['_ga=1; Path=/', 'login=1', '_ga=; Max-Age=0'];
  expect(blocking.cookiesReceived(request('shop.example'), setCookies)).toEqual(['_ga=1; Path=/']);
  expect(deferHeaders.mock.lastCall?.[1]).toEqual(['_ga=1; Path=/', '_ga=; Max-Age=0']);
});

test('a request that the engine itself takes over to an encrypted connection counts once', () => {
  const { blocking, request, trackers, view } = openPage();
  const tracker = request('static.ads-twitter.com');
  const plain = { ...tracker, url: tracker.url.replace('https', 'http') };
  for (const sent of [plain, tracker, { ...tracker, id: 2 }]) blocking.beforeSend(sent);
  expect(trackers.of(view)).toMatchObject({ observed: 2, blocked: 0 });
});
