// One turn of a browser task: propose, validate, review, look again, act.

import { isDeepStrictEqual } from 'node:util';
import type { ElementHandle, Page } from 'playwright-core';
import type { BrowserProposal } from '#shared/ai/facts/browser-decision.ts';

import type { BrowserEffect } from '#shared/browser/task.ts';
import { mcpReadTools, referencesOf, type ToolArguments } from '#shared/browser/tool-arguments.ts';
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { BrowserActionTraceEntry } from '#shared/tasks/browser-action-trace.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { browserActionError } from '../evidence/action-error.ts';
import { type EvidenceFailure, isEvidenceFailure } from '../evidence/completion-request.ts';
import { browserReadProgressKey } from '../evidence/read-progress.ts';
import { findObstacle } from '../session/session.ts';
import { findNode, isFieldRole, isNamed, isOutOfUse, snapshotNodes } from '../session/snapshot-text.ts';
import { type FieldState, type FieldStateEntry, holdsText } from '../targets/field-state.ts';
import { findElement, releaseHandles } from '../targets/handles.ts';
import { isProcedure, notePendingReceipt, settleCache } from './action-cache.ts';
import { holdsOthersWords, pauseForApproval } from './approvals.ts';
import { buttonsOfNewPart, dialogAround } from './around-control.ts';
import { describeUnnamed, fieldsSentWith, quotedName, usedControl } from './commitment.ts';
import { verifyCompletion } from './completion.ts';
import { askUser, MAY_ONLY_READ, stop } from './endings.ts';
import {
  awaitAnswer,
  fillsIn,
  onlyPrepares,
  PREPARING_TOOLS,
  type Step,
  TYPING_TOOLS,
  wasNotDispatched,
} from './execute.ts';
import { observe } from './observe.ts';
import {
  deedsOfPerson,
  droppedTexts,
  hasTheirWordsSince,
  hasWrittenSince,
  KEEPS,
  mayDiscard,
  standingText,
} from './own-words.ts';
import {
  nextProposal,
  refuseAction,
  refuseBatch,
  strangerToSecret,
  type ValidStep,
  validateAction,
} from './propose.ts';
import { MESSAGE } from './request-content.ts';
import { heedBlock, heedRefusal, isRefusal, reviewProposal } from './review.ts';
import {
  actionsUsed,
  type BrowserRun,
  type HeldInput,
  hasSucceeded,
  isSiteDiscovery,
  logEvent,
  mayCollect,
  type Observation,
  type RunState,
  takeCorrection,
} from './run-state.ts';
import { executeReviewed, type FreshStep, refresh } from './staleness.ts';
import type { BrowserReviewVerdict } from './types.ts';
import { forgetUnsentPress, noteUnsentPress, unsentPresses } from './unsent-presses.ts';
import { leavesBatchAsPlanned } from './what-changed.ts';

/** The result of the run, or null when it goes on. */
type TurnEnd = Promise<TaskExecution | null>;

export function stopAtLimit(run: BrowserRun): TaskExecution {
  const message =
    'The task made partial progress but did not reach a verified outcome within its step limit.';
  return stop(run, 'browser_step_limit', message);
}

export async function takeTurn(run: BrowserRun, isLast: boolean): TurnEnd {
  await leaveQuestionToPerson(run);
  await noteHeldRequest(run);
  if (run.held && isMoved(run.held)) return askWhetherToSend(run, run.held);
  const used = actionsUsed(run);
  raiseBudget(run, used);
  const isExhausted = isLast || used >= run.budget.limit;
  throwIfRequestCancelled(run.signal);
  run.stage = 'plan';
  run.progress.report('plan', { step: used + 1 });
  if (isExhausted) run.feedback = { kind: 'action_budget_exhausted', reason: BUDGET_EXHAUSTED };
  run.capture = null;

  await run.fieldPlan?.dispose();
  run.fieldPlan = null;
  await run.hold.barrier.share();
  const proposal = await nextProposal(run, isExhausted);
  // Some pages wait a while, so that one can still undo it. The planner should know of it first.
  if (proposal?.status === 'complete' && !run.readOnly) await run.hold.barrier.awaitPutOff(run.signal);
  if ((await noteHeldRequest(run)) && !isExhausted) {
    await observe(run);
    return null;
  }
  if (!proposal) return refuseBatch(run);
  const step = announce(run, proposal);
  const wanted = run.held ? await heldStepFor(run, run.held, proposal) : null;
  const stopped = wanted ?? earlierPressFor(run, proposal);
  if (stopped && proposal.status === 'action' && (await isWrittenOn(run, stopped))) {
    // Pressed anew, it sends what stands there now.
    run.held = null;
    run.reads.clear();
  } else if (stopped) {
    // The stopped step itself goes on.
    run.task.diagnostics.pop();
    delete stopped.step.diagnostic.error;
    return askWhetherToSend(run, stopped);
  }
  if (proposal.status === 'blocked') return heedBlock(run, step);
  if (proposal.status === 'complete') return verifyCompletion(run, step);
  if (isExhausted && proposal.tool !== 'browser_collect_result') {
    step.diagnostic.status = 'blocked';
    return stopAtLimit(run);
  }
  const valid = await validateAction(run, step);
  return 'fault' in valid ? refuseAction(run, step, valid) : reviewAndAct(run, valid);
}

