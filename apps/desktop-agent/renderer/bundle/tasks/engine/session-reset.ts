import { jsonText } from '#shared/contracts/routes.ts';
import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/tasks/task-execution-controller.ts';
import type { SessionResetOptions } from '../../../contracts/tasks/task-turn.ts';
import { registry } from '../../core/registry.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { releaseForeignPreTaskLaunch } from '../session/pre-task-launch.ts';
import { PRESENTATION_CLASSES } from '../session/presentation-flags.ts';
import type { GenerationControl } from './generation-control.ts';
import { watchTabOnScreen } from './tab-on-screen.ts';
import type { ReleasedTask } from './task-ownership.ts';
import type { TaskStatusServices } from './task-status.ts';

export interface SessionResetParts {
  readonly status: TaskStatusServices;
  readonly generation: GenerationControl;
  readonly release: (options: SessionResetOptions) => ReleasedTask;
}

/** Lets go of the task on screen and empties the view for the next one. */
export function createSessionReset(
  page: TaskExecutionCollaborators,
  { status, generation, release }: SessionResetParts,
): Pick<TaskExecutionController, 'resetSession'> {
  const { taskSessionState: session, taskView, conversation, view } = page;

  async function resetSession(options: SessionResetOptions = {}): Promise<boolean> {
    releaseForeignPreTaskLaunch(session, options.preTaskLaunchLease);
    const released = release(options);
    const epoch = session.snapshot().sessionEpoch;
    const isCurrent = () => session.snapshot().sessionEpoch === epoch;
    const hasTurnedAway = watchTabOnScreen(page);

    if (!options.skipBrowserClose) await page.browserNavigationActions.closeInAppBrowser();
    if (!isCurrent()) return false;
    clearTaskView();
    if (!hasTurnedAway()) view.startInput?.focus({ preventScroll: true });
    page.refreshHomeSuggestions?.();
    if (options.restoreHomeChrome) await page.workspaceNavigation.enterInternalHomeBrowser();
    if (!isCurrent()) return false;
    page.assistantActions.updateAssistantDockVisibility();
    // The list comes when the runtime has time. Until the reset is done, the person could leave no other task.
    void page.history.refreshTaskSwitcher({ collapseOnHome: true });
    await letGo(released);
    return isCurrent();
  }

  /** Has the runtime forget a private task. A failure there can't keep the view from being reset. */
  async function letGo(released: ReleasedTask): Promise<void> {
    const { threadIdToReset: threadId, privateSessionToReset: privateSession } = released;
    // A saved task can be opened again, and goes on with what it waits for. Of a private one nothing may stay.
    if (threadId && privateSession && !released.preserveConversation) {
      const headers = { 'content-type': 'application/json' };
      const body = jsonText({ threadId, privateSession });
      await page.apiRequest('/api/reset-session', { method: 'POST', headers, body }).catch(() => null);
    }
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
    status.setTaskAgentName('');
    view.messages?.removeAttribute('aria-busy');
    surfaceState('taskHeader').patch('task-title', { children: 'New task' });
    surfaceState('taskHeader').patch('started-at', { children: '--:--' });
    taskView.setDuration();
    taskView.setTaskState('Idle');
    registry.getFeature('debugTimings')?.collapse();
    registry.getFeature('debugTimings')?.showPlaceholder();
    taskView.renderPlan([]);
    taskView.renderPerformedSteps(null, 'idle');
    surfaceState('taskComposer').patch('followup-label', { children: 'Continue typing' });
    taskView.resizeHomeComposer();
    taskView.resizeFollowupComposer();
  }

  return Object.freeze({ resetSession });
}
