import { textOf } from '#shared/checks.ts';
import type { TaskHistoryServices } from '../../contracts/page-operations.ts';

/** Saved tasks. Nothing is kept until the history moves in. */
export function createTaskHistory(): TaskHistoryServices {
  return Object.freeze({
    createTaskHistoryId: window.OrvanIdUtils.createTaskHistoryId,
    titleFromCommand: (command: unknown) => textOf(command).trim() || 'New task',
    historySafeResult: (result) => result ?? null,
    saveTaskHistory: async () => null,
    saveCurrentTaskHistory: async () => null,
    restoreTaskHistory: async () => null,
    refreshTaskSwitcher: async () => undefined,
    refreshPromotedWorkflows: async () => undefined,
  } satisfies TaskHistoryServices);
}
