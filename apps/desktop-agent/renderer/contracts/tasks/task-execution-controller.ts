import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskOutput } from './conversation/task-output.ts';
import type { ExecutionScopeEntry } from './task-session.ts';
import type { SessionResetOptions, TaskLaunchOptions, TaskResult, TaskTurnOptions } from './task-turn.ts';

type Execution = Partial<TaskExecution> | null;

/** Starts, follows, stops and shows turns. The page has exactly one. */
export interface TaskExecutionController {
  refreshStatus(): Promise<void>;
  loadActionConfig(): Promise<void>;
  setPrivateTaskDraft(enabled: unknown): boolean;
  setCurrentTaskPrivate(enabled: unknown): boolean;
  setTaskAgentName(name: unknown): void;
  redactSensitiveMessage(text: unknown): string;
  workingTaskResult(
    previous?: TaskResult | null,
    jobSearchState?: unknown,
    execution?: Execution,
  ): TaskResult;
  stoppedTaskResult(execution?: Execution): TaskResult;

  setWorkspaceGenerationRunning(running: boolean): void;
  syncWorkspaceGenerationControl(): void;
  cancelServiceExecution(entry: Pick<ExecutionScopeEntry, 'taskId' | 'turnId'> | null): void;
  /** Stops what was approved and goes on beside the turn that is stopped, or without one. False when nothing did. */
  stopApprovedWork(taskId: string, stoppedTurnId?: string): boolean;
  /** The user's stop; false when nothing ran. */
  stopWorkspaceGeneration(): boolean;
  /** Runs every step, whatever the ones before it did. */
  runUiRecoverySteps(...steps: (() => unknown)[]): void;
  /** Puts the task view back in order after a failure of the page itself. */
  workspaceTurnFailure(failure: unknown, output?: TaskOutput | null): TaskResult;

  shouldPreserveRunningTask(options?: SessionResetOptions, taskId?: string | null): boolean;
  /** Nothing when something newer took the turn's place, or a waiting question took the message. */
  runAgentTurn(message: string, options?: TaskTurnOptions): Promise<TaskResult | null | undefined>;
  /** False when a newer reset or launch overtook it. */
  resetSession(options?: SessionResetOptions): Promise<boolean>;
  startNewTask(
    command: string,
    contextUrl?: string,
    options?: TaskLaunchOptions,
  ): Promise<TaskResult | { readonly relayed: true } | null | undefined>;

  prepareBrowserForResult(result: TaskResult): Promise<unknown>;
  openLoginForExecution(execution: Execution, title?: string): Promise<unknown>;
  openExternalAuthorizationUrl(url: string): Promise<boolean>;
  renderResult(result: TaskResult, options?: { readonly chartmogulFormatReady?: boolean }): void;
}
