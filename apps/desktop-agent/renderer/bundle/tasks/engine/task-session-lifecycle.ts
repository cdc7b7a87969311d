import type { TaskExecutionCollaborators } from '../../../contracts/features/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/features/task-execution-controller.ts';
import type {
  SessionResetOptions,
  TaskLaunchOptions,
  TaskResult,
  TaskTurnOptions,
} from '../../../contracts/features/task-turn.ts';
import { surfaceState } from '../../core/surface-state.ts';
import {
  claimPreTaskLaunch,
  finishPreTaskLaunch,
  isCurrentPreTaskLaunch,
  releaseForeignPreTaskLaunch,
} from '../session/pre-task-launch.ts';
import { PRESENTATION_CLASSES } from '../session/presentation-flags.ts';
import { taskHasPendingTurn } from '../session/task-phase.ts';
import type { GenerationControl } from './generation-control.ts';
import type { TaskStatusServices } from './task-status.ts';

const LAST_WORKSPACE_TASK_KEY = 'lastWorkspaceTaskId';

export interface SessionLifecycleParts {
  readonly status: TaskStatusServices;
  readonly generation: GenerationControl;
  readonly runAgentTurn: (
    message: string,
    options?: TaskTurnOptions,
  ) => Promise<TaskResult | null | undefined>;
}

/** Lets go of the task on screen, and starts new ones from an empty view. */
export function createTaskSessionLifecycle(
  page: TaskExecutionCollaborators,
  { status, generation, runAgentTurn }: SessionLifecycleParts,
): Pick<TaskExecutionController, 'shouldPreserveRunningTask' | 'resetSession' | 'startNewTask'> {
  const { taskSessionState: session, taskExecutionScopes: scopes, taskView, conversation, view } = page;
  const phaseSources = {
    tabs: page.taskTabs,
    executionScopes: scopes,
    workspaceTurns: page.taskRuntime.workspaceTurns,
  };

  function shouldPreserveRunningTask(
    { cancelRunningTask }: SessionResetOptions = {},
    taskId: string | null = session.snapshot().currentTaskId,
  ): boolean {
    return cancelRunningTask !== true && taskHasPendingTurn(taskId, phaseSources);
  }

  async function resetSession(options: SessionResetOptions = {}): Promise<boolean> {
    releaseForeignPreTaskLaunch(session, options.preTaskLaunchLease);
    const released = release(options);
    const epoch = session.snapshot().sessionEpoch;
    const isCurrent = () => session.snapshot().sessionEpoch === epoch;

    if (!options.skipBrowserClose) await page.browserNavigationActions.closeInAppBrowser();
    if (!isCurrent()) return false;
    clearTaskView();
    if (options.restoreHomeChrome) await page.workspaceNavigation.enterInternalHomeBrowser();
    if (!isCurrent()) return false;
    page.assistantActions.updateAssistantDockVisibility();
    await page.history.refreshTaskSwitcher({ collapseOnHome: true });
    if (!isCurrent()) return false;
    if (released.threadId && !released.preserveConversation) await resetThread(released);
    return isCurrent();
  }

  /** Ends the current task's hold on the view. A turn that still runs goes on without it. */
  function release(options: SessionResetOptions) {
    const { currentTaskId, sessionEpoch, taskRestoreEpoch } = session.snapshot();
    const isKeptRunning = shouldPreserveRunningTask(options, currentTaskId);
    const released = {
      threadId: currentTaskId,
      privateSession: page.taskPrivacy.isCurrent(),
      preserveConversation: options.preserveConversation === true || isKeptRunning,
    };
    if (!options.preserveLastWorkspace) page.preferences.setUiPreference(LAST_WORKSPACE_TASK_KEY, '');
    page.workspaceState.cancelTaskRestores();
    page.workspaceState.setShellPhase('');
    if (!isKeptRunning) scopes.abort(currentTaskId);
    generation.setWorkspaceGenerationRunning(false);
    session.patch({
      taskRestoreEpoch: taskRestoreEpoch + 1,
      sessionEpoch: sessionEpoch + 1,
      pendingJobSearchPreferenceUpdates: null,
    });
    page.taskLifecycle.clearTaskInteractions({ preserveTaskInteractions: options.preserveTaskInteractions });
    return released;
  }

  function clearTaskView(): void {
    const { overlays } = page;
    overlays.closeIntegrations();
    overlays.closeTaskHistory();
    overlays.closeWorkflows();
    overlays.closeProfileMenu();
    taskView.setPrimaryNavigation('home');
    taskView.setTodoQueueCollapsed(true);
    taskView.resetViewportPosition();
    view.app?.classList.remove('is-home-transitioning', 'is-home-returning', 'is-new-task-entering');
    view.app?.classList.remove(...Object.values(PRESENTATION_CLASSES));
    session.patch({ draftOpen: false });
    conversation.clearConversation();
    taskView.setTaskSwitcherVisible(false);
    session.clearSelectedTask();
    generation.syncWorkspaceGenerationControl();
    status.setCurrentTaskPrivate(false);
    status.setPrivateTaskDraft(false);
    status.setTaskAgentName('');
    view.messages?.removeAttribute('aria-busy');
    surfaceState('taskHeader').patch('task-title', { children: 'New task' });
    surfaceState('taskHeader').patch('started-at', { children: '--:--' });
    taskView.setDuration();
    taskView.setTaskState('Idle');
    taskView.renderPlan([]);
    taskView.renderPerformedSteps(null, 'idle');
    surfaceState('taskStarter').patch('start-command', {
      value: '',
      placeholder: 'Open a website or describe a task…',
    });
    surfaceState('taskComposer').patch('command', { value: '' });
    taskView.resizeHomeComposer();
    taskView.resizeFollowupComposer();
    view.startInput?.focus({ preventScroll: true });
  }

  async function resetThread({
    threadId,
    privateSession,
  }: {
    threadId: string | null;
    privateSession: boolean;
  }) {
    await page
      .apiRequest('/api/reset-session', {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ threadId, privateSession }),
      })
      .catch(() => null);
  }

  async function startNewTask(command: string, _contextUrl = '', options: TaskLaunchOptions = {}) {
    const preTaskLaunchLease = claimPreTaskLaunch(session);
    try {
      const isReset = await resetSession({ preserveConversation: true, preTaskLaunchLease });
      if (!isReset || !isCurrentPreTaskLaunch(session, preTaskLaunchLease)) return null;
      return await runAgentTurn(command, { ...options, preTaskLaunchLease });
    } finally {
      finishPreTaskLaunch(session, preTaskLaunchLease);
    }
  }

  return Object.freeze({ shouldPreserveRunningTask, resetSession, startNewTask });
}
