import { type Schedule, scheduleQuietly } from '#common/schedule.ts';
import { storageTrouble } from '#common/storage/storage-trouble.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf } from '#shared/checks.ts';
import { failureFacts } from '#shared/coded-error.ts';
import { type AIProgressEvent, withResponseProgressHandler } from '../../execution/ai-progress.ts';
import {
  cancellationReason,
  getRequestCancellationSignal,
  linkCancellation,
  raceRequestCancellation,
  withRequestCancellation,
} from '../../execution/request-cancellation.ts';
import type { ConversationPlanFacts } from '../../hosted/ai/operations/conversation-plan.ts';

export type PlannerReply = AIReply<'planConversationTurn'>;

/** What comes in place of a plan when there is none. */
export interface PlannerFailure {
  readonly ok: false;
  readonly source: 'openai_timeout' | 'openai';
  readonly code: string | null;
  /** Fit to show. */
  readonly error: string;
  readonly technicalError?: string;
  readonly status?: number | null;
  readonly retryAfterSeconds?: number | null;
  readonly scope?: unknown;
  readonly limit?: unknown;
}

export interface PlannerCallOptions {
  readonly requestPlan: (facts: ConversationPlanFacts) => Promise<PlannerReply>;
  /** How long the planner may show no sign of life. */
  readonly timeoutMs?: number;
  readonly maxDurationMs?: number;
  readonly schedule?: Schedule;
}

const DEFAULT_TIMEOUT_MS = 20_000;
/**
 * A model on the person's own machine may read and think for minutes. Its service gives up after 280 seconds, and says
 * why.
 */
export const LONGEST_PLANNING_MS = 290_000;

/** Asks the hosted planner what to do. Fails only when the turn itself is stopped. */
export async function planConversationTurn(
  facts: ConversationPlanFacts,
  options: PlannerCallOptions,
): Promise<PlannerReply | PlannerFailure> {
  const { requestPlan, timeoutMs = DEFAULT_TIMEOUT_MS, maxDurationMs = LONGEST_PLANNING_MS } = options;
  const { schedule = scheduleQuietly } = options;
  const turn = getRequestCancellationSignal();
  const controller = new AbortController();
  const { signal } = controller;
  const unlink = linkCancellation(turn, controller);
  let hasTimedOut = false;
  const giveUp = () => {
    hasTimedOut = true;
    controller.abort(new Error(`${BRAND_NAME}'s AI planner timed out.`));
  };
  const disarmLimit = schedule(giveUp, maxDurationMs);
  let disarmIdle = schedule(giveUp, timeoutMs);

  function renew({ operation }: AIProgressEvent) {
    if (operation !== 'planConversationTurn' || signal.aborted) return;
    disarmIdle();
    disarmIdle = schedule(giveUp, timeoutMs);
  }

  try {
    return await withRequestCancellation(signal, () =>
      withResponseProgressHandler(renew, () => raceRequestCancellation(signal, () => requestPlan(facts))),
    );
  } catch (error) {
    if (turn?.aborted) throw cancellationReason(turn);
    return hasTimedOut ? SILENT : unavailable(error);
  } finally {
    disarmIdle();
    disarmLimit();
    unlink();
  }
}

const SILENT: PlannerFailure = Object.freeze({
  ok: false,
  source: 'openai_timeout',
  code: 'AI_PLANNER_TIMEOUT',
  error: `${BRAND_NAME}'s AI planner did not respond in time. Please try again.`,
});

function unavailable(error: unknown): PlannerFailure {
  const { code, message, status, retryAfterSeconds = 0, scope } = failureFacts(error);
  return {
    ok: false,
    source: 'openai',
    code: code || null,
    error: storageTrouble(error) ?? `${BRAND_NAME}'s AI planner is temporarily unavailable.`,
    technicalError: message,
    status: status || null,
    retryAfterSeconds: retryAfterSeconds > 0 ? Math.ceil(retryAfterSeconds) : null,
    ...(code === 'ai_usage_budget_exceeded' && { scope, limit: membersOf(error).limit }),
  };
}
