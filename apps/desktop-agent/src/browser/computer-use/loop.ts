// The loop of computer use: show the model the page, let it act, show it again. Whoever calls it says who the model
// is, what may be done and what counts as done.

import type { Page } from 'playwright-core';
import type { ComputerObservation, ComputerTurnInput } from '#shared/browser/computer-action.ts';

import {
  type ComputerAction,
  isObservationAction,
  validateComputerAction,
} from '#shared/browser/computer-action.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { pictureForModel } from '../pictures/picture-for-model.ts';
import {
  captureAtCssScale,
  computerPageState,
  executeComputerAction,
  viewportOf,
  waitForComputerPageChange,
} from './page-control.ts';

/** Limits of the executor, after which the model is asked again. Every other refusal ends the run. */
const RECOVERABLE_FAILURES: readonly Reason[] = [
  'computer_use_target_miss',
  'computer_use_shortcut_not_supported',
];
const MOST_UNCHANGED_OBSERVATIONS = 3;
/**
 * The first and second rejected answers are sent back to the model, and the third ends the run.
 */
const MOST_VERIFICATION_RETRIES = 2;

export interface ComputerCall {
  readonly id?: string;
  /** As the model wrote them: each is validated when its turn comes. */
  readonly actions?: readonly unknown[];
  readonly safetyChecks?: readonly unknown[];
}

export interface ComputerTurnResponse {
  readonly status?: string;
  readonly calls?: readonly ComputerCall[];
  readonly answer?: string;
  readonly turnId?: string;
}

export type RequestComputerTurn = (turn: {
  readonly input: ComputerTurnInput;
  readonly previousTurnId?: string;
  readonly signal?: AbortSignal | null;
  /**
   * Becomes true once an answer has failed verification and stays so for the rest of the run.
   */
  readonly requireAction: boolean;
}) => Promise<ComputerTurnResponse>;

export interface ComputerActionPermission {
  readonly allowed: boolean;
  /**
   * A refusal without a reason counts as computer_use_approval_required, which is not recoverable
   * and ends the run.
   */
  readonly reason?: Reason;
  readonly detail?: string;
  readonly effect?: string;
  /**
   * Makes the loop note the state of the page before the action and wait for a change after it.
   */
  readonly expectsNavigation?: boolean;
}

export interface ProposedAction {
  readonly action: ComputerAction;
  readonly page: Page;
  /** This action and those after it in its call. */
  readonly remainingActions: readonly unknown[];
}

export interface ComputerTraceEntry {
  readonly turn: number;
  readonly type: ComputerAction['type'];
  /**
   * True means that the action was carried out, not that it had the wanted effect.
   */
  readonly ok: boolean;
  readonly reason?: string;
}

export interface OutcomeVerification {
  readonly ok: boolean;
  readonly reason?: string;
}

export interface ComputerUseResult {
  readonly ok: boolean;
  readonly reason?: Reason;
  readonly providerStatus?: string;
  readonly failureDetail?: string;
  /**
   * The refusal that came when no recovery was left. Set only together with
   * computer_use_recovery_limit.
   */
  readonly lastFailureReason?: string;
  readonly answer?: string;
  readonly verification?: OutcomeVerification;
  readonly trace: readonly ComputerTraceEntry[];
  /**
   * Set when the run ended with an answer, verified or not. It counts from one, while the turn of
   * a trace entry counts from zero.
   */
  readonly turns?: number;
}

type AfterAction = () => unknown;

