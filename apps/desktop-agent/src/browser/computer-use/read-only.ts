// A run of computer use within one origin. It is kept from writing twice over: every action is checked, and every
// request of the page. An approved run opens that second barrier for a moment after an action that was allowed to write.

import type { Page } from 'playwright-core';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { ComputerTask } from '#shared/browser/computer-action.ts';
import { PROTECTED_INPUTS } from '#shared/browser/sensitive-fields.ts';
import type { BrowserJournalEntry } from '#shared/browser/task.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorCode, errorMessage, failureFacts } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { RecordedWorkflowFacts } from '#shared/skills/browser-skill-facts.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import { executionProgress } from '../../execution/scope.ts';
import { aiBudgetFailure } from '../../hosted/ai/failures/budget.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { collectCompactBrowserEvidence } from '../execution/compact-evidence.ts';
import { acquireNativeBrowserRenderLease, type RenderLease } from '../native/render-lease.ts';
import type { BrowserTaskParams } from '../plans/plan-policy.ts';
import { authorizeReadOnlyComputerAction, originOf, refused } from './action-checks.ts';
import { computerUseDiagnostic } from './diagnostics.ts';
import {
  type ComputerActionPermission,
  type ComputerCall,
  type ComputerTraceEntry,
  type ComputerUseOptions,
  type ComputerUseResult,
  type OutcomeVerification,
  type ProposedAction,
  type RequestComputerTurn,
  runComputerUseBrowser,
} from './loop.ts';
import { computerPageState } from './page-control.ts';
import { isProtectedPage } from './page-state.in-page.ts';
import { createSocketBarrier, createWriteBarrier } from './write-barrier.ts';

export const BROWSER_STEPS = 'sandboxed_browser_steps';

/**
 * From the capability that a transport is made for to the mode that the service is told.
 */
const MODES = {
  'browser.computer': 'read',
  'browser.computer.prepare': 'preparation',
  'browser.computer.approved': 'approved',
} as const;

export interface ComputerUseTools {
  readonly ai: Pick<HostedAI, 'requestAIOperation' | 'verifyTaskEvidenceWithAI'>;
  readonly productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>;
}

export interface ComputerUseProgress {
  readonly phase: 'executing' | 'verifying';
  readonly status: 'running' | 'completed' | 'failed';
  readonly title: string;
  readonly detail: string;
}

export interface ComputerRunOptions extends Pick<ComputerUseOptions, 'recordAction' | 'retryUnverified'> {
  readonly tools: ComputerUseTools;
  readonly browserSkill?: JsonRecord;
  readonly sourceMaterial?: unknown;
  readonly recordedWorkflow?: RecordedWorkflowFacts;
  readonly onProgress?: (progress: ComputerUseProgress) => unknown;
  readonly onError?: (error: unknown) => void;
  /**
   * Replaces the hosted transport. The facts of the task are still added to its first turn.
   */
  readonly request?: RequestComputerTurn;
  /**
   * Replaces the read-only check. It is not asked once the page has tried to write, since the
   * action is then refused beforehand.
   */
  readonly authorizeAction?: (proposed: ProposedAction, origin: string) => Promise<ComputerActionPermission>;
  /** Takes the place of the hosted verification. */
  readonly verifyOutcome?: (outcome: {
    answer: string;
    page: Page;
    evidenceCache: EvidenceCache;
  }) => Promise<OutcomeVerification>;
  /**
   * Leaves sockets alone, keeps the page's text from before the first action as evidence, and lets
   * an action with the effect 'write' open the barrier.
   */
  readonly approvedExecution?: boolean;
  /**
   * What the hosted verification measures the answer against, when that differs from the goal
   * given to the model.
   */
  readonly verificationGoal?: string;
}

export type ComputerUseExecution = TaskExecution &
  Omit<ComputerUseResult, 'reason' | 'trace' | 'verification'> & {
    readonly status?: number;
    readonly retryAfterSeconds?: number | null;
  };

/**
 * On unless the variable is exactly 'false', so also when it is not set.
 */
export const isComputerUseEnabled = (env: EnvironmentVariables) => env.ORVAN_COMPUTER_USE_ENABLED !== 'false';

/**
 * Admits reading, and filling in an application. Anything that already carries an approval, a
 * preparation or a contract is left to other ways of execution, and so is a named action other
 * than BROWSER_STEPS.
 */
