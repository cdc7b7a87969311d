import type { ApiRequest } from '../../globals/api.ts';
import type { TaskTabCollection, TaskTabSnapshot } from '../../globals/task-tabs.ts';
import type { ConversationMessage } from './conversation.ts';

/** Where a turn's answer is shown; the task's own conversation when both are named. */
export interface StreamSurface {
  readonly workspace?: boolean;
  readonly browserAssistant?: boolean;
}

export interface StreamedTurnOptions extends StreamSurface {
  readonly streamTurnId?: string;
}

export interface AgentResponseStream {
  /** Follows a turn's answer in the runtime. Gives what stops it, which tells whether any text had come. */
  startAgentResponseStream(threadId: string, options?: StreamedTurnOptions): () => boolean;
  /** Accepts the text of a turn that this page runs itself. */
  claimAgentResponseTurn(threadId: string, options?: StreamedTurnOptions): () => boolean;
  /** The whole answer so far; false when it was not for the turn on view. */
  applyAgentResponseDelta(
    threadId: string,
    text: string,
    options?: StreamedTurnOptions & { readonly agentName?: string },
  ): boolean;
  /** Shows what the runtime pushes while it answers; false when it was not for the turn on view. */
  applyAgentResponseProgress(
    progress: unknown,
    options: StreamedTurnOptions & { readonly threadId: string },
  ): boolean;
  renderWorkspaceStreamDelta(text: string, agentName?: string): void;
}

export interface AgentResponseStreamSources {
  readonly apiRequest: ApiRequest;
  readonly setTimeout: (callback: () => void, delay: number) => unknown;
  readonly getStreamedTaskIds: () => Set<string>;
  readonly getTaskTabs: () => Pick<TaskTabCollection, 'get' | 'updateSnapshot'>;
  readonly getCurrentTaskId: () => string | null;
  readonly isTaskProjected: (taskId: string) => boolean;
  readonly publishTaskState?: (
    taskId: string,
    state: { readonly snapshot: TaskTabSnapshot },
  ) => Promise<unknown>;
  readonly conversationMessages: () => readonly ConversationMessage[];
  readonly setConversationMessages: (messages: readonly ConversationMessage[]) => void;
  readonly scrollConversationMessageStartIntoView: (message: Element | null | undefined) => void;
  readonly messageElement: (id: string) => Element | null | undefined;
  readonly showBesideWebsite: (
    turn: { readonly id: string; readonly lastTurnId: string },
    text: string,
  ) => void;
}

export interface AgentResponseStreamFeature {
  init(sources: AgentResponseStreamSources): AgentResponseStream;
}