/**
 * Leaves a question of the page to the person. What it asks after an approved press was on no card, and
 * stands before them, who may take long over it.
 */
async function leaveQuestionToPerson(run: BrowserRun): Promise<void> {
  if (run.committed && (await awaitAnswer(run))) await observe(run);
}

const BUDGET_EXHAUSTED =
  'Retain any remaining current result with browser_collect_result, verify the outcome or report saved partial results; no further page interaction is permitted.';

/** A task that only reads may go on for as long as it keeps finding results. */
function raiseBudget(run: BrowserRun, used: number): void {
  const { budget } = run;
  if (!mayCollect(run) || run.uncertainInput || used < budget.limit || budget.limit >= budget.ceiling) return;
  const results = run.results.read().length;
  if (results <= budget.resultsAtLastRaise) return;
  budget.limit = Math.min(budget.ceiling, budget.limit + budget.step);
  budget.resultsAtLastRaise = results;
}

function announce(run: BrowserRun, proposal: BrowserProposal): Step {
  const { status, tool, message, effect, actionCache } = proposal;
  notePendingReceipt(run, proposal, actionCache?.receipt);
  if (!run.cache.pending) run.cache.history = [];
  const description = message.slice(0, 500);
  const diagnostic: BrowserActionTraceEntry = {
    tool: tool || status,
    description,
    effect,
    status: 'planned',
  };
  run.task.diagnostics.push(diagnostic);
  run.progress.report();
  return { proposal, args: {}, diagnostic };
}

async function reviewAndAct(run: BrowserRun, planned: ValidStep): TurnEnd {
  const readKey = readKeyOf(run, planned);
  if (readKey && run.reads.has(readKey)) {
    if (!(await hasUsedPage(run))) return refuseRepeatedRead(run, planned, readKey);
    run.reads.clear();
  }

  run.stage = 'review';
  run.progress.report('review');
  const verdict = await reviewProposal(run, planned);
  if (isRefusal(verdict)) return heedRefusal(run, planned, verdict);
  const plannedAt = run.observation.at;
  const { change, step } = await refresh(run, planned, verdict);
  if (change) return dropStale(run, step, change, plannedAt);
  run.stale = 0;
  const { proposal, args, diagnostic } = step;

  // Either side is enough to make it a commitment. A refusal has taken `blocked` away.
  const named = proposal.effect === 'commit' || args.submit ? 'commit' : (verdict.effect as BrowserEffect);
  // Approved as the one commitment, it would leave the form unsent.
  const maySend = named === 'commit' && proposal.effect !== 'commit' && fillsIn(run, step);
  const effect = maySend ? 'prepare' : named;
  if (effect !== proposal.effect || (effect === 'commit' && !isProcedure(proposal)))
    await settleCache(run, 'failed');
  diagnostic.effect = effect;
  const onlyLooks = effect === 'read' || effect === 'navigate';
  // What it presses after it has filled something in is held, and the person is asked whether to send it.
  const isOpenToAll = onlyLooks
    ? proposal.tool !== 'browser_drag'
    : effect === 'commit' || fillsIn(run, step) || hasFilledIn(run);
  if (run.readOnly && !isOpenToAll) {
    diagnostic.status = 'blocked';
    return stop(run, 'browser_action_scope', MAY_ONLY_READ);
  }
  if (effect !== 'read') run.reads.clear();
  if (effect === 'commit') return askForApproval(run, step, verdict);
  // What is filled in there is on the card of the press that sends it.
  const preparesAnswer = fillsIn(run, step) && answersNewQuestion(run, step);
  if (run.committed && !onlyLooks && !mcpReadTools.has(proposal.tool) && !preparesAnswer) {
    const message = 'The approved action ran. Further changes are paused until its outcome can be verified.';
    return stopBefore(run, step, message);
  }
  const ask = (message: string) =>
    pauseForApproval(run, {
      ...step,
      isOnTheWay: true,
      proposal: { ...proposal, effect: 'commit', message },
    });
  const stranger = TYPING_TOOLS.has(proposal.tool) && strangerToSecret(run, args);
  if (stranger) return ask(`This enters a secret of yours on a website that you haven’t named: ${stranger}`);
  const input = { tool: proposal.tool, args };
  if (mayDiscard(run.observation, input) && holdsOthersWords(run))
    return ask('The page asks this because of something there that isn’t saved.');
  const dropped = droppedTexts(run, input).find(({ mustAsk }) => mustAsk);
  // A model that has been told and repeats itself may still have meant to add something.
  if (dropped) {
    const standing = standingText(dropped.field);
    return ask(
      standing
        ? `This replaces what stands there now: ${quotedName(standing)}`
        : 'This fills in again what you have emptied.',
    );
  }
  return act(run, { ...step, maySend }, effect, readKey);
}

