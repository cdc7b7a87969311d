/*
 * Checks that activateTask scrolls a conversation once its page has put it on screen. Hand-made
 * page parts lead the call through restoreTask and showOwnPage, and `taken` collects the scrolls,
 * so one comparison shows both the place and that it was gone to once.
 */
import { expect, test, vi } from 'vitest';

import type { TaskTabRecord } from '../../../contracts/globals/task-tabs.ts';
import type { PageParts } from '../../page-parts.ts';
import { activateTask } from './activate-task.ts';

/** What a test doesn't look at does nothing. */
const idle = <Known extends object>(known: Known) =>
  new Proxy(known, { get: (own, name) => Reflect.get(own, name) ?? (() => undefined) });

// Without a saved place, viewportScrollTop falls back to AT_END and 'end' is recorded; with 300
// the scroller gets { top: 300 } and 300 is recorded.
test.each([
  ['is taken to its end', undefined, ['end']],
  ['is taken to where it was left', 300, [300]],
])('a conversation that comes on screen only with its page %s', async (_what, place, expected) => {
  const taken: unknown[] = [];
  const scroller = { clientHeight: 0, scrollTo: ({ top }: { top: number }) => taken.push(top) };
  const ownPage = { id: 'page', url: 'https://a.example/' };
  const tab = { taskId: 'task', snapshot: {}, viewportScrollTop: place } as unknown as TaskTabRecord;
  vi.stubGlobal('OrvanRenderer', { getFeature: () => idle({}) });
  const page = {
    stores: {
      browser: idle({
        beginEpoch: () => () => true,
        watchEpoch: () => () => true,
        snapshot: () => ({ openBrowserPageState: [ownPage] }),
      }),
      task: { snapshot: () => ({ currentTaskId: 'task' }) },
      taskTabs: idle({ get: () => tab, restorableNativePage: () => ownPage }),
      workspace: idle({}),
    },
    browserSurface: idle({
      begin: async () => ({ settled: true }),
      // The height goes from 0 to 500 here. restoreTask reads it before this commit, finds 0 and
      // so scrolls afterwards; a scroller with a height from the start would record nothing.
      async commitNative() {
        scroller.clientHeight = 500;
        return ownPage;
      },
    }),
    conversation: { settleCompletedConversationViewport: () => taken.push('end') },
    history: { restoreTaskHistory: async () => true },
    taskView: idle({ taskViewportScroller: () => scroller }),
    ...Object.fromEntries(
      ['assistant', 'browser', 'keyboard', 'navigation', 'taskLifecycle'].map((part) => [part, idle({})]),
    ),
  } as unknown as PageParts;
  expect(await activateTask(page, 'task', { focusPage: false })).toBe(true);
  expect(taken).toEqual(expected);
  vi.unstubAllGlobals();
});
