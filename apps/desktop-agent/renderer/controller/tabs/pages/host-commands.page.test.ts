/*
 * Drives listenForCommands with hand-made page objects that carry only the members the tested
 * command touches. A fake host captures the listener that gets registered, and the test then calls
 * it as the host would and looks at what reached the page. TaskTabs and WorkspaceStateStore are
 * the real stores where their state decides the outcome. A listener must be captured before it is
 * called, so listenForCommands comes first in every test.
 */
import { expect, test, vi } from 'vitest';

import type { HostBridge } from '../../../contracts/globals/host.ts';
import type { TaskTabSnapshot } from '../../../contracts/globals/task-tabs.ts';
import { TaskTabs } from '../../../page/workspace/task-tabs.ts';
import { WorkspaceStateStore } from '../../../page/workspace/workspace-state-store.ts';
import type { PageParts } from '../../page-parts.ts';
import { listenForCommands } from './host-commands.ts';

// Each row holds the end of the test's name, the Space in which the window ends up, and the
// disposition expected for it. The closed tab belongs to 'work' in both.
test.for([
  ['is shown in its own Space', 'work', undefined],
  ['leaves the screen to whoever has gone on to another Space', 'trip', 'background-tab'],
] as const)('a tab that is opened again %s', async ([, chosenLast, disposition]) => {
  const workspace = new WorkspaceStateStore();
  const openNewBrowserTab = vi.fn();
  // Stands in until onReopenTab puts the registered listener here.
  let reopen = async (_: object) => {};
  const page = {
    stores: { browser: {}, taskTabs: new TaskTabs(), workspace },
    spaces: { whenLoaded: async () => {} },
    chromeSources: {
      getSpaces: () => [{ id: 'work' }, { id: 'trip' }],
      // Ends in the row's Space whichever one is asked for, so 'trip' plays a person who moved on
      // during the switch.
      activateSpace: async () => workspace.activateSpace(chosenLast),
    },
    browser: { openMeantTab: (open: () => unknown) => open(), openNewBrowserTab, closeSpaceTabs: () => {} },
    overlays: { closeToolbarPopovers: () => {} },
    tabStrip: { tabReopened: () => undefined },
    conversationChanges: {},
    lifetime: { add: () => {}, listen: () => {} },
  };
  const onReopenTab = (listener: typeof reopen) => {
    reopen = listener;
  };
  listenForCommands(page as unknown as PageParts, { onReopenTab } as unknown as HostBridge);

  await reopen({ url: 'https://a.example/', title: 'A', spaceId: 'work' });
  expect(openNewBrowserTab.mock.lastCall).toMatchObject([{ url: 'https://a.example/', spaceId: 'work' }]);
  // For a tab that is seen the key is left out of the options altogether, which reads as undefined
  // here.
  expect(openNewBrowserTab.mock.lastCall?.[0].disposition).toBe(disposition);
});

test('an answer that another window has written grows here without the task being opened anew', async () => {
  const restoreTaskHistory = vi.fn();
  const tabs = new TaskTabs();
  let tell = async (_: object) => {};
  const page = {
    stores: {
      browser: {},
      taskTabs: tabs,
      task: { snapshot: () => ({ currentTaskId: 'task' }) },
      scopes: { current: () => ({}) },
    },
    browser: { selectedTaskOwnsSurface: () => true },
    history: { restoreTaskHistory },
    conversationChanges: {
      // Writes straight to the store, so the next telling is compared with this one as the held
      // snapshot.
      take: (taskId: string, snapshot: TaskTabSnapshot) => tabs.setSnapshot(taskId, snapshot),
    },
    lifetime: { add: () => {}, listen: () => {} },
  };
  const onTaskState = (listener: typeof tell) => {
    tell = listener;
  };
  listenForCommands(page as unknown as PageParts, { onTaskState } as unknown as HostBridge);
  tabs.open('task', 'Task');

  // Returns the count of all restores so far, so a number that stays the same means that this
  // telling caused none.
  const restoredAfter = async (status: string, streamingText: string) => {
    const snapshot = { lastTurnId: 'turn', result: { status }, streamingText };
    await tell({ taskId: 'task', state: { snapshot } });
    return restoreTaskHistory.mock.calls.length;
  };
  // No snapshot is held yet and no text has come, so this cannot pass for an answer that grows,
  // and the history is loaded.
  expect(await restoredAfter('working', '')).toBe(1);
  // The text went from '' to 'Half' in the same working turn, so the handler returns before it
  // restores.
  expect(await restoredAfter('working', 'Half')).toBe(1);
  expect(await restoredAfter('working', 'Half of it')).toBe(1);
  // Told again without a word more, the turn asks something.
  expect(await restoredAfter('working', 'Half of it')).toBe(2);
  expect(await restoredAfter('completed', '')).toBe(3);
  // What was answered here since is not taken back.
  const answered = { revision: 1, updatedAt: '2026-01-02', lastTurnId: 'turn' };
  // Both have revision 1 and no text, so the earlier updatedAt alone marks the next telling as
  // former and keeps it from the store.
  tabs.setSnapshot('task', answered);
  await tell({ taskId: 'task', state: { snapshot: { ...answered, updatedAt: '2026-01-01' } } });
  expect(tabs.get('task')?.snapshot?.updatedAt).toBe('2026-01-02');
  // What stands beside the task stays, and so does the field in which somebody writes.
  expect(restoreTaskHistory).toHaveBeenLastCalledWith(
    'task',
    expect.objectContaining({ preserveBrowser: true }),
  );
});

test('the first tab of a new window stays behind the one that the person has opened there before it came', async () => {
  const openExistingBrowserPage = vi.fn();
  const page = {
    stores: { browser: {} },
    browser: {
      openMeantTab: (open: () => unknown) => open(),
      openNewBrowserTab: () => {},
      openExistingBrowserPage,
      closeSpaceTabs: () => {},
    },
    overlays: { closeToolbarPopovers: () => {} },
    tabStrip: {},
    conversationChanges: {},
    lifetime: { add: () => {}, listen: () => {} },
  };
  const told = new Map<string, (...given: unknown[]) => Promise<void>>();
  // Answers any property with a function that files the listener under that name. It returns
  // undefined, so no ending is added to the lifetime.
  const host = new Proxy(
    {},
    { get: (_, name: string) => (listener: never) => void told.set(name, listener) },
  );
  listenForCommands(page as unknown as PageParts, host as HostBridge);
  // The clock stands at 1000 for the next three calls. 'first' passes because no tab was opened
  // before it, while 'late' comes 0 ms after the new tab, within the 3000 ms, and is ignored.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1_000);

  await told.get('onActivatePage')?.('first');
  await told.get('onNewTab')?.();
  await told.get('onActivatePage')?.('late');
  // Now 59000 ms have passed since the new tab, so the host's wish counts again.
  clock.mockReturnValue(60_000);
  await told.get('onActivatePage')?.('dropped');
  clock.mockRestore();
  expect(openExistingBrowserPage.mock.calls).toEqual([['first'], ['dropped']]);
});