/**
 * Ends the task before another commitment. The person has to learn what else was wanted, but not that again.
 */
function stopBefore(run: BrowserRun, { proposal, diagnostic }: Step, message: string): TaskExecution {
  diagnostic.status = 'blocked';
  const isRepeated = run.task.journal.some(
    ({ actionEffect, purpose }) => actionEffect === 'commit' && purpose === proposal.message,
  );
  const left = isRepeated ? '' : `\n\nI stopped before this step: ${proposal.message}`;
  return stop(run, 'browser_commit_unverified', message + left);
}

const hasFilledIn = (run: RunState) => run.ownTexts.size > 0 || hasSucceeded(run, 'prepare');

/** Tells one look at the page, or one click, from the next. Null for what sends no input, and for other changes. */
function readKeyOf(
  { page, observation }: BrowserRun,
  { proposal: { tool, effect }, args }: Step,
): string | null {
  const sendsNothing =
    mcpReadTools.has(tool) || tool === 'browser_calculate' || tool === 'browser_collect_result';
  const isRepeatable = effect === 'read' || (tool === 'browser_click' && effect !== 'commit');
  if (!isRepeatable || sendsNothing) return null;
  return browserReadProgressKey({ ...observation, url: page.url(), tool, args });
}

/** Whether the person has done something on the page since the task last did. What they have closed may be opened again. */
async function hasUsedPage(run: BrowserRun): Promise<boolean> {
  const deeds = await deedsOfPerson(run, run.work.ownInputs.at(-1)?.to ?? run.work.began);
  return deeds.some(({ length }) => length > 0);
}

async function refuseRepeatedRead(run: BrowserRun, step: Step, key: string): TurnEnd {
  const { proposal, diagnostic } = step;
  await observe(run);
  await settleCache(run, 'failed');
  const hasNews = readKeyOf(run, step) !== key;
  diagnostic.status = hasNews ? 'replanned' : 'rejected';
  if (hasNews) return null;

  run.cache.bypassRead = true;
  if (!useRecovery(run, 'repeated_read')) {
    const message =
      'Repeated inspection did not reveal new evidence. The remaining outcome could not be verified.';
    return stop(run, 'browser_no_progress', message);
  }
  run.feedback = {
    kind: 'repeated_read_no_progress',
    tool: proposal.tool,
    actionAttempted: false,
    reason:
      'This same read was already attempted against the same observed content. Changes to the lookup input, focus or reference IDs alone do not establish new result evidence. Use the current and retained observations to answer the requested scope, choose a different supported inspection for a specific missing fact, or report the partial result and precise limitation. Do not repeat this inspection.',
  };
  const error = 'Repeated read without new observed evidence.';
  run.task.journal.push({ op: 'proposal_rejected', ok: false, attempted: false, error });
  run.progress.report('replan');
  return null;
}

const MOST_STALE = 5;

