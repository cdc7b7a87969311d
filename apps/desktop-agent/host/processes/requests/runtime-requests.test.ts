import { expect, test, vi } from 'vitest';

import type {
  HostToRuntimeMessage,
  RuntimeRequest,
  RuntimeToHostMessage,
} from '#shared/processes/messages.ts';
import type { PageView, Partition } from '#shell/types/index.ts';
import {
  type BrowserPage,
  type BrowserPages,
  createBrowserPageAnswers,
  createBrowserPageListeners,
} from '../../browser/browser-page-answers.ts';
import { createBrowsingSummaryAnswer } from '../../usage/browsing-summary-answer.ts';
import { createBrowserSessionAnswers } from './browser-session-answers.ts';
import { createRuntimeMessageHandler, type HostAnswers } from './handle-runtime-message.ts';

/** A runtime that keeps what it is told. */
function createPeer() {
  const heard: HostToRuntimeMessage[] = [];
  return { heard, connected: true, send: (message: HostToRuntimeMessage) => heard.push(message) > 0 };
}

const answers = {
  'orvan-browser:render-lease': () => undefined,
  ...createBrowserSessionAnswers({
    partition: () => partition,
    accountUrl: () => 'https://me.example/account',
  }),
  'orvan-profile:activate': () => Promise.reject(new Error('broken')),
  'orvan-credentials:request': () => ({ ok: true }),
  'orvan-network:status': () => ({ online: false }),
} satisfies Partial<HostAnswers> as unknown as HostAnswers;
const setCookie = vi.fn();
const partition = {
  cookies: { set: setCookie, get: async () => [{ name: 'SID', value: 'secret', domain: '.g.example' }] },
} as unknown as Partition;

test('a request is answered under its own id; what has none, or is not known, is left alone', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const peer = createPeer();
  const failed = vi.fn();
  const handle = createRuntimeMessageHandler(answers, { 'orvan-runtime:operation-failure': failed });
  const messages = [
    { type: 'orvan-network:status' },
    { type: 'orvan-profile:activate', requestId: 'broken' },
    { type: 'toString', requestId: 'unknown' },
    { type: 'orvan-browser:render-lease', requestId: 'unanswered', operation: 'release' },
    { type: 'orvan-runtime:operation-failure', kind: 'x' },
    { type: 'orvan-network:status', requestId: 'a' },
  ];
  for (const message of messages) handle(message as RuntimeToHostMessage, peer);
  await vi.waitFor(() =>
    expect(peer.heard).toEqual([{ type: 'orvan-network:status-result', requestId: 'a', online: false }]),
  );
  expect(failed).toHaveBeenCalledOnce();
});

const type = 'orvan-browser:set-hosted-session';
const session = { type, requestId: 'r', url: 'https://me.example/home', token: 't', expiresIn: 60 } as const;

test.each([
  [{ url: 'https://evil.example/' }, 'The account details address is unavailable in this build.'],
  [{ url: 'http://me.example/' }, 'The account details address is unavailable in this build.'],
  [{ token: '' }, 'The account session is unavailable.'],
])('the account session is refused with %j', async (change, error) => {
  const answer = createBrowserSessionAnswers({ partition: () => partition, accountUrl: () => session.url });
  setCookie.mockClear();
  expect(await answer[type]({ ...session, ...change })).toEqual({ ok: false, error });
  expect(setCookie).not.toHaveBeenCalled();
});

test.each([
  [60, 60],
  [0, 1],
  [Number.NaN, 1],
  [315_360_000, 31_536_000],
])('an account session of %d s lives for %d s', async (expiresIn, lifetime) => {
  setCookie.mockClear();
  vi.useFakeTimers({ now: 5_000_400 });
  const answer = createBrowserSessionAnswers({ partition: () => partition, accountUrl: () => session.url });
  expect(await answer[type]({ ...session, expiresIn })).toEqual({ ok: true });
  vi.useRealTimers();
  expect(setCookie).toHaveBeenCalledWith({
    url: 'https://me.example',
    name: 'orvanta_web_session',
    value: 't',
    domain: 'me.example',
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'lax',
    expires: 5000 + lifetime,
  });
});

test('of cookies the runtime learns where they are from, never what they hold', async () => {
  const answer = createBrowserSessionAnswers({ partition: () => partition, accountUrl: () => undefined });
  expect(await answer['orvan-browser:get-google-session-cookies']()).toEqual({
    cookies: [{ domain: '.g.example', name: 'SID' }],
  });
});

test('browsing time is summed up for a range that exists', async () => {
  const summarize = vi.fn(async (range: string) => range);
  const answer = createBrowsingSummaryAnswer(() => ({ enabled: true, summarize }));
  const ask = (range: string) =>
    answer['orvan-browsing-activity:summary']({ range } as RuntimeRequest<'orvan-browsing-activity:summary'>);
  expect(await ask('month')).toEqual({ ok: true, enabled: true, summary: 'month' });
  expect(await ask('century')).toEqual({ ok: true, enabled: true, summary: 'week' });
  summarize.mockRejectedValue(new Error('unreadable'));
  expect(await ask('month')).toEqual({ ok: false, error: 'unreadable' });
});

