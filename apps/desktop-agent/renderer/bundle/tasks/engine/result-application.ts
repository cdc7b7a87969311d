import type { TaskExecutionCollaborators } from '../../../contracts/features/task-execution-collaborators.ts';
import type { TaskResult } from '../../../contracts/features/task-turn.ts';
import { surfaceState } from '../../core/surface-state.ts';

/** Shows how a turn ended: its answer with what can be done next, and a task view at rest. */
export function createResultApplication(page: TaskExecutionCollaborators) {
  const { conversation, resultFormat, taskView, taskSessionState } = page;

  function renderResult(outcome: TaskResult): void {
    const result = resultFormat.normalizeUserFacingResult(outcome);
    const { execution } = result;
    taskSessionState.patch({ currentExecution: execution ?? null, agentConversation: true });
    page.taskLifecycle.setCurrentTaskPresentation(page.taskLifecycle.currentTaskPresentationContract(result));

    taskView.stopWorkingActivity();
    taskView.setTaskPresentation({ conversationalWait: false, directAnswer: true });
    taskView.setTaskState('');
    conversation.removeTransientWorkingMessage();
    const text = conversation.resultConversationMessage(result);
    conversation.appendMessage('assistant', text, actionsOf(result), {
      execution,
      status: String(result.status ?? ''),
    });
    surfaceState('taskComposer').patch('command', {
      placeholder: result.status === 'completed' ? 'Ask a follow-up…' : 'Reply here…',
    });
    taskView.renderObservations(result);
  }

  function actionsOf(result: TaskResult) {
    const answers = resultFormat.answerActionsForExecution(result.execution);
    return page.billing.isAskBillingResult(result)
      ? [...answers, ...page.billing.creditRecoveryActions(result)]
      : answers;
  }

  return Object.freeze({ renderResult });
}
