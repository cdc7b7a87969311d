// Asks for a step or a review, and takes from the reply only what has the right form.

import * as v from 'valibot';
import type { BrowserProposal } from '#shared/ai/facts/browser-decision.ts';

import { BrowserQuestionReview, BrowserReview, BrowserStep } from '#shared/ai/replies/browser-decisions.ts';
import type { UnreadReply } from '#shared/ai/replies/replies.ts';
import { membersOf } from '#shared/checks.ts';
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import { type BrowserRun, logEvent } from './run-state.ts';
import type { BrowserDecisionContext, BrowserReviewVerdict } from './types.ts';

export async function askForStep(run: BrowserRun, context: BrowserDecisionContext): Promise<BrowserProposal> {
  const proposal = v.safeParse(BrowserStep, await requestDecision(run, 'step', context));
  if (!proposal.success) throw new Error('Invalid browser decision.');
  return proposal.output;
}

export async function askForReview(
  run: BrowserRun,
  context: BrowserDecisionContext,
): Promise<BrowserReviewVerdict> {
  const verdict = v.safeParse(BrowserReview, await requestDecision(run, 'review', context));
  if (!verdict.success) throw new Error('Invalid browser review.');
  return verdict.output;
}

/** Whether the user is to be asked what the planner wants to know. */
export async function askAboutQuestion(run: BrowserRun, context: BrowserDecisionContext) {
  return v.parse(BrowserQuestionReview, membersOf(await requestDecision(run, 'review', context)));
}

/** What the reviewer wants the user asked, if anything. */
export function questionOf(
  verdict: Pick<BrowserReviewVerdict, 'needs_user_input' | 'input_question'>,
): string {
  return (verdict.needs_user_input && verdict.input_question?.trim()) || '';
}

async function requestDecision(run: BrowserRun, kind: 'step' | 'review', context: BrowserDecisionContext) {
  const decision = { number: ++run.decisions, kind, observationId: context.observationId };
  const offers = (tool: string) => context.tools.some(({ name }) => name === tool);
  const startedAt = Date.now();
  logEvent(run, 'browser_decision_started', {
    ...decision,
    snapshotChars: context.snapshot.length,
    imageBytes: context.canvasImages.reduce((sum, { image }) => sum + image.length, 0),
    journalEntries: context.journal.length,
    proposalTool: context.proposal?.tool || null,
    snapshotScope: context.snapshotScope,
    fieldPlanAvailable: offers('browser_set_fields'),
    actionBatchAvailable: offers('browser_action_batch'),
  });
  try {
    const reply = await raceRequestCancellation(run.signal, () => run.options.decide(kind, context));
    const { actionCache, cacheDiagnostics } = membersOf(reply as UnreadReply<'browserMCPDecision'>);
    const { reason = null, identitySource = null } = membersOf(actionCache ?? cacheDiagnostics);
    logEvent(run, 'browser_decision_finished', {
      ...decision,
      cacheHit: membersOf(actionCache).hit === true,
      ...(kind === 'step' && { cacheReason: reason, cacheIdentitySource: identitySource }),
      durationMs: Date.now() - startedAt,
    });
    return reply;
  } catch (error) {
    logEvent(run, 'browser_decision_error', { ...decision, durationMs: Date.now() - startedAt }, 'warn');
    throw error;
  }
}