export function computerUseEligible(params: BrowserTaskParams, env = process.env): boolean {
  const { enforcedRisk, applicationFill, action } = params;
  return (
    isComputerUseEnabled(env) &&
    (enforcedRisk === 'read_only' || (applicationFill === true && enforcedRisk === 'form_fill')) &&
    !(params.approvedStateChange || params.approvedSandboxPlan || params.preparation || params.contractKey) &&
    (!action || action === BROWSER_STEPS)
  );
}

/** Asks the hosted model for turns. One of these serves one run: it carries the service's memory of that run. */
export function createComputerUseTransport(
  ai: ComputerUseTools['ai'],
  capability: keyof typeof MODES = 'browser.computer',
): RequestComputerTurn {
  // Undefined on the first turn, then whatever the last response brought. Sharing one transport
  // between two runs would mix their memories.
  let continuation: unknown;
  return async ({ input, requireAction }) => {
    const facts = { mode: MODES[capability], input, requireAction, continuation };
    const response = membersOf(await ai.requestAIOperation('computerTurn', facts));
    continuation = response.continuation;
    // Brings the reply into the shape that the loop expects. The actions stay as the model wrote
    // them, and the loop validates each before use.
    const calls = listOf(response.calls)
      .map(membersOf)
      .map(
        (call): ComputerCall => ({
          id: textOf(call.id),
          actions: listOf(call.actions),
          safetyChecks: listOf(call.safetyChecks),
        }),
      );
    const { status, answer, turnId } = response;
    return { status: textOf(status), calls, answer: textOf(answer), turnId: textOf(turnId) };
  };
}

/**
 * Has the model look at the page before the task is planned. Null when it failed before anything was done, so that the
 * task can be planned in another way.
 */
export async function tryReadOnlyComputerUseBeforePlanner(
  page: Page,
  goal: string,
  options: ComputerRunOptions,
): Promise<ComputerUseExecution | null> {
  const result = await runReadOnlyComputerUse(page, goal, options);
  // A refused action is in the trace too, so it keeps the result from becoming null, just as a
  // performed one does.
  return result.reason === 'computer_use_provider_error' && !result.trace?.length ? null : result;
}

