import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/tasks/task-execution-controller.ts';
import type { SessionResetOptions } from '../../../contracts/tasks/task-turn.ts';
import { LAST_WORKSPACE_TASK_KEY } from '../../../page/preferences/preference-storage.ts';
import { registry } from '../../core/registry.ts';
import { taskHasPendingTurn } from '../session/task-phase.ts';

/** What whoever resets the view still has to do for the task that had it. */
export interface ReleasedTask {
  readonly threadIdToReset: string | null;
  readonly privateSessionToReset: boolean;
  readonly preserveConversation: boolean;
}

/** The hold of the current task on the view, and how it ends. */
export function createTaskOwnership(
  page: TaskExecutionCollaborators,
  { setWorkspaceGenerationRunning }: Pick<TaskExecutionController, 'setWorkspaceGenerationRunning'>,
) {
  const { taskSessionState: session, taskExecutionScopes: scopes, workspaceState } = page;
  const sources = {
    taskTabs: page.taskTabs,
    executionScopes: scopes,
    workspaceTurns: page.taskRuntime.workspaceTurns,
  };

  function shouldPreserveRunningTask(
    { cancelRunningTask }: SessionResetOptions = {},
    taskId: string | null = session.snapshot().currentTaskId,
  ): boolean {
    return cancelRunningTask !== true && taskHasPendingTurn(taskId, sources);
  }

  /**
   * Takes the view from the task that has it. A turn that still runs goes on without the view, unless it was to be
   * cancelled.
   */
  function release(options: SessionResetOptions = {}): ReleasedTask {
    const { currentTaskId, sessionEpoch, taskRestoreEpoch } = session.snapshot();
    const isKeptRunning = shouldPreserveRunningTask(options, currentTaskId);
    if (!options.preserveLastWorkspace) page.preferences.setUiPreference(LAST_WORKSPACE_TASK_KEY, '');
    workspaceState.cancelTaskRestores();
    workspaceState.setShellPhase('');
    if (!isKeptRunning) {
      scopes.abort(currentTaskId);
      setWorkspaceGenerationRunning(false);
    }
    session.patch({ taskRestoreEpoch: taskRestoreEpoch + 1, sessionEpoch: sessionEpoch + 1 });
    // What a turn asks is answered when the user comes back to it.
    const preserveTaskInteractions = options.preserveTaskInteractions || isKeptRunning;
    if (preserveTaskInteractions && currentTaskId)
      registry.getFeature('taskInput')?.deactivate(currentTaskId);
    page.taskLifecycle.clearTaskInteractions({ preserveTaskInteractions });
    return {
      threadIdToReset: currentTaskId,
      privateSessionToReset: page.taskPrivacy.isCurrent(),
      preserveConversation: options.preserveConversation === true || isKeptRunning,
    };
  }

  return Object.freeze({ release, shouldPreserveRunningTask });
}
