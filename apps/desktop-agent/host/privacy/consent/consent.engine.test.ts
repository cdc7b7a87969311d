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
import { createConsentFrames } from './page/frames.ts';

let started: TestShell;
let window: ShellWindow;
let web: TestSite;
const controls = createCookieControls();
const records = createCookieAgentRecords();
const listeners = new Map<string, ((event: object) => unknown)[]>();
const answered = vi.fn();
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

/** Longer than any library takes to show or hide what was pressed. */
const PAGE_TIME_MS = 250;
/** By the clock of the pages, which may lag behind ours. */
async function wait(): Promise<void> {
  const passes = `new Promise((resolve) => setTimeout(resolve, ${PAGE_TIME_MS}))`;
  const open = started.shell.views.all.filter(({ partition }) => partition === 'web');
  await Promise.all(open.map((view) => view.evaluate(passes).catch(() => {})));
}

const NOTHING_ASKED = `<!doctype html><title>Nothing asked</title>
  <div onclick="document.title = 'Pressed'"><button>Accept all</button><button>Reject all</button></div>`;

/** Its settings have no switches, but a button that refuses. */
const PANEL = `<!doctype html><title>Panel</title>
  <div id="bar" role="dialog" style="position: fixed; bottom: 0">
    <p>We use cookies to measure how you use this site.</p>
    <button>OK, accept all</button><button onclick="panel.showModal()">Personalize</button>
  </div>
  <dialog id="panel">
    <p>These cookies measure how you use this site.</p><button>Accept all</button>
    <button onclick="document.cookie = 'choice=denied'; panel.close(); bar.remove()">Deny all cookies</button>
  </dialog>`;

