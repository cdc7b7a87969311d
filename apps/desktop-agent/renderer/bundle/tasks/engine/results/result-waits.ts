/*
 * Turns a result into a set of yes-or-no waits, which the buttons, the text and the placeholder
 * then share. The function reads the result, the formatter and the recording state and changes
 * nothing. The waits do not exclude each other, so whoever reads them settles the precedence.
 */
import { listOf, membersOf } from '#shared/checks.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { dynamicApiAccessFailureMessage } from './api-access-failure.ts';

/** What keeps a task from going on by itself. */
export interface ResultWaits {
  readonly waitingForLogin: boolean;
  readonly waitingForApproval: boolean;
  readonly waitingForWorkflowRecording: boolean;
  readonly waitingForTypedActionRetry: boolean;
  readonly waitingForResearchRetry: boolean;
  readonly waitingForWebsite: boolean;
  /**
   * Can be true without the status 'needs_input', as when a failed request was refused access.
   */
  readonly providerConnectionNeedsAttention: boolean;
  /**
   * Depends on the reason alone, whatever the status.
   */
  readonly hostedAccessNeedsAttention: boolean;
  readonly executionFailureConversation: boolean;
}

export function resultWaits(
  result: TaskResult,
  { resultFormat, recording }: Pick<TaskExecutionCollaborators, 'resultFormat' | 'recording'>,
): ResultWaits {
  const { status, execution, pendingTask, missingFields } = result;
  const reason = execution?.reason;
  const needsInput = status === 'needs_input';
  const isRunWaiting = membersOf(execution?.run).status === 'needs_input';
  // Any one of four signs is enough, but a missing ok is not one of them.
  const hasFailed =
    result.ok === false || status === 'blocked' || status === 'failed' || execution?.ok === false;

  // Several can be true at once: a 'blocked' result with reason 'hosted_access_unavailable' sets
  // both hostedAccessNeedsAttention and executionFailureConversation, and the placeholder table
  // picks the first. A result or run that still needs input is never called a failure, even with
  // ok false.
  return {
    waitingForLogin: needsInput && Boolean(execution?.needsLogin),
    waitingForApproval: needsInput && reason === 'permission_required',
    waitingForWorkflowRecording:
      needsInput &&
      reason === 'workflow_recording_required' &&
      pendingTask?.action === 'user_steps' &&
      recording.getRecordingState().workflowRecordingAvailable,
    waitingForTypedActionRetry: resultFormat.isTypedActionRetryResult(result),
    waitingForResearchRetry: needsInput && reason === 'iterative_research_incomplete',
    waitingForWebsite:
      needsInput && (pendingTask?.awaitingWebsite === true || listOf(missingFields).includes('url_or_query')),
    providerConnectionNeedsAttention:
      resultFormat.isProviderConnectionRecovery(execution) || dynamicApiAccessFailureMessage(result) !== '',
    hostedAccessNeedsAttention: reason === 'hosted_access_unavailable',
    executionFailureConversation: !needsInput && !isRunWaiting && hasFailed,
  };
}
