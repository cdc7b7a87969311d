/*
 * Checks that `showHistoryTaskChrome`, when told to give way, gives undefined and presents nothing
 * while a native page other than the task's own is pending.
 */
import { expect, test, vi } from 'vitest';
import type { SurfaceRequest } from '../../contracts/tabs/pages/surface.ts';
import type { PageParts } from '../page-parts.ts';
import { createHistoryTaskChrome } from './history-task-chrome.ts';
import type { StartScreen } from './start-screen.ts';

test('a task that has its answer leaves the screen to the tab that is just being opened', () => {
  const opening = { tabId: 'about:blank#1', mode: 'native' } as const;
  const presentRenderer = vi.fn(async () => true);
  const page = {
    lifetime: { listen() {} },
    stores: {
      task: { snapshot: () => ({ currentTaskId: 'sea' }) },
      taskTabs: { url: (taskId: string) => `task:${taskId}`, open: vi.fn() },
    },
    browserSurface: {
      presentRenderer,
      // A filter that is left out matches. Asking for `native` alone therefore gives true, while
      // asking for `task:sea` gives false, and together these mean that the task is being left.
      isPending: ({ tabId, mode }: Partial<SurfaceRequest>) =>
        (!tabId || tabId === opening.tabId) && (!mode || mode === opening.mode),
    },
  } as unknown as PageParts;
  const { showHistoryTaskChrome } = createHistoryTaskChrome(page, {} as StartScreen);
  expect(showHistoryTaskChrome('How deep is the sea?', { givesWay: true })).toBeUndefined();
  expect(presentRenderer).not.toHaveBeenCalled();
});
