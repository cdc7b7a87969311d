/*
 * Joins the types of the features that make up a task's conversation. The messages, the answer's
 * content, the response stream and the stream's deltas have interfaces from four modules; the
 * remaining keys are `PendingFeature`.
 */
import type { AgentResponseStreamFeature } from './agent-response-stream.ts';
import type { ConversationFeature } from './conversation.ts';
import type { PendingFeature } from './pending-feature.ts';
import type { AnswerContentFeature } from './structured-result.ts';
import type { WorkspaceStreamDeltaFeature } from './workspace-stream-delta.ts';

/** The conversation of a task: messages, streamed answers, approvals in place and history. */
export interface ConversationFeatures {
  conversation: ConversationFeature;
  /**
   * Its interface lives with the structured results, not with the conversation, so a change there
   * reaches this key too.
   */
  answerContent: AnswerContentFeature;
  agentResponseStreamController: AgentResponseStreamFeature;
  workspaceStreamDelta: WorkspaceStreamDeltaFeature;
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
