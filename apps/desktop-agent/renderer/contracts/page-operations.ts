import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ConversationMessage as SavedMessage, TaskHistoryEntry } from '#shared/turns/history.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { StreamSurface } from './features/agent-response-stream.ts';
import type {
  ConversationMessage,
  MessageAction,
  MessageBuilder,
  MessageOptions,
  MessageRole,
} from './features/conversation.ts';
import type { AccountIdentity } from './features/task-execution.ts';
import type { TaskExecutionController } from './features/task-execution-controller.ts';
import type { TaskHistoryPersistence } from './features/task-history-persistence.ts';
import type { TaskInteractions } from './features/task-interaction.ts';
import type { TaskOutput } from './features/task-output.ts';
import type { TaskProgressController } from './features/task-progress.ts';
import type { TaskPresentationFlags } from './features/task-session.ts';
import type { LocalTurnContext, TaskResult, TaskTurnOptions } from './features/task-turn.ts';
import type { ServiceRecovery } from './globals/service-execution-recovery.ts';
import type { TaskPresentationContract } from './globals/task-tabs.ts';

// What the page controller lends to the controllers of the bundle, a record for each concern. Members of areas
// that nobody has built yet do nothing.

type Execution = Partial<TaskExecution> | null | undefined;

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
  appendRespondingMessage(): ConversationMessage;
  removeTransientWorkingMessage(): void;
  clearConversation(): void;
  conversationMessages(): readonly ConversationMessage[];
  setConversationMessages(messages: readonly ConversationMessage[]): void;
  collapseRepeatedConversationTail(messages: readonly ConversationMessage[]): readonly ConversationMessage[];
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
  /** Taken while an answer is written: brings whoever reads it back to their place once it is complete. */
  placeOfReader(): (() => void) | null;
  settleCompletedConversationViewport(isFollowUp: boolean, alignLatestMessageStart?: boolean): void;
}

export interface TaskViewOperations
  extends Pick<
    TaskProgressController,
    | 'setDuration'
    | 'durationMsFromResult'
    | 'renderLiveExecutionProgress'
    | 'startWorkingActivity'
    | 'stopWorkingActivity'
    | 'renderWorkingActivity'
  > {
  /** The pill beside the title; no class shows it at rest. */
  setTaskState(text: string, className?: string): void;
  setTaskPresentation(flags: Partial<TaskPresentationFlags>): boolean;
  syncTaskPresentation(): void;
  setTaskRoute(route: string): void;
  taskRouteForResult(result: TaskResult): string;
  showHistoryTaskChrome(title: string): Promise<boolean> | undefined;
  closeHistoryTaskChrome(): void;
  resetViewportPosition(): void;
  rememberViewportPosition(): void;
  taskViewportScroller(): Element | null;
  resizeHomeComposer(): void;
  resizeFollowupComposer(): void;
  setPrimaryNavigation(destination: string): void;
  setTodoQueueCollapsed(collapsed: boolean): void;
  setTaskSwitcherVisible(visible: boolean): void;
  renderPlan(steps: readonly PlanStep[], options?: { readonly status?: string }): void;
  renderPerformedSteps(result: TaskResult | null, state?: string): void;
  renderObservations(result: TaskResult): void;
  updatePlanHeading(result: TaskResult): void;
  renderJobSearchChat(state: unknown, status?: string): void;
  syncTaskInputPresentation(options?: object): void;
}

export interface TaskLifecycleOperations extends TaskInteractions {
  captureTaskOutput(taskId?: string | null): TaskOutput | null;
  drainQueuedFollowUps(taskId?: string | null): boolean;
  setCurrentTaskPresentation(contract: TaskPresentationContract | null): void;
  taskPresentationContract(
    result: TaskResult | null,
    saved?: TaskPresentationContract | null,
  ): TaskPresentationContract | null;
  currentTaskPresentationContract(result?: TaskResult | null): TaskPresentationContract | null;
}

export interface TaskHistoryServices extends TaskHistoryPersistence {
  createTaskHistoryId(): string;
  titleFromCommand(command: unknown): string;
  /** A copy without what must not be kept or is too large to keep. */
  historySafeResult(result: TaskResult | null | undefined): TaskResult | null;
  /** The conversation on screen with the answer of a result that may not be shown yet. */
  conversationSnapshotWithResult(result: TaskResult): SavedMessage[];
  /** Fails when the runtime did not take it. */
  saveTaskHistory(entry: object): Promise<TaskHistoryEntry>;
  restoreTaskHistory(taskId: string, options?: TaskRestoreOptions): Promise<boolean>;
  /** Opens the task that was on screen when the page was last left. */
  restoreLastWorkspaceSession(): Promise<boolean>;
  refreshTaskSwitcher(options?: { readonly collapseOnHome?: boolean }): Promise<unknown>;
  refreshPromotedWorkflows(): Promise<unknown>;
}

