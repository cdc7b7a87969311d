import type { SavedMessage, TaskHistoryEntry } from '#shared/turns/history.ts';
import type { ServiceRecovery } from '../../globals/service-execution-recovery.ts';
import type { TaskTabSnapshot } from '../../globals/task-tabs.ts';
import type { Execution } from '../operations.ts';
import type { TaskResult } from '../task-turn.ts';
import type { StreamSurface } from './agent-response-stream.ts';
import type {
  ConversationMessage,
  MessageAction,
  MessageBuilder,
  MessageOptions,
  MessageRole,
} from './conversation.ts';
import type { TaskHistoryPersistence } from './task-history-persistence.ts';

export interface ConversationOperations {
  appendMessage(
    role: MessageRole,
    text: unknown,
    actions?: readonly MessageAction[],
    options?: MessageOptions,
  ): ConversationMessage;
  /** A message that is not shown yet. */
  buildConversationMessage: MessageBuilder;
  /** The placeholder that the answer fills. */
  appendRespondingMessage(agentName?: string): ConversationMessage;
  removeTransientWorkingMessage(): void;
  clearConversation(): void;
  conversationMessages(): readonly ConversationMessage[];
  setConversationMessages(messages: readonly ConversationMessage[]): void;
  /** The conversation as it is saved and sent, without secrets. */
  currentConversationSnapshot(): SavedMessage[];
  redactSensitiveMessage(text: unknown): string;
  redactSensitiveTaskText(text: unknown): string;
  finalMessage(execution: Execution, assistantMessage?: string): string;
  resultConversationMessage(result: TaskResult): string;
  userFacingAssistantMessage(text: string): string;
  scrollConversationMessageStartIntoView(message: Element | null | undefined): void;
  scrollConversationMessageIntoView(message: Element | null | undefined): void;
  /** For an answer that grows: brings as much of it into view as it can without hiding where it begins. */
  raiseGrowingAnswer(message: Element | null | undefined): void;
  /** Brings whoever reads back to their place once the conversation has gone on. Null for who waits at its end. */
  placeOfReader(): (() => void) | null;
  /** Whether a message stands below what is seen; `reached` is called once the person has come to it. */
  isFurtherDown(message: Element, reached: () => void): boolean;
  settleCompletedConversationViewport(
    isFollowUp: boolean,
    alignLatestMessageStart?: boolean,
    isRead?: boolean,
  ): void;
}

export interface TaskHistoryServices extends TaskHistoryPersistence {
  createTaskHistoryId(): string;
  titleFromCommand(command: unknown): string;
  /** A copy without what must not be kept or is too large to keep. */
  historySafeResult(result: TaskResult | null | undefined): TaskResult | null;
  /** The conversation on screen with the answer of a result that may not be shown yet. */
  conversationSnapshotWithResult(result: TaskResult): SavedMessage[];
  /** Fails when the runtime did not take it. */
  saveTaskHistory(entry: TaskTabSnapshot): Promise<TaskHistoryEntry>;
  restoreTaskHistory(taskId: string, options?: TaskRestoreOptions): Promise<boolean>;
  /** Opens the task that was on screen when the page was last left. */
  restoreLastWorkspaceSession(): Promise<void>;
  refreshTaskSwitcher(options?: { readonly collapseOnHome?: boolean }): Promise<unknown>;
  refreshPromotedWorkflows(): Promise<unknown>;
}

export interface TaskRestoreOptions {
  /** The user has not asked for it, and may be on the way to a web page by now. */
  readonly givesWay?: boolean;
  /** The task gets a tab beside the one that is left, which stays open. */
  readonly taskTab?: boolean;
  /** Leaves the browser as it is. */
  readonly preserveBrowser?: boolean;
  /** Shows the task beside the page, when there is one. */
  readonly compactBrowser?: boolean;
  /** Opens the page that the result came from; done unless it is false. */
  readonly reopenEvidence?: boolean;
  readonly historyEntry?: boolean;
  readonly instantTabSwitch?: boolean;
  /** Shows a conversation about a website as a task of its own. */
  readonly forceTaskWorkspace?: boolean;
  /** The caller lets the waiting follow-ups go, once its tab is ready. */
  readonly deferFollowUpsUntilTabReady?: boolean;
  /** The keyboard stays where it is: the caller knows who has been using it. */
  readonly leavesKeyboard?: boolean;
  readonly onSurfaceRestored?: (surface: 'page_chat') => void;
}

export interface StreamingOperations {
  /** Follows the answer of a turn; gives the function that stops it. */
  startAgentResponseStream(taskId: string, turnId: string, options?: StreamOptions): () => boolean;
  /** Follows the answer of a turn that hands its text over itself. */
  claimAgentResponseTurn(taskId: string, turnId: string, options?: StreamOptions): () => boolean;
  applyAgentResponseProgress(progress: unknown, turn: StreamedTurn): void;
  applyAgentResponseDelta(delta: StreamedTurn & { readonly text: string; readonly agentName?: string }): void;
  /** Writes into the placeholder on screen, as when a saved part of an answer comes back. */
  renderWorkspaceStreamDelta(text: string, agentName?: string): void;
  renderLiveExecutionProgress(progress: unknown): void;
  getServiceExecution: ServiceRecovery['get'];
  /** Goes on following a turn that the page had let go. */
  resumeServiceExecution: ServiceRecovery['resume'];
}

export type StreamOptions = StreamSurface;

export interface StreamedTurn extends StreamOptions {
  readonly threadId: string;
  readonly streamTurnId: string;
}
