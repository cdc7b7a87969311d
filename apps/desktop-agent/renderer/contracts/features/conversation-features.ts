import type { PendingFeature } from './pending-feature.ts';

/** The conversation of a task: messages, streamed answers, approvals in place and history. */
export interface ConversationFeatures {
  conversation: PendingFeature;
  answerContent: PendingFeature;
  agentResponseStreamController: PendingFeature;
  workspaceStreamDelta: PendingFeature;
  taskInteractionController: PendingFeature;
  taskInlineApproval: PendingFeature;
  chatActionApproval: PendingFeature;
  taskHistoryMenu: PendingFeature;
  taskHistoryPersistence: PendingFeature;
  taskHistoryRestore: PendingFeature;
  taskOutput: PendingFeature;
  taskChatRecording: PendingFeature;
  debugTimings: PendingFeature;
}
