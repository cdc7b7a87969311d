import { textOf } from '#shared/checks.ts';
import { taskRecoveryForExecution } from '#shared/tasks/task-recovery.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../../contracts/tasks/task-execution-controller.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { normalizedAnswerSources } from '../../../../page/results/result-policy.ts';
import { isPageSignIn } from '../../../../page/workspace/sign-in-pages.ts';
import { registry } from '../../../core/registry.ts';
import { surfaceState } from '../../../core/surface-state.ts';
import { resultActions } from './result-actions.ts';
import { type ResultAgent, resultAgent } from './result-agent.ts';
import { composerLabel, composerPlaceholder } from './result-composer.ts';
import { resultText } from './result-text.ts';
import type { ResultWaits } from './result-waits.ts';

/** Turns a result into the assistant's message, and gets the task view ready for what may come next. */
export function createConversationResult(
  page: TaskExecutionCollaborators,
  { setTaskAgentName }: Pick<TaskExecutionController, 'setTaskAgentName'>,
) {
  const { conversation, taskView, taskLifecycle, taskSessionState } = page;
  const composer = surfaceState('taskComposer');

  function present(result: TaskResult, waits: ResultWaits): true {
    const { execution, status } = result;
    const agent = resultAgent(result);
    takeUpView(execution, result);
    showAgent(result, agent);
    composer.patch('followup-label', { children: composerLabel(result, agent) });
    composer.patch('command', {
      placeholder: composerPlaceholder(result, waits, agent, page.taskPrivacy.isCurrent()),
    });

    const { currentTaskCommand: currentCommand } = taskSessionState.snapshot();
    const recovery = status === 'needs_input' ? taskRecoveryForExecution(execution, currentCommand) : null;
    const said = conversation.resultConversationMessage(result).trim();
    const isConnectionInput = execution?.action === 'mcp_connection_input';
    const text = resultText(result, said, waits, recovery);
    conversation.appendMessage(
      'assistant',
      recovery && isAskedAgain(text, execution) ? `${recovery.service} isn’t connected yet. ${text}` : text,
      resultActions(result, waits, recovery, { ...page, currentCommand }),
      {
        execution,
        sources: normalizedAnswerSources(execution?.sources),
        status: textOf(status),
        planSteps: result.planSteps,
        isAside: isAside(result),
        turnId: result.serverState?.turnId,
        signIns: result.serverState?.signIns,
        suppressCopy: isConnectionInput,
      },
    );
    return true;
  }

  /**
   * Whether an answer would only repeat the last one, as for whoever comes back from an app's sign-in without
   * having allowed it.
   */
  function isAskedAgain(text: string, execution: TaskResult['execution']): boolean {
    if (taskSessionState.snapshot().restoringTaskHistory || isPageSignIn(execution)) return false;
    const earlier = conversation.conversationMessages().findLast(({ role }) => role === 'assistant');
    return earlier?.text.endsWith(text) === true;
  }

  function takeUpView(execution: TaskResult['execution'], result: TaskResult): void {
    const { currentTaskId } = taskSessionState.snapshot();
    const question = currentTaskId ? registry.getFeature('taskInput')?.describe(currentTaskId) : null;
    taskSessionState.patch({ agentConversation: true });
    taskView.syncTaskInputPresentation(question?.options);
    if (execution?.agentBrief) registry.getFeature('agentPreferences')?.render(execution.agentBrief);
    taskLifecycle.setCurrentTaskPresentation(taskLifecycle.currentTaskPresentationContract(result));
    registry.getFeature('browserFallback')?.clearTaskStatus();
    taskView.setTaskPresentation({ directAnswer: true, conversationalWait: false });
    taskView.stopWorkingActivity();
    conversation.removeTransientWorkingMessage();
  }

  function showAgent({ status, execution }: TaskResult, { isLeading, name, isWaiting }: ResultAgent): void {
    setTaskAgentName(isLeading ? name : '');
    const isWorking = status === 'working' && execution?.action !== 'job_search_chat' && !isWaiting;
    taskView.setTaskState(isWorking ? 'Working' : '', isWorking ? 'is-working' : '');
  }

  return Object.freeze({ present });
}

/** Whether what waited before this answer still waits. */
function isAside({ mode, details }: TaskResult): boolean {
  const { relationship, refuses_pending: isRefused } = details?.data ?? {};
  return isRefused !== true && (mode === 'chat' || relationship === 'related_request');
}
