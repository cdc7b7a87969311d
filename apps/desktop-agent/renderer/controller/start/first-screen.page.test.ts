import { afterEach, expect, test, vi } from 'vitest';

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

let changeTasks: (todoQueueCollapsed: boolean) => void;

function firstScreen(): Promise<string> {
  const { promise, resolve: show } = Promise.withResolvers<string>();
  const subscribe = (hear: (state: { todoQueueCollapsed: boolean }) => void) => {
    changeTasks = (todoQueueCollapsed) => hear({ todoQueueCollapsed });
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
