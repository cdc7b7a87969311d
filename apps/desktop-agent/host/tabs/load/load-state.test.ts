import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { createEmitter } from '#shell/engine/emitter.ts';
import type { Frame, ViewEvents } from '#shell/types/index.ts';
import { createBrowserLoadState } from './load-state.ts';
import type { LoadingPage } from './network-recovery.ts';

const PAGE = 'https://shop.example/cart';
const OFFLINE = -106;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A page whose events the test tells, in the engine's order. */
function openPage(world = { active: true, online: true }) {
  const { on, emit } = createEmitter<ViewEvents>();
  const state = { url: '', loading: false, closed: false };
  const main = { mainFrame: true, frame: {} as Frame };
  const load = vi.fn(async (url: string) => start(url));
  const loadState = createBrowserLoadState({ on, state, load } as unknown as LoadingPage, {
    changed() {},
    failureIsCurrent: () => true,
    rendererExitIsExpected: () => false,
    networkRecovery: { isActive: () => world.active, isOnline: () => world.online },
  });

  function start(url: string, method = 'GET'): void {
    emit('navigation-started', {
      ...main,
      url,
      reload: false,
      returning: false,
      inPage: false,
      arrived: false,
    });
    if (method) emit('document-requested', { ...main, url, method });
  }

  return {
    loadState,
    load,
    emit,
    start,
    redirect(url: string) {
      emit('redirected', { ...main, url, from: '' });
      emit('document-requested', { ...main, url, method: 'GET' });
    },
    commit(url: string) {
      state.url = url;
      emit('committed', { ...main, url, httpStatus: 200 });
    },
    pushState(url: string) {
      state.url = url;
      emit('navigated-in-page', { ...main, url });
    },
    finish: () => emit('loaded', main),
    fail(url: string, code: number) {
      emit('load-failed', { ...main, url, code, description: '' });
      emit('loading', false);
    },
    /** The phase, with a mark while recovery is offered. */
    get shows() {
      const { phase, recoveryRequired } = loadState.snapshot();
      return recoveryRequired ? `${phase}!` : phase;
    },
  };
}

test('time never fails a load, and whoever chose to wait is not asked again in that navigation', () => {
  const page = openPage();
  page.start(PAGE);
  vi.advanceTimersByTime(14_999);
  expect(page.shows).toBe('loading');
  vi.advanceTimersByTime(600_000);
  expect(page.shows).toBe('waiting!');

  expect([page.loadState.keepWaiting(0), page.loadState.keepWaiting(1)]).toEqual([false, true]);
  page.emit('unresponsive', undefined);
  expect(page.shows).toBe('unresponsive!');
  page.emit('responsive', undefined);
  expect(page.shows).toBe('waiting');

  page.start(`${PAGE}/old#total`);
  page.fail(PAGE, -105);
  page.redirect(`${PAGE}/new`);
  page.commit(PAGE);
  expect(page.loadState.isCurrentDocument()).toBe(false);
  page.commit(`${PAGE}/new#total`);
  expect(page.shows).toBe('document');
  page.finish();
  vi.advanceTimersByTime(15_000);
  expect(page.shows).toBe('ready');
});

test('the offer to reload waits for whoever is typing in the page that is still there', () => {
  const page = openPage();
  page.start(PAGE);
  for (let typedMs = 0; typedMs < 20_000; typedMs += 500) {
    page.emit('key', { type: 'keyDown', key: 'a' } as ViewEvents['key']);
    vi.advanceTimersByTime(500);
  }
  expect(page.shows).toBe('loading');
  vi.advanceTimersByTime(2_000);
  expect(page.shows).toBe('waiting!');
});

test('a page is not late while the person answers its question', async () => {
  const page = openPage();
  page.start(PAGE);
  const signIn = Promise.withResolvers<void>();
  const answered = page.loadState.whileAnswering(signIn.promise);
  vi.advanceTimersByTime(60_000);
  expect(page.shows).toBe('loading');
  signIn.resolve();
  await answered;
  vi.advanceTimersByTime(14_999);
  expect(page.shows).toBe('loading');
  vi.advanceTimersByTime(1);
  expect(page.shows).toBe('waiting!');
});

