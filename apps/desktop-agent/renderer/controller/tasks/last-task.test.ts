import { expect, test, vi } from 'vitest';

import { TaskTabs } from '../../page/workspace/task-tabs.ts';
import { WorkspaceStateStore } from '../../page/workspace/workspace-state-store.ts';
import type { PageParts } from '../page-parts.ts';
import { createLastTask } from './last-task.ts';

test('the next start opens the task on screen, and none that was left, however late it is saved', () => {
  let stored = '';
  vi.stubGlobal('window', {
    OrvanPreferenceStorage: {
      getUiPreference: () => stored,
      setUiPreference(_: string, taskId: string) {
        stored = taskId;
      },
    },
  });
  const tabs = new TaskTabs();
  const workspace = new WorkspaceStateStore();
  const lastTask = createLastTask({
    stores: { taskTabs: tabs, workspace },
    lifetime: { add() {} },
  } as never as PageParts);
  for (const [taskId, privateSession] of [
    ['saved', false],
    ['secret', true],
    ['unsaved', false],
  ] as const) {
    tabs.open(taskId, '', { privateSession });
    if (taskId !== 'unsaved') tabs.setSnapshot(taskId, { id: taskId } as never);
  }
  const storedAfter = (tabId: string) => {
    workspace.selectTab(tabId);
    return stored;
  };

  expect(storedAfter(tabs.url('saved'))).toBe('saved');
  expect(storedAfter('page')).toBe('');
  lastTask.selectIfShown('saved');
  expect(stored).toBe('');
  expect(storedAfter(tabs.url('secret'))).toBe('');
  expect(storedAfter(tabs.url('unsaved'))).toBe('');
  lastTask.selectIfShown('unsaved');
  expect(stored).toBe('unsaved');

  // That of another window is its own affair.
  stored = 'elsewhere';
  expect(storedAfter('page')).toBe('elsewhere');
});
