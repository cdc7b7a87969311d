import type { TasksConversationContract } from '../../../contracts/tasks/conversation/contract.ts';
import type { TaskHistoryMenuFeature } from '../../../contracts/tasks/conversation/task-history-menu.ts';
import type { BundleArea } from '../../core/bundle-area.tsx';
import { feature } from '../../core/registry.ts';
import { createTaskOptionsMenu } from '../history/menu/task-options-menu.tsx';
import { createTaskHistoryRestore } from '../history/restore/create-task-history-restore.ts';
import { normalizeRestoredConversationHistory } from '../history/restore/restored-conversation.ts';
import { compactHistoryResult } from '../history/saving/compact-history-result.ts';
import { historySafeResult } from '../history/saving/history-safe-result.ts';
import { migrateLegacyTaskHistory, readLegacyTaskHistory } from '../history/saving/legacy-task-history.ts';
import { pageContext } from '../history/saving/page-context.ts';
import { redactSensitiveWorkflowHistory } from '../history/saving/redact-workflow-history.ts';
import { createTaskHistoryPersistence } from '../history/saving/task-history-persistence.ts';
import { createTaskHistorySaves } from '../history/saving/task-history-saves.ts';
import { taskOutput } from '../history/saving/task-output.ts';
import { createAgentResponseStream } from '../turns/agent-response-stream.ts';
import { createTaskInlineApproval } from '../turns/approval/task-inline-approval.tsx';
import { createTaskInteractions } from '../turns/task-interactions.ts';
import { createConversation } from './conversation-feature.tsx';
import { workspaceStreamDelta } from './workspace-stream-delta.tsx';
import './conversation.css';
import './markdown.css';

export const tasksConversationArea: BundleArea<TasksConversationContract> = {
  features: {
    conversation: () =>
      createConversation(document.getElementById('messages'), document.getElementById('answer-read-out')),
    agentResponseStreamController: () => ({ init: createAgentResponseStream }),
    workspaceStreamDelta: () => workspaceStreamDelta,
    taskInteractionController: () => ({
      init: (sources) => createTaskInteractions(sources, feature('taskInlineApproval')),
    }),
    taskInlineApproval: () => createTaskInlineApproval(document.getElementById('task-inline-approval')),
    taskHistoryMenu: createTaskHistoryMenu,
    taskHistoryPersistence: () => ({ create: createTaskHistoryPersistence }),
    taskHistoryRestore: () => ({ createTaskHistoryRestore, normalizeRestoredConversationHistory }),
    taskOutput: () => taskOutput,
  },
};

function createTaskHistoryMenu(): TaskHistoryMenuFeature {
  const saves = createTaskHistorySaves((message) => feature('toast').show(message));
  return {
    pageContext,
    ...createTaskOptionsMenu(document),
    historySafeResult,
    compactHistoryResult,
    redactSensitiveWorkflowHistory,
    readLegacyTaskHistory,
    ...saves,
    migrateLegacyTaskHistory: (apiRequest) => migrateLegacyTaskHistory(apiRequest, saves.saveTaskHistory),
  };
}
