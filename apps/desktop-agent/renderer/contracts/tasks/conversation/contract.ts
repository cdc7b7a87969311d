import type { AgentResponseStreamFeature } from './agent-response-stream.ts';
import type { ConversationFeature } from './conversation.ts';
import type { TaskHistoryMenuFeature } from './task-history-menu.ts';
import type { TaskHistoryPersistenceFeature } from './task-history-persistence.ts';
import type { TaskHistoryRestoreFeature } from './task-history-restore.ts';
import type { TaskInlineApprovalFeature } from './task-inline-approval.ts';
import type { TaskInteractionFeature } from './task-interaction.ts';
import type { TaskOutputFeature } from './task-output.ts';
import type { WorkspaceStreamDeltaFeature } from './workspace-stream-delta.ts';

/** The conversation of a task: messages, streamed answers, approvals in place and history. */
export interface TasksConversationContract {
  features: {
    conversation: ConversationFeature;
    agentResponseStreamController: AgentResponseStreamFeature;
    workspaceStreamDelta: WorkspaceStreamDeltaFeature;
    taskInteractionController: TaskInteractionFeature;
    taskInlineApproval: TaskInlineApprovalFeature;
    taskHistoryMenu: TaskHistoryMenuFeature;
    taskHistoryPersistence: TaskHistoryPersistenceFeature;
    taskHistoryRestore: TaskHistoryRestoreFeature;
    taskOutput: TaskOutputFeature;
  };
}
