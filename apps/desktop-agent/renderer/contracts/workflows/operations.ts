import type { ListedWorkflow, WorkflowReplay, WorkflowRun } from '#shared/workflows/contract.ts';
import type { TaskInputAnswer } from '../tasks/answers/task-input.ts';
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
  /** Drops whatever is under way, if anything is. */
  cancelWorkflowRecording(): void;
}

/** Running automations that were recorded. */
export interface ReplayOperations {
  /** Fails with the runtime's `code` and `retryable`. The signal stops the replay itself. */
  replayRecordedWorkflow(
    workflowId: string,
    options?: { readonly submitForReview?: boolean; readonly signal?: AbortSignal },
  ): Promise<ReplayReply>;
  /** The automation that a command names, if any. */
  recordedWorkflowLaunchMatch(command: string): Promise<RecordedWorkflow | null>;
  /** Replays it as a new task beside its start page. Null while the same one is still being launched or run. */
  runRecordedWorkflow(
    workflow: RecordedWorkflow,
    options?: Pick<TaskTurnOptions, 'userMessageId' | 'suppressUserMessageCount'>,
  ): Promise<TaskResult | null | undefined>;
}

export interface RecordingOperations extends TeachingOperations, ReplayOperations {}

export type ReplayReply = WorkflowReplay & { readonly taskResult: TaskResult };

export type RecordedWorkflow = Pick<
  ListedWorkflow,
  'id' | 'name' | 'command' | 'recording' | 'browserStartUrl'
>;

/** Saved automations, as far as typed text may name one. */
export interface WorkflowLaunchOperations {
  /** With a page, the automation is about that page for as long as it is the one on screen. */
  launchSavedWorkflow(
    automation: object,
    page?: {
      readonly pageUrl: string;
      readonly activePageUrl: string;
      readonly activePageId: string;
      isActivePageCurrent(): boolean;
    },
  ): void;
  /** Runs an automation on with the answer to a question that was saved; false when it exists no more. */
  resumeWorkflowInputs(saved: {
    readonly taskId: string;
    readonly workflowId: string;
    readonly promptKey?: string;
    readonly answer: TaskInputAnswer;
  }): Promise<boolean>;
  /** Shows the run that a to-do follows, and tries it again or goes on with it when told. */
  viewWorkflowRun(
    runId: string,
    how: { readonly retry?: boolean; readonly resume?: boolean },
  ): Promise<unknown>;
  /** What a task shows of a run. */
  workflowRunTaskResult(run: WorkflowRun): TaskResult;
  /** Takes a run through its reconnects and approvals; gives it as it then stands. */
  handleWorkflowRun(run: WorkflowRun, options: { readonly showStatusDialog: boolean }): Promise<WorkflowRun>;
  /** Shows an automation that somebody has shared by a link. */
  reviewSharedWorkflow(slug: string): Promise<unknown>;
}
