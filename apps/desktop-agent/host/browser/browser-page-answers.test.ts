import { expect, test, vi } from 'vitest';

import type { RuntimeToHostMessage } from '#shared/processes/messages.ts';
import type { PageView } from '#shell/types/index.ts';
import { createRuntimeMessageHandler } from '../processes/requests/handle-runtime-message.ts';
import { createPeer } from '../processes/testing/runtime-peer.ts';
import {
  type BrowserPage,
  type BrowserPages,
  createBrowserPageAnswers,
  showExecution,
} from './browser-page-answers.ts';

function page(id: string, url: string, facts: Partial<BrowserPage> = {}): BrowserPage {
  const state = { closed: false, url, title: `Title of ${id}` };
  const view = { targetId: `target ${id}`, state, load: async () => ({ ok: true }) } as unknown as PageView;
  return { id, view, incognito: false, userVisible: false, ...facts };
}

function createPages(ofCurrentWindow: BrowserPage[]) {
  const sent: unknown[] = [];
  const pages: BrowserPages = {
    ofCurrentWindow,
    listed: [],
    activeSpaceId: undefined,
    forTarget: (targetId) => ofCurrentWindow.find(({ view }) => view.targetId === targetId),
    forId: (pageId) => ofCurrentWindow.find(({ id }) => id === pageId),
    forTask: (taskId) => ofCurrentWindow.find(({ id }) => taskId === `task ${id}`),
    create: async (id) => page(id, '').view,
    tellWindowOfPage: (message) => sent.push(message),
    captureViewport: async () => ({ status: 'ready', reason: null, image: new Uint8Array([1]) }),
    devToolsContext: async () => ({ console: [], network: [], unavailable: [] }),
    isFilledIn: async ({ id }) => id === '2',
    isChoosing: ({ id }) => id === '2',
  };
  return { pages, sent };
}

test('the runtime reaches the application’s own pages, and each by its identity', async () => {
  const twin = 'https://a.example/same';
  const { pages } = createPages([page('1', twin), page('2', twin)]);
  const granted = vi.fn(async () => 'token');
  const leases = { acquire: granted, release: vi.fn(), releaseRequest: vi.fn(), releaseOwner: vi.fn() };
  const handle = createRuntimeMessageHandler(
    createBrowserPageAnswers(pages, leases, { onLost: vi.fn() }),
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

  const entry = { internal: false, incognito: false, minimized: false, spaceId: 'home', lastActivatedAt: 1 };
  Object.assign(pages, {
    listed: [
      { ...entry, title: 'Badges', url: twin, spaceId: 'personal' },
      { ...entry, title: 'Hall One', url: twin, active: true },
      { ...entry, title: 'Secret', url: twin, incognito: true },
      { ...entry, title: 'Garden House', url: twin, lastActivatedAt: 9 },
    ],
  });
  expect(await ask({ type: 'orvan-browser:open-tabs' })).toMatchObject({
    tabs: [{ title: 'Hall One' }, { title: 'Garden House' }],
  });
  Object.assign(pages, { activeSpaceId: 'without tabs' });
  expect(await ask({ type: 'orvan-browser:open-tabs' })).toMatchObject({ tabs: [] });

  const capture = { type: 'orvan-browser:capture-viewport', format: 'png' };
  expect(await ask({ ...capture, targetId: 'target 1' })).toMatchObject({ status: 'ready' });
  expect(await ask({ ...capture, targetId: 'elsewhere' })).toMatchObject({ reason: 'target_unavailable' });

  const tools = { type: 'orvan-browser:devtools-context', targetId: 'target 1' };
  expect(await ask({ ...tools, url: twin })).toMatchObject({ context: { console: [] } });
  expect(await ask({ ...tools, url: 'https://a.example/left' })).toMatchObject({ context: null });

  const filledIn = { type: 'orvan-browser:is-filled-in' };
  expect(await ask({ ...filledIn, targetId: 'target 1' })).toMatchObject({ isFilledIn: false });
  expect(await ask({ ...filledIn, targetId: 'target 2' })).toMatchObject({ isFilledIn: true });

  const choosing = { type: 'orvan-browser:is-choosing' };
  expect(await ask({ ...choosing, targetId: 'target 1' })).toMatchObject({ isChoosing: false });
  expect(await ask({ ...choosing, targetId: 'target 2' })).toMatchObject({ isChoosing: true });

  const taskPage = { type: 'orvan-browser:task-page' };
  expect(await ask({ ...taskPage, taskId: 'task 2' })).toMatchObject({ targetId: 'target 2' });
  expect(await ask({ ...taskPage, taskId: 'task 3' })).toMatchObject({ targetId: null });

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
  const show = showExecution.bind(undefined, pages);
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
    { id: 'agent', title: 'Title of agent', progress: 1, taskId: 't' },
    { id: 'seen', title: 'Paying', url: 'https://www.a.example/x' },
  ]);
});