export interface ComputerUseOptions {
  readonly page: Page;
  readonly task: string;
  readonly request: RequestComputerTurn;
  readonly authorizeAction: (proposed: ProposedAction) => Promise<ComputerActionPermission>;
  readonly verifyOutcome: (outcome: { answer: string; page: Page }) => Promise<OutcomeVerification>;
  readonly signal?: AbortSignal | null;
  /** The list that the run writes to, for a caller who needs it also when the run fails. */
  readonly trace?: ComputerTraceEntry[];
  readonly onTurn?: (response: ComputerTurnResponse, turn: number) => unknown;
  /** Called before an action. What it returns is called after it. */
  readonly recordAction?: (
    page: Page,
    action: ComputerAction,
  ) => AfterAction | undefined | Promise<AfterAction | undefined>;
  readonly onObservation?: (png: Buffer) => unknown;
  /** May throw to stop the run. */
  readonly beforeObservation?: () => unknown;
  readonly collectContext?: (page: Page) => Promise<unknown>;
  readonly retryUnverified?: boolean;
  readonly maxRecoveries?: number;
  readonly maxTurns?: number;
  readonly maxActions?: number;
}

/** Why a run ends without an answer. */
type Stop = Pick<ComputerUseResult, 'providerStatus' | 'failureDetail' | 'lastFailureReason'> & {
  readonly reason: Reason;
};

/**
 * Each pass asks for one turn. A turn with calls is carried out, and its pictures become the next
 * input. A turn without calls is taken as the answer, even an empty one, and goes to
 * verifyOutcome. A refusal or a limit gives a result with a reason, while cancellation and errors
 * of the page are thrown to the caller, who then has just the trace that it passed in.
 */
