// The hosted service may answer a step from what it learnt in earlier runs, and wants to hear how that came out.
// Its cache saves planning, never a review.
import type { BrowserProposal } from '#shared/ai/facts/browser-decision.ts';
import type { UnreadReply } from '#shared/ai/replies/replies.ts';
import { membersOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { FormPlanResult } from '../forms/execute-form-plan.ts';
import { decisionContext } from './decision-context.ts';
import type { BrowserRun } from './run-state.ts';
import type { CacheFeedback } from './types.ts';

const LONGEST_HISTORY = 16;

/** Whether a proposal is a step of a procedure that the service learns or replays. */
export const isProcedure = ({ actionCache }: BrowserProposal): boolean => actionCache?.procedure === 1;

export function notePendingReceipt({ cache }: BrowserRun, proposal: BrowserProposal, receipt: unknown): void {
  cache.pending = receipt ? { receipt, proposal } : null;
}

/** Tells the service the outcome of the pending receipt. Trouble with that never interrupts the task. */
export async function settleCache(
  run: BrowserRun,
  outcome: 'succeeded' | 'failed',
  extra: { readonly verified?: true } = {},
): Promise<void> {
  const { cache } = run;
  if (!cache.pending) return;
  const { receipt, proposal } = cache.pending;
  cache.pending = null;

  try {
    const actionCacheFeedback = { receipt, outcome, ...feedbackFacts(run, proposal, outcome), ...extra };
    const reply = await run.options.decide('cache_feedback', { actionCacheFeedback });
    const { checkpointMatched } = membersOf(reply as UnreadReply<'browserMCPDecision'>);
    if (isProcedure(proposal) && proposal.actionCache?.hit && checkpointMatched !== true)
      cache.bypassRead = true;
  } catch {
    cache.bypassRead = true;
  }

  if (outcome === 'failed') cache.bypassRead = true;
  if (outcome === 'failed' || isProcedure(proposal)) cache.history = [];
  else cache.history = [...(cache.history.length < LONGEST_HISTORY ? cache.history : []), receipt];
}

function feedbackFacts(
  run: BrowserRun,
  proposal: BrowserProposal,
  outcome: string,
): Partial<CacheFeedback['actionCacheFeedback']> {
  const { history } = run.cache;
  const withoutImages = ({ canvasImages: _, ...context } = decisionContext(run)) => context;
  return {
    ...(proposal.tool === 'browser_set_fields' && {
      verified: membersOf(parseJson(run.lastToolResult) as Unread<FormPlanResult>).complete === true,
    }),
    ...(isProcedure(proposal) && { observation: withoutImages(), reviewedEffect: proposal.effect }),
    ...(outcome === 'succeeded' && history.length > 0 && { history }),
  };
}
