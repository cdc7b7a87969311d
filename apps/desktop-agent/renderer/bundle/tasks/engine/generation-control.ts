import { jsonText } from '#shared/contracts/routes.ts';
import type { TaskOutput } from '../../../contracts/tasks/conversation/task-output.ts';
import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/tasks/task-execution-controller.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { brandText } from '../../core/brand-text.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { proposals } from '../answers/approvals/proposals.ts';

export type GenerationControl = Pick<
  TaskExecutionController,
  | 'setWorkspaceGenerationRunning'
  | 'syncWorkspaceGenerationControl'
  | 'cancelServiceExecution'
  | 'stopApprovedWork'
  | 'stopWorkspaceGeneration'
  | 'runUiRecoverySteps'
  | 'workspaceTurnFailure'
>;

const STOPPING = 'Stopping…';

/** The send button while a turn runs, the user's stop, and the way back after a failure of the page. */
export function createGenerationControl(page: TaskExecutionCollaborators): GenerationControl {
  const { taskSessionState, taskExecutionScopes, taskRuntime, taskView, conversation, view } = page;
  const currentTaskId = () => taskSessionState.snapshot().currentTaskId;

  const control: GenerationControl = {
    setWorkspaceGenerationRunning(running) {
      const composer = surfaceState('taskComposer');
      const hasContent = page.hasComposerContent();
      composer.patch('followup-send', sendButton(running, hasContent));
      composer.patch('followup-stop', { hidden: !running || !hasContent });
    },
    syncWorkspaceGenerationControl() {
      const taskId = currentTaskId() ?? '';
      const scope = taskExecutionScopes.current(taskId);
      const hasEnded = !taskRuntime.workspaceTurns.has(taskId);
      // A step that was approved in another window, or before this page was loaded, can be stopped here, too.
      const isRunning = scope ? !scope.controller.signal.aborted : hasEnded && proposals.isRunning(taskId);
      control.setWorkspaceGenerationRunning(isRunning);
      if (hasEnded && view.statusEl.textContent === STOPPING) view.statusEl.textContent = '';
      page.onPendingTurnChanged();
    },
    cancelServiceExecution(entry) {
      if (!entry?.taskId || !entry.turnId) return;
      void page
        .apiRequest(`/api/agent-executions/${encodeURIComponent(entry.taskId)}/cancel`, {
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body: jsonText({ turnId: entry.turnId }),
        })
        .catch(() => undefined);
    },
    stopApprovedWork(taskId, stoppedTurnId = '') {
      const turnIds = proposals.runningTurns(taskId).filter((turnId) => turnId !== stoppedTurnId);
      for (const turnId of turnIds) control.cancelServiceExecution({ taskId, turnId });
      const runs = [...taskRuntime.automationRuns].filter(([, runsIn]) => runsIn === taskId);
      for (const [stop] of runs) stop();
      return turnIds.length + runs.length > 0;
    },
    stopWorkspaceGeneration() {
      const taskId = currentTaskId();
      const scope = taskExecutionScopes.current(taskId);
      const turn = taskRuntime.workspaceTurns.get(taskId ?? '');
      const isWorkStopped = taskId !== null && control.stopApprovedWork(taskId, scope?.turnId);
      if (!scope && !turn) return isWorkStopped;
      if (turn) turn.cancelled = true;
      turn?.stopResponse();
      if (scope && !scope.controller.signal.aborted) {
        control.cancelServiceExecution(scope);
        taskExecutionScopes.cancel(taskId);
      }
      control.setWorkspaceGenerationRunning(false);
      view.statusEl.textContent = STOPPING;
      return true;
    },
    runUiRecoverySteps(...steps) {
      for (const step of steps) {
        try {
          step();
        } catch {
          // What is broken must not keep the rest from recovering.
        }
      }
    },
    workspaceTurnFailure(failure, output = null) {
      const result = interruptedResult(failure);
      const taskId = output?.taskId ?? currentTaskId() ?? '';
      const turn = taskRuntime.workspaceTurns.get(taskId);
      const message = String(result.assistantMessage);

      control.runUiRecoverySteps(
        () => turn?.stopResponse(),
        () => taskRuntime.workspaceTurns.delete(taskId),
        () => taskExecutionScopes.abort(taskId, 'workspace', failure),
        () => storeFailure(output, result, message),
      );
      if (output ? output.isVisible() : taskId === (currentTaskId() ?? '')) {
        control.runUiRecoverySteps(
          () => taskView.stopWorkingActivity(),
          () => view.messages?.removeAttribute('aria-busy'),
          () => view.app?.classList.remove('is-task-transitioning', 'is-home-transitioning'),
          () => taskView.setTaskState(''),
          () => taskView.setTaskPresentation({ conversationalWait: false, directAnswer: true }),
          () => control.setWorkspaceGenerationRunning(false),
          () => conversation.removeTransientWorkingMessage(),
          () => output ?? conversation.appendMessage('assistant', message),
          () => {
            view.statusEl.textContent = 'Task interrupted — ready to retry';
          },
          () => queueMicrotask(() => page.taskLifecycle.drainQueuedFollowUps(taskId)),
        );
      }
      return result;
    },
  };
  return control;
}

function sendButton(running: boolean, hasContent: boolean) {
  const isStop = running && !hasContent;
  const label = running ? (isStop ? 'Stop generating' : 'Queue follow-up') : 'Send follow-up';
  return {
    classes: { 'is-stop-generation': isStop },
    'aria-label': label,
    title: running ? label : 'Send',
  };
}

function storeFailure(output: TaskOutput | null, result: TaskResult, message: string): void {
  output?.append('assistant', message);
  output?.store((snapshot) => ({
    ...snapshot,
    updatedAt: new Date().toISOString(),
    result: result as typeof snapshot.result,
    streamingText: '',
  }));
}

function interruptedResult(failure: unknown): TaskResult {
  const detail = failure instanceof Error ? failure.message : String(failure ?? '');
  return {
    ok: false,
    status: 'blocked',
    assistantMessage: brandText(
      '{{BRAND_NAME}} hit an unexpected error, but the task screen is ready again. Please retry.',
    ),
    planSteps: [
      { title: 'Task interrupted', detail: detail || 'The task could not continue.', status: 'blocked' },
    ],
    execution: {
      ok: false,
      action: 'present_agent_result',
      reason: 'task_ui_recovered',
      presentation: 'conversation',
    },
  };
}