/** Drops a step because the page has moved. That is not the planner's fault, and costs it no correction. */
async function dropStale(
  run: BrowserRun,
  { proposal: { tool }, diagnostic }: Step,
  change: NonNullable<FreshStep<Step>['change']>,
  plannedAt: number,
): TurnEnd {
  await settleCache(run, 'failed');
  diagnostic.status = 'replanned';
  const error = `The page changed before execution (${change}). This proposal did not run and has no result.`;
  run.task.journal.push({ op: 'proposal_replanned', tool, ok: false, attempted: false, error });
  // That was about the proposal before this one. What was held still is.
  if (!run.held) run.feedback = null;
  if (++run.stale >= MOST_STALE) {
    const message = hasTheirWordsSince(run.work, plannedAt)
      ? 'You were writing in what this step depends on, so I stopped before it. Try again when you have finished, or do this step yourself.'
      : 'The page keeps changing what this step depends on, so I stopped before it. Try again when the page is calm, or do this step yourself.';
    return stop(run, 'browser_page_unsettled', message);
  }
  run.progress.report('replan');
  return null;
}

async function askForApproval(run: BrowserRun, step: Step, { ready, reason }: BrowserReviewVerdict): TurnEnd {
  if (run.committed && !answersNewQuestion(run, step)) {
    const message =
      'The approved action was executed, but its outcome is not verified. It will not be repeated automatically.';
    return stopBefore(run, step, message);
  }
  const searched = searchedOnly(run, step);
  // A model that has been told and repeats itself may mean to send it without.
  if (searched && !run.task.journal.some(({ error }) => error === searched)) {
    step.diagnostic.status = 'unverified';
    run.task.journal.push({ op: 'verify_preparation', ok: false, error: searched });
    return null;
  }
  const isTold = saysWhatItPresses(run, step);
  if (ready && isTold) {
    const canCheck = step.proposal.tool === 'browser_click' && !run.hold.session.dialogOpen;
    const obstacle = canCheck && (await findObstacle(run.page, step.args, run.signal));
    return obstacle ? recover(run, step, obstacle) : pauseForApproval(run, step);
  }
  step.diagnostic.status = 'unverified';
  if (!takeCorrection(run)) {
    return stop(
      run,
      'browser_preparation_incomplete',
      (isTold ? reason : UNNAMED) || 'The requested change is not ready for approval.',
    );
  }
  run.task.journal.push({ op: 'verify_preparation', ok: false, error: isTold ? reason : UNNAMED });
  return null;
}

/** Says that something was typed to be chosen in a list, and would not be sent. */
function searchedOnly({ observation }: BrowserRun, step: Step): string | null {
  const box =
    step.proposal.tool === 'browser_click' &&
    fieldsSentWith(step, observation).find(({ onlySearches }) => onlySearches);
  return box
    ? `What is typed in ${box.target} only searches its list, and would not be sent. Choose it there, or empty the box.`
    : null;
}

/**
 * What a page asks after the approved press, such as "Book this appointment?", was on no card. It stands in a dialog, or in
 * a panel that came with the press and has a way back, which the page had not offered before.
 */
function answersNewQuestion({ observation, seenBeforeCommit }: BrowserRun, { args }: Step): boolean {
  const { snapshot } = observation;
  const offered = snapshotNodes(seenBeforeCommit).map(({ text }) => text);
  const isNew = (target: string) => {
    const dialog = dialogAround(snapshot, target);
    if (dialog !== null) return !findNode(seenBeforeCommit, dialog);
    return buttonsOfNewPart(snapshot, seenBeforeCommit, target).some(
      (name) => KEEPS.test(name) && !offered.includes(name),
    );
  };
  const targets = referencesOf(args);
  return targets.length > 0 && targets.every(isNew);
}

const UNNAMED =
  'The control has no name on the page, so nobody can tell what it does. Find the same action under a control with a name.';

/**
 * Whether the page says what a press does. Nobody can approve one on something that only the planner's words describe.
 */
function saysWhatItPresses({ observation: { snapshot } }: BrowserRun, { args }: Step): boolean {
  const node = findNode(snapshot, args.target);
  const isTold = () =>
    isNamed(snapshot, args.target ?? '') || describeUnnamed(snapshot, args.target) !== null;
  return !node || args.text !== undefined || isFieldRole(node.role) || isTold();
}

