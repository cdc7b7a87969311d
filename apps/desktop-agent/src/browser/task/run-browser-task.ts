import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';

import { sha256 } from '#common/sha256.ts';
import type { SiteDiscoveryState } from '#shared/browser/task.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { browserStageLabels } from '#shared/tasks/browser-progress.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { executionFailure } from '../../execution/failure.ts';
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import { withExecutionWatchdog } from '../../execution/watchdog.ts';
import { approvedStepIsDone } from '../../turns/approvals/approved-run.ts';
import type { BrowserExecutionProgress } from '../execution/progress.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { findNode, referencesAround } from '../session/snapshot-text.ts';
import { holdsText, toldFieldState } from '../targets/field-state.ts';
import { settleCache } from './action-cache.ts';
import {
  APPROVAL_STALE,
  type BrowserApproval,
  isAsShown,
  leavesOthersWords,
  pruneApprovals,
  revokeApprovals,
  sendsChangedParts,
  takeApproval,
} from './approvals.ts';
import { TICK_MS } from './clocks.ts';
import { filledFields, pressedChoices } from './commitment.ts';
import { endAfterError, stop } from './endings.ts';
import { type Step, wasNotDispatched, wasNotSent } from './execute.ts';
import { leaveUnasked } from './forms.in-page.ts';
import { forgetParts, keepParts, recallParts } from './next-page.ts';
import { observe, releaseSurfaces } from './observe.ts';
import { holdPage } from './page-hold.ts';
import {
  BROWSER_STEPS,
  type BrowserRun,
  createRunState,
  hasSent,
  logEvent,
  type RunState,
} from './run-state.ts';
import { executeReviewed, refresh } from './staleness.ts';
import { forgetHeldPress, recover, stopAtLimit, takeTurn } from './take-turn.ts';
import type { BrowserTaskOptions } from './types.ts';
import { recallUnsentPresses } from './unsent-presses.ts';
import { clocksOn } from './what-changed.ts';

/**
 * How many turns there may be for each action. Those that send nothing use up none, so they have a limit of
 * their own.
 */
const TURNS_PER_ACTION = 3;

/**
 * Works on one page towards one goal, and never rejects. The task ends verified, pauses before a commitment, asks the
 * user, or stops with a reason. With `approvedPlan` it goes on from its pause.
 */
export async function runBrowserAutomationTask(
  page: Page,
  goal: string,
  options: BrowserTaskOptions,
): Promise<TaskExecution> {
  const { rootDir = '', privateSession, action = BROWSER_STEPS } = options;
  let last: BrowserExecutionProgress = {};
  let settled = false;

  // Tells how the run gets on. The watchdog does not wait for one that it has given up, and that must not be
  // heard any more.
  function onProgress(progress: BrowserExecutionProgress): void {
    if (settled) return;
    last = progress;
    options.onProgress?.(progress);
  }

  function givenUp(error: unknown): TaskExecution {
    const { status, execution } = executionFailure(error);
    const browserProgress = { ...last.browserProgress, stage: 'stopped', updatedAt: Date.now() } as const;
    onProgress({ ...last, phase: 'executing', status, title: browserStageLabels.stopped, browserProgress });
    return { ...execution, ok: false, action };
  }

  const execution = await withExecutionWatchdog({ rootDir, privateSession }, () =>
    runToItsEnd(createRunState(page, goal, { ...options, onProgress })),
  ).catch(givenUp);
  settled = true;

  const discovery = options.taskContext?.nativeSiteDiscovery;
  if (!discovery) return execution;
  const { resultCardinality = 'unknown' } = discovery;
  return { ...execution, nativeSiteDiscovery: { state: discoveryState(execution), resultCardinality } };
}

async function runToItsEnd(state: RunState): Promise<TaskExecution> {
  const { goal, page, readOnly, progress, options } = state;
  const taskFingerprint = sha256(JSON.stringify([goal, page.url()])).slice(0, 16);
  const approvedContinuation = options.approvedPlan !== undefined;
  pruneApprovals();
  logEvent(state, 'browser_task_started', { taskFingerprint, approvedContinuation, readOnly });
  progress.report('connect');
  try {
    const execution = await (approvedContinuation ? resume(state) : start(state)).catch((error) =>
      endAfterError(state, error),
    );
    if (execution.ok && hasSent(state)) forgetParts(state.page);
    else keepParts(state);
    if (!execution.ok && !state.paused) await forgetHeldPress(state).catch(() => {});
    return execution;
  } finally {
    const totalMs = Date.now() - progress.startedAt;
    const facts = { taskFingerprint, decisionCount: state.decisions, totalMs, stages: progress.timings() };
    logEvent(state, 'browser_stage_timings', facts);
    await Promise.allSettled([state.fieldPlan?.dispose(), releaseSurfaces(state)]);
    if (!state.paused && state.signal?.aborted) await state.hold?.takeBackText('cell');
    if (!state.paused) await state.hold?.release();
  }
}

async function start(state: RunState): Promise<TaskExecution> {
  await revokeApprovals(state.page);
  return takeTurns(Object.assign(state, { hold: await holdPage(state.page) }));
}

