import type { StructuredResultController } from '../../../contracts/tasks/answers/result-features.ts';
import type {
  ConversationMessage,
  MessageAction,
  MessageOptions,
  MessageRole,
} from '../../../contracts/tasks/conversation/conversation.ts';
import type { ConversationOperations } from '../../../contracts/tasks/conversation/operations.ts';
import { finalMessage, resultConversationMessage } from '../../../page/results/final-message.ts';
import { createMessageBuilder } from '../../../page/results/message-builder.ts';
import { userFacingAssistantMessage } from '../../../page/results/sign-in-diagnostic.ts';
import { redactSensitiveTaskText } from '../../../page/utilities/redact-task-text.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { agentNameForExecution } from './agent-identity.ts';
import { createMessageScrolling } from './message-scrolling.ts';

/** The conversation on screen. Its view keeps the only list of messages; everything goes through here. */
export function createConversation(
  page: PageParts,
  structured: StructuredResultController,
): ConversationOperations {
  const view = feature('conversation');
  const { task, workspace } = page.stores;
  const build = createBuilder(page, structured);
  const scrolling = createMessageScrolling({
    conversation: view,
    taskViewportScroller: () => page.taskView.taskViewportScroller(),
    resetViewportPosition: () => page.taskView.resetViewportPosition(),
    taskOwnsBrowserDocument: () => workspace.presentation().taskOwnsBrowserDocument,
  });

  function appendMessage(
    role: MessageRole,
    text: unknown,
    actions: readonly MessageAction[] = [],
    options: MessageOptions = {},
  ): ConversationMessage {
    const message = build(role, text, actions, options);
    view.setMessages([...view.getMessages(), message]);
    const hasHistory = view.getMessages().filter((shown) => shown.role === 'user').length > 1;
    page.taskView.setTaskPresentation({ threadHistory: hasHistory });
    showAppended(message, hasHistory);
    const isNews = role === 'assistant' && !message.transient && !task.snapshot().restoringTaskHistory;
    if (isNews) view.readOut(message);
    return message;
  }

  function showAppended({ id, progressivelyReveal }: ConversationMessage, hasHistory: boolean): void {
    if (progressivelyReveal) {
      requestAnimationFrame(() => scrolling.raiseGrowingAnswer(view.lastMessageElement()));
      return;
    }
    const scroller = page.taskView.taskViewportScroller();
    if (scroller) scroller.scrollTop = scroller.scrollHeight;
    if (!hasHistory || task.snapshot().restoringTaskHistory) return;
    requestAnimationFrame(() => scrolling.scrollConversationMessageIntoView(view.messageElement(id)));
  }

  return Object.freeze({
    ...scrolling,
    appendMessage,
    buildConversationMessage: build,
    setConversationMessages: view.setMessages,
    conversationMessages: () => view.getMessages(),
    clearConversation: () => view.setMessages([]),
    appendRespondingMessage: (agentName?: string) =>
      appendMessage('assistant', '', [], {
        state: 'responding',
        transient: true,
        execution: { agentName },
      }),
    removeTransientWorkingMessage: () =>
      view.setMessages(view.getMessages().filter((message) => !message.transient)),
    currentConversationSnapshot: () => view.contextSnapshot(redactSensitiveTaskText),
    redactSensitiveMessage: (text: unknown) => page.turns.redactSensitiveMessage(text),
    redactSensitiveTaskText,
    finalMessage,
    resultConversationMessage,
    userFacingAssistantMessage,
  });
}

/**
 * Makes the messages of conversations. Their numbers go on while the page lives, so that no two share an id.
 */
function createBuilder({ stores: { task } }: PageParts, structured: StructuredResultController) {
  let count = 0;
  return createMessageBuilder({
    nextMessageId: () => `msg-${++count}`,
    agentNameForExecution,
    chartmogulResultExecution: structured.chartmogulResultExecution,
    structuredResultViewModel: structured.renderStructuredResult,
    isRestoringTaskHistory: () => task.snapshot().restoringTaskHistory,
    hasStreamedTask: () => task.resources.streamedTaskIds.has(task.snapshot().currentTaskId ?? ''),
    defaultPdfTitle: () => document.getElementById('task-title')?.textContent || 'Task response',
  });
}