/**
 * Notes that something was held which was meant to look, and would have sent something. The page may have
 * shown the answer all the same. True for the first time after an input.
 */
async function noteHeldRequest(run: BrowserRun): Promise<boolean> {
  const requests = await run.hold.barrier.takeHeld();
  const [request] = requests;
  if (!request || !run.lastInput) return false;
  const isFirst = !run.held;
  const { step, seen, entry, changeBefore, control } = run.lastInput;
  const { proposal, args } = step;
  const node = findNode(seen.snapshot, args.target);
  const name = (proposal.tool === 'browser_click' && args.text) || node?.text;
  const message = `${name ? quotedName(name) : 'This step'} sends something to ${new URL(request.url).hostname}, so I stopped it first.`;
  Object.assign(entry, { ok: false, applicationStatus: 'not_applied', error: message });
  Object.assign(step.diagnostic, { status: 'blocked', error: message });
  if (run.task.lastChange === 'press') run.task.lastChange = changeBefore;
  const before = run.held?.step === step ? run.held.requests : [];
  run.held = {
    step,
    seen,
    entry,
    control,
    requests: [...before, ...requests],
    name: name ? quotedName(name) : 'an earlier step',
    message,
  };
  noteUnsentPress(run.page, run.held, changeBefore);
  if (isFirst) void leaveToPerson(run, run.held);
  run.batch = null;
  run.feedback = {
    kind: 'request_held',
    tool: proposal.tool,
    reason: run.readOnly && entry.actionEffect !== 'prepare' ? HELD_READING : HELD_FORM,
  };
  return isFirst;
}

/** Leaves a press to the person. Who makes it themselves has sent it, and is not asked about it. */
async function leaveToPerson(run: BrowserRun, held: HeldInput): Promise<void> {
  const { step, control } = held;
  if (!control) return;
  const forget = () => {
    run.held = null;
    forgetUnsentPress(run.page, held.requests);
  };
  await run.hold.barrier.followPresses(control, forget, step.args.startTarget !== undefined);
}

const HELD_READING =
  'The last action ran, but the request that it would have sent was held, as this task only reads. Answer from what the page shows, or look elsewhere. Only if the answer cannot be had without that request, say blocked: the person is then asked whether to send it.';
const HELD_FORM =
  'The last action would have sent something, so its request was held and nothing was sent, whatever the page shows or still waits for. If goal does not ask for that, go on without it. If it does, propose the very same action again: the person is then asked.';

/** The held step when the planner can't do without it, or wants the same again. Null for any other. */
async function heldStepFor(
  run: BrowserRun,
  held: HeldInput,
  next: BrowserProposal,
): Promise<HeldInput | null> {
  const { readOnly, observation, page } = run;
  const { step, seen, control } = held;
  if (next.status === 'blocked') return readOnly ? held : null;
  const { target } = step.args;
  const wanted = sameAction(run, held, next);
  if (!wanted || wanted.target === target) return wanted && held;
  const again = textOf(wanted.target);
  // The page may have made it anew, and then nothing but its name tells.
  const [was, is] = [findNode(seen.snapshot, target), findNode(observation.snapshot, again)];
  const isReplaced =
    Boolean(is?.text) &&
    !findNode(observation.snapshot, target) &&
    was?.role === is?.role &&
    was?.text === is?.text;
  // It may also say "Added" now, or "Saving…".
  if (!isReplaced && !(await isElement(page, again, control))) return null;
  return { ...held, step: { ...step, args: { ...step.args, target: again }, held: { seenArgs: step.args } } };
}

async function isElement(page: Page, reference: string, known: ElementHandle | null): Promise<boolean> {
  const element = known && (await findElement(page, reference));
  const isSame = await element?.evaluate((one, other) => one === other, known).catch(() => false);
  await releaseHandles([element]);
  return isSame === true;
}

/** What a proposal is meant for when it is otherwise the held step. */
function sameAction(
  { observation }: BrowserRun,
  { step, seen }: HeldInput,
  next: BrowserProposal,
): { readonly target?: unknown } | null {
  const isSamePage = observation.document === seen.document;
  if (next.status !== 'action' || next.tool !== step.proposal.tool || !isSamePage) return null;
  // A model may describe the same element in other words.
  const { element: _, target: __, ...input } = step.args;
  const { element: ___, target, ...wanted } = membersOf(parseJson(next.arguments) as Unread<ToolArguments>);
  return isDeepStrictEqual(input, wanted) ? { target } : null;
}

