import { membersOf, textOf } from '#shared/checks.ts';
import type { ApprovedTask } from '../../../contracts/tasks/answers/chat-action-approval.ts';
import type { ActionButton } from '../../../contracts/tasks/conversation/conversation.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { askNext } from '../follow-ups.ts';
import { isTurnWorking } from '../pending-turn.ts';

/** Makes what the approve buttons of the conversation do. */
export function createApproval(page: PageParts, outputCommandFromDetails: () => string) {
  function captureTask(): ApprovedTask | null {
    const taskId = page.stores.task.snapshot().currentTaskId;
    if (!taskId) return null;
    const output = page.outputs.capture(taskId);
    // What was done must be told, also when the user has asked the task something else meanwhile.
    const isAlive = () => output.isAlive() || output.renew(page.taskLifecycle.captureTaskInteraction(taskId));
    const tell = (text: string) => void (isAlive() && output.append('assistant', text));
    return {
      isAlive,
      isVisible: output.isVisible,
      tell,
      commit(result) {
        // The result of the task is then that of the turn that runs.
        if (isTurnWorking(page, taskId)) return tell(page.conversation.resultConversationMessage(result));
        if (isAlive()) page.outputs.commitResult(output, result);
        const todoId = page.stores.tabs.get(taskId)?.snapshot?.todoId;
        if (typeof todoId === 'string') void page.todos.syncOwnedFromResult(result, todoId, taskId);
      },
      beginStep: (approvalToken) => beginStep(taskId, approvalToken, output.isProjected),
    };
  }

  /** The step runs under the name of the turn that asked for it, and can be stopped like it. */
  function beginStep(taskId: string, approvalToken: string, isShown: () => boolean): () => void {
    const { scopes, tabs, task } = page.stores;
    const { lastTurnId, result } = tabs.get(taskId)?.snapshot ?? {};
    const { permission, agentName } = membersOf(result?.execution);
    const isOfLastTurn = membersOf(permission).approvalToken === approvalToken;
    if (!lastTurnId || !isOfLastTurn || hasPendingTurn(page, taskId)) return () => undefined;

    const execution = scopes.start(taskId, 'workspace', { turnId: lastTurnId });
    const turn = { execution, cancelled: false, stopResponse: () => false };
    task.resources.workspaceTurns.set(taskId, turn);
    page.turns.syncWorkspaceGenerationControl();
    page.taskView.setTaskState('Working', 'is-working');
    page.conversation.appendRespondingMessage(textOf(agentName));
    return () => {
      if (task.resources.workspaceTurns.get(taskId) === turn) task.resources.workspaceTurns.delete(taskId);
      scopes.finish(execution);
      page.turns.syncWorkspaceGenerationControl();
      if (!isShown()) return;
      page.taskView.setTaskState('');
      page.conversation.removeTransientWorkingMessage();
    };
  }

  /** What the message offered is decided. */
  function retireMessageActions({ dataset }: ActionButton): void {
    const focused = document.activeElement;
    if (focused === document.body || focused?.closest('#messages .message-actions')) {
      document.getElementById('command')?.focus({ preventScroll: true });
    }
    const messages = page.conversation.conversationMessages();
    page.conversation.setConversationMessages(
      messages.map((message) =>
        message.id === dataset.ownerMessageId ? { ...message, actions: [] } : message,
      ),
    );
  }

  const grant = feature('chatActionApproval').createGrantPermissionAndRetry({
    captureTask,
    retireMessageActions,
    outputCommandFromDetails,
    apiRequest: window.OrvanApi.request,
    runAgentTurn: (command, options) => askNext(page, command, options),
  });
  // What was asked while the step ran.
  return (button: ActionButton) => grant(button).finally(() => page.followUps.drain());
}