test('a navigation that becomes a download or nothing leaves the old page the current one', () => {
  const page = openPage();
  page.start(PAGE);
  page.commit(PAGE);
  expect(page.loadState.acceptDownload([PAGE])).toBe(false);

  page.start(`${PAGE}.zip`);
  page.fail(`${PAGE}.zip`, -3);
  expect(page.loadState.acceptDownload(['https://other.example/'])).toBe(false);
  expect(page.loadState.acceptDownload([`${PAGE}.zip`, 'https://files.example/1'])).toBe(true);
  expect([page.shows, page.loadState.isCurrentDocument()]).toEqual(['download', true]);

  page.start(`${PAGE}/no-content`);
  page.fail(`${PAGE}/no-content`, -3);
  page.pushState(`${PAGE}/step-2`);
  expect([page.shows, page.loadState.isCurrentDocument()]).toEqual(['stopped', true]);
});

test('a page that the network kept away is asked for once more, as soon as there is a network', async () => {
  const world = { active: true, online: false };
  const page = openPage(world);
  page.start(PAGE);
  page.fail(PAGE, OFFLINE);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([page.shows, page.load.mock.calls]).toEqual(['network-waiting!', []]);

  world.online = true;
  await vi.advanceTimersByTimeAsync(1_000);
  expect([page.shows, page.load.mock.calls]).toEqual(['network-retrying!', [[PAGE]]]);
  page.fail(PAGE, -21);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([page.shows, page.load.mock.calls.length]).toEqual(['network-failed!', 1]);
  expect(page.loadState.retryDestination()).toBe(PAGE);
});

test.each([
  ['asked for', () => {}, `${PAGE}/next`],
  ['asked for with a form', () => {}, '', 'POST'],
  ['there', (page: ReturnType<typeof openPage>) => page.commit(`${PAGE}/next`), ''],
  ['given up', (page: ReturnType<typeof openPage>) => page.fail(`${PAGE}/next`, -3), ''],
])(
  'when its process dies a page knows where it was going: the next one was %s',
  (_, then, going, method = 'GET') => {
    const page = openPage();
    page.start(PAGE);
    page.commit(PAGE);
    page.start(`${PAGE}/next`, method);
    then(page);
    page.emit('crashed', { reason: 'killed', exitCode: 9 });
    expect([page.shows, page.loadState.cutOffDestination()]).toEqual(['renderer-exited!', going]);
  },
);

interface Case {
  readonly method?: string;
  readonly redirect?: true;
  readonly active?: boolean;
  readonly code?: number;
  readonly escape?: true;
}

test.each<[string, Case, string, string]>([
  ['a form', { method: 'POST' }, 'network-review!', ''],
  ['the page after a form', { method: 'POST', redirect: true }, 'network-review!', ''],
  ['a request that nobody saw', { method: '' }, 'network-review!', ''],
  ['a tab in the background', { active: false }, 'network-failed!', PAGE],
  ['what the person gave up with Escape', { escape: true }, 'network-failed!', PAGE],
  ['an unknown host', { code: -105 }, 'failed', ''],
])('%s is never asked for again by itself', async (_, given, shows, retryDestination) => {
  const page = openPage({ active: given.active ?? true, online: true });
  page.start(given.redirect ? `${PAGE}/pay` : PAGE, given.method);
  if (given.redirect) page.redirect(PAGE);
  page.fail(PAGE, given.code ?? OFFLINE);
  if (given.escape) page.emit('key', { type: 'keyDown', key: 'Escape' } as ViewEvents['key']);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(page.load).not.toHaveBeenCalled();
  expect([page.shows, page.loadState.retryDestination()]).toEqual([shows, retryDestination]);
});
