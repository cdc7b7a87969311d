import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { ExecutionError, TaskFailureResult } from './types.ts';

/** What is said of a write that was begun. `where`, if known, is the place to look whether it happened. */
export const unknownOutcomeNote = (where = '') =>
  `The action may have completed, but its result could not be confirmed. Check the provider or page${where && ` (${where})`} before starting another attempt. This action was not repeated automatically.`;
const OUTCOME_UNKNOWN = unknownOutcomeNote();
const STALLED =
  'This request stopped making progress, so I stopped waiting. Please try again. If the page is unresponsive, reload it before retrying.';

export function stallError(stage: string): ExecutionError {
  return codedError('AGENT_EXECUTION_STALLED', 'The request stopped making progress.', { stage });
}

/** The error when a write was sent and nobody can say whether it happened. */
export function unknownExecutionOutcome(cause?: unknown, operationId?: string): ExecutionError {
  const fields = operationId === undefined ? {} : { operationId };
  return codedError('EXECUTION_OUTCOME_UNKNOWN', OUTCOME_UNKNOWN, { ...fields, outcomeUnknown: true, cause });
}

export function isOutcomeUnknown(error: unknown): boolean {
  return (error as Partial<ExecutionError> | null | undefined)?.outcomeUnknown === true;
}

/** What the conversation shows for an execution that failed. */
export function executionFailure(error: unknown): TaskFailureResult {
  const outcomeUnknown = isOutcomeUnknown(error);
  const retryable = !outcomeUnknown;
  const { reason, message } = explain(error);
  return {
    ok: false,
    status: reason === 'REQUEST_CANCELLED' ? 'cancelled' : 'blocked',
    retryable,
    outcomeUnknown,
    pendingTask: null,
    assistantMessage: message,
    message,
    execution: {
      ok: false,
      action: 'direct_answer',
      reason,
      outcomeUnknown,
      retryable,
      message,
      presentation: 'conversation',
    },
  };
}

function explain(error: unknown): { reason: Reason; message: string } {
  if (isOutcomeUnknown(error)) {
    const { said } = error as ExecutionError;
    const message = said ? `${OUTCOME_UNKNOWN}\n\n${said}` : OUTCOME_UNKNOWN;
    return { reason: 'execution_outcome_unknown', message };
  }
  switch (errorCode(error)) {
    case 'REQUEST_CANCELLED':
      return { reason: 'REQUEST_CANCELLED', message: 'Response stopped at your request.' };
    case 'AGENT_EXECUTION_STALLED':
      return { reason: 'execution_stalled', message: STALLED };
    default:
      return {
        reason: 'execution_failed',
        message: storageTrouble(error) || errorMessage(error) || 'The operation could not finish.',
      };
  }
}
