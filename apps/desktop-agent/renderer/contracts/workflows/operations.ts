import type { WorkflowRun } from '#shared/workflows/run.ts';
import type { TaskInputAnswer } from '../tasks/answers/task-input.ts';
import type { TaskResult, TaskTurnOptions } from '../tasks/task-turn.ts';

/** Automations that were recorded from what the user did. */
export interface RecordingOperations {
  getRecordingState(): {
    readonly workflowRecordingAvailable: boolean;
    readonly workflowRecordingActive?: boolean;
    readonly workflowRecordingAwaitingLogin?: boolean;
    readonly pendingBrowserRecording?: boolean;
  };
  /** The recording then waits for the user to sign in, unless the page is `ready` as it is. */
  prepareAuthenticatedWorkflowRecording(options: { readonly ready: boolean }): void;
  toggleWorkflowRecording(): Promise<unknown>;
  replayRecordedWorkflow(workflowId: string): Promise<{
    readonly taskResult?: TaskResult;
    readonly answer?: string;
    readonly url?: string;
    readonly title?: string;
  }>;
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