/**
 * Whether a held step has moved something. That lies where it was dropped: nobody can drag it there again, and a model that
 * sees it there takes it for done.
 */
const isMoved = ({ step, entry }: HeldInput) =>
  step.proposal.tool === 'browser_drag' && entry.actionEffect === 'prepare';

/** Whether it has ticked a box, or taken its tick away. The same press again would undo that. */
const isTick = ({ step, seen }: HeldInput) =>
  step.proposal.tool === 'browser_click' &&
  /^(?:checkbox|switch)$/.test(findNode(seen.snapshot, step.args.target)?.role ?? '');

const takesNothing = ({ requests }: HeldInput) =>
  requests.every(
    ({ headers, method, body, url }) => headers && method !== MESSAGE && !body && !URL.parse(url)?.search,
  );

/**
 * The same for a press before the last one. Where something was done since that it could take along, it is another one.
 */
function earlierPressFor(run: BrowserRun, next: BrowserProposal): HeldInput | null {
  if (next.status !== 'action') return null;
  const { journal } = run.task;
  const isLastChange = ({ entry }: HeldInput) =>
    journal
      .slice(journal.indexOf(entry) + 1)
      .every(
        ({ op, attempted, applicationStatus }) =>
          !attempted || mcpReadTools.has(op) || applicationStatus === 'not_applied',
      );
  const isSame = (held: HeldInput) => {
    const { target } = held.step.args;
    return target !== undefined && sameAction(run, held, next)?.target === target;
  };
  // What an earlier task has pressed is pressed anew, but for a tick, which that would take away.
  const isMeant = (held: HeldInput) => journal.includes(held.entry) || isTick(held);
  return (
    unsentPresses(run.page, run.observation).find(
      (held) => isMeant(held) && isSame(held) && (takesNothing(held) || isLastChange(held)),
    ) ?? null
  );
}

/** Whether the person has gone on writing since, so that what was held no longer says what they would send. */
async function isWrittenOn(run: BrowserRun, held: HeldInput): Promise<boolean> {
  const { page, work } = run;
  const since = held.seen.at;
  const isSettled = takesNothing(held) || isSpent(run, held) || isBusy(run, held);
  if (isSettled || !(await hasWrittenSince(page, since))) return false;
  await observe(run);
  return hasTheirWordsSince(work, since);
}

/** Asks the person whether to send what was held: only they can want that. */
async function askWhetherToSend(run: BrowserRun, held: HeldInput): TurnEnd {
  const { step, requests, message, seen } = held;
  const isPressed = run.hold.barrier.keeps(requests) && (!isSpent(run, held) || hasGoneOn(run, held));
  const again: Partial<Step> = (isPressed && { held: { requests, isPressed, seen } }) ||
    (await undoByLoading(run, held)) || {
      held: {
        requests,
        // What the person approves is what was sent.
        ...((isSpent(run, held) || isBusy(run, held) || isTick(held)) && { seen, isSpent: true }),
      },
    };
  const mayLoad = !hasGoneOn(run, held) || !holdsOthersWords(run, seen);
  return pauseForApproval(run, {
    ...step,
    ...again,
    held: { ...step.held, ...again.held, mayLoad },
    isOnTheWay: !run.readOnly,
    proposal: { ...step.proposal, effect: 'commit', message },
  });
}

/**
 * Whether a held request can be sent later. What waits in a socket, and what leads to a new page, only the
 * page itself can send.
 */
const canRepeat = ({ requests }: HeldInput) =>
  requests.every(({ headers, method }) => headers && method !== MESSAGE);

/**
 * Whether the page has taken in what was held. A chat shows the message at once, and its field is free for
 * the next one. What was dragged lies where it was dropped. What waits in a socket needs no press.
 */
function isSpent({ observation }: BrowserRun, held: HeldInput): boolean {
  const filled = (fields: FieldState) => fields.filter((field) => holdsText(field) && field.value.trim());
  const left = new Set(filled(observation.fieldState).map(({ target }) => target));
  if (held.requests.some(({ method }) => method === MESSAGE)) return true;
  if (held.step.proposal.tool === 'browser_drag') return canRepeat(held);
  return canRepeat(held) && filled(held.seen.fieldState).some(({ target }) => !left.has(target));
}

