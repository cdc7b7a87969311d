import type { IncomingMessage } from 'node:http';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import type { CookieControlsPatch } from '#shared/privacy/cookie-settings.ts';
import { startTestShell, type TestShell } from '#shell/testing/test-shell.ts';
import { startTestSite, type TestSite } from '#shell/testing/test-site.ts';
import type { PageView, Partition, ShellWindow } from '#shell/types/index.ts';
import { createCookieControls } from '../cookies/cookie-controls.ts';
import { createTrackerCounts, hostOf } from '../insight/tracker-counts.ts';
import { createAuthenticationSessions } from '../sign-in/journeys.ts';
import { attachCookieBlocking } from './attach-blocking.ts';

/** Every host of the web, as its proxy. */
let web: TestSite;
let started: TestShell;
let window: ShellWindow;
let view: PageView;
let partition: Partition;
const controls = createCookieControls();
const trackers = createTrackerCounts({ isBrowsablePage: () => true });
const breakage = vi.fn();

const WAIT = { timeout: 30_000 };
const STANDARD = { enabled: true } satisfies CookieControlsPatch;
const STRICT = {
  enabled: true,
  blockCookies: { enabled: true, keepNecessary: false },
} satisfies CookieControlsPatch;
const ALLOWED = {
  enabled: true,
  blockCookies: { enabled: true, allowedSites: ['shop.localhost'] },
} satisfies CookieControlsPatch;

beforeAll(async () => {
  web = await startTestSite({
    '/shop': (_, response) => {
      response.setHeader('set-cookie', ['session=1; HttpOnly', '_ga=1; Path=/']);
      response.setHeader('content-type', 'text/html').end(`<!doctype html><title>Shop</title>
        <script>document.cookie = '_fbp=script; path=/'; document.cookie = 'cart=3; path=/'</script>
        <img src="http://stats.scorecardresearch.com/pixel"><img src="http://static.ads-twitter.com/pixel">
        <img src="/picture">
        <script>addEventListener('load', () => fetch('/loaded'))</script>`);
    },
    '/refused': (_, response) => response.writeHead(403, { 'set-cookie': '_ga=1' }).end('No'),
  });
  started = await startTestShell({}, { 'proxy-server': web.origin });
  const { shell } = started;
  window = await shell.windows.open({ title: 'Test', page: { partition: 'ui' } });
  partition = shell.partitions.get('web');
  view = await shell.views.create({ window, partition: 'web' });
  const journeys = createAuthenticationSessions(() => partition.cookies);
  journeys.observe(view);
  attachCookieBlocking(partition, {
    controls,
    journeys,
    trackers,
    isBrowsablePage: () => true,
    pageHosts: () => [hostOf(view.state.url)],
    keepsConsentCookie: () => false,
    onSuspectedBreakage: breakage,
    trace: () => {},
  });
});
afterAll(async () => {
  await started?.[Symbol.asyncDispose]();
  await web?.[Symbol.asyncDispose]();
});
beforeEach(async () => {
  controls.update({
    enabled: false,
    blockCookies: { enabled: false, keepNecessary: true, allowedSites: [] },
  });
  await partition.clearData();
});

/** A site of its own that needs no proxy, and whose cookies may be secure ones. */
const site = (name: string) => web.origin.replace('127.0.0.1', `${name}.localhost`);

/** Loads the page twice, and gives the headers of the second time's requests by host and path. */
async function visit(patch: CookieControlsPatch): Promise<Record<string, IncomingMessage['headers']>> {
  controls.update(patch);
  for (const _ of ['first', 'again']) {
    (web.requests as IncomingMessage[]).length = 0;
    await view.load(`${site('shop')}/shop`);
    await vi.waitFor(() => expect(web.requests.some(({ url }) => url === '/loaded')).toBe(true), WAIT);
  }
  return Object.fromEntries(
    web.requests.map(({ url = '', headers }) => {
      const { hostname, pathname } = new URL(url, `http://${headers.host}`);
      return [hostname + pathname, headers];
    }),
  );
}

test.each([
  {
    when: 'without blocking',
    patch: {},
    blocked: 0,

    own: 'session=1; _ga=1; _fbp=script; cart=3',
  },
  { when: 'at the standard level', patch: STANDARD, blocked: 1, own: 'session=1; cart=3' },
  { when: 'at the strict level', patch: STRICT, blocked: 2, own: 'session=1; cart=3' },
  {
    when: 'to a site that keeps its cookies',
    patch: ALLOWED,
    blocked: 0,

    own: 'session=1; _ga=1; _fbp=script; cart=3',
  },
])('what a page sends $when', async ({ patch, blocked, own }) => {
  const seen = await visit(patch);
  expect('stats.scorecardresearch.com/pixel' in seen).toBe(blocked < 1);
  expect('static.ads-twitter.com/pixel' in seen).toBe(blocked < 2);
  expect(seen['shop.localhost/loaded']?.cookie).toBe(own);
  expect(seen['shop.localhost/picture']?.['sec-gpc']).toBe(blocked ? '1' : undefined);
  expect(trackers.of(view)).toMatchObject({ observed: 2, blocked });
});

test('a tracking cookie that a script wrote is removed, and the others stay', async () => {
  controls.update(STANDARD);
  await view.load('http://shop.test/');
  await view.evaluate(`document.cookie = '_ga=1'; document.cookie = 'cart=3'`);
  await vi.waitFor(async () => expect(await view.evaluate('document.cookie')).toBe('cart=3'), WAIT);
});

test('a page that is refused after its cookies were withheld is told of, and no other', async () => {
  controls.update(STANDARD);
  await view.load(`${site('news')}/refused`);
  await vi.waitFor(
    () => expect(breakage.mock.calls).toEqual([[view, 'news.localhost', 'navigation_denied']]),
    WAIT,
  );
});