/** Fails only when the request is cancelled. The caller holds the page's lock. */
export async function runReadOnlyComputerUse(
  page: Page,
  goal: string,
  options: ComputerRunOptions,
): Promise<ComputerUseExecution> {
  // Puts up the barriers, lets the loop work, and turns whatever comes out into one kind of
  // result. The functions below share the flags in run, the trace and the evidence, so that even a
  // thrown error can be explained by how far the run had come.
  const { tools, browserSkill, sourceMaterial, recordedWorkflow, approvedExecution = false } = options;
  const {
    request = createComputerUseTransport(tools.ai),
    authorizeAction = authorizeReadOnlyComputerAction,
  } = options;
  const taskFacts: Omit<ComputerTask, 'task'> = { browserSkill, sourceMaterial, recordedWorkflow };
  // Fixed at the start. A page that has moved to another origin is neither shown to the model nor
  // accepted as evidence.
  const origin = originOf(page);
  const signal = getRequestCancellationSignal();
  const barrier = createWriteBarrier(page, origin);
  // An editor that an approved run works in may well save through a socket.
  const sockets = approvedExecution ? null : createSocketBarrier(page);
  const trace: ComputerTraceEntry[] = [];
  // These flags only ever go from false to true. An action counts as attempted as soon as it is
  // proposed, also when it is then refused, and as a possible write before it is carried out.
  const run = { modelAsked: false, actionAttempted: false, mayHaveWritten: false };
  let textBefore: string | undefined;
  // Stays undefined when the run ends before an answer is verified.
  let evidenceCache: EvidenceCache | undefined;
  let lease: RenderLease | undefined;

  try {
    // Within the try, so that a failure to get the lease is explained like any other.
    lease = await acquireNativeBrowserRenderLease(page, signal);
    if (approvedExecution) textBefore = (await computerPageState(page)).text.slice(0, 25_000);
    // Both must be in place before the loop starts, because the page may send something while the
    // model is still thinking.
    await Promise.all([barrier.install(), sockets?.install()]);
    const result = await runComputerUseBrowser({
      page,
      task: goal,
      signal,
      trace,
      retryUnverified: options.retryUnverified,
      recordAction: options.recordAction,
      request(turn) {
        run.modelAsked = true;
        // Only the first input has a task. The later ones go on unchanged, as the service has
        // these facts by then.
        return request('task' in turn.input ? { ...turn, input: { ...turn.input, ...taskFacts } } : turn);
      },
      collectContext: () => collectCompactBrowserEvidence(page, tools.productPolicy),
      async beforeObservation() {
        // Ends the time for writing that an approved action was given, before the page is looked
        // at again.
        barrier.close();
        // Checked before each picture, since an action may have led to another origin or brought
        // up a protected field.
        if (originOf(page) !== origin || (await page.evaluate(isProtectedPage, PROTECTED_INPUTS))) {
          throw new Error('Protected browser page.');
        }
      },
      authorizeAction: checkAction,
      onTurn(_response, turn) {
        executionProgress('browser_execution');
        const detail = `Reviewing browser step ${turn + 1}.`;
        return options.onProgress?.({
          phase: 'executing',
          status: 'running',
          title: 'Working in the browser',
          detail,
        });
      },
      verifyOutcome: verify,
    });
    computerUseDiagnostic('result', result);
    await options.onProgress?.(result.ok ? VERIFIED : STOPPED);
    const { verification, ...rest } = result;
    // The order counts: ending replaces the loop's trace with journal entries, and the message is
    // set last.
    return {
      ...rest,
      ...ending(result.ok),
      message: result.ok ? result.answer : failureMessage(result),
      ...(verification && {
        verified: result.ok,
        verification: { verified: result.ok, evidence: verification.reason },
      }),
      evidenceCache,
    };
  } catch (error) {
    const { name, code, message } = failureFacts(error);
    computerUseDiagnostic('error', { name, code, message, stack: membersOf(error).stack });
    options.onError?.(error);
    // A cancelled request is thrown on instead of being explained as a failure. The clean-up below
    // still runs.
    throwIfRequestCancelled(signal);
    const failure = explainError(error, run);
    // Later parts win. A credit mismatch is explained with retryable true, but after a possible
    // write ending sets it to false and the message gives way to the warning.
    return { ok: false, ...failure, ...ending(false), ...(run.mayHaveWritten && { message: MAY_BE_DONE }) };
  } finally {
    // Runs on each way out, also when the barriers were not installed yet. The page then belongs
    // to the user again, so what it sends must get through.
    await Promise.all([barrier.remove(), sockets?.remove()]);
    await lease?.release();
  }

  /** The end of a run. A failure after a write must never invite a second try: the write would be made twice. */
  function ending(ok: boolean) {
    const isUnknown = !ok && run.mayHaveWritten;
    // Each entry keeps its type and gets the same value as op, the name that the journal uses.
    const journal = trace.map((entry): BrowserJournalEntry => ({ ...entry, op: entry.type }));
    return {
      action: BROWSER_STEPS,
      trace: journal,
      ...(isUnknown && { outcomeUnknown: true, retryable: false }),
    } as const;
  }

  // Stands between the loop and the given check, and is the one place that opens the barrier. It
  // stays open while the loop performs the action, until the next check or the next picture closes
  // it.
  async function checkAction(proposed: ProposedAction): Promise<ComputerActionPermission> {
    run.actionAttempted = true;
    barrier.close();
    // One attempt of the page to write is enough: each later action is refused, a screenshot
    // included. The loop takes this refusal as final.
    const permission = barrier.wasHit()
      ? refused('computer_use_write_blocked')
      : await authorizeAction(proposed, origin);
    computerUseDiagnostic('permission', { type: proposed.action.type, permission });
    // In a run that was not approved the barrier stays shut, whatever effect the check reports.
    if (approvedExecution && permission.allowed && permission.effect === 'write') {
      // Set before the action is performed, so that an error in the middle of it also counts as a
      // possible write.
      run.mayHaveWritten = true;
      barrier.open();
    }
    return permission;
  }

  async function verify({ answer }: { answer: string }): Promise<OutcomeVerification> {
    // An answer does not count when the page tried to write or has left its origin. No model is
    // asked then.
    if (barrier.wasHit() || originOf(page) !== origin) return { ok: false };
    // Kept outside this function, so that the result carries the evidence also when the
    // verification turns the answer down.
    evidenceCache = {
      url: page.url(),
      title: await page.title(),
      visibleText: (await computerPageState(page)).text.slice(0, 50_000),
      source: 'computer_use',
      ...(approvedExecution && { extractedData: { beforeActionPageText: textBefore } }),
    };
    if (options.verifyOutcome) return options.verifyOutcome({ answer, page, evidenceCache });
    const facts = { request: options.verificationGoal || goal, answer, ...taskFacts, evidenceCache };
    const { ok, acceptance, data } = await tools.ai.verifyTaskEvidenceWithAI(facts);
    // Both are needed: the check itself must have worked and it must have accepted the answer.
    return { ok: ok && acceptance.accepted, reason: data.reason };
  }
}

