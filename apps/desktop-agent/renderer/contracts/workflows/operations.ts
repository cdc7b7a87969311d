import type { JsonRecord } from '#shared/checks.ts';
import type {
  ListedWorkflow,
  WorkflowDefinition,
  WorkflowReplay,
  WorkflowRun,
} from '#shared/workflows/contract.ts';
import type { TaskInputAnswer } from '../tasks/answers/task-input.ts';
import type { TaskInteractionOwner } from '../tasks/conversation/task-output.ts';
import type { TaskResult, TaskTurnOptions } from '../tasks/task-turn.ts';

/** Teaching an automation by showing it on a page. */
export interface TeachingOperations {
  getRecordingState(): {
    readonly workflowRecordingAvailable: boolean;
    readonly workflowRecordingActive?: boolean;
    readonly workflowRecordingAwaitingLogin?: boolean;
    readonly pendingBrowserRecording?: boolean;
  };
  /** Begins a new task with a blank page, on which the user is to show the steps. */
  startBrowserWorkflowRecording(): Promise<void>;
  /** The recording then waits for the user to sign in, unless the page is `ready` as it is. */
  prepareAuthenticatedWorkflowRecording(options: { readonly ready: boolean }): void;
  /** The one button: starts, stops, or saves and tests, by how things stand. */
  toggleWorkflowRecording(): Promise<unknown>;
}

/** Running automations that were recorded. */
export interface ReplayOperations {
  /** Works on the page of that id. Fails with the runtime's `code` and `retryable`. The signal stops the replay itself. */
  replayRecordedWorkflow(
    workflowId: string,
    options?: {
      readonly pageId?: string;
      readonly submitForReview?: boolean;
      /** Loads the page afresh, which still shows what was done on it. */
      readonly startsAnew?: boolean;
      readonly signal?: AbortSignal;
    },
  ): Promise<ReplayReply>;
  /** The automation that a command names, if any. */
  recordedWorkflowLaunchMatch(command: string): Promise<RecordedWorkflow | null>;
  /**
   * Replays it beside its start page, as a new task unless one is given. Null while the same one is still being
   * launched or run.
   */
  runRecordedWorkflow(
    workflow: RecordedWorkflow,
    options?: Pick<
      TaskTurnOptions,
      'userMessageId' | 'suppressUserMessageCount' | 'onTaskCreated' | 'startsUnseen' | 'taskId' | 'todoId'
    >,
  ): Promise<TaskResult | null | undefined>;
}

export interface RecordingOperations extends TeachingOperations, ReplayOperations {}

export type ReplayReply = WorkflowReplay & { readonly taskResult: TaskResult };

export type RecordedWorkflow = Pick<
  ListedWorkflow,
  'id' | 'name' | 'command' | 'recording' | 'browserStartUrl'
>;

/** An automation as a launch reads it. */
export interface LaunchedWorkflow extends WorkflowDefinition {
  /** The agent of the catalog that it belongs to. */
  readonly agent?: object;
}

/** A workflow or agent that has inputs to ask for. Without an id its questions don't outlast a reload. */
export interface AskingWorkflow
  extends Partial<Pick<WorkflowDefinition, 'id' | 'name' | 'inputs' | 'inputCollection'>> {
  readonly hideComposer?: boolean;
  readonly compactForm?: boolean;
}

export interface InputSettings {
  /** Values that are not asked for. */
  readonly inputs?: JsonRecord;
  /** The answer to a question that was saved with its task. */
  readonly resumeInput?: { readonly promptKey?: string; readonly result: TaskInputAnswer };
}

export interface LaunchContext extends InputSettings {
  /** For one that the library may not list. */
  readonly workflow?: LaunchedWorkflow;
  /** Runs in this task, instead of a new one. */
  readonly taskId?: string;
  /** The user has turned to another tab since: what they type there must not go elsewhere. */
  readonly isLeft?: boolean;
  /** The page that the automation is about, and the one on screen. */
  readonly pageUrl?: string;
  readonly activePageUrl?: string;
  readonly activePageId?: string;
  isActivePageCurrent?(): boolean;
}

/** Starting automations of every kind. An internal document hands the launch to its window. */
export interface WorkflowLaunchOperations {
  /** Settles when its turn is over. What goes wrong before that turn is the caller's to show. */
  runComposedWorkflow(workflowId: string, context?: LaunchContext): Promise<unknown>;
  /** The same, and tells the user of a failure itself. */
  launchSavedWorkflow(automation: { readonly id: string }, context?: LaunchContext): Promise<unknown>;
  /** Runs an automation on with the answer to a question that was saved, or ends it; false when it exists no more. */
  resumeWorkflowInputs(saved: {
    readonly taskId: string;
    readonly workflowId: string;
    readonly promptKey?: string;
    readonly answer: TaskInputAnswer;
  }): Promise<boolean>;
  /** Asks in the owner's task, or in the one on screen. Null when the user dismisses a question. */
  collectWorkflowInputs(
    workflow: AskingWorkflow,
    settings?: InputSettings & { readonly owner?: TaskInteractionOwner },
  ): Promise<JsonRecord | null>;
}

/** Runs that the runtime holds. */
export interface WorkflowRunOperations {
  /** Shows a stored run, and tries it again or goes on with it when told. One that waits gets a task to ask in. */
  viewWorkflowRun(
    runId: string,
    how: { readonly retry?: boolean; readonly resume?: boolean },
  ): Promise<unknown>;
  /** Tries a failed run again as the next turn of the task on screen. */
  retryWorkflowRun(runId: string, said?: string): Promise<unknown>;
  /** What a task shows of a run. */
  workflowRunTaskResult(run: WorkflowRun): TaskResult;
  /** Tells in the task on screen what became of a card that a message of the person's has taken away. */
  tellWhatBecame(run: WorkflowRun, taskId: string): void;
  /** Takes a run through its reconnects and approvals in the task on screen; gives it as it then stands. */
  handleWorkflowRun(run: WorkflowRun, options: WorkflowRunHandling): Promise<WorkflowRun>;
}

export interface WorkflowRunHandling {
  readonly showStatusDialog: boolean;
  readonly since?: SinceAsked;
}

/**
 * What has come since a run asked for approval: something else that can be approved, too; a message that was answered
 * and left the run as it is, perhaps after the person had pressed "Approve"; or one that may change it and could not be
 * worked on.
 */
export type SinceAsked = 'proposal' | 'answer' | 'press' | 'failure';

export interface WorkflowOperations extends WorkflowLaunchOperations, WorkflowRunOperations {
  /** Shows an automation that somebody has shared by a link. */
  reviewSharedWorkflow(slug: string): Promise<unknown>;
}