beforeAll(async () => {
  const pages: Record<string, string> = { '/plain': NOTHING_ASKED, '/panel': PANEL };
  if (consentBanners)
    for (const banner of CONSENT_BANNERS) pages[`/${banner}`] = await pageWithBanner(banner);
  web = await startTestSite({
    ...pages,
    '/framed': (request, response) => {
      const frame = `http://consent.${request.headers.host}/vanilla`;
      response.setHeader('content-type', 'text/html');
      response.end(`<title>Framed</title><iframe src="${frame}" style="width: 800px; height: 500px">`);
    },
  });
  started = await startTestShell();
  const { shell } = started;
  window = await started.openWindow();
  const signIns = createAuthenticationSessions((name) => shell.partitions.get(name).cookies);
  createConsent({
    controls,
    signIns,
    notice: { watch: () => () => {}, answered, finished },
    partitions: shell.partitions,
    chooseControl,
    profileRecords: () => records,
    wait,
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

const openView = () =>
  started.shell.views.create({
    window,
    partition: 'web',
    visible: true,
    bounds: { x: 0, y: 0, width: 900, height: 600 },
  });

/** A tab on a site of its own. `visit` settles when the agent is done with the page. */
async function openSite(name: string) {
  const view = await openView();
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
    [Symbol.asyncDispose]: () => view.close(),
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

const cookieOf = async (view: Pick<PageView, 'evaluate'>) =>
  decodeURIComponent(String(await view.evaluate('document.cookie')));

test.skipIf(!consentBanners).each<{
  page: ConsentBanner | 'framed' | 'panel';
  answer: 'approve' | 'reject';
  cookie: RegExp;
}>([
  { page: 'vanilla', answer: 'reject', cookie: /"categories":\["necessary"\]/ },
  { page: 'vanilla', answer: 'approve', cookie: /"categories":\["necessary","analytics","ads"\]/ },
  // Behind a second step.
  { page: 'settings', answer: 'reject', cookie: /"categories":\["necessary"\]/ },
  { page: 'panel', answer: 'reject', cookie: /choice=denied/ },
  { page: 'klaro', answer: 'reject', cookie: /klaro=\{"counter":false\}/ },
  { page: 'klaro', answer: 'approve', cookie: /klaro=\{"counter":true\}/ },
  { page: 'classic', answer: 'reject', cookie: /cookieconsent_status=deny/ },
  { page: 'classic', answer: 'approve', cookie: /cookieconsent_status=allow/ },
  // In the frame of another origin.
  { page: 'framed', answer: 'reject', cookie: /"categories":\["necessary"\]/ },
])('$page: $answer', async ({ page, answer, cookie }) => {
  await using site = await openSite(`${page}-${answer}`);
  const { view, host, visit } = site;
  if (answer === 'approve') controls.update({ consent: { sites: { [host]: answer } } });
  await visit(page);
  expect(await cookieOf(view.frames.at(-1) ?? view)).toMatch(cookie);
  expect(records.get(host)).toMatchObject({ answer });
  expect(answered).toHaveBeenLastCalledWith(expect.objectContaining({ view }), answer);

  // A site that forgets gets the same answer, and nobody is asked again.
  const { length } = chooseControl.mock.calls;
  await started.shell.partitions.get('web').clearData();
  await visit(page);
  expect(await cookieOf(view.frames.at(-1) ?? view)).toMatch(answer === 'reject' ? cookie : /^$/);
  expect(chooseControl.mock.calls.length).toBe(length);
});

test.skipIf(!consentBanners)(
  'a banner that cannot be refused is hidden, and nothing is agreed to',
  async () => {
    await using site = await openSite('accept-only');
    const { view, host, visit } = site;
    for (const _ of ['first', 'again']) {
      await visit('acceptOnly');
      expect(await view.evaluate(`document.querySelector('.cm').checkVisibility()`)).toBe(false);
      expect(await cookieOf(view)).toBe('');
      expect(records.get(host)).toMatchObject({ answer: 'hidden' });
    }
    expect(chooseControl.mock.calls.filter(([{ controls }]) => controls.length === 1)).toHaveLength(1);
  },
);

test('a page without a banner is never clicked, and costs no question', async () => {
  await using site = await openSite('plain');
  const { length } = chooseControl.mock.calls;
  await site.visit('plain');
  expect(site.view.state.title).toBe('Nothing asked');
  expect(chooseControl.mock.calls.length).toBe(length);
  expect(records.skipDiscovery(site.host)).toBe(true);
});

test.skipIf(!consentBanners)(
  'a change of the settings while the service thinks leaves the banner alone',
  async () => {
    await using site = await openSite('undecided');
    const asked = Promise.withResolvers<void>();
    const { promise: thought, resolve: answer } = Promise.withResolvers<void>();
    const judge = chooseControl.getMockImplementation();
    chooseControl.mockImplementationOnce(async (facts) => {
      asked.resolve();
      await thought;
      return judge?.(facts);
    });
    await site.view.load(`${web.origin.replace('127.0.0.1', site.host)}/klaro`);
    await asked.promise;
    controls.update({ consent: { answer: 'off' } });
    answer();
    await wait();
    expect(await cookieOf(site.view)).toBe('');
    // What was held back shows again.
    await vi.waitFor(async () => expect(await clipOf(site.view, '.cookie-notice')).toBe('none'));
    controls.update({ consent: { answer: 'reject' } });
  },
);

const clipOf = (view: PageView, selector: string) =>
  view.evaluate(`getComputedStyle(document.querySelector('${selector}')).clipPath`);

test('a notice is held back the moment it shows; menus and sign-ins are not', async () => {
  // No tab, or the agent would let go of the notice when it has looked at the page.
  const view = await openView();
  await view.load(`${web.origin}/empty`);
  const frames = createConsentFrames({ protectsDocument: () => false, origins: () => [] });
  await frames.quarantine(view);
  const words =
    '<p>We would like to know whether you agree to this.</p><button>Yes</button><button>No</button>';
  await view.evaluate(
    `document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(`
    <div id="scrim" style="position: fixed; inset: 0"></div>
    <div id="notice" style="position: fixed; bottom: 0">${words}</div>
    <div id="login" style="position: fixed; top: 0">${words}<input type="password"></div>
    <div id="menu" style="position: fixed; top: 0">${words}<nav>Menu</nav></div>
    <div id="text">${words}</div>`)})`,
  );
  const held = async () => {
    const ids = ['scrim', 'notice', 'login', 'menu', 'text'];
    const clips = await Promise.all(ids.map((id) => clipOf(view, `#${id}`)));
    return ids.filter((_, index) => clips[index] !== 'none');
  };
  await vi.waitFor(async () => expect(await held()).toEqual(['scrim', 'notice']));
  await view.evaluate(`document.querySelector('#notice').removeAttribute('data-orvanta-quarantined')`);
  await vi.waitFor(async () => expect(await held()).toEqual(['scrim', 'notice']));

  // What was described may have changed by the time of the click.
  const { prompts } = await frames.findPrompts(view);
  const yes = prompts.find(({ controls }) => controls.length === 2)?.controls[0]?.id ?? '';
  await view.evaluate(`document.querySelector('#notice p').textContent = 'Buy now for 99 euros?'`);
  expect(await frames.act(view, 'click', yes)).toBe(false);
  await frames.release(view);
  expect(await held()).toEqual([]);

  // What a press opens is what the person asked for.
  await view.load(`${web.origin}/empty`);
  await frames.quarantine(view);
  const closed = `<dialog id="asked">${words}</dialog>`;
  await view.evaluate(
    `document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(closed)});
    addEventListener('keydown', () => document.querySelector('#asked').showModal())`,
  );
  await wait();
  await view.press({ key: 'd' });
  await vi.waitFor(async () =>
    expect(await view.evaluate(`document.querySelector('#asked').open`)).toBe(true),
  );
  await wait();
  expect(await clipOf(view, '#asked')).toBe('none');
});
