// Runs browser plans: fixed lists of steps that somebody else has written, and whatever the user has approved.
import type { Page } from 'playwright-core';

import { sha256 } from '#common/sha256.ts';
import type { BrowserPlanStep, SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type { BrowserJournalEntry } from '#shared/browser/task.ts';
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { ApprovableId } from '#shared/turns/action-definitions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { reasonFrom } from '#shared/turns/reasons.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import {
  getRequestCancellationSignal,
  raceRequestCancellation,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import {
  answerResearchObservations,
  type ResearchObservation,
} from '../../turns/answers/research-observations.ts';
import { getDomainFromUrl, permissionScopeForPlan } from '../../turns/permissions/plan-scope.ts';
import { continueBrowserPreparation, runApprovedComputerUse } from '../computer-use/approved.ts';
import { browserActionError } from '../evidence/action-error.ts';
import { browserPreparationProgress } from '../execution/progress.ts';
import { selectActiveRuntimePage } from '../native/launcher.ts';
import { acquireNativeBrowserRenderLease } from '../native/render-lease.ts';
import { waitForBrowserStepReady } from '../plans/action-contract.ts';
import {
  browserPreparationPlan,
  browserStepEffect,
  providedBrowserPlanParams,
} from '../plans/plan-policy.ts';
import {
  assertBrowserPageUnprotected,
  BROWSER_PROTECTION_INSPECTION_TIMEOUT_MS,
} from '../safety/page-safety.ts';
import { withoutFocus } from '../session/snapshot-text.ts';
import { APPROVAL_STALE, revokeApprovals } from '../task/approvals.ts';
import { quotedName } from '../task/commitment.ts';
import { MAY_ONLY_READ } from '../task/endings.ts';
import type { WithBrowserPageLock } from '../types.ts';
import { type BrowserTaskTools, resumeBrowserTask } from './browser-tasks.ts';
import { PLAN_STEPS, type RunPlanStep, type StepDone, StepRefused, TargetMissing } from './plan-steps.ts';
import { openAddress, showProgress, withSignInRequest } from './task-pages.ts';

/**
 * The state of one run, shared by the functions below. `trace` grows by one entry per step begun,
 * `confirmed` is overwritten after each successful step, and `reviewedAt` is removed once the
 * first approved step has passed its check.
 */
interface PlanRun {
  readonly browserRuntime: BrowserRuntime;
  readonly page: Page;
  readonly plan: SandboxBrowserPlan;
  readonly action: ApprovableId;
  readonly trace: BrowserJournalEntry[];
  readonly operations: ReadonlyMap<string, RunPlanStep>;
  /** What a step has done and checked itself. */
  confirmed?: string;
  /** Where the first of the approved steps is done: by Back or a link the page may go elsewhere at any moment. */
  reviewedAt?: string;
}

/** Where the steps before a plan's first submission have left its page. */
interface Preparation {
  readonly page: Page;
  /**
   * Compared again after approval. If it differs, the user has reviewed something other than what
   * is there now.
   */
  readonly stateHash: string;
  /**
   * Its length also tells how many of the plan's steps have been run, and so where to go on after
   * approval.
   */
  readonly trace: BrowserJournalEntry[];
}

/** How many characters of the pages one research answer is made from. */
const RESEARCH_TEXT = 24_000;

/**
 * Keyed by the plan object itself, so the approved plan must be the very object that was handed
 * out. An equal copy finds nothing here, and its steps would begin again from the start page.
 */
const preparations = new WeakMap<SandboxBrowserPlan, Preparation>();
/** The pages on which an action by mouse or keyboard waits for its approval. */
const boundaryPages = new WeakMap<SandboxBrowserPlan, Page>();

/** Runs a plan up to its first step that submits, and asks the user for the rest. The caller holds the page's lock. */
export async function runProvidedPlan(
  tools: BrowserTaskTools,
  browserRuntime: BrowserRuntime,
  message: string,
  plan: SandboxBrowserPlan,
  page: Page,
): Promise<TaskExecution> {
  const { action, enforcedRisk } = providedBrowserPlanParams(message, plan, page);
  // The steps before the first submission. If a plan has five and this gives three, the plan
  // submits, and the last two wait for approval.
  const prepared = browserPreparationPlan(plan).steps;
  const submits = prepared.length < plan.steps.length;
  // Refused before the page is touched, because preparing a submission that may never follow would
  // be of no use.
  if (submits && enforcedRisk === 'read_only') {
    return {
      ok: false,
      action,
      reason: 'browser_action_scope',
      message: MAY_ONLY_READ,
    };
  }
  const run: PlanRun = { browserRuntime, page, plan, action, trace: [], operations: operationsOf(tools) };
  return onPlanPage(run, async () => {
    await openStart(run);
    // Questions are put only by a plan that needs no confirmation, as research runs every step
    // once per question and never stops to ask.
    if (plan.research_queries?.length && !plan.requires_confirmation) return research(tools, run, message);
    const text = await runSteps(run, prepared);
    // Comes before the plan's own endings: what it finds on the prepared page may itself be a
    // result or a request for approval, and then replaces them.
    const continued = await continueBySight(tools, run, message);
    if (continued) return continued;
    if (!submits) return finished(run, text);
    if (plan.final_submit_blocked)
      return finished(run, text, 'The page is prepared. Nothing has been submitted.');
    // The hash is taken after the last prepared step, so it covers the page as the user will
    // review it. An earlier one would make every filled-in plan look stale.
    preparations.set(plan, { page, stateHash: await stateHashOf(page), trace: run.trace });
    return approvalRequest(run);
  });
}

/** Finds the sending step that a plan has withheld, and asks for its approval. Null leaves the page as prepared. */
async function continueBySight(
  tools: BrowserTaskTools,
  { browserRuntime, page, plan, trace }: PlanRun,
  command: string,
): Promise<TaskExecution | null> {
  const continued = await continueBrowserPreparation({
    tools,
    page,
    command,
    trace,
    params: providedBrowserPlanParams(command, plan, page),
    sandboxPlan: { ok: true, data: plan },
    onProgress: (progress) => showProgress(browserRuntime, page, progress),
  });
  // If the provider of the sight fails, the prepared page is still good, so this counts as nothing
  // found and the plan ends in its usual way.
  if (!continued || continued.reason === 'computer_use_provider_error') return null;
  // The key is the plan in the new result and not the one passed in, because that is the plan the
  // user is asked about and that comes back to runApprovedPlan.
  if (continued.sandboxPlan?.data) boundaryPages.set(continued.sandboxPlan.data, page);
  return { ...continued, url: page.url() };
}

/**
 * Takes one of three ways: a task of the loop is resumed, a waiting mouse or keyboard action is
 * carried out, or the remaining steps of a fixed plan are run. The last two take the page's lock
 * here.
 */
export async function runApprovedPlan(
  tools: BrowserTaskTools,
  browserRuntime: BrowserRuntime,
  command: string,
  plan: SandboxBrowserPlan,
  withBrowserPageLock: WithBrowserPageLock,
): Promise<TaskExecution> {
  if (plan.engine === 'playwright_mcp')
    return resumeBrowserTask(tools, browserRuntime, plan, withBrowserPageLock);

  const { action } = providedBrowserPlanParams(command, plan);
  const stale = {
    ok: false,
    action,
    reason: APPROVAL_STALE.reason,
    message: APPROVAL_STALE.changed,
    retryable: true,
  };
  if (plan.computerBoundary) {
    const page = boundaryPages.get(plan);
    // Removed before anything runs, so one approval serves once. A second call with the same plan
    // finds no page and is answered as stale.
    boundaryPages.delete(plan);
    if (!page || page.isClosed()) return stale;
    return withBrowserPageLock(page, async () => ({
      ...(await runApprovedComputerUse(page, plan, {
        tools,
        onProgress: (progress) => showProgress(browserRuntime, page, progress),
      })),
      url: page.url(),
    }));
  }
  const preparation = preparations.get(plan);
  // Also used up at once. Unlike above, a second call does not end here: without a preparation the
  // plan starts over at its own address.
  preparations.delete(plan);
  const start = parseWebUrl(plan.page_url);
  // Without a preparation a page is chosen by the plan's address. If that address can't be read
  // either, there is no page and the answer is stale.
  const page = preparation?.page ?? (start && (await tools.pages.choose(browserRuntime, start)).page);
  if (!page || page.isClosed()) return stale;

  const run: PlanRun = {
    browserRuntime,
    page,
    plan,
    action,
    trace: [...(preparation?.trace ?? [])],
    operations: operationsOf(tools),
  };
  return withBrowserPageLock(page, () =>
    onPlanPage(run, async () => {
      if (!preparation) await openStart(run);
      else {
        // Noted before the snapshot, which takes time. Should the page move on meanwhile or later,
        // runStep sees the difference before it does the first approved step.
        run.reviewedAt = page.url();
        if (preparation.stateHash !== (await stateHashOf(page))) return stale;
      }
      // Skips what is done already: with four steps and three entries in the trace, only the
      // fourth runs. Without a preparation the trace is empty and all four run.
      return finished(run, await runSteps(run, plan.steps.slice(run.trace.length)));
    }),
  );
}

/**
 * An app's own steps come last, so one with the same operation name replaces the general step.
 */
const operationsOf = ({ appSteps }: BrowserTaskTools) =>
  new Map([...PLAN_STEPS, ...Object.entries(appSteps?.() ?? {})]);

/** Keeps the page rendering while the work goes on, and tells what its failure means. */
async function onPlanPage(run: PlanRun, work: () => Promise<TaskExecution>): Promise<TaskExecution> {
  const { page, plan, action } = run;
  // Checks the whole plan first. Otherwise an unknown fourth step would show only after three had
  // changed the page. It also allows runStep to look up an operation without a check.
  if (!plan.steps.every(({ op }) => run.operations.has(op))) {
    const message = 'This plan has a step that I can’t do in the browser. Nothing was done.';
    return { ok: false, action, reason: 'browser_step_unavailable', message, retryable: false };
  }
  await revokeApprovals(page);
  // Taken outside the try, so there is nothing to release if it can't be had.
  const lease = await acquireNativeBrowserRenderLease(page, getRequestCancellationSignal());
  try {
    // The await matters: with a bare return, the lease would be released while the work still ran,
    // and its failure would pass by the catch.
    return await work();
  } catch (error) {
    // A cancelled request must reject as cancelled and not be reported as a failed step.
    throwIfRequestCancelled();
    return await withSignInRequest(failed(run, error), page, [plan.page_url ?? '']);
  } finally {
    await lease.release();
  }
}

async function openStart({ browserRuntime, page, plan }: PlanRun): Promise<void> {
  const start = parseWebUrl(plan.page_url);
  // A plan that begins with `goto` opens its own page, so opening `page_url` first would load a
  // page only to leave it.
  const isThere = plan.steps[0]?.op === 'goto' || selectActiveRuntimePage([page], plan.page_url);
  if (start && !isThere) await openAddress(browserRuntime, page, start);
}

/** Gives what the steps have read. */
async function runSteps(run: PlanRun, steps: readonly BrowserPlanStep[]): Promise<string> {
  const texts: unknown[] = [];
  // One after the other, since each step relies on the page as the step before left it. The first
  // failure ends the list.
  for (const step of steps) texts.push(await runStep(run, step));
  // Only text is joined. A step that gives a StepDone or nothing adds no part: "A", undefined and
  // "B" give "A" and "B" with an empty line between.
  return texts.filter((text) => typeof text === 'string').join('\n\n');
}

async function runStep(run: PlanRun, step: BrowserPlanStep): Promise<unknown> {
  const { browserRuntime, page, plan, trace } = run;
  const { op, purpose } = step;
  const effect = browserStepEffect(step, plan.risk);
  const signal = getRequestCancellationSignal();
  const entry: BrowserJournalEntry = { op, effect, purpose, ok: false, attempted: false };
  // Entered before the step runs, so a failure leaves its entry as the last one, which explainStep
  // relies on. `attempted` stays false while only the checks below have run.
  trace.push(entry);
  // `goto` leaves the current page, so whether that page is ready or protected does not matter to
  // it.
  if (op !== 'goto') {
    const progress = browserPreparationProgress('execute');
    showProgress(browserRuntime, page, { ...progress, phase: 'executing', title: purpose || progress.title });
    await raceRequestCancellation(signal, () => waitForBrowserStepReady(page, step));
    await assertBrowserPageUnprotected(page, signal, { timeoutMs: BROWSER_PROTECTION_INSPECTION_TIMEOUT_MS });
  }
  // Checked after the waiting above, as close to the action as possible, because the page could
  // have moved on during it.
  if (run.reviewedAt && run.reviewedAt !== page.url()) {
    throw new StepRefused(APPROVAL_STALE.reason, APPROVAL_STALE.changed);
  }
  // Only the first approved step is held to the reviewed address. The steps themselves may
  // navigate, and later ones would then be refused wrongly.
  delete run.reviewedAt;
  entry.attempted = true;
  const options = {
    effect: effect === 'submit' ? 'write' : 'read',
    stage: 'browser_action',
    key: [page.url(), trace.length, step],
    // These two errors are thrown before a step has changed anything, so even for a submission
    // they mean a certain failure and not an unknown outcome.
    confirmedRejection: (error: unknown) => error instanceof TargetMissing || error instanceof StepRefused,
  } as const;
  // The step gets the signal of this operation, and `renew` with it, so that a long step can tell
  // that it still moves.
  const read = await runExternalOperation(options, (limit, renew) =>
    run.operations.get(op)!(step, { browserRuntime, page, signal: limit, renew }),
  );
  entry.ok = true;
  // Overwritten by each step, so a confirmation from an earlier step doesn't count once a later
  // one has confirmed nothing.
  run.confirmed = textOf(membersOf(read as Unread<StepDone>).confirmed);
  return read;
}

/** Puts each question to the page with the plan's steps, and makes one answer of what it showed. */
async function research({ ai }: BrowserTaskTools, run: PlanRun, message: string): Promise<TaskExecution> {
  const { page, plan, action, trace } = run;
  const observations: ResearchObservation[] = [];
  const incomplete = (why: string): TaskExecution => ({
    ok: false,
    action,
    url: page.url(),
    trace,
    reason: 'iterative_research_incomplete',
    message: why,
    researchResults: observations,
  });

  for (const question of plan.research_queries ?? []) {
    // Each `fill_` step gets the question in place of its value, in a copy, so the plan stays
    // unchanged. With two questions and three steps, six steps run in all.
    const steps = plan.steps.map((step) =>
      step.op.startsWith('fill_') ? { ...step, value: question } : step,
    );
    try {
      const observedText = await runSteps(run, steps);
      const capturedAt = new Date().toISOString();
      observations.push({ question, observedText, url: page.url(), title: await page.title(), capturedAt });
    } catch (error) {
      // With no observation yet there is nothing to keep, and an unknown outcome must not be
      // hidden behind a partial result. Both go to onPlanPage; a later failure keeps what was
      // gathered.
      if (observations.length === 0 || isOutcomeUnknown(error)) throw error;
      throwIfRequestCancelled();
      return incomplete(explainStep(run, error));
    }
  }
  const answer = ai.answerFromEvidenceCache;
  const answered = await answerResearchObservations({
    message,
    action,
    observations,
    textBudget: RESEARCH_TEXT,
    answer,
  });
  return answered.ok ? { ...answered, action, url: page.url(), trace } : incomplete('');
}

/**
 * Covers the address and the accessible content of the page. Focus is taken out, since it can move
 * while the user reviews without changing what would be sent.
 */
const stateHashOf = async (page: Page) => sha256(`${page.url()}\n${withoutFocus(await page.ariaSnapshot())}`);

function approvalRequest({ page, plan, action, trace }: PlanRun): TaskExecution {
  const url = page.url();
  const label = plan.goal || 'Submit the prepared page';
  // The last submitting step gives the request its subject. Its text is preferred to its label;
  // with neither, the subject is left out and the plan's goal has to describe the action.
  const sending = plan.steps.findLast((step) => browserStepEffect(step, plan.risk) === 'submit');
  const pressed = sending?.text || sending?.label;
  return {
    ok: false,
    action,
    url,
    trace,
    reason: 'permission_required',
    needsUserInput: true,
    message: `${label}\n\nReview the prepared change before approving. It has not been submitted.`,
    permission: {
      action,
      risk: 'state_change',
      domain: getDomainFromUrl(url),
      scope: permissionScopeForPlan(plan),
      label,
    },
    ...(pressed && {
      subject: { what: `Press ${quotedName(pressed)}`, where: new URL(url).host, toWhom: [] },
    }),
    approvalPreview: {
      kind: 'page_action',
      summary: label,
      fields: plan.steps.flatMap((step) =>
        step.label && step.value ? [{ label: step.label, value: step.value }] : [],
      ),
    },
    sandboxPlan: { ok: true, data: plan },
  };
}

/** The result once every step ran. Whether that met the goal, only the last one may have checked. */
async function finished(
  { page, plan, action, trace, confirmed }: PlanRun,
  visibleText: string,
  message?: string,
): Promise<TaskExecution> {
  const url = page.url();
  const title = await page.title().catch(() => '');
  // A confirmation is the one case marked `verified`, and its words replace any message passed in.
  // Otherwise the result says only that the steps ran.
  if (confirmed) return { ok: true, action, url, title, trace, verified: true, message: confirmed };
  // Only the summary is cut to 5000 characters; `visibleText` keeps all that was read.
  const summary = visibleText.slice(0, 5000);
  return {
    ok: true,
    action,
    url,
    title,
    trace,
    message: message ?? `I ran the steps for this: ${plan.goal}`,
    evidenceCache: { action, url, title, summary, visibleText, capturedAt: new Date().toISOString() },
  };
}

function failed(run: PlanRun, error: unknown): TaskExecution {
  const { page, action, trace } = run;
  // A submission that succeeded also counts: if a plan fills, submits and then fails to read the
  // page, the last error is harmless in itself, but trying again could submit twice. Hence
  // `retryable` is false then.
  const outcomeUnknown = isOutcomeUnknown(error) || trace.some(({ ok, effect }) => ok && effect === 'submit');
  const message = outcomeUnknown
    ? 'Something may have been submitted, but the steps did not come to their end. Check the page before trying again.'
    : explainStep(run, error);
  const reason = reasonFrom(errorCode(error)) ?? 'browser_step_failed';
  return {
    ok: false,
    action,
    url: page.url(),
    trace,
    reason,
    message,
    outcomeUnknown,
    retryable: !outcomeUnknown && !(error instanceof StepRefused && !error.retryable),
  };
}

function explainStep({ trace }: PlanRun, error: unknown): string {
  // Our own errors have such a code, and are written for the user.
  if (error instanceof StepRefused || errorCode(error).startsWith('browser_')) return errorMessage(error);
  // What remains after this line is a missing or ambiguous element. Other errors get their words
  // from browserActionError.
  if (!(error instanceof TargetMissing)) return browserActionError(error);
  // The last entry is the step that failed. Its purpose is shown if it has one, otherwise the name
  // of its operation.
  const { purpose, op } = trace.at(-1) ?? {};
  return `The page doesn’t show what this step needs, or shows it more than once: ${purpose || op}`;
}