/**
 * Whether the page has gone on to its next part, as many forms do while they still save the one before. What was filled in
 * there is kept by its scripts alone, and loading it anew would lose that.
 */
function hasGoneOn({ observation }: BrowserRun, { seen }: HeldInput): boolean {
  const called = ({ snapshot }: Observation, { target }: FieldStateEntry) => findNode(snapshot, target)?.name;
  const texts = seen.fieldState.filter((field) => holdsText(field) && field.value.trim());
  // A chat may make its emptied field anew.
  const isThere = (text: FieldStateEntry) =>
    observation.fieldState.some(
      (field) => field.target === text.target || called(observation, field) === called(seen, text),
    );
  return texts.length > 0 && !texts.some(isThere);
}

/**
 * Whether the page waits for its site. Many disable a button until that has answered, which it never does to
 * a request that was held.
 */
const isBusy = ({ observation }: BrowserRun, held: HeldInput): boolean =>
  canRepeat(held) && referencesOf(held.step.args).some((used) => isOutOfUse(observation.snapshot, used));

/**
 * Loads the page anew, as its scripts have already taken note of the press whose request was held, and would send it with
 * whatever the person saves while they are asked. The same control is then pressed there, or where that can't be, the
 * request is sent by itself. Null where it would lose what stands on the page.
 */
async function undoByLoading(run: BrowserRun, held: HeldInput): Promise<Partial<Step> | null> {
  const { page, hold, observation } = run;
  const { seen, requests } = held;
  const { proposal, args } = held.step;
  const isRepeatable = canRepeat(held);
  const isGone = isRepeatable && isSpent(run, held);
  const pressed = findNode(seen.snapshot, usedControl(args, seen.snapshot));
  const findAlike = (text: string) =>
    snapshotNodes(text).filter((node) => node.role === pressed?.role && node.text === pressed.text);
  // By the person, too.
  const isFilledIn =
    run.task.journal.some(
      ({ op, ok, actionEffect }) => PREPARING_TOOLS.has(op) || (ok && actionEffect === 'prepare'),
    ) || observation.fieldState.some((field) => holdsText(field) && field.value);
  const canPressAgain =
    proposal.tool === 'browser_click' &&
    !args.text &&
    !isFilledIn &&
    findAlike(seen.snapshot).length === 1 &&
    (run.readOnly || isRepeatable);
  const mayLoad = isGone ? !holdsOthersWords(run, seen) : canPressAgain;
  if (!mayLoad || (await hasWrittenSince(page, observation.at)) || !(await hold.undoPress())) return null;

  await page.waitForLoadState('load', { timeout: LOADING_TIMEOUT_MS }).catch(() => {});
  await observe(run);
  const [node, ...others] = findAlike(run.observation.snapshot);
  const control = (others.length === 0 && node?.reference) || undefined;
  const anew = { control };
  if (control && !isGone) return { args: { ...args, target: control }, held: { anew } };
  return isRepeatable ? { held: { requests, seen, isSpent: true, anew } } : null;
}

const LOADING_TIMEOUT_MS = 10_000;

/**
 * Takes back a press that was held and never sent, when a task ends before it has asked: nothing on the page may look
 * done. Not if loading it anew would lose what is filled in there.
 */
export async function forgetHeldPress(run: RunState): Promise<void> {
  const { held, hold, page, observation, readOnly } = run;
  if (!held || !hold || readOnly || held.step.diagnostic.effect !== 'prepare' || !canRepeat(held)) return;
  const filledBefore = held.seen.fieldState.filter((field) => holdsText(field) && field.value.trim());
  // The next page of a form has other fields.
  const isFreeAgain = filledBefore.some(({ target }) =>
    observation.fieldState.some((field) => field.target === target && !field.value.trim()),
  );
  const isFilledIn = observation.fieldState.some(
    (field) => field.changedByPerson || (holdsText(field) && field.value.trim()),
  );
  if (isFilledIn || !(isFreeAgain || !hasFilledIn(run)) || page.url() !== observation.url) return;
  hold.taken.check();
  if (!(await hasWrittenSince(page, observation.at))) await hold.undoPress();
}

