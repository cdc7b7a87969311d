/*
 * Types for putting a saved task back on screen. The factory takes the parts of the page and the
 * services around it, and gives back the operations of a restore. A caller passes a task id with
 * its options and an epoch, and learns from the promise whether the task was really shown. Saved
 * messages go through a separate function that gets its text helpers as an argument, so it needs
 * neither the page nor the factory.
 */
import type { SavedMessage } from '#shared/turns/history.ts';
import type { OverlayOperations } from '../../core/operations.ts';
import type { ApiRequest } from '../../globals/api.ts';
import type { HostBridge } from '../../globals/host.ts';
import type { TaskPresentationGlobal } from '../../globals/task-presentation.ts';
import type { TaskTabSnapshot } from '../../globals/task-tabs.ts';
import type { ConnectionOperations } from '../../integrations/connecting.ts';
import type { JobSearchChatController } from '../../jobs/job-search-chat.ts';
import type { PageStores } from '../../page-stores.ts';
import type { InlineJiraSetup } from '../../providers/setup.ts';
import type { AssistantOperations } from '../../tabs/beside-tasks/operations.ts';
import type { BrowserNavigationOperations } from '../../tabs/operations.ts';
import type { WorkflowLaunchOperations } from '../../workflows/operations.ts';
import type { ResultFormatOperations, TaskWorkflowRecovery } from '../answers/operations.ts';
import type { TaskInputInteraction } from '../answers/task-input.ts';
import type { TaskSwitcherController } from '../composer/task-switcher.ts';
import type { TaskLifecycleOperations, TaskViewOperations } from '../operations.ts';
import type { TaskExecutionController } from '../task-execution-controller.ts';
import type { TaskResult } from '../task-turn.ts';
import type { ConversationMessage, MessageAction } from './conversation.ts';
import type {
  ConversationOperations,
  StreamingOperations,
  TaskHistoryServices,
  TaskRestoreOptions,
} from './operations.ts';
import type { TaskPageContext } from './task-history-menu.ts';

/** The parts of the page that a restore puts in place. */
export interface TaskRestorePage {
  readonly stores: PageStores;
  readonly conversation: ConversationOperations;
  readonly taskView: TaskViewOperations;
  /**
   * Includes the task's interactions, so a restored task can show the approval it still waits for.
   * Its `drainQueuedFollowUps` is what a caller takes over with `deferFollowUpsUntilTabReady`.
   */
  readonly taskLifecycle: TaskLifecycleOperations;
  readonly history: TaskHistoryServices;
  readonly recentTasks: Pick<TaskSwitcherController, 'displayTaskTitle' | 'displayTaskCommand'>;
  /**
   * Needed for a task whose turn has not ended: a saved part of the answer goes into the
   * placeholder, and the turn is followed again.
   */
  readonly streaming: StreamingOperations;
  readonly resultFormat: ResultFormatOperations;
  readonly browser: BrowserNavigationOperations;
  readonly assistant: AssistantOperations;
  readonly overlays: OverlayOperations;
  readonly turns: TaskExecutionController;
  readonly taskQuestions: Pick<TaskInputInteraction, 'appendAnswer'>;
  readonly inlineJira: Pick<InlineJiraSetup, 'restoreTransferred'>;
  readonly taskWorkflowRecovery: TaskWorkflowRecovery;
  readonly connections: Pick<ConnectionOperations, 'beginMcpConnectionTask'>;
  readonly workflows: Pick<WorkflowLaunchOperations, 'resumeWorkflowInputs'>;
  readonly jobSearch: Pick<JobSearchChatController, 'request'>;
}

export interface TaskRestoreSources {
  readonly request: ApiRequest;
  /**
   * The key must be given even when there is no host, so each use has to allow for undefined.
   */
  readonly host:
    | Pick<HostBridge, 'claimTaskSession' | 'publishTaskInteraction' | 'submitTaskInteraction'>
    | undefined;
  readonly presentation: Pick<
    TaskPresentationGlobal,
    'effectivePresentationContract' | 'applyPresentationContract'
  >;
  readonly selectLastWorkspaceTask: (taskId: string) => void;
}

/**
 * Callers have three outcomes to handle for a snapshot: true, false when something newer took
 * over, and a rejection when the task cannot be read. False is not an error.
 */
export interface TaskHistoryRestore {
  /**
   * Puts a task back on screen. False when something newer took its place, which its epoch tells; a task that
   * cannot be read fails.
   */
  restoreTaskHistorySnapshot(
    taskId: string,
    options: TaskRestoreOptions | undefined,
    epoch: number,
  ): Promise<boolean>;
  /** Opens a conversation beside the website it is about. */
  restorePageChatHistory(
    entry: TaskTabSnapshot,
    url: string,
    options: TaskRestoreOptions | undefined,
    epoch: number,
  ): Promise<boolean>;
  /** Opens the web page that a restored result needs or came from. */
  restoreBrowserForTaskResult(result: TaskResult, options?: ResultPageOptions): Promise<unknown>;
}

/**
 * Leaving out `reopenEvidence` means the same as true: `{}` opens the page of the result, and only
 * `{ reopenEvidence: false }` does not.
 */
export interface ResultPageOptions extends Pick<TaskRestoreOptions, 'reopenEvidence' | 'instantTabSwitch'> {
  /**
   * Null is accepted so that what `pageContext` of the history menu gives can be passed on
   * unchanged, also for a task without a page.
   */
  readonly pageContext?: TaskPageContext | null;
}

export interface RestoredMessage extends SavedMessage {
  /**
   * Required, unlike in `appendMessage`: a message without actions carries an empty list.
   */
  readonly actions: readonly MessageAction[];
  readonly generatedImage?: ConversationMessage['generatedImage'];
}

/** What turns saved texts and results into what people read. */
export type RestoredConversationTexts = Pick<
  ConversationOperations,
  'redactSensitiveTaskText' | 'resultConversationMessage'
>;

/**
 * The saved messages come in as `unknown`, so their shape has to be checked before they are read.
 */
export interface TaskHistoryRestoreFeature {
  createTaskHistoryRestore(page: TaskRestorePage, sources: TaskRestoreSources): TaskHistoryRestore;
  /** The saved messages as they are shown again: complete, and nothing twice. */
  normalizeRestoredConversationHistory(
    messages: unknown,
    taskCommand: string,
    result: TaskResult,
    browserContext: TaskTabSnapshot['browserContext'],
    texts: RestoredConversationTexts,
  ): RestoredMessage[];
}
