// Why a goal came to nothing, in words that say what to do next. None of these has changed anything.

import type { ApiFeedback } from '#shared/ai/planning-feedback.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isIntegerWithin, membersOf, textOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { aiBudgetFailure } from '../../hosted/ai/failures/budget.ts';
import type { ProviderDefinition } from '../requests/providers.ts';
import { REQUEST_LIMIT } from '../runs/request-handler.ts';
import { PROGRAM_RESULT, type ProgramResult } from '../runs/types.ts';

type Trouble = Omit<ProgramResult, 'ok' | 'provider' | 'reason'> & { readonly reason: Reason };

interface ExplainedTrouble {
  readonly reason: Reason;
  readonly stage: string;
  readonly title: string;
  readonly cause: string;
  readonly next: string;
}

export function failure({ id }: ProviderDefinition, members: Trouble): ProgramResult {
  return { ok: false, ...PROGRAM_RESULT, provider: id, ...members };
}

/** The result when no program could be planned. Null for a failure after which asking again may help. */
export function dynamicApiPlannerRequestFailure(
  provider: ProviderDefinition,
  error: unknown,
): ProgramResult | null {
  const code = errorCode(error) || null;
  const { status, retryAfterSeconds } = membersOf(error);
  const budget = aiBudgetFailure(error);
  if (budget) return failure(provider, { ...budget, details: { stage: 'planning', code } });
  const refusal = (reason: Reason, supportCode: string, text: string) =>
    failure(provider, {
      reason,
      supportCode,
      status: Number(status),
      details: { stage: 'planning', status, code },
      message: `${text}\n\nReference code: ${supportCode}`,
    });
  if (status === 429) {
    const wait =
      Number.isFinite(retryAfterSeconds) && Number(retryAfterSeconds) > 0 ? Number(retryAfterSeconds) : null;
    const advice = wait
      ? `Try again in about ${Math.ceil(wait)} seconds.`
      : 'Please wait a moment, then try again.';
    const text = `${BRAND_NAME} is temporarily rate-limited. ${advice}`;
    return { ...refusal('rate_limited', 'ASK-RATE-LIMITED', text), retryAfterSeconds: wait };
  }
  if (status !== 402) return null;
  if (code === 'CREDITS_RECONCILIATION_PENDING' || code === 'CREDITS_RECONCILIATION_REQUIRED') {
    const text =
      'A previous paid task is still being reconciled. Please wait a moment and try again; your available balance was not discarded.';
    return refusal('billing_reconciliation', 'ASK-BILLING-RECONCILIATION', text);
  }
  const text =
    'This task needs available credits before it can continue. Open Billing to review your account, then try again.';
  return refusal('billing_required', 'ASK-BILLING-REQUIRED', text);
}

export function dynamicApiPlanningFailure(
  provider: ProviderDefinition,
  feedback: ApiFeedback | null,
): ProgramResult {
  const { kind, error } = membersOf(feedback);
  const why = textOf(error || kind || 'unknown').slice(0, 500);
  const message =
    kind === 'planner_failed'
      ? `I connected ${provider.label}, but no API program could be written. ${why} No changes were made.`
      : `I connected ${provider.label}, but the generated API program did not satisfy ${BRAND_NAME}'s safety contract after a retry. No changes were made.`;
  const details = { stage: 'planning', feedback: why };
  return failure(provider, {
    reason: 'dynamic_api_planning_failed',
    routeUnavailable: true,
    message,
    details,
  });
}

/** The HTTP status of a failure. An error that has passed through a program only has its words left. */
export function statusOf(error: unknown): number | null {
  const { status } = membersOf(error);
  return isIntegerWithin(status, 100, 599)
    ? status
    : Number(/\bstatus\s+(\d{3})/i.exec(errorMessage(error))?.[1]) || null;
}

export function dynamicApiExecutionFailure(provider: ProviderDefinition, error: unknown): ProgramResult {
  const { label } = provider;
  if (errorCode(error) === REQUEST_LIMIT) {
    const { maxRequests, attemptedRequests } = membersOf(error);
    return failure(provider, {
      reason: 'dynamic_api_request_limit',
      routeUnavailable: false,
      needsUserInput: true,
      message: `The ${label} read needed more requests than this task allows. Try a smaller set of items. No changes were made.`,
      details: { stage: 'preview', maxRequests, attemptedRequests },
    });
  }
  const status = statusOf(error);
  const trouble = troubleForUser(provider, status, errorMessage(error));
  if (trouble) {
    const { reason, stage, title, cause, next } = trouble;
    const message = `**${title}**\n\n${cause}\n\n**Next step:** ${next}`;
    return failure(provider, { reason, needsUserInput: true, message, details: { stage, status } });
  }
  const retryable = status === 429 || Number(status) >= 500 || membersOf(error).retryable === true;
  return failure(provider, {
    reason: 'dynamic_api_execution_failed',
    routeUnavailable: true,
    retryable,
    message: retryable
      ? `${label} is temporarily unavailable. Try again in a moment. No changes were made.`
      : `${label} API planning succeeded, but its read phase failed: ${errorMessage(error)} No changes were made.`,
    details: { stage: 'preview', error: errorMessage(error).slice(0, 500) },
  });
}

function troubleForUser(
  { id, label, apiContext }: ProviderDefinition,
  status: number | null,
  message: string,
): ExplainedTrouble | null {
  if (status === 401) {
    return {
      reason: 'provider_authentication_required',
      stage: 'authentication',
      title: `${label} connection needs attention`,
      cause: 'The provider rejected the supplied credential, so I stopped before making any changes.',
      next: `reconnect ${label} with a valid credential, then retry the original task.`,
    };
  }
  if (status === 403) {
    return {
      reason: 'provider_authorization_required',
      stage: 'authorization',
      title: `${label} needs additional access`,
      cause:
        'The provider accepted the credential but denied access to the requested resource, so I stopped before making any changes.',
      next: `reconnect ${label} with access to that resource, then retry the original task.`,
    };
  }
  if (status !== 404 || id !== 'github') return null;
  const isContent = message.includes('/contents/');
  const kind = isContent
    ? ({ reason: 'github_content_read_failed', stage: 'content_read' } as const)
    : ({ reason: 'github_repository_or_content_not_found', stage: 'repository_read' } as const);
  const branch = membersOf(apiContext?.repository).defaultBranch;
  if (isContent && branch) {
    return {
      ...kind,
      title: 'GitHub could not read the requested documentation file',
      cause: `${BRAND_NAME} successfully resolved the repository and its default branch (${branch}), then GitHub returned 404 for the file read. No changes were made.`,
      next: 'reconnect GitHub or check organization policies that restrict API access to repository contents, then reply here to retry.',
    };
  }
  return {
    ...kind,
    title: 'GitHub could not find the requested repository content',
    cause: `${BRAND_NAME} stopped before making any changes. Confirm that the connected account can access the repository, and that the documentation file path exists on its default branch.`,
    next: 'verify the repository, branch, and file path in GitHub, then reply here to retry.',
  };
}
