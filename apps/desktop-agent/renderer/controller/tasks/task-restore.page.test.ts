import { expect, test, vi } from 'vitest';

import { TaskTabs } from '../../page/workspace/task-tabs.ts';
import type { PageParts } from '../page-parts.ts';
import type { LastTask } from './last-task.ts';
import { createTaskRestore } from './task-restore.ts';

test.each([
  ['that can’t be read is told of, and its tab closed', false],
  ['that its user left before it was there keeps its tab', true],
])('the last task %s', async (_, isLeft) => {
  const told = vi.fn();
  const session = { taskRestoreEpoch: 0, currentTaskId: null };
  const restoreTaskHistorySnapshot = async () => {
    if (isLeft) session.taskRestoreEpoch += 1;
    return false;
  };
  const features = {
    taskHistoryRestore: { createTaskHistoryRestore: () => ({ restoreTaskHistorySnapshot }) },
    toast: { show: told },
  };
  vi.stubGlobal('OrvanRenderer', { getFeature: (name: keyof typeof features) => features[name] });
  vi.stubGlobal('OrvanApi', { request: vi.fn() });
  const tabs = new TaskTabs();
  tabs.open('last', 'My last task', { spaceId: 'garden' });
  const forget = vi.fn();
  const beginIn = vi.fn();
  const { restoreLastWorkspaceSession } = createTaskRestore(
    {
      stores: {
        taskTabs: tabs,
        task: {
          snapshot: () => session,
          patch: (fields: Partial<typeof session>) => Object.assign(session, fields),
        },
        workspace: { beginTaskRestore: () => 1, finishTaskRestore() {} },
      },
      assistant: { isDefaultHomeSurface: () => true },
      browser: { renderOpenBrowserPages() {} },
      tabStrip: { ownTaskFor: (taskId: string) => taskId },
      unsentText: { taskBegun: async () => '' },
      spaces: { beginIn },
    } as never as PageParts,
    { read: () => 'last', isShown: () => false, forget } as never as LastTask,
  );
  await restoreLastWorkspaceSession();
  expect([tabs.get('last') !== undefined, told.mock.calls.length]).toEqual(isLeft ? [true, 0] : [false, 1]);
  expect(beginIn).toHaveBeenCalledWith('garden');
  // The next start opens something else either way.
  expect(forget).toHaveBeenCalledWith('last');
  vi.unstubAllGlobals();
});
