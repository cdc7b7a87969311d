import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import type { DocumentTurn } from './open-document-turn.ts';

export type DocumentStorage = ReturnType<typeof createDocumentStorage>;

export function createDocumentStorage({
  taskTabs,
  history,
  taskLifecycle,
  browserNavigationActions,
}: TaskExecutionCollaborators) {
  return Object.freeze({
    /** Keeps the task in its tab while that is open, and in the history either way. */
    async store({ taskId, privateSession, isDocumentOpen }: DocumentTurn, snapshot: TaskTabSnapshot) {
      if (isDocumentOpen()) taskTabs.setSnapshot(taskId, snapshot);
      if (privateSession) return;
      const result = history.historySafeResult(snapshot.result as TaskResult | null);
      await history.saveTaskHistory({ ...snapshot, result });
    },
    /** Draws the task anew from what its tab keeps, if it is the one on screen, and nothing covers it or is about to. */
    async project({ taskId, options, tab, isDocumentOpen }: DocumentTurn) {
      const isProjected = taskLifecycle.captureTaskOutput(taskId)?.isProjected();
      if (!isDocumentOpen() || !isProjected || !browserNavigationActions.selectedTaskStays()) return false;
      return history.restoreTaskHistory(taskId, {
        taskTab: true,
        givesWay: true,
        instantTabSwitch: true,
        preserveBrowser: options.activePageContext === true && Boolean(tab.nativeId),
      });
    },
  });
}