const VERIFIED: ComputerUseProgress = {
  phase: 'verifying',
  status: 'completed',
  title: 'Browser result verified',
  detail: 'The result was checked against page evidence.',
};

const STOPPED: ComputerUseProgress = {
  phase: 'verifying',
  status: 'failed',
  title: 'Browser task stopped',
  detail: 'The task could not be completed safely or verified.',
};

/**
 * Takes the place of each other message when an error follows a possible write, because several of
 * those advise the user to try again.
 */
const MAY_BE_DONE =
  'The browser task stopped after an action that may have changed something. Completion was not verified. Review the page before you ask for it again.';

const CREDIT_CODES = ['CREDIT_RESERVATION_REQUIRED', 'CREDIT_RESERVATION_MISMATCH'];
/**
 * For errors that carry neither of the codes but say the same in their message.
 */
const CREDIT_WORDS = /valid credit reservation|credit (?:reservation|authorization) does not match/i;

function failureMessage({ reason, failureDetail, lastFailureReason }: ComputerUseResult): string {
  if (reason === 'computer_use_approval_scope') {
    // The detail comes from the permission that was refused. This sentence stands in when it gave
    // none.
    const why = failureDetail || 'It could not be confirmed as within the requested task.';
    return `The browser action was stopped during authorization. ${why} Completion was not verified.`;
  }
  // Concerns a run that used up its recoveries, since no other ending sets this reason. It is
  // named because asking for the same again would not help.
  return lastFailureReason === 'computer_use_shortcut_not_supported'
    ? 'The browser task stopped because it repeatedly requested a shortcut unavailable in page-only control. Unsupported actions were not executed; completion was not verified.'
    : 'The browser task could not be completed safely or verified.';
}

/**
 * The first match wins, from the most particular cause to the general one. The caller may still
 * overrule the message and whether to retry.
 */
function explainError(
  error: unknown,
  { modelAsked, actionAttempted }: { readonly modelAsked: boolean; readonly actionAttempted: boolean },
): Partial<ComputerUseExecution> {
  const code = errorCode(error);
  if (code === 'PRODUCT_POLICY_UNAVAILABLE') {
    const message = actionAttempted
      ? 'Browser work stopped because product settings are unavailable. Refresh settings and review the page before trying again.'
      : 'Refresh product settings, then try this browser task again.';
    // Once an action was attempted the page may have changed, so the user is asked to look at it
    // before a second try.
    return { reason: 'product_policy_unavailable', code, retryable: !actionAttempted, message };
  }
  const budget = aiBudgetFailure(error);
  if (budget) return budget;
  // Comes before the billing case, so an error with one of these codes is not blamed on the
  // balance, even with status 402.
  if (CREDIT_CODES.includes(code) || CREDIT_WORDS.test(errorMessage(error))) {
    const message = `${BRAND_NAME} couldn’t authorize credits for this approved task. Your available balance was not the problem. Try the request again.`;
    return { reason: 'credit_authorization_failed', retryable: true, message };
  }
  // Either sign is enough, the HTTP status for a required payment or the wording of the message.
  if (
    failureFacts(error).status === 402 ||
    /(?:insufficient|not enough) credits/i.test(errorMessage(error))
  ) {
    const message =
      'No AI credits are available for this browser task. Open Billing to review your account and credits, then try again.';
    return { reason: 'billing_required', supportCode: 'ASK-BILLING-REQUIRED', status: 402, message };
  }
  const message = 'Computer-use execution was unavailable or could not finish.';
  // Named apart from the rest because the action itself was carried out and only the wait after it
  // ran out.
  if (code === 'COMPUTER_PAGE_UPDATE_TIMEOUT') return { reason: 'computer_use_page_update_timeout', message };
  // The model is blamed only if it was asked and had not proposed an action yet. That reason is
  // what lets tryReadOnlyComputerUseBeforePlanner return null. A page refused before its first
  // picture gives computer_use_failed instead.
  return {
    reason: modelAsked && !actionAttempted ? 'computer_use_provider_error' : 'computer_use_failed',
    message,
  };
}