export async function runComputerUseBrowser(options: ComputerUseOptions): Promise<ComputerUseResult> {
  const { page, task, request, authorizeAction, verifyOutcome, signal, trace = [] } = options;
  const { retryUnverified = false, maxRecoveries = 3, maxTurns = 12, maxActions = 40 } = options;
  if (!authorizeAction || !verifyOutcome) {
    throw new Error('Computer use requires action authorization and independent outcome verification.');
  }
  // Counted over the whole run, not for each turn. Only unchanged goes back to zero.
  const used = { actions: 0, recoveries: 0, retries: 0, unchanged: 0 };
  let lastScreenshot: string | undefined;
  let previousTurnId: string | undefined;
  const stopped = (stop: Stop): ComputerUseResult => ({ ok: false, ...stop, trace });

  // Only this first input carries the task. Later ones hold observations or the news of a failed
  // verification, and previousTurnId ties them to what came before.
  let input: ComputerTurnInput = { task, screenshot: await observe(), ...(await context()) };
  for (let turn = 0; turn < maxTurns; turn++) {
    throwIfRequestCancelled(signal);
    const response = await request({ input, previousTurnId, signal, requireAction: used.retries > 0 });
    await options.onTurn?.(response, turn);
    const { status, calls = [], answer = '', turnId } = response;
    if (status === 'error' || status === 'incomplete') {
      return stopped({ reason: 'computer_use_provider_error', providerStatus: status });
    }
    if (calls.length === 0) {
      const verification = await verifyOutcome({ answer, page });
      const ok = verification.ok === true;
      // The order matters: a retry is counted only when the answer failed and retries are wanted.
      if (ok || !retryUnverified || used.retries++ >= MOST_VERIFICATION_RETRIES) {
        return { ok, answer, verification, trace, turns: turn + 1 };
      }
      input = { verificationFailed: true };
    } else {
      const observations = await answerCalls(calls, turn);
      // A list means that each call was answered. Anything else is the reason to stop.
      if (!Array.isArray(observations)) return stopped(observations);
      input = { observations, ...(await context()) };
      // Without an id the next request could not refer to this turn. The actions of the turn have
      // been carried out by now and stay in the trace.
      if (!turnId) return stopped({ reason: 'computer_use_missing_response_id' });
    }
    previousTurnId = turnId;
  }
  return stopped({ reason: 'computer_use_turn_limit' });

  async function observe(): Promise<string> {
    throwIfRequestCancelled(signal);
    // Comes before the picture, so that a caller who throws here keeps the page from being
    // captured at all.
    await options.beforeObservation?.();
    const png = await pictureForModel(page, 'png', () => captureAtCssScale(page, signal));
    await options.onObservation?.(png);
    return `data:image/png;base64,${png.toString('base64')}`;
  }

  async function context(): Promise<{ context?: unknown }> {
    return options.collectContext ? { context: await options.collectContext(page) } : {};
  }

  // Gives each call an observation under its own id, in the order of the calls, or stops at the
  // first that cannot go on.
  async function answerCalls(
    calls: readonly ComputerCall[],
    turn: number,
  ): Promise<ComputerObservation[] | Stop> {
    const observations: ComputerObservation[] = [];
    for (const { id, actions, safetyChecks } of calls) {
      if (safetyChecks?.length) return { reason: 'computer_use_safety_check' };
      if (!id || !actions?.length) return { reason: 'computer_use_invalid_call' };
      // Once a call was refused, the later calls of the turn were planned for a page that did not
      // come about. They are not performed, but still get a picture and this feedback.
      const outcome = observations.some(({ feedback }) => feedback)
        ? { feedback: 'earlier_action_rejected' }
        : await performCall(actions, turn);
      if ('reason' in outcome) return outcome;

      await page.waitForLoadState('domcontentloaded', { timeout: 5000 });
      const screenshot = await observe();
      const { feedback } = outcome;
      // The opening picture is not remembered here. For a still page and a model that only looks,
      // the first call therefore counts 0, the next ones 1, 2 and 3, and the fourth ends the run.
      const isIdle = 'onlyLooked' in outcome && outcome.onlyLooked && screenshot === lastScreenshot;
      used.unchanged = isIdle ? used.unchanged + 1 : 0;
      lastScreenshot = screenshot;
      if (used.unchanged >= MOST_UNCHANGED_OBSERVATIONS) return { reason: 'computer_use_no_progress' };
      observations.push({ callId: id, screenshot, ...(feedback && { feedback }) });
    }
    return observations;
  }

  // Performs the actions in order and leaves the rest undone after a refusal. Those already
  // performed are not taken back.
  async function performCall(
    actions: readonly unknown[],
    turn: number,
  ): Promise<Stop | { feedback?: string; onlyLooked?: boolean }> {
    let onlyLooked = true;
    for (const [index, action] of actions.entries()) {
      throwIfRequestCancelled(signal);
      // Counts performed actions only. Refused ones are limited by maxRecoveries.
      if (used.actions >= maxActions) return { reason: 'computer_use_action_limit' };
      // The viewport is read anew for each action, since the one before may have changed it.
      validateComputerAction(action, await viewportOf(page));
      // The slice lets the caller judge this action together with what is to follow, such as
      // typing after a select-all.
      const permission = await authorizeAction({ action, page, remainingActions: actions.slice(index) });
      if (permission.allowed !== true) {
        const reason = permission.reason || 'computer_use_approval_required';
        trace.push({ turn, type: action.type, ok: false, reason });
        if (!RECOVERABLE_FAILURES.includes(reason)) return { reason, failureDetail: permission.detail };
        // With the default of 3, the first three refusals of this kind go back to the model and
        // the fourth ends the run.
        if (used.recoveries++ < maxRecoveries) return { feedback: reason };
        return { reason: 'computer_use_recovery_limit', lastFailureReason: reason };
      }

      const afterAction = await options.recordAction?.(page, action);
      // Must be read before the action, or a quick page would already show its new state and the
      // wait would see no change.
      const before = permission.expectsNavigation === true && (await computerPageState(page));
      // The user may have stopped the task while the action was reviewed.
      throwIfRequestCancelled(signal);
      await executeComputerAction(page, action, signal);
      // It is done, also when the page then fails to settle.
      used.actions++;
      trace.push({ turn, type: action.type, ok: true });
      if (before) await waitForComputerPageChange(page, before, { signal });
      await afterAction?.();
      // One action that does more than look is enough to make the whole call count as progress.
      onlyLooked &&= isObservationAction(action);
    }
    return { onlyLooked };
  }
}
