import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import type { CookieControlsPatch } from '#shared/privacy/cookie-settings.ts';
import { startTestShell, type TestShell } from '#shell/testing/test-shell.ts';
import { startTestSite, type TestSite } from '#shell/testing/test-site.ts';
import type { PageView, Partition, ShellWindow } from '#shell/types/index.ts';
import { createCookieControls } from './cookies/cookie-controls.ts';
import { createTrackerCounts, hostOf } from './insight/tracker-counts.ts';
import { CREDENTIAL_INTERACTION, credentialInteractionScript } from './sign-in/credential-interaction.ts';
import { type AuthenticationSessions, createAuthenticationSessions } from './sign-in/journeys.ts';
import { attachCookieBlocking } from './trackers/attach-blocking.ts';

/** Every host of the web, as its proxy. */
let web: TestSite;
let started: TestShell;
let window: ShellWindow;
let view: PageView;
let partition: Partition;
let journeys: AuthenticationSessions;
const controls = createCookieControls();
const trackers = createTrackerCounts({ isBrowsablePage: () => true });
const breakage = vi.fn();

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
    '/login': (request, response) => {
      if (request.method === 'POST')
        return response.setHeader('content-type', 'text/html').end(`${request.headers.cookie}<script>
          const work = () => { for (const end = Date.now() + 2500; Date.now() < end; ); };
          addEventListener('load', () => setTimeout(work));</script>`);
      response.setHeader('set-cookie', ['_ga=needed', '_gid=forgotten', '_gid=; Max-Age=0']);
      response
        .setHeader('content-type', 'text/html')
        .end(
          '<title>Login</title><form method="post"><input><input type="password"><button>Sign in</button></form>',
        );
    },
    '/refused': (_, response) => response.writeHead(403, { 'set-cookie': '_ga=1' }).end('No'),
  });
  started = await startTestShell({}, { 'proxy-server': web.origin });
  const { shell } = started;
  window = await started.openWindow();
  partition = shell.partitions.get('web');
  view = await shell.views.create({
    window,
    partition: 'web',
    scripts: [credentialInteractionScript],
    visible: true,
    bounds: { x: 0, y: 0, width: 800, height: 500 },
  });
  journeys = createAuthenticationSessions(() => partition.cookies);
  shell.messages.handle(CREDENTIAL_INTERACTION, ({ view, frame }) =>
    journeys.credentialInteraction(view, frame),
  );
  journeys.observe(view);
  const blocking = attachCookieBlocking(partition, {
    controls,
    journeys,
    trackers,
    isBrowsablePage: () => true,
    pageHosts: () => [hostOf(view.state.url)],
    keepsConsentCookie: () => false,
    onSuspectedBreakage: breakage,
    onRemoved: () => {},
  });
  controls.onChange(blocking.follow);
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
    await vi.waitFor(() => expect(web.requests.some(({ url }) => url === '/loaded')).toBe(true));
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
  await vi.waitFor(async () => expect(await view.evaluate('document.cookie')).toBe('cart=3'));
});

test('a page that is refused after its cookies were withheld is told of, and no other', async () => {
  controls.update(STANDARD);
  await view.load(`${site('news')}/refused`);
  await vi.waitFor(() =>
    expect(breakage.mock.calls).toEqual([[view, 'news.localhost', 'navigation_denied']]),
  );
});

test('a page gets its withheld cookies back once the person signs in there', async () => {
  controls.update(STANDARD);
  await view.load(`${site('bank')}/login`);
  await vi.waitFor(async () => expect(await view.evaluate('document.cookie')).toBe(''));
  const type = async (field: string) => {
    await view.evaluate(`document.querySelector('${field}').focus()`);
    await view.press({ key: 'a' });
  };
  await type('input');
  expect(journeys.protectsDocument(view, view.state.url)).toBe(false);
  await type('[type=password]');
  await vi.waitFor(async () => expect(await view.evaluate('document.cookie')).toBe('_ga=needed'));
  await view.evaluate('document.forms[0].submit()');
  await vi.waitFor(async () => expect(await view.evaluate('document.body.innerText')).toBe('_ga=needed'));
  // The answer shows no field to sign in with, though it is busy at first.
  await vi.waitFor(() => expect(journeys.protectsDocument(view, view.state.url)).toBe(false));
});

test('a sign-in through another site works, and ends where it began', async () => {
  await using provider = await startProvider(`${site('shop')}/callback?state=s1`);
  controls.update(STRICT);
  const changes: boolean[] = [];
  const off = journeys.onChange(() => changes.push(journeys.origins(view).length > 0));
  await view.load(provider.authorization);
  const submit = async () => {
    const { url } = view.state;
    await view.evaluate(`document.querySelector('button').click()`);
    await vi.waitFor(() => expect(view.state.loading || view.state.url === url).toBe(false));
  };
  await view.evaluate(`for (const field of document.querySelectorAll('[required]')) field.value = 'ada'`);
  await submit();
  await submit();
  expect(view.state.url).toMatch(/callback.*code=/);
  await vi.waitFor(() => expect(changes.at(-1)).toBe(false));
  expect(changes[0]).toBe(true);
  off();
});

async function startProvider(callback: string) {
  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const issuer = `http://login.localhost:${(server.address() as AddressInfo).port}`;
  const { default: Provider } = await import('oidc-provider');
  const [redirect_uri = '', query] = callback.split('?');
  const provider = new Provider(issuer, {
    clients: [{ client_id: 'shop', client_secret: 'secret', redirect_uris: [redirect_uri] }],
    cookies: { keys: ['test'] },
  });
  server.on('request', provider.callback());
  const challenge = createHash('sha256').update('v'.repeat(43)).digest('base64url');
  const question = new URLSearchParams({
    client_id: 'shop',
    response_type: 'code',
    redirect_uri,
    scope: 'openid',
    code_challenge: challenge,
    code_challenge_method: 'S256',
  });
  return {
    authorization: `${issuer}/auth?${question}&${query}`,
    [Symbol.asyncDispose]: async () => server.close().closeAllConnections(),
  };
}
