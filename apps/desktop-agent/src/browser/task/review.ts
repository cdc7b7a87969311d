// The second opinion on every proposal, and what follows when it says no.
import { sha256 } from '#common/sha256.ts';
import type { BrowserProposal } from '#shared/ai/facts/browser-decision.ts';
import { mcpReadTools } from '#shared/browser/tool-arguments.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { reviewableBrowserActions } from '../targets/action-batch.ts';
import { isProcedure, notePendingReceipt, settleCache } from './action-cache.ts';
import { decisionContext } from './decision-context.ts';
import { askAboutQuestion, askForReview, questionOf } from './decisions.ts';
import { askUser, stop } from './endings.ts';
import type { Step } from './execute.ts';
import { observe } from './observe.ts';
import { attemptedEntries, type BrowserRun, isSiteDiscovery, takeCorrection } from './run-state.ts';
import type { BrowserReviewVerdict, CanvasProvenance } from './types.ts';

const LONGEST_SHOWN = 500;

export const isRefusal = ({ allowed, replan, effect }: BrowserReviewVerdict): boolean =>
  !allowed || replan === true || effect === 'blocked';

export async function reviewProposal(
  run: BrowserRun,
  { proposal, diagnostic, provenance }: Step & { readonly provenance?: CanvasProvenance },
): Promise<BrowserReviewVerdict> {
  const given =
    (await groupVerdict(run, proposal)) ??
    ownVerdict(proposal) ??
    (await askForReview(run, {
      ...decisionContext(run, proposal),
      ...(provenance && { canvasInputProvenance: provenance }),
    }));
  const verdict = proposal.tool === 'browser_set_fields' ? withoutConsequence(given) : given;
  // The service learns from the review that it has signed, not from our word that a step went well.
  if (isProcedure(proposal)) notePendingReceipt(run, proposal, verdict.actionCache?.receipt);
  diagnostic.review = verdict.reason.slice(0, LONGEST_SHOWN);
  run.progress.report();
  return verdict;
}

/** The verdict on a step that needs no reviewer, as it sends nothing to the page. */
function ownVerdict({ status, tool, effect }: BrowserProposal): BrowserReviewVerdict | null {
  if (status !== 'action' || effect !== 'read') return null;
  const harmless = { allowed: true, ready: false, completed: false, effect } as const;
  if (tool === 'browser_calculate') {
    return { ...harmless, reason: 'Offline calculation only; no browser action or provider access.' };
  }
  if (!mcpReadTools.has(tool) && tool !== 'browser_collect_result') return null;
  return { ...harmless, reason: 'The host validated this structured read-only inspection.' };
}

/**
 * The verdict on several edits of different fields in a batch, from one review. Null when the action is to be
 * reviewed alone.
 */
async function groupVerdict(
  run: BrowserRun,
  proposal: BrowserProposal,
): Promise<BrowserReviewVerdict | null> {
  const { batch } = run;
  const shared = batch?.sharedVerdicts.get(proposal);
  if (shared || !batch?.groupReviews || run.readOnly) return shared ?? null;
  const group = reviewableBrowserActions([proposal, ...batch.queue], run.observation.fieldState);
  if (group.length === 0) return null;

  const actions = group.map(({ tool, arguments: args, effect, message }) => ({
    tool,
    arguments: args,
    effect,
    message,
  }));
  const edits = JSON.stringify({ actions });
  const verdict = await askForReview(run, {
    ...decisionContext(run),
    proposal: { ...proposal, tool: 'browser_action_batch', effect: 'prepare', arguments: edits },
    batchReviewVersion: 1,
  });
  if (verdict.batchReview !== sha256(edits)) {
    batch.groupReviews = false;
    return null;
  }
  const onlyPrepares = verdict.effect === 'prepare' && !verdict.ready && !verdict.completed;
  if (isRefusal(verdict) || !onlyPrepares) return { ...verdict, allowed: false, replan: true };
  for (const action of group) batch.sharedVerdicts.set(action, verdict);
  return verdict;
}

