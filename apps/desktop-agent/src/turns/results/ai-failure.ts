import { MODEL_FAILED } from '#shared/ai/operations.ts';
import { codedError, errorCode, errorMessage, failureFacts } from '#shared/coded-error.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { type Reason, reasonFrom } from '#shared/turns/reasons.ts';
import { hostedAccessError } from '../../hosted/access/hosted-access-failure.ts';
import { aiBudgetFailure } from '../../hosted/ai/failures/budget.ts';
import { aiConnectivityFailure } from '../../hosted/ai/failures/connectivity.ts';
import { NO_CREDITS } from '../../hosted/credits/no-credits.ts';
import type { PlannerFailure } from '../../planner/conversation/plan-conversation-turn.ts';

/**
 * Failures that are answered by whoever runs the turn: they concern the account and the configuration, not
 * the task.
 */
const ANSWERED_OUTSIDE = ['EMAIL_VERIFICATION_REQUIRED', 'PRODUCT_POLICY_UNAVAILABLE'];

const NO_ANSWER = 'The AI service could not answer this time. Try again in a moment.';

/** What the user reads when there is no plan. */
export function plannerFailure(failure: PlannerFailure, accessError?: string): TaskExecution {
  if (failure.code && ANSWERED_OUTSIDE.includes(failure.code)) {
    throw codedError(failure.code, failure.technicalError ?? failure.error);
  }
  // The person runs the model too, and may have to look after it.
  if (failure.code === MODEL_FAILED)
    return failedAnswer('planner_unavailable', failure.technicalError ?? failure.error);
  const reason = failure.source === 'openai_timeout' ? 'planner_timeout' : 'planner_unavailable';
  return explainAIFailure(failure) ?? failedAnswer(reason, accessError || failure.error);
}

/** What the user reads when the AI could not be asked; null for a failure of another kind. */
export function explainAIFailure(error: unknown): TaskExecution | null {
  const { status, code } = failureFacts(error);
  if (status === 402 && code !== 'EMAIL_VERIFICATION_REQUIRED') {
    return failedAnswer('credits_required', NO_CREDITS, 'ASK-BILLING-REQUIRED');
  }
  if (errorCode(error) === 'AUTH_SESSION_REVOKED') return shutOut();
  if (errorCode(error) === MODEL_FAILED) return failedAnswer('answer_unavailable', errorMessage(error));
  const budget = aiBudgetFailure(error);
  if (budget) return failedAnswer(budget.reason, budget.message, budget.supportCode);
  const connectivity = aiConnectivityFailure(error);
  if (connectivity)
    return failedAnswer(reasonFrom(errorCode(error).toLowerCase()), connectivity.message, connectivity.code);
  return null;
}

/**
 * What the user reads when the service revoked this device while the turn ran. Any later turn is told so before it
 * begins.
 */
function shutOut(): TaskExecution {
  const { message } = hostedAccessError('AUTH_SESSION_REVOKED');
  return {
    ...failedAnswer('hosted_access_unavailable', message),
    retryable: false,
    authRequired: true,
  };
}

/** What the user reads when the AI was asked for an answer and failed; null for a failure of another kind. */
export function explainMissingAnswer(error: unknown): TaskExecution | null {
  const { status = 0, code } = failureFacts(error);
  const isOwnFailure = status >= 500 && !ANSWERED_OUTSIDE.includes(code);
  return explainAIFailure(error) ?? (isOwnFailure ? failedAnswer('answer_unavailable', NO_ANSWER) : null);
}

function failedAnswer(reason: Reason | null, message: string, supportCode?: string): TaskExecution {
  return {
    ok: false,
    action: 'direct_answer',
    reason,
    message,
    presentation: 'conversation',
    retryable: true,
    ...(supportCode && { supportCode }),
  };
}
