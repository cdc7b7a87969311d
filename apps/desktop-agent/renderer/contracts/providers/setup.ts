// Setting Codex and Jira up from within the task that needs them.
import type { ChosenRepository } from '#shared/integrations/codex.ts';
import type { JiraCredentialInput } from '#shared/integrations/contract.ts';
import type { TurnOwner } from '#shared/turns/execution.ts';
import type { WorkflowRun } from '#shared/workflows/run.ts';
import type { ApiRequest } from '../globals/api.ts';
import type { TaskInteractions } from '../tasks/conversation/task-interaction.ts';
import type { TaskOutputs } from '../tasks/conversation/task-output.ts';
import type { TaskSessionSnapshot } from '../tasks/task-session.ts';
import type { TaskResult } from '../tasks/task-turn.ts';
import type { WorkflowRunOperations } from '../workflows/operations.ts';

/** The request that a set-up card stands under. */
export interface SetupRequest {
  readonly owner: Partial<TurnOwner>;
  readonly command: string;
  readonly surface: string;
}

export interface CodexSetupHandlers {
  readonly request: ApiRequest;
  /** Whether no later turn has followed it. */
  isCurrent(request: SetupRequest): boolean;
  chooseRepository(): Promise<ChosenRepository | undefined>;
  openAuthorization(url: string): Promise<unknown>;
  resume(request: SetupRequest, cwd: string): Promise<unknown>;
}

export interface CodexSetup {
  configure(handlers: CodexSetupHandlers): void;
  handlers(): CodexSetupHandlers | null;
}

export type SubmitJiraSetup = (
  values: JiraCredentialInput,
  showStatus: (text: string) => void,
) => Promise<unknown>;

export interface InlineJiraForm {
  /** `typed` takes what is typed, and fills the form when it is shown again. */
  open(
    onSubmit: SubmitJiraSetup,
    typed: Record<string, string>,
    options: { readonly takesKeyboard: boolean },
  ): void;
  close(): void;
}

export interface InlineJiraSources {
  readonly apiRequest: ApiRequest;
  readonly interactions: Pick<TaskInteractions, 'captureTaskInteraction' | 'isTaskInteractionCurrent'>;
  readonly outputs: TaskOutputs;
  readonly workflows: Pick<WorkflowRunOperations, 'handleWorkflowRun' | 'workflowRunTaskResult'>;
  currentTask(): Pick<TaskSessionSnapshot, 'currentTaskId' | 'currentExecution'>;
  resumeRun(runId: string): Promise<WorkflowRun>;
  /** Says in the task's header that it waits for the form. */
  showWaiting(): void;
  /** Brings the latest answer into view, with the form below it. */
  showEnd(): void;
  taskEnded(taskId: string, result: TaskResult): Promise<unknown>;
  /** Tells other windows that the task waits no more. */
  withdrawInteraction(taskId: string): void;
  /** Whether the window that runs the task took the values. */
  sendToOwner(taskId: string, values: JiraCredentialInput): Promise<boolean>;
}

/** A run that has paused for a Jira connection. */
export interface PausedJiraRun {
  readonly runId: string;
  readonly workflowName: string;
}

export interface InlineJiraSetup {
  openInlineJiraSetup(run: { readonly id: string; readonly workflowName?: string }): void;
  closeInlineJiraSetup(taskId: string): void;
  /** Shows the form of the task on screen, if it has one, and no other's. */
  followCurrentTask(): void;
  /** Shows the form of a task that another window runs. */
  restoreTransferred(taskId: string, run: PausedJiraRun): void;
  /** Takes what was filled in there. False when the task waits for no Jira connection. */
  submitTransferred(values: unknown, taskId: string): boolean;
  /** The form was sent, and the run goes on with it. */
  isResuming(taskId: string): boolean;
  /** Of the task on screen. */
  readonly pendingInlineJiraWorkflow: PausedJiraRun | null;
}
