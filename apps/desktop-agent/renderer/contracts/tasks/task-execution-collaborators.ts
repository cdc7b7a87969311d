import type {
  OverlayOperations,
  PreferenceOperations,
  WorkspaceNavigationOperations,
} from '../core/operations.ts';
import type { ApiRequest } from '../globals/api.ts';
import type { HostBridge } from '../globals/host.ts';
import type { ExecutionScopes } from '../globals/task-execution-scopes.ts';
import type { TaskPresentationGlobal } from '../globals/task-presentation.ts';
import type { TaskPrivacy } from '../globals/task-privacy.ts';
import type { TaskTabCollection } from '../globals/task-tabs.ts';
import type { WorkspaceState } from '../globals/workspace-state.ts';
import type { TodoOperations } from '../home/operations.ts';
import type { WidgetOperations } from '../providers/operations.ts';
import type { AssistantOperations } from '../tabs/beside-tasks/operations.ts';
import type { BrowserNavigationOperations } from '../tabs/operations.ts';
import type { BrowserPageSessionState } from '../tabs/pages/browser-page-session.ts';
import type { RecordingOperations } from '../workflows/operations.ts';
import type { BillingOperations, ResultFormatOperations } from './answers/operations.ts';
import type {
  ConversationOperations,
  StreamingOperations,
  TaskHistoryServices,
} from './conversation/operations.ts';
import type { LocalAgentOperations, TaskLifecycleOperations, TaskViewOperations } from './operations.ts';
import type { TaskSessionResources, TaskSessionState, TaskViewHandles } from './task-session.ts';
import type { TaskResult } from './task-turn.ts';

/** What the controller of turns works with, by concern. */
export interface TaskExecutionCollaborators {
  readonly apiRequest: ApiRequest;
  readonly bridge: HostBridge | undefined;
  readonly view: TaskViewHandles;
  readonly formatClockTime: (value: string | number | Date) => string;
  readonly activeNativeSpaceId: () => string | null;
  /** Whether the follow-up being written holds anything. */
  readonly hasComposerContent: () => boolean;
  readonly onPendingTurnChanged: () => void;
  readonly openCommand: (target: string) => string;
  /**
   * Asks for what the run of an automation waits for, where the result is one. A turn that the page executes asks by
   * itself, and a restore asks unless a turn still holds the task.
   */
  readonly continueWorkflowRun?: (result: TaskResult, taskId: string) => void;

  readonly taskSessionState: TaskSessionState;
  /** The turns and runs that this page follows. The runtime, which carries them out, is another process. */
  readonly taskRuntime: TaskSessionResources;
  readonly browserSessionState: BrowserPageSessionState;
  readonly workspaceState: WorkspaceState;
  readonly taskTabs: TaskTabCollection;
  readonly taskExecutionScopes: ExecutionScopes;
  readonly taskPrivacy: TaskPrivacy;
  readonly presentation: TaskPresentationGlobal;

  readonly conversation: ConversationOperations;
  readonly taskView: TaskViewOperations;
  readonly taskLifecycle: TaskLifecycleOperations;
  readonly history: TaskHistoryServices;
  readonly streaming: StreamingOperations;
  readonly resultFormat: ResultFormatOperations;
  readonly billing: BillingOperations;
  readonly preferences: PreferenceOperations;
  readonly browserNavigationActions: BrowserNavigationOperations;
  readonly assistantActions: AssistantOperations;
  readonly overlays: OverlayOperations;
  readonly workspaceNavigation: WorkspaceNavigationOperations;
  readonly todos: TodoOperations;
  readonly refreshHomeSuggestions?: () => void;
  readonly recording: RecordingOperations;
  readonly widgets: WidgetOperations;
  readonly localAgents: LocalAgentOperations;
}
