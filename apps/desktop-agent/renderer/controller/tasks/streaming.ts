import type { AgentResponseStream } from '../../contracts/tasks/conversation/agent-response-stream.ts';
import type {
  StreamedTurn,
  StreamingOperations,
  StreamOptions,
} from '../../contracts/tasks/conversation/operations.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { createServiceRecovery } from './service-recovery.ts';

const notFollowed = () => false;

/** The text of answers while they are written, and the turns that go on without the page that began them. */
export function createStreaming(page: PageParts): StreamingOperations {
  const stream = createResponseStream(page);
  const recovery = createServiceRecovery(page, stream);

  return Object.freeze({
    startAgentResponseStream: (taskId: string, streamTurnId: string, options?: StreamOptions) =>
      stream.startAgentResponseStream(taskId, { ...options, streamTurnId }) ?? notFollowed,
    claimAgentResponseTurn: (taskId: string, streamTurnId: string, options?: StreamOptions) =>
      stream.claimAgentResponseTurn(taskId, { ...options, streamTurnId }) ?? notFollowed,
    applyAgentResponseProgress: (progress: unknown, turn: StreamedTurn) =>
      void stream.applyAgentResponseProgress(progress, turn),
    applyAgentResponseDelta: ({ threadId, text, ...turn }) =>
      void stream.applyAgentResponseDelta(threadId, text, turn),
    renderWorkspaceStreamDelta: stream.renderWorkspaceStreamDelta,
    renderLiveExecutionProgress: (progress: unknown) => page.taskView.renderLiveExecutionProgress(progress),
    getServiceExecution: (threadId, turnId) => recovery.get(threadId, turnId),
    resumeServiceExecution: (item, execution, options) => recovery.resume(item, execution, options),
  } satisfies StreamingOperations);
}

function createResponseStream(page: PageParts): AgentResponseStream {
  const { stores, conversation } = page;
  const { task, taskTabs, workspace } = stores;
  const view = feature('conversation');

  function isTaskProjected(taskId: string): boolean {
    const isSelected = workspace.snapshot().selectedTabDocumentKind === 'task';
    const isShown = isSelected || workspace.presentation().taskOwnsBrowserDocument;
    return taskId === task.snapshot().currentTaskId && isShown;
  }

  return feature('agentResponseStreamController').init({
    apiRequest: window.OrvanApi.request,
    setTimeout: (callback, delay) => window.setTimeout(callback, delay),
    getStreamedTaskIds: () => task.resources.streamedTaskIds,
    getTaskTabs: () => taskTabs,
    getCurrentTaskId: () => task.snapshot().currentTaskId,
    isTaskProjected,
    publishTaskState: window.orvanBrowser?.publishTaskState,
    conversationMessages: conversation.conversationMessages,
    setConversationMessages: conversation.setConversationMessages,
    scrollConversationMessageStartIntoView: conversation.raiseGrowingAnswer,
    messageElement: view.messageElement,
    showBesideWebsite: (turn, text) => page.pageChat.showStreamedText(turn, text),
  });
}
