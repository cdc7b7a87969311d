import { textOf } from '#shared/checks.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { TaskResult } from '../../contracts/features/task-turn.ts';
import type { TaskHistoryServices } from '../../contracts/page-operations.ts';
import type { PageParts } from '../page-parts.ts';
import { createTaskReopening } from './reopen-task.ts';

/** Saves the tasks of this page, and brings saved ones back. */
export function createTaskHistory(page: PageParts): TaskHistoryServices {
  const { task, tabs, privacy } = page.stores;

  async function saveTaskHistory(entry: object): Promise<TaskHistoryEntry | null> {
    const answer = await window.OrvanApi.json<{ task?: TaskHistoryEntry }>('/api/task-history', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ task: entry }),
    }).catch(() => null);
    return answer?.task ?? null;
  }

  async function saveCurrentTaskHistory(result: TaskResult): Promise<TaskHistoryEntry | null> {
    const { currentTaskId } = task.snapshot();
    const snapshot = tabs.get(currentTaskId)?.snapshot;
    if (!currentTaskId || !snapshot || privacy.isCurrent()) return null;
    const saved = await saveTaskHistory({ ...snapshot, result });
    if (saved && task.snapshot().currentTaskId === currentTaskId) {
      window.OrvanPreferenceStorage.setUiPreference('lastWorkspaceTaskId', currentTaskId);
    }
    return saved;
  }

  return Object.freeze({
    createTaskHistoryId: window.OrvanIdUtils.createTaskHistoryId,
    titleFromCommand: (command: unknown) => textOf(command).trim() || 'New task',
    // What must not be kept is taken out by the runtime, which every entry goes through.
    historySafeResult: (result) => result ?? null,
    saveTaskHistory,
    saveCurrentTaskHistory,
    restoreTaskHistory: createTaskReopening(page),
    refreshTaskSwitcher: (options) => page.recentTasks.refreshTaskSwitcher(options),
    refreshPromotedWorkflows: async () => undefined,
  } satisfies TaskHistoryServices);
}
