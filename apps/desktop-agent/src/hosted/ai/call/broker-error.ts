import type { CallFailure } from '#shared/ai/replies/capability-reply.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf, type Unread, withoutAbsent } from '#shared/checks.ts';
import { retryAfterSeconds } from '../../broker-reply.ts';

/** The service refused a call, or gave up on it. Beside the message it carries what the service said about it. */
export interface BrokerRequestError extends Error {
  readonly status: unknown;
  readonly requestId?: string;
  readonly code?: unknown;
  readonly aiCost?: unknown;
  readonly retryable?: boolean;
  /** Of an allowance that is used up. */
  readonly scope?: unknown;
  readonly limit?: unknown;
  readonly retryAfterSeconds?: number;
}

/** Makes the failure out of an error reply, whose `error` is a text or a record. */
export function brokerError(
  reply: { readonly error?: unknown; readonly code?: unknown },
  { status, headers }: { readonly status: unknown; readonly headers: Headers },
): BrokerRequestError {
  const { error } = reply;
  const { message, cost, retryable, scope, limit, code } = membersOf(error as Unread<CallFailure>);
  const text = typeof error === 'string' ? error : textOf(message);
  const isUsageBudget = code === 'ai_usage_budget_exceeded';
  const isWritingQuota = code === 'WRITING_QUOTA_EXCEEDED';
  return Object.assign(
    new Error(text || `${BRAND_NAME} AI broker request failed (${textOf(status)}).`),
    withoutAbsent<Omit<BrokerRequestError, keyof Error>>({
      status,
      requestId: headers.get('x-request-id') ?? undefined,
      code: code ?? reply.code,
      aiCost: cost,
      retryable: typeof retryable === 'boolean' ? retryable : undefined,
      scope: isUsageBudget || isWritingQuota ? scope : undefined,
      limit: isUsageBudget ? limit : undefined,
      retryAfterSeconds: retryAfterSeconds(reply, headers),
    }),
  );
}