function page(id: string, url: string, facts: Partial<BrowserPage> = {}): BrowserPage {
  const state = { closed: false, url, title: `Title of ${id}` };
  const view = { targetId: `target ${id}`, state, load: async () => ({ ok: true }) } as unknown as PageView;
  return { id, view, incognito: false, userVisible: false, ...facts };
}

function createPages(ofCurrentWindow: BrowserPage[]) {
  const sent: unknown[][] = [];
  const pages: BrowserPages = {
    ofCurrentWindow,
    forTarget: (targetId) => ofCurrentWindow.find(({ view }) => view.targetId === targetId),
    forId: (pageId) => ofCurrentWindow.find(({ id }) => id === pageId),
    create: async (id) => page(id, '').view,
    sendToWindowOfPage: (...message) => sent.push(message),
    captureViewport: async () => ({ status: 'ready', reason: null, image: new Uint8Array([1]) }),
    devToolsContext: async () => ({ console: [], network: [], unavailable: [] }),
  };
  return { pages, sent };
}

test('the runtime reaches the application’s own pages, and each by its identity', async () => {
  const twin = 'https://a.example/same';
  const { pages } = createPages([page('1', twin), page('2', twin)]);
  const granted = vi.fn(async () => 'token');
  const leases = { acquire: granted, release: vi.fn(), releaseRequest: vi.fn(), releaseOwner: vi.fn() };
  const handle = createRuntimeMessageHandler(
    { ...answers, ...createBrowserPageAnswers(pages, leases, { onLost: vi.fn() }) },
    {},
  );
  const peer = createPeer();
  const ask = async (fields: object) => {
    handle({ requestId: 'r', ...fields } as RuntimeToHostMessage, peer);
    await vi.waitFor(() => expect(peer.heard).toHaveLength(1), { interval: 1 });
    return peer.heard.pop();
  };

  const resolve = { type: 'orvan-browser:resolve-page-target', pageId: 2 };
  expect(await ask({ ...resolve, targetIds: ['target 1', 'target 2'] })).toMatchObject({
    available: true,
    targetId: 'target 2',
  });
  expect(await ask({ ...resolve, targetIds: 'target 2' })).toMatchObject({ available: true, targetId: null });

  const capture = { type: 'orvan-browser:capture-viewport', format: 'png' };
  expect(await ask({ ...capture, targetId: 'target 1' })).toMatchObject({ status: 'ready' });
  expect(await ask({ ...capture, targetId: 'elsewhere' })).toMatchObject({ reason: 'target_unavailable' });

  const tools = { type: 'orvan-browser:devtools-context', targetId: 'target 1' };
  expect(await ask({ ...tools, url: twin })).toMatchObject({ context: { console: [] } });
  expect(await ask({ ...tools, url: 'https://a.example/left' })).toMatchObject({ context: null });

  const lease = { type: 'orvan-browser:render-lease', operation: 'acquire' };
  expect(await ask({ ...lease, targetId: 'target 1' })).toMatchObject({
    targetId: 'target 1',
    token: 'token',
  });
  expect(await ask({ ...lease, targetId: 'elsewhere' })).toMatchObject({
    targetId: 'elsewhere',
    token: null,
  });
  expect(granted).toHaveBeenCalledOnce();

  expect(await ask({ type: 'orvan-browser:create-page', incognito: false })).toMatchObject({
    marker: 'about:blank#orvan-runtime-r',
  });
});

test('progress goes to the window of the page it belongs to', () => {
  const { pages, sent } = createPages([
    page('seen', 'https://www.a.example/x', { userVisible: true }),
    page('private', 'https://a.example/x', { incognito: true }),
    page('agent', 'https://www.a.example/x'),
  ]);
  const login = { showProviderLoginWindow: vi.fn(), closeProviderLoginWindow: vi.fn() };
  const show = createBrowserPageListeners({ pages, ...login })['orvan-browser:show-execution'];
  const notice = {
    type: 'orvan-browser:show-execution',
    progress: 1,
    taskId: 't',
    turnId: '',
    surfaceId: '',
  } as const;

  show({ ...notice, url: 'https://a.example/other', title: '', incognito: false });
  show({ ...notice, url: '', title: 'Paying', incognito: true, targetId: 'target seen' });
  show({ ...notice, url: 'about:blank', title: '', incognito: false });
  show({ ...notice, url: 'https://a.example/', title: '', incognito: false, targetId: 'gone' });
  expect(sent).toMatchObject([
    ['agent', 'orvan-browser:execution', { id: 'agent', title: 'Title of agent', progress: 1, taskId: 't' }],
    ['seen', 'orvan-browser:execution', { id: 'seen', title: 'Paying', url: 'https://www.a.example/x' }],
  ]);
});
