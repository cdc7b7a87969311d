import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { membersOf } from '#shared/checks.ts';
import type { ConsentQuestion } from '#shared/privacy/consent.ts';
import { startTestShell, type TestShell } from '#shell/testing/test-shell.ts';
import { startTestSite, type TestSite } from '#shell/testing/test-site.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import { judgeConsentPrompt } from '../../../../../services/hosted/privacy/consent-by-labels.ts';
import {
  CONSENT_BANNERS,
  type ConsentBanner,
  consentBanners,
  pageWithBanner,
} from '../../../../../tests/peers/consent-banners.ts';
import type { Tab, TabEvents } from '../../tabs/contract.ts';
import { createCookieControls } from '../cookies/cookie-controls.ts';
import { createAuthenticationSessions } from '../sign-in/journeys.ts';
import { createConsent } from './consent.ts';
import { createCookieAgentRecords } from './memory/records.ts';

let started: TestShell;
let window: ShellWindow;
let web: TestSite;
const controls = createCookieControls();
const records = createCookieAgentRecords();
const listeners = new Map<string, ((event: object) => unknown)[]>();
const finished = vi.fn();
const chooseControl = vi.fn(async (facts: ConsentQuestion) => {
  const signal = new AbortController().signal;
  const unsure = { status: 503, error: { message: 'No model' } };
  const reply = await judgeConsentPrompt(
    { operation: 'chooseCookieConsentControl', facts, signal },
    () => unsure,
  );
  return 'result' in reply ? membersOf(reply.result).data : null;
});

const MENU = `<!doctype html><title>Menu</title><p>Nothing is asked here.
  <div onclick="document.title = 'Pressed'"><button>Accept all</button><button>Reject all</button></div>`;

beforeAll(async () => {
  const pages: Record<string, string> = { '/menu': MENU };
  if (consentBanners)
    for (const banner of CONSENT_BANNERS) pages[`/${banner}`] = await pageWithBanner(banner);
  web = await startTestSite({
    ...pages,
    '/framed': (request, response) => {
      const frame = `http://consent.localhost:${request.socket.localPort}/vanilla`;
      response.setHeader('content-type', 'text/html');
      response.end(`<title>Framed</title><iframe src="${frame}" style="width: 800px; height: 500px">`);
    },
  });
  started = await startTestShell();
  const { shell } = started;
  window = await shell.windows.open({ title: 'Test', page: { partition: 'ui' } });
  const signIns = createAuthenticationSessions((name) => shell.partitions.get(name).cookies);
  createConsent({
    controls,
    signIns,
    notice: { watch: () => () => {}, answered: () => {}, finished },
    partitions: shell.partitions,
    chooseControl,
    profileRecords: () => records,
  }).watch({
    on(name, listener) {
      listeners.set(name, [...(listeners.get(name) ?? []), listener as (event: object) => unknown]);
      return () => {};
    },
    emit() {},
  } satisfies TabEvents);
  controls.update({ enabled: true });
});
afterAll(async () => {
  await started?.[Symbol.asyncDispose]();
  await web?.[Symbol.asyncDispose]();
});

/** A tab on a site of its own. `visit` settles when the agent is done with the page. */
async function openSite(name: string) {
  const view = await started.shell.views.create({
    window,
    partition: 'web',
    visible: true,
    bounds: { x: 0, y: 0, width: 900, height: 600 },
  });
  // Banners leave with an animation, which waits while nobody sees them.
  await view.keepRendering();
  const tab = { view, partition: 'web' } as Partial<Tab> as Tab;
  const tell = (event: string) => {
    for (const listener of listeners.get(event) ?? []) void listener({ tab, url: view.state.url, title: '' });
  };
  view.on('navigation-started', ({ mainFrame }) => mainFrame && tell('navigating'));
  view.on('dom-ready', ({ mainFrame }) => mainFrame && tell('ready'));
  view.on('loaded', ({ mainFrame }) => mainFrame && tell('navigated'));
  const host = `${name}.localhost`;
  return {
    view,
    host,
    async visit(page: string) {
      const before = finished.mock.calls.filter(([one]) => one === tab).length;
      await view.load(`${web.origin.replace('127.0.0.1', host)}/${page}`);
      await vi.waitFor(
        () => expect(finished.mock.calls.filter(([one]) => one === tab).length).toBeGreaterThan(before),
        { timeout: 60_000, interval: 50 },
      );
    },
  };
}

const cookieOf = async (view: PageView) => decodeURIComponent(String(await view.evaluate('document.cookie')));

interface Case {
  readonly page: ConsentBanner;
  readonly answer: 'approve' | 'reject';
  readonly cookie: RegExp;
}

const CASES: readonly Case[] = [
  { page: 'vanilla', answer: 'reject', cookie: /"categories":\["necessary"\]/ },
  { page: 'vanilla', answer: 'approve', cookie: /"categories":\["necessary","analytics","ads"\]/ },
  { page: 'settings', answer: 'reject', cookie: /"categories":\["necessary"\]/ },
  { page: 'klaro', answer: 'reject', cookie: /klaro=\{"counter":false\}/ },
  { page: 'klaro', answer: 'approve', cookie: /klaro=\{"counter":true\}/ },
  { page: 'classic', answer: 'reject', cookie: /cookieconsent_status=deny/ },
  { page: 'classic', answer: 'approve', cookie: /cookieconsent_status=allow/ },
];

test.skipIf(!consentBanners)('banners are answered', { timeout: 90_000 }, async () => {
  const approved = CASES.filter(({ answer }) => answer === 'approve').map(
    ({ page }) => `${page}-approve.localhost`,
  );
  controls.update({
    consent: { sites: Object.fromEntries(approved.map((host) => [host, 'approve' as const])) },
  });
  await Promise.all(
    CASES.map(async ({ page, answer, cookie }) => {
      const { view, host, visit } = await openSite(`${page}-${answer}`);
      await visit(page);
      expect.soft(await cookieOf(view), host).toMatch(cookie);
      expect.soft(records.get(host), host).toMatchObject({ answer });
    }),
  );
});