export interface TaskRestoreOptions {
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
  readonly onSurfaceRestored?: (surface: 'page_chat') => void;
}

export interface StreamingOperations {
  /** Follows the answer of a turn; gives the function that stops it. */
  startAgentResponseStream(taskId: string, turnId: string, options?: StreamOptions): () => boolean;
  /** The same for a turn that hands its text over itself. */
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

export interface ResultFormatOperations {
  normalizeUserFacingResult(result: TaskResult): TaskResult;
  answerActionsForExecution(execution: Execution): readonly MessageAction[];
  directAnswerFollowUpActions(result: TaskResult): readonly MessageAction[];
  isProviderConnectionRecovery(execution: Execution): boolean;
  isTypedActionRetryResult(result: TaskResult): boolean;
  isUserStoppedResult(result: unknown): boolean;
  approvalPreparationStatus(execution: Execution): string;
  assistantTurnErrorMessage(error: unknown, account?: AccountIdentity | null): string;
  conciseResultPlanSteps(execution: Execution, steps: readonly PlanStep[]): readonly PlanStep[];
  formatMovieResponseForDisplay(execution: Execution, text: string): string;
  shouldReturnCompletedTaskToWorkspace(result: TaskResult): boolean;
  shouldSuggestWorkflowForResult(result: TaskResult): boolean;
  taskFailureStatus(result: TaskResult): string;
  mayBeChartmogulSummary(text: string): boolean;
  ensureChartmogulSummaryFormat(): Promise<unknown>;
}

export interface BillingOperations {
  isAskBillingResult(result: TaskResult): boolean;
  creditRecoveryActions(result: TaskResult): readonly MessageAction[];
  isCreditExhaustionError(error: unknown): boolean;
  loadAccountIdentity(): Promise<AccountIdentity | null>;
  resolveAskBillingResult(result: TaskResult): Promise<TaskResult>;
}

export interface PreferenceOperations {
  getUiPreference(key: string): string | null;
  setUiPreference(key: string, value: unknown): void;
}

export interface BrowserOpenOptions {
  readonly taskContext?: boolean;
  readonly incognito?: boolean;
  readonly manualNavigation?: boolean;
  readonly reuseExisting?: boolean;
  readonly forceTaskChatOpen?: boolean;
  readonly taskOwnerId?: string;
  readonly reuseExactUrl?: boolean;
  /** The restore that opens the page: one that was overtaken opens nothing. */
  readonly taskRestoreEpoch?: number;
  readonly instantTabSwitch?: boolean;
}

export interface NewTabOptions {
  readonly url: string;
  readonly title?: string;
  readonly taskContext?: boolean;
  readonly authentication?: boolean;
  readonly replaceTaskPresentation?: boolean;
  readonly preserveRequestedTabTitle?: boolean;
  readonly originatingTaskId?: string | null;
}

export interface BrowserNavigationOperations
  extends Pick<
    TaskExecutionController,
    'openLoginForExecution' | 'prepareBrowserForResult' | 'openExternalAuthorizationUrl'
  > {
  openShortcutUrl(url: string, options?: BrowserOpenOptions): Promise<unknown>;
  openInAppBrowser(url: string, title?: string, options?: BrowserOpenOptions): Promise<boolean>;
  openNewBrowserTab(options: NewTabOptions): Promise<boolean>;
  openTaskDocument(taskId: string, options?: TaskRestoreOptions): Promise<unknown>;
  openWorkflowTeachingBrowser(options: { readonly preserveCurrentPage: boolean }): Promise<unknown>;
  /** Goes on with the task by itself once the user has signed in on the page. */
  scheduleLoginContinuationCheck(page: {
    readonly loading: boolean;
    readonly url: string;
    readonly title: string;
  }): void;
  closeInAppBrowser(options?: {
    readonly preserveRendererCanvas?: boolean;
    readonly retainBrowserChrome?: boolean;
  }): Promise<unknown>;
  activeBrowserPageIsIncognito(): boolean;
  /** Shows the task beside the page on screen. */
  enterCompactBrowserTaskMode(options?: { readonly instant?: boolean }): void;
  syncEmbeddedBrowserBounds(): void;
  renderOpenBrowserPages(): void;
  showTaskRestoreError(taskId: string, error: unknown): void;
  /** What the address box and the title say; null leaves the address as it was typed. */
  showDocument(address: string | null, title: string): void;
}

/** A saved conversation about a website, as it goes on beside the page. */
export interface PageChat {
  readonly taskId: string;
  readonly revision: number;
  readonly lastTurnId: string;
  readonly command: string;
  readonly result: TaskResult;
  readonly status: 'needs_input' | 'completed' | 'blocked';
  readonly startedAt: string;
  readonly privateSession: boolean;
  readonly messages: readonly SavedMessage[];
}

export interface AssistantOperations {
  /** The open page beside which this conversation goes on; the empty text without one. */
  pageChatUrl(taskId: string): string;
  /** Opens the conversation beside the page, in place of what was being written there. */
  showPageChat(
    pageId: string,
    chat: PageChat,
    page: { readonly url: string; readonly duration: number },
  ): void;
  updateAssistantDockVisibility(): void;
  setBrowserComposerOpen(open: boolean, options?: { readonly focus?: boolean }): void;
  /** Whether the task on screen owns the page beside it, or speaks about it. */
  currentTaskBelongsToBrowserView(): boolean;
  hasDirtySessionForHomeReturn(): boolean;
  isDefaultHomeSurface(): boolean;
  isNewTaskComposerSurface(): boolean;
}

/** The user's to-dos, as far as tasks work on them. */
export interface TodoOperations {
  /** Shows in the toolbar how many are open. */
  showOpenCount(): void;
  updateExecutionState(
    todoId: string,
    status: string,
    options?: { readonly taskHistoryId?: string; readonly refresh?: boolean },
  ): Promise<unknown>;
  syncOwnedFromResult(result: TaskResult, todoId: string, taskId: string): Promise<unknown>;
}

/** Automations that were recorded from what the user did. */
export interface RecordingOperations {
  getRecordingState(): { readonly workflowRecordingAvailable: boolean };
  /** The automation that a command names, if any. */
  recordedWorkflowLaunchMatch(command: string): Promise<RecordedWorkflow | null>;
  runRecordedWorkflow(
    workflow: RecordedWorkflow,
    options: Pick<TaskTurnOptions, 'userMessageId' | 'suppressUserMessageCount'>,
  ): Promise<TaskResult | null | undefined>;
}

export interface RecordedWorkflow {
  readonly id: string;
  readonly [member: string]: unknown;
}

/** Widgets that show what a task has just read or done. */
export interface WidgetOperations {
  showMusicExecution(execution: Execution): void;
  showCalendarExecution(execution: Execution): void;
}

/** Agents that answer a task's messages without the runtime's agent turn, by what they work on. */
export interface LocalAgentOperations {
  readonly jobSearch?: LocalAgentTurn<{ readonly state: unknown; readonly message: string }>;
  readonly formAssistance?: LocalAgentTurn<{ readonly execution: Execution }>;
  readonly writing?: LocalAgentTurn<{ readonly execution: Execution }>;
  readonly cookieControls?: LocalAgentTurn<{ readonly message: string }>;
  readonly personalAgentDraft?: LocalAgentTurn<{ readonly message: string; readonly draftId: string }>;
}

export type LocalAgentTurn<Request> = (
  request: Request,
  signal: AbortSignal,
  context: LocalTurnContext,
) => TaskResult | Promise<TaskResult>;

/** Saved automations, as far as typed text may name one. */
export interface WorkflowLaunchOperations {
  launchSavedWorkflow(automation: object): void;
}

export interface MusicOperations {
  playFromQuery(query: string): Promise<unknown>;
}

export interface VoiceOperations {
  speakResult(result: TaskResult): unknown;
}

/** The product's own documents, by their addresses. */
export interface DocumentOperations {
  openInternalAddress(address: string): Promise<unknown>;
}

/** What moves to Home and back must tell the sidebar. */
export interface SidebarOperations {
  isCollapsed(): boolean;
  /** Whether something else than the user has collapsed it for now. */
  hasAutoCollapseReason(reason: string): boolean;
  /** Makes it the user's own choice. */
  keepCollapsed(): void;
  releaseFromAssistant(): void;
}

/** Everything that floats above a task and must go when another begins. */
export interface OverlayOperations {
  closeToolbarPopovers(): void;
  closeProfileMenu(): void;
  closeTaskHistory(): void;
  closeIntegrations(): void;
  closeWorkflows(): void;
}

export interface WorkspaceNavigationOperations {
  handleHomeNavigation(): Promise<boolean>;
  enterInternalHomeBrowser(options?: HomeEntryOptions): Promise<boolean>;
  returnTaskToHome(options?: { readonly restoreHomeChrome?: boolean }): Promise<boolean>;
  openNewTaskWorkspace(options?: { readonly privateSession?: boolean }): Promise<void>;
  enterExclusiveWorkspaceSurface(button?: Element | null): Promise<boolean>;
  hasFullPageWorkspaceSurface(): boolean;
  closeFullPageWorkspaceSurfaces(): void;
  /** From a task: back to what it was reached from. */
  handleHeaderBack(): void;
}

export interface HomeEntryOptions {
  readonly newTabPage?: { readonly id: string };
  readonly replaceWorkspace?: boolean;
  readonly preserveAddressEntry?: boolean;
}
