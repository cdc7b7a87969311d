import { textOf } from '#shared/checks.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { TaskResult } from '../../contracts/features/task-turn.ts';
import type { TaskHistoryServices } from '../../contracts/page-operations.ts';
import type { PageParts } from '../page-parts.ts';
import { createTaskReopening } from './reopen-task.ts';

const LAST_TASK_KEY = 'lastWorkspaceTaskId';

/** Saves the tasks of this page, and brings saved ones back. */
export function createTaskHistory(page: PageParts): TaskHistoryServices {
  const { task, tabs, privacy } = page.stores;
  const { getUiPreference, setUiPreference } = window.OrvanPreferenceStorage;

  async function saveTaskHistory(entry: object): Promise<TaskHistoryEntry | null> {
    const answer = await window.OrvanApi.json<{ task?: TaskHistoryEntry }>('/api/task-history', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ task: entry }),
    }).catch(() => null);
    const saved = answer?.task ?? null;
    // From its first turn on, so that a page that is loaded in the middle of it goes on there.
    if (saved && saved.id === task.snapshot().currentTaskId) setUiPreference(LAST_TASK_KEY, saved.id);
    return saved;
  }

  async function saveCurrentTaskHistory(result: TaskResult): Promise<TaskHistoryEntry | null> {
    const { currentTaskId } = task.snapshot();
    const snapshot = tabs.get(currentTaskId)?.snapshot;
    if (!currentTaskId || !snapshot || privacy.isCurrent()) return null;
    return saveTaskHistory({ ...snapshot, result });
  }

  const reopenTask = createTaskReopening(page);

  async function restoreTaskHistory(taskId: string): Promise<boolean> {
    const isRestored = await reopenTask(taskId);
    if (isRestored && !privacy.isCurrent()) setUiPreference(LAST_TASK_KEY, taskId);
    return isRestored;
  }

  async function restoreLastWorkspaceSession(): Promise<boolean> {
    const taskId = getUiPreference(LAST_TASK_KEY)?.trim();
    if (!taskId || !page.assistant.isDefaultHomeSurface()) return false;
    const isRestored = await restoreTaskHistory(taskId).catch(() => false);
    if (!isRestored) setUiPreference(LAST_TASK_KEY, '');
    return isRestored;
  }

  return Object.freeze({
    createTaskHistoryId: window.OrvanIdUtils.createTaskHistoryId,
    titleFromCommand: (command: unknown) => textOf(command).trim() || 'New task',
    // What must not be kept is taken out by the runtime, which every entry goes through.
    historySafeResult: (result) => result ?? null,
    saveTaskHistory,
    saveCurrentTaskHistory,
    restoreTaskHistory,
    restoreLastWorkspaceSession,
    refreshTaskSwitcher: (options) => page.recentTasks.refreshTaskSwitcher(options),
    refreshPromotedWorkflows: async () => undefined,
  } satisfies TaskHistoryServices);
}
