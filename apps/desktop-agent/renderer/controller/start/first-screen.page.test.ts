import { afterEach, expect, onTestFinished, test, vi } from 'vitest';

import type { WorkspaceSnapshot } from '../../contracts/globals/workspace-state.ts';
import { firstField } from '../../page/start/early-typing.ts';
import type { PageParts } from '../page-parts.ts';
import { startPage } from './first-screen.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  sessionStorage.clear();
});

test('a window loaded again shows the Tasks page only if it was open there', async () => {
  // While a conversation is being opened, the host knows no more than it does of the Tasks page.
  vi.stubGlobal('orvanBrowser', { getSurfacePresentation: async () => ({ documentKind: 'workspace' }) });
  vi.stubGlobal('OrvanShellPresentation', { finish: async () => {} });

  expect(await firstScreen()).toBe('conversation');
  changeTasks(false);
  expect(await firstScreen()).toBe('tasks');
  changeTasks(true);
  expect(await firstScreen()).toBe('conversation');
});

test('a new task waits in a window that was made for a tab until that is there', async () => {
  const navigationReady = vi.fn();
  vi.stubGlobal('OrvanStartup', { navigationReady });
  vi.stubGlobal('OrvanShellPresentation', { finish: async () => {} });
  const { dataset } = document.documentElement;
  dataset.orvantaTabWindow = 'ready';
  onTestFinished(() => void delete dataset.orvantaTabWindow);
  void firstScreen();
  await vi.waitFor(() => expect(listeners).toHaveLength(2));
  const change = (state: Partial<WorkspaceSnapshot>) => listeners[1]?.(state);
  change({ selectedTabId: 'task', pendingTabId: 'task' });
  await Promise.resolve();
  expect(navigationReady).not.toHaveBeenCalled();
  change({ selectedTabId: 'task', pendingTabId: '' });
  await vi.waitFor(() => expect(navigationReady).toHaveBeenCalled());
});

test.each([
  { before: 'the application starts', left: undefined, isKept: true },
  { before: 'the message was half typed when the engine died', left: 'true', isKept: true },
  { before: 'somebody was in the page when the engine died', left: 'false', isKept: false },
])('the page beside a task leaves the keyboard to the next message: $isKept when $before', async (given) => {
  document.body.innerHTML = '<textarea id="command"></textarea>';
  document.querySelector('textarea')!.checkVisibility = () => true;
  onTestFinished(() => document.body.replaceChildren());
  vi.stubGlobal('orvanBrowser', {
    readUnsentFields: async () => ({ fields: given.left ? { isInUse: given.left } : {} }),
    keepUnsentFields: async () => {},
  });
  vi.stubGlobal('OrvanShellPresentation', { finish: async () => {} });
  const expectFieldBeside = vi.fn();
  await firstScreen({ pages: [{ id: 'shop', active: true, taskOwnerId: 'task' }], expectFieldBeside });
  const command = document.querySelector('#command');
  expect(expectFieldBeside.mock.calls).toEqual(given.isKept ? [['shop', command]] : []);
  // What was typed for the page meanwhile, perhaps a password, is no message either.
  expect(firstField()).toBe(given.isKept ? command : undefined);
});

let listeners: ((state: Partial<WorkspaceSnapshot>) => void)[] = [];
const changeTasks = (todoQueueCollapsed: boolean) => listeners[0]?.({ todoQueueCollapsed });

function firstScreen({ pages = [] as object[], expectFieldBeside = () => {} } = {}): Promise<string> {
  const { promise, resolve: show } = Promise.withResolvers<string>();
  listeners = [];
  const subscribe = (hear: (typeof listeners)[number]) => {
    listeners.push(hear);
    return () => {};
  };
  startPage({
    stores: {
      view: { app: null },
      task: { snapshot: () => ({}) },
      browser: { snapshot: () => ({ openBrowserPageState: pages }) },
      workspace: { subscribe, snapshot: () => ({}), commitSurfacePresentation() {} },
      taskTabs: { taskId: () => '', get: () => undefined },
    },
    document: { isInternal: false },
    lifetime: { add() {}, listen() {} },
    keyboard: { expectFieldBeside },
    turns: { loadActionConfig: async () => {}, refreshStatus: async () => {} },
    schedulePageTimeout: (work: () => void) => work(),
    browser: { refreshOpenBrowserPages: async () => {} },
    tabStrip: { restoreTaskTabs: async () => {} },
    spaces: { whenLoaded: async () => {}, beginIn: async () => {} },
    todos: { openTasksPage: async () => show('tasks') },
    history: { restoreLastWorkspaceSession: async () => show('conversation') },
    assistant: { isDefaultHomeSurface: () => false },
    addressBox: { returnToTyping() {} },
    askComposer: { returnToTyping() {} },
  } as unknown as PageParts);
  return promise;
}
