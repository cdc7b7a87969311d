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

  return feature('chatActionApproval').createGrantPermissionAndRetry({
    captureTask,
    retireMessageActions,
    outputCommandFromDetails,
    apiRequest: window.OrvanApi.request,
    runAgentTurn: (command, options) => askNext(page, command, options),
  });
}