/** Sends the approved commitment if the page is as it was reviewed, and goes on to verify what came of it. */
async function resume(state: RunState): Promise<TaskExecution> {
  const { page, goal, action, options } = state;
  const approval = takeApproval(options.approvedPlan ?? {});
  if (!approval) return stop(state, APPROVAL_STALE.reason, APPROVAL_STALE.expired);
  const run = Object.assign(state, { hold: approval.hold, task: approval.task });
  if (
    approval.page !== page ||
    approval.goal !== goal ||
    approval.action !== action ||
    new URL(approval.url).origin !== URL.parse(page.url())?.origin
  ) {
    return stopUnpressed(run, APPROVAL_STALE.expired);
  }

  const found = await findAsReviewed(run, approval);
  if (!found || (await sendsChangedParts(run, approval))) return stopUnpressed(run, APPROVAL_STALE.changed);
  const leavesWords = await leavesOthersWords(approval, found, run.observation);
  // What the page still shows of them would go if it were loaded anew after the press.
  const showsWords = run.observation.fieldState.some((field) => holdsText(field) && field.value);
  const mustStay = leavesWords && showsWords;
  const step = mustStay && found.held ? { ...found, held: { ...found.held, mayLoad: false } } : found;
  // Whoever has approved the press isn't asked once more because of it.
  if (!leavesWords) await readBrowserContext(() => page.evaluate(leaveUnasked).catch(() => null));
  try {
    await executeReviewed(run, step, 'commit');
  } catch (error) {
    if (wasNotSent(error)) return stopUnpressed(run, errorMessage(error));
    if (!wasNotDispatched(error)) throw error;
    // Nothing was sent, so the task may find another way, and asks again before it sends anything.
    run.cache.pending = approval.cache;
    const end = await recover(run, step, error);
    return end ?? takeTurns(run);
  }
  run.cache.approved = approval.cache;
  // The page may have gone on with a press that was held.
  const { held, args: ownArgs } = approval.step;
  const { seen: reviewed = approval.reviewed, seenArgs: args = ownArgs } = held ?? {};
  const approved = { ...approval.step, args };
  // Masked, the person's own secret would pass for the one in the goal.
  const fieldState = toldFieldState(reviewed.fieldState).map((field) =>
    field.secret && field.changedByPerson
      ? { ...field, value: `${field.value} (written by the person, whatever goal says)` }
      : field,
  );
  const told = { ...reviewed, fieldState };
  const chosen = pressedChoices(approved, reviewed).map((value) => ({ label: 'Chosen', value }));
  run.task.approvedFields.push(...chosen, ...filledFields(approved, told));
  if (step.isOnTheWay) run.committed = false;
  approvedStepIsDone();
  return takeTurns(run);
}

/**
 * The result when the approved step was not begun. What was sent by an earlier one is known then. The
 * approved one was not begun.
 */
const stopUnpressed = (run: RunState, message: string): TaskExecution => ({
  ...stop(run, APPROVAL_STALE.reason, message),
  outcomeUnknown: run.uncertainInput,
});

/** The approved step on the page as it is now. Null once that has changed. */
async function findAsReviewed(run: BrowserRun, approval: BrowserApproval): Promise<Step | null> {
  const { reviewed } = approval;
  // With a dialog open the fields count as they were.
  run.observation = { ...reviewed, surfaces: [] };
  async function look(): Promise<Step | null> {
    const { change, step } = await refresh(run, approval.step, { effect: 'commit' }, reviewed);
    return !change && isAsShown(approval, step, run.observation) ? step : null;
  }
  const step = (await look()) ?? ((await pointAgain(run, approval)) ? await look() : null);
  if (step || clocksOn(run.observation).size === 0) return step;
  // It may be only a running clock, which a second look tells from a time that was chosen.
  await raceRequestCancellation(run.signal, () => sleep(TICK_MS));
  return look();
}

/**
 * Points again at the row of a button. Many show theirs only under the pointer, which the person has moved
 * away to approve. False where the button is there, or nothing is left of what it lay in.
 */
async function pointAgain(
  { hold: { session }, observation: now, signal }: BrowserRun,
  { step, reviewed }: BrowserApproval,
): Promise<boolean> {
  const { target = '' } = step.args;
  const isThere = (reference: string) => findNode(now.snapshot, reference) !== undefined;
  if (session.dialogOpen || now.document !== reviewed.document || isThere(target)) return false;
  const around = referencesAround(reviewed.snapshot, target).find(isThere);
  if (!around) return false;
  return session.call('browser_hover', { target: around }, signal).then(
    () => true,
    () => false,
  );
}

async function takeTurns(run: BrowserRun): Promise<TaskExecution> {
  const lastTurn = TURNS_PER_ACTION * Math.max(run.budget.step, run.budget.ceiling);
  try {
    await observe(run);
    recallParts(run);
    recallUnsentPresses(run);
    for (let turn = 0; turn <= lastTurn; turn++) {
      const end = await takeTurn(run, turn === lastTurn);
      if (end) return end;
    }
    return stopAtLimit(run);
  } finally {
    await settleCache(run, 'failed');
  }
}

function discoveryState({
  nativeSiteDiscoveryState,
  ok,
  needsUserInput,
  reason,
}: TaskExecution): SiteDiscoveryState {
  if (nativeSiteDiscoveryState) return nativeSiteDiscoveryState;
  if (ok) return 'results';
  if (needsUserInput) return 'choice_required';
  return reason === 'browser_protection_check_pending' ? 'safely_stopped' : 'incomplete';
}