async function act(run: BrowserRun, step: Step, effect: BrowserEffect, readKey: string | null): TurnEnd {
  const { proposal, args } = step;
  const { discovery, progress } = run;
  const discovers = isSiteDiscovery(run);
  if (discovers && effect === 'navigate') progress.report('native_open');
  else if (discovers && !mcpReadTools.has(proposal.tool)) {
    discovery.searched = true;
    progress.report('native_search');
  }

  const before = run.observation;
  if (!mcpReadTools.has(proposal.tool)) run.held = null;
  try {
    await executeReviewed(run, step, effect);
  } catch (error) {
    return recover(run, step, error);
  }
  run.corrections = 0;
  run.feedback = null;
  run.recoveriesUsed.delete('target');
  const now = await observe(run);
  // The same click on the same page would again do nothing.
  if (readKey && (effect === 'read' || readKeyOf(run, step) === readKey)) run.reads.add(readKey);

  const { batch } = run;
  const mayGoOn =
    batch && batch.queue.length > 0 && effect === proposal.effect && !run.hold.session.dialogOpen;
  if (mayGoOn && leavesBatchAsPlanned({ ...proposal, args }, batch.queue, before, now)) batch.ready = true;
  else run.batch = null;

  if (discovery.searched && !discovery.sawResults) {
    discovery.sawResults = true;
    progress.report('native_results');
  }
  if (discovers && effect === 'navigate') {
    discovery.navigated = true;
    progress.report('native_opened');
  }
  await settleCache(run, 'succeeded');
  return null;
}

/** Goes on after a failed action, which is never sent again: from a fresh look, and only where that can do no harm. */
export async function recover(run: BrowserRun, step: Step, error: unknown): TurnEnd {
  const { proposal, args, diagnostic } = step;
  const { tool } = proposal;
  await settleCache(run, 'failed');
  if (run.committed || run.signal?.aborted) throw error;

  if (tool === 'browser_collect_result' && isEvidenceFailure(error)) {
    noteRefusedCollection(run, step, error);
    if (!takeCorrection(run)) {
      const message =
        'The requested values could not be captured after refreshed inspection. Previously collected results are retained.';
      return stop(run, 'browser_collection_unverified', message);
    }
  } else if (wasNotDispatched(error) || onlyPrepares(step)) {
    const isUnsent = wasNotDispatched(error);
    if (!useRecovery(run, 'target')) {
      const message =
        'The page controls are not ready for interaction. Clear any blocking overlay or finish loading the page, then continue.';
      const unsent = isUnsent ? ' No click was sent for the blocked steps.' : '';
      return askUser(run, message + unsent, { reason: 'browser_target_not_ready' });
    }
    const reason = browserActionError(error);
    run.wantsViewport = true;
    run.feedback = {
      kind: isUnsent ? 'action_not_dispatched' : 'action_failed',
      tool,
      target: args.target,
      reason,
      ...(isUnsent && { actionAttempted: false }),
    };
    diagnostic.status = 'replanned';
  } else if (!proposal.actionCache?.hit || run.uncertainInput || !useRecovery(run, 'cache')) throw error;

  run.progress.report('replan');
  await observe(run);
  return null;
}

function noteRefusedCollection(run: BrowserRun, { args, diagnostic }: Step, failure: EvidenceFailure): void {
  const { evidenceCategory: category, evidenceTarget } = failure;
  diagnostic.status = 'replanned';
  diagnostic.error = `Collection evidence rejected: ${category}.`;
  run.feedback = {
    kind: 'collection_evidence_required',
    category,
    rejectedTargets: evidenceTarget ? [evidenceTarget] : args.evidence?.map(({ target }) => target),
    actionAttempted: false,
    reason:
      'No result was saved and no browser input was sent. Choose small current visible text/control refs for the record identity and requested values. Avoid whole page/list containers, hidden or covered elements and images. If the required values have not been inspected yet, continue navigating to inspect them before collecting. Saved earlier results are retained.',
  };
  run.lastToolResult = JSON.stringify({ collected: false, category, actionAttempted: false });
  logEvent(run, 'browser_collection_capture_rejected', { category });
}

/** Uses a way to recover, once. False when it was used before. */
function useRecovery(
  { recoveriesUsed }: BrowserRun,
  recovery: 'repeated_read' | 'target' | 'cache',
): boolean {
  if (recoveriesUsed.has(recovery)) return false;
  recoveriesUsed.add(recovery);
  return true;
}
