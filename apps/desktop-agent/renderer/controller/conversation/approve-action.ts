import type { ApprovedTask } from '../../contracts/features/chat-action-approval.ts';
import type { ActionButton } from '../../contracts/features/conversation.ts';
import type { TaskResult } from '../../contracts/features/task-turn.ts';
import type { TaskTabSnapshot } from '../../contracts/globals/task-tabs.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Makes what the approve buttons of the conversation do. */
export function createApproval(page: PageParts, outputCommandFromDetails: () => string) {
  const { task, tabs } = page.stores;

  function captureTask(): ApprovedTask | null {
    const taskId = task.snapshot().currentTaskId;
    if (!taskId) return null;
    const isVisible = () => task.snapshot().currentTaskId === taskId;
    return {
      isVisible,
      isAlive: () => tabs.get(taskId) !== undefined,
      tell(text) {
        if (isVisible()) page.conversation.appendMessage('assistant', text);
      },
      commit(result) {
        if (isVisible()) page.turns.renderResult(result);
        storeResult(taskId, result, isVisible());
      },
    };
  }

  function storeResult(taskId: string, result: TaskResult, isVisible: boolean): void {
    const stored = tabs.updateSnapshot(taskId, (snapshot) => ({
      ...snapshot,
      updatedAt: new Date().toISOString(),
      messages: isVisible
        ? page.conversation.currentConversationSnapshot()
        : [...(snapshot.messages ?? []), { role: 'assistant', text: result.assistantMessage ?? '' }],
      result: result as TaskTabSnapshot['result'],
    }));
    if (!stored || stored.privateSession) return;
    void page.history.saveTaskHistory({ ...stored, result: page.history.historySafeResult(result) });
  }

  /** What the message offered is decided. */
  function retireMessageActions({ dataset }: ActionButton): void {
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
    runAgentTurn: (command, options) => page.turns.runAgentTurn(command, options),
  });
}
