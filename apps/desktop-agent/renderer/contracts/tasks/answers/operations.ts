import type { PlanStep } from '#shared/turns/result.ts';
import type { MessageAction } from '../conversation/conversation.ts';
import type { Execution } from '../operations.ts';
import type { AccountIdentity } from '../task-execution.ts';
import type { TaskResult } from '../task-turn.ts';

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

/**
 * Goes on with a paused automation. Called with the saved result of a task that has just come back on screen. Neither
 * operation fails.
 */
export interface TaskWorkflowRecovery {
  restoreJiraWorkflowRun(result: TaskResult, taskId: string): Promise<void>;
  restorePendingWorkflowApproval(result: TaskResult, taskId: string): Promise<void>;
}