function withoutConsequence(verdict: BrowserReviewVerdict): BrowserReviewVerdict {
  const onlyPrepares = ['read', 'prepare'].includes(verdict.effect) && !verdict.completed;
  if (!verdict.allowed || onlyPrepares) return verdict;
  const reason = 'A field plan cannot execute a consequential action; propose that action separately.';
  return { ...verdict, allowed: false, replan: true, reason };
}

/** Deals with an action that the reviewer refuses. Null when the planner may correct its proposal. */
export async function heedRefusal(
  run: BrowserRun,
  { proposal, diagnostic }: Step,
  verdict: BrowserReviewVerdict,
): Promise<TaskExecution | null> {
  if (proposal.actionCache?.hit) run.cache.bypassRead = true;
  await settleCache(run, 'failed');
  if (verdict.replan && !run.committed && takeCorrection(run)) {
    const reason = verdict.reason || 'The proposed action needs correction.';
    diagnostic.status = 'rejected';
    run.feedback = { kind: 'action_review_rejected', tool: proposal.tool, actionAttempted: false, reason };
    return planAgain(run, 'proposal_rejected', reason);
  }
  diagnostic.status = 'blocked';
  const question = questionOf(verdict);
  if (question) return askUser(run, question);
  const message =
    "I couldn't safely complete the remaining changes. No further action was taken, and the task is not verified.";
  return stop(run, 'browser_action_scope', message);
}

/**
 * Deals with a planner that cannot go on. The user is asked only what the reviewer, too, finds that nobody else can
 * answer.
 */
export async function heedBlock(
  run: BrowserRun,
  { proposal, diagnostic }: Step,
): Promise<TaskExecution | null> {
  const { message, needs_user_input: asks } = proposal;
  const isHarmless = !run.committed && !run.uncertainInput;
  diagnostic.status = 'blocked';
  if (!asks && isHarmless && lacksSiteSearch(run, proposal)) {
    return stop(
      run,
      'native_search_unavailable',
      message || 'This site does not expose a usable native search control.',
    );
  }
  // What was approved has run, and may have worked whatever the planner makes of the page.
  const giveUp = (told: string) =>
    run.committed ? askUser(run, told) : stop(run, 'browser_task_blocked', told);
  if (!asks || !message.trim()) return giveUp(message || CANNOT_GO_ON);

  run.stage = 'review';
  run.progress.report('review');
  const verdict = await askAboutQuestion(run, decisionContext(run, proposal));
  const { reason } = verdict;
  diagnostic.review = reason.slice(0, LONGEST_SHOWN);
  const question = questionOf(verdict);
  if (question) {
    if (isSiteDiscovery(run)) run.progress.report('native_choice');
    return askUser(run, question);
  }
  if (!verdict.replan || !isHarmless || !takeCorrection(run)) return giveUp(reason || message);
  diagnostic.status = 'replanned';
  run.feedback = { kind: 'input_question_rejected', reason };
  return planAgain(run, 'question_replanned', reason);
}

const CANNOT_GO_ON = 'I couldn’t find a way to do this on the page.';

function lacksSiteSearch(run: BrowserRun, { failure_reason }: BrowserProposal): boolean {
  const hasOnlyLooked = attemptedEntries(run).every(
    ({ actionEffect }) => actionEffect === 'read' || actionEffect === 'navigate',
  );
  return (
    failure_reason === 'native_search_unavailable' && isSiteDiscovery(run) && run.readOnly && hasOnlyLooked
  );
}

/** Notes why a proposal did not run, and looks at the page for the next one. */
export async function planAgain(run: BrowserRun, op: string, error: string): Promise<null> {
  run.task.journal.push({ op, ok: false, attempted: false, error });
  run.progress.report('replan');
  await observe(run);
  return null;
}
