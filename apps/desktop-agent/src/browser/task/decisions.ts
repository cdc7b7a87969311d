// Asks for a step or a review, and takes from the reply only what has the right form.
import * as v from 'valibot';

import { membersOf } from '#shared/checks.ts';
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import { type BrowserRun, logEvent } from './run-state.ts';
import type { BrowserDecisionContext, BrowserProposal, BrowserReviewVerdict } from './types.ts';

/** A member of the wrong kind counts as left out. */
const maybe = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.fallback(v.optional(schema), undefined as never);

const words = v.fallback(v.string(), '');
const flag = maybe(v.boolean());
const opaque = v.optional(v.unknown());
const effect = v.picklist(['read', 'navigate', 'prepare', 'commit', 'blocked']);
const cacheNote = { reason: maybe(v.string()), identitySource: maybe(v.string()) };

const Proposal = v.object({
  status: v.picklist(['action', 'complete', 'blocked']),
  effect,
  tool: words as v.GenericSchema<unknown, BrowserProposal['tool']>,
  arguments: words,
  message: words,
  evidence: words,
  needs_user_input: flag,
  failure_reason: maybe(v.string()),
  actionCache: maybe(v.object({ ...cacheNote, receipt: opaque, hit: flag, procedure: opaque })),
  cacheDiagnostics: maybe(v.object(cacheNote)),
});

const QuestionVerdict = v.object({
  reason: words,
  replan: flag,
  needs_user_input: flag,
  input_question: words,
});

const Verdict = v.object({
  ...QuestionVerdict.entries,
  allowed: v.boolean(),
  effect,
  ready: flag,
  completed: flag,
  actionCache: maybe(v.object({ receipt: opaque })),
  batchReview: maybe(v.string()),
});

export async function askForStep(run: BrowserRun, context: BrowserDecisionContext): Promise<BrowserProposal> {
  const proposal = v.safeParse(Proposal, await requestDecision(run, 'step', context));
  if (!proposal.success) throw new Error('Invalid browser decision.');
  return proposal.output;
}

export async function askForReview(
  run: BrowserRun,
  context: BrowserDecisionContext,
): Promise<BrowserReviewVerdict> {
  const verdict = v.safeParse(Verdict, await requestDecision(run, 'review', context));
  if (!verdict.success) throw new Error('Invalid browser review.');
  return verdict.output;
}

/** The review of a question that the planner wants to put to the user. It allows no action, so it needs no effect. */
export async function askAboutQuestion(run: BrowserRun, context: BrowserDecisionContext) {
  return v.parse(QuestionVerdict, membersOf(await requestDecision(run, 'review', context)));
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
    const { actionCache, cacheDiagnostics } = membersOf(reply);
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
