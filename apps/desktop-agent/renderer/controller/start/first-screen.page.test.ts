import { afterEach, expect, onTestFinished, test, vi } from 'vitest';

import type { WorkspaceSnapshot } from '../../contracts/globals/workspace-state.ts';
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

let listeners: ((state: Partial<WorkspaceSnapshot>) => void)[] = [];
const changeTasks = (todoQueueCollapsed: boolean) => listeners[0]?.({ todoQueueCollapsed });

function firstScreen(): Promise<string> {
  const { promise, resolve: show } = Promise.withResolvers<string>();
  listeners = [];
  const subscribe = (hear: (typeof listeners)[number]) => {
    listeners.push(hear);
    return () => {};
  };
  startPage({
    stores: {
      view: { app: null },
      browser: { snapshot: () => ({ openBrowserPageState: [] }) },
      workspace: { subscribe, snapshot: () => ({}), commitSurfacePresentation() {} },
      tabs: { taskId: () => '', get: () => undefined },
    },
    document: { isInternal: false },
    lifetime: { add() {} },
    turns: { loadActionConfig: async () => {}, refreshStatus: async () => {} },
    schedulePageTimeout: (work: () => void) => work(),
    browser: { refreshOpenBrowserPages: async () => {} },
    tabStrip: { restoreTaskTabs: async () => {} },
    spaces: { whenLoaded: async () => {} },
    todos: { openTasksPage: async () => show('tasks') },
    history: { restoreLastWorkspaceSession: async () => show('conversation') },
    assistant: { isDefaultHomeSurface: () => false },
    addressBox: { returnToTyping() {} },
    askComposer: { returnToTyping() {} },
  } as unknown as PageParts);
  return promise;
}
