// Replays a recorded workflow, and proves that it worked.

import type { Locator, Page } from 'playwright-core';
import type { ReplyData } from '#shared/ai/replies/replies.ts';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import { codedError, errorMessage } from '#shared/coded-error.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type {
  RecordedLoginHandoff,
  RecordedStep,
  SubmissionReply,
  WorkflowDefinition,
  WorkflowReplay,
} from '#shared/workflows/contract.ts';
import {
  acquireNativeBrowserRenderLease,
  type BrowserWork,
  createBrowserPageLease,
  createPageTraffic,
  currentBrowserExecutionOwner,
  holdsOwnWords,
  keepingPlace,
  leaveDocument,
  leaveUnasked,
  readBrowserContext,
  sendBrowserExecution,
  watchWriting,
} from '../../browser/contract.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import type { BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { normalizeDomain, riskLevelOf } from '../library/definitions.ts';
import type { WorkflowLibrary } from '../library/library.ts';
import {
  deedName,
  isSensitiveRecordedStep,
  REUSED_RESULT,
  recordedWorkflowFacts,
  recordedWorkflowOutcomeGoal,
  recordingBeforeApproval,
  type StoredRecording,
  sanitizeRecording,
  stepName,
} from '../recording/recording-format.ts';
import type { ReplayOptions } from '../saved-workflows.ts';
import { selectRecordedWorkflowPage } from './addresses.ts';
import { findRecordedText, findUndone, leaveLastField } from './entered.ts';
import { comeToRest } from './patience.ts';
import { createReplayRepairCapture } from './repair-capture.ts';
import type { AnalyzeRecording } from './safety-analysis.ts';
import { endOfField, entersAll, lastingEntries, wasTyped } from './typed-steps.ts';
import {
  type OutcomeVerification,
  type VerificationTools,
  verifyRecordedWorkflowOutcome,
} from './verify-outcome.ts';
import {
  asksToSignIn,
  goOnWalking,
  pagesOpenedBy,
  type Stage,
  type Walk,
  walkRecordedSteps,
  watchForWay,
} from './walk-steps.ts';

const MOST_RECOVERIES = 2;
const LONGEST_TOLD = 600;
const LOST_FORMAT =
  'Not all of the text has the format that you gave it, such as links or lists: check it before you use it.';
const PAGE_IN_USE =
  'Something is filled in on this page that isn’t sent yet. An automation begins by loading its page anew, and that would be lost. Send it or clear it, then ask again, or run the automation from Automations: there it gets a page of its own.';
const LEFT_OUT_SECRETS =
  'Passwords, codes, card and account numbers and files aren’t kept, nor any text with one in it: fill them in yourself.';

export interface ReplayTools extends VerificationTools {
  readonly analyze: AnalyzeRecording;
  readonly serverOrigin: string;
  readonly browser: Pick<BrowserRuntimes, 'getRuntime' | 'currentRuntime' | 'createPage'>;
  readonly adaptRecordedWorkflowReplay: BrowserWork['adaptRecordedWorkflowReplay'];
  readonly library: Pick<
    WorkflowLibrary,
    | 'saveVerifiedRecordingRepair'
    | 'recordWorkflowRun'
    | 'submitRecordedWorkflowForReview'
    | 'setWorkflowSubmission'
  >;
}

type Plan = Awaited<ReturnType<typeof planReplay>>;
type ReplayStage = Awaited<ReturnType<typeof openStage>>;

interface Outcome {
  verification: OutcomeVerification;
  adaptiveStepCount: number;
  adaptiveAttemptCount: number;
  /** The steps that led there, with what the recoveries did; null when those can't be replayed. */
  mendedSteps: RecordedStep[] | null;
}

export async function replayRecordedWorkflowUnbilled(
  tools: ReplayTools,
  workflow: WorkflowDefinition,
  options: ReplayOptions,
): Promise<WorkflowReplay> {
  const plan = await planReplay(tools, workflow);
  throwIfRequestCancelled();
  const stage = await openStage(tools, await tools.browser.getRuntime(), plan, options);
  try {
    const walk = await walkRecordedSteps(stage, plan.recording.steps);
    if (walk.needsLogin) return await recordedWorkflowLoginHandoff(stage.page, workflow, walk);
    const outcome = await reachOutcome(tools, stage, plan, walk);
    if (!outcome) return await recordedWorkflowLoginHandoff(stage.page, workflow, walk);
    const { verification, adaptiveStepCount, adaptiveAttemptCount } = outcome;
    const { url, title, answer, evidence, confidence, visibleText } = verification;

    // The work is done. What can't be noted of it must not make the user do it again.
    const failed = leftOutSteps(plan, walk).length > 0;
    const repairSaved = !failed && (await saveRepair(tools, plan, outcome).catch(() => false));
    await tools.library.recordWorkflowRun(workflow.id).catch(warn('count the run'));
    return {
      url,
      title,
      evidence,
      confidence,
      visibleText,
      answer: [answer, walk.unformatted.size > 0 && LOST_FORMAT, plan.leavesOutSecrets && LEFT_OUT_SECRETS]
        .filter(Boolean)
        .join(' '),
      completed: !plan.approvalStep && !failed,
      obstacle: failed ? walk.failure : undefined,
      stepCount: walk.executedStepCount + adaptiveStepCount,
      skippedStepCount: walk.skippedStepCount,
      adaptiveStepCount,
      adaptiveAttemptCount,
      repairSaved,
      workflowSubmission: options.submitForReview ? await submit(tools, plan, walk, outcome) : null,
    };
  } finally {
    stage.release();
  }
}

/** Settles how much of the recording may run. Whatever is refused here has touched no page. */
async function planReplay({ analyze }: ReplayTools, workflow: WorkflowDefinition) {
  const whole = sanitizeRecording(workflow.recording);
  if (whole.steps.length === 0) {
    throw refusal('WORKFLOW_RECORDING_EMPTY', 'This workflow does not contain recorded browser steps.');
  }
  if (whole.requiresRerecord) throw refusal('WORKFLOW_RERECORD_REQUIRED', REUSED_RESULT);

  const analysis = await analyze(recordedWorkflowOutcomeGoal(workflow), whole);
  if (!analysis.ok) {
    const why = analysis.error || 'Try again.';
    throw new Error(
      `The saved workflow could not pass its AI safety check, so no browser actions were replayed. ${why}`,
    );
  }
  const { recording_complete, missing_prerequisite, safe_step_count, risk, success_criteria } = analysis.data;
  if (recording_complete === false) {
    const missing = textOf(missing_prerequisite).trim() || 'the action that creates the requested result';
    const message = `This recording is incomplete. Missing: ${missing.replace(/\.?$/, '.')} Record it again from a clean starting state.`;
    throw refusal('WORKFLOW_RERECORD_REQUIRED', message);
  }
  const recording = recordingBeforeApproval(whole, safe_step_count, riskLevelOf(risk) ?? whole.risk);
  return {
    workflow,
    recording,
    approvalStep: whole.steps[recording.steps.length],
    notDone: whole.steps.slice(recording.steps.length).filter(({ action }) => action !== 'goto'),
    facts: recordedWorkflowFacts(workflow, recording, success_criteria),
    leavesOutSecrets: whole.leavesOutSecrets,
    startUrl: whole.startUrl || whole.steps.find(({ url }) => url)?.url || '',
  };
}

/**
 * The page that the user watches. None where a test would lose what they have shown there, as the recording has not kept
 * all of it.
 */
async function pageToUse({ leavesOutSecrets }: Plan, { page, startsAnew }: ReplayOptions) {
  const isLost = page && startsAnew && leavesOutSecrets && (await holdsOwnWords(page));
  return isLost ? null : page;
}

/** Takes the page that the user watches, or a new one. It is held with its lock, and keeps rendering while it is hidden. */
async function openStage(
  tools: ReplayTools,
  browserRuntime: BrowserRuntime,
  plan: Plan,
  options: ReplayOptions,
) {
  const { workflow, startUrl } = plan;
  const { context } = browserRuntime;
  const site = {
    startUrl,
    workflowHost: normalizeDomain(workflow.domain),
    applicationOrigin: tools.serverOrigin,
  };
  if (options.isInUse && options.page) {
    const { page } = options;
    if (await holdsOwnWords(page)) throw refusal('WORKFLOW_PAGE_IN_USE', PAGE_IN_USE);
    // What the last run has left there is no reason to ask the person, who may be writing elsewhere.
    await readBrowserContext(() => page.evaluate(leaveUnasked).catch(() => null));
  }
  const watched = await pageToUse(plan, options);
  const first = watched ?? (await tools.browser.createPage(browserRuntime, { owner: 'task' }));
  const isSeen = watched || currentBrowserExecutionOwner();
  const pageAmong = (pages: readonly Page[]) => selectRecordedWorkflowPage(pages, site);
  const lease = createBrowserPageLease(async (page) => {
    const unlock = await options.acquireBrowserPageLock(page);
    const rendering = await acquireNativeBrowserRenderLease(page, getRequestCancellationSignal()).catch(
      () => null,
    );
    const stopWatching = await watchWriting(page);
    return () => {
      void stopWatching();
      void rendering?.release();
      unlock();
    };
  });
  const traffic = createPageTraffic();
  const stage = {
    page: first,
    traffic,
    async moveTo(page: Page) {
      await lease.moveTo(page);
      traffic.follow(page);
      stage.page = page;
      void stage.show();
    },
    show: () => sendBrowserExecution(browserRuntime, stage.page, workflow.name).catch(() => {}),
    runtime: browserRuntime,
    context,
    pageAmong,
    release() {
      traffic.stop();
      for (const page of new Set([first, stage.page])) void leaveDocument(page);
      lease.release();
      if (!isSeen) first.close().catch(() => {});
    },
    workflowHost: site.workflowHost,
    goal: plan.facts.requestedOutcome,
    patience: tools.patience,
    startsAnew: options.startsAnew === true || (options.isInUse === true && Boolean(options.page)),
  };
  await stage.moveTo(stage.page);
  return stage satisfies Stage;
}

/**
 * Verifies the page, and lets the AI try to mend the way while that proves nothing. Throws when it never does, and gives
 * null where the way leads to a sign-in.
 */
async function reachOutcome(
  tools: ReplayTools,
  stage: ReplayStage,
  plan: Plan,
  walk: Walk,
): Promise<Outcome | null> {
  const { approvalStep, facts } = plan;
  const { settling, typing } = tools.patience;
  const settle = async (reactionMs: number) => {
    await comeToRest(stage.traffic, tools.patience, reactionMs);
    const undone = await findUndone(walk.entered);
    if (undone) throw undoneError(undone);
  };
  const verify = async (details: { failure?: string; adaptiveStepCount?: number }) => {
    await settle(settling);
    const leftOut = leftOutSteps(plan, walk);
    const replayed = { ...plan, ...walk, leftOut, traffic: stage.traffic, ...details };
    return verifyRecordedWorkflowOutcome(tools, stage.page, replayed);
  };
  const leave = async () => {
    // What is held back may be sent by that, too.
    if (approvalStep || walk.failure || walk.entered.size === 0) return;
    await settle(typing);
    await leaveLastField(walk.entered);
  };
  const needsApproval = ({ verified }: OutcomeVerification) =>
    !verified && !walk.failure && approvalStep
      ? approvalError(approvalStep, walk.stepIndex, plan.notDone[1])
      : null;
  await leave();
  const verification = await verify({});
  throwIfRequestCancelled();
  const refused = needsApproval(verification);
  if (refused) throw refused;

  const entered = plan.recording.steps.flatMap(({ value = [], values = [], options = [] }) =>
    [value, values, options].flat(),
  );
  const { steps } = plan.recording;
  const outcome: Outcome = {
    verification,
    adaptiveStepCount: 0,
    adaptiveAttemptCount: 0,
    mendedSteps: steps.slice(0, walk.stepIndex),
  };
  let failure = walk.failure ?? verification.reason;
  const mayMend = () => !walk.isForOthers && outcome.adaptiveAttemptCount < MOST_RECOVERIES;
  while (!outcome.verification.verified && mayMend()) {
    const attempt = ++outcome.adaptiveAttemptCount;
    const witness = createReplayRepairCapture();
    const pagesBefore = stage.context.pages();
    const failed = walk.failure ? steps[walk.stepIndex] : undefined;
    const inField = failed ? steps.slice(walk.stepIndex, endOfField(steps, walk.stepIndex)) : [];
    const missing = whatIsMissing(lastingEntries(inField));
    const isEntered = () => wasTyped(inField, witness.typed);
    const wasAsked = !failed || (await asksToSignIn(stage.page, true));
    const findWay = failed ? await watchForWay(stage, walk, isEntered) : async () => null;
    const request = {
      goal: facts.requestedOutcome,
      recordedWorkflow: facts,
      failure,
      missing,
      formState: outcome.verification.fields,
      attempt,
      entered,
      witness,
      comeToRest: () => comeToRest(stage.traffic, tools.patience, typing),
      isWayFree: async () => (await findWay()) !== null,
      recordedText: (field: Locator) => findRecordedText(stage.page, field, walk, failed),
    };
    const recovery = await keepingPlace(stage.page, () =>
      tools.adaptRecordedWorkflowReplay(stage.runtime, stage.page, request),
    );
    throwIfRequestCancelled();
    if (recovery.held) throw heldError(recovery.held);
    // Some sites only hide from strangers what was used.
    if (!wasAsked && (await asksToSignIn(stage.page, true))) return null;
    if (!recovery.ok) {
      failure = walk.failure ?? `Browser recovery could not verify the remaining steps. ${failure}`;
      break;
    }
    const mended = witness.steps();
    outcome.mendedSteps = mended && outcome.mendedSteps && [...outcome.mendedSteps, ...mended];
    outcome.adaptiveStepCount += recovery.trace.length;
    const opened = stage.pageAmong(await pagesOpenedBy([stage.page], stage.context, pagesBefore));
    if (opened) await stage.moveTo(opened);
    const place = await findWay();
    const isResumed = place !== null;
    walk.isReplaced = !isResumed;
    if (isResumed) {
      // Only the recording knows what was typed from there on.
      const wasInWay = place === walk.stepIndex;
      Object.assign(walk, { stepIndex: place, failure: undefined });
      const { needsLogin } = await goOnWalking(stage, walk);
      throwIfRequestCancelled();
      if (needsLogin) return null;
      await leave();
      const done = steps.slice(place, walk.stepIndex);
      outcome.mendedSteps = wasInWay ? null : outcome.mendedSteps && [...outcome.mendedSteps, ...done];
    }
    const { adaptiveStepCount } = outcome;
    // Whoever judges what was done in place of a step has to know what belonged there.
    const leftToJudge = isResumed ? {} : { failure: `${failure} ${missing}`.trim() };
    outcome.verification = await verify({ adaptiveStepCount, ...leftToJudge });
    const held = isResumed && needsApproval(outcome.verification);
    if (held) throw held;
    throwIfRequestCancelled();
    failure = outcome.verification.reason;
  }
  if (outcome.verification.verified) return outcome;
  const detail = oneLine(failure || 'The live page does not prove the saved outcome.', 600);
  const leftOut = plan.leavesOutSecrets ? ` ${LEFT_OUT_SECRETS}` : '';
  throw new Error(`The saved steps did not produce a verified result. ${detail}${leftOut}`);
}

/** What the steps were to enter in a field, for the AI that goes on from there. A text too long to be told whole isn't told at all. */
function whatIsMissing(entries: readonly RecordedStep[]): string {
  const [first] = entries;
  const texts = entries.flatMap(({ value = '', values = [value], options = values }) => options);
  const words = texts.map((one) => `“${one}”`).join(', ');
  const isTold = (step: RecordedStep) =>
    !step.change && !isSensitiveRecordedStep({ ...step, action: 'fill' }) && words.length < LONGEST_TOLD;
  if (!first || !entries.every(isTold)) return '';
  const eachEntered = entries.length > 1 ? ', one after the other, each with Enter' : '';
  return `Still to be ${first.action === 'fill' ? 'filled in' : 'chosen'} in ${stepName(first)}: ${words}${eachEntered}.`;
}

/** The steps that were not done, which the person is told. The page may show the outcome all the same. */
function leftOutSteps({ recording }: Plan, walk: Walk): RecordedStep[] {
  if (!walk.failure || walk.isReplaced) return [];
  return recording.steps.slice(walk.stepIndex).filter(({ action }) => action !== 'goto');
}

/** Stores the mended way in place of the recording, when the AI finds every step of it safe. */
async function saveRepair(tools: ReplayTools, plan: Plan, outcome: Outcome): Promise<boolean> {
  const { workflow, recording, approvalStep, facts } = plan;
  const { mendedSteps: steps, adaptiveAttemptCount, verification } = outcome;
  if (approvalStep || !steps || adaptiveAttemptCount === 0) return false;
  if (!entersAll(steps, recording.steps)) return false;
  const repaired = sanitizeRecording({ ...recording, steps, endUrl: verification.url });
  if (repaired.steps.length !== steps.length) return false;

  const analysis = await tools.analyze(facts.requestedOutcome, repaired);
  if (!analysis.ok || analysis.data.recording_complete !== true || !allowsAll(analysis.data, repaired))
    return false;
  if (!(await tools.library.saveVerifiedRecordingRepair(workflow, repaired))) return false;
  const { outcomeKey, confidence: outcomeConfidence, reason: outcomeReason } = verification;
  const accepted = { outcomeKey, outcomeConfidence, outcomeReason };
  await tools.records.add(facts.requestedOutcome, repaired, { analysis, ...accepted });
  return true;
}

export const allowsAll = (analysis: ReplyData<'analyzeRecordedWorkflowWithAI'>, recording: StoredRecording) =>
  recordingBeforeApproval(recording, analysis.safe_step_count, recording.risk).steps.length ===
  recording.steps.length;

async function submit(
  { library }: ReplayTools,
  plan: Plan,
  walk: Walk,
  outcome: Outcome,
): Promise<SubmissionReply> {
  const { workflow, recording, startUrl } = plan;
  const adaptive = outcome.adaptiveStepCount ? ` and ${outcome.adaptiveStepCount} adaptive steps` : '';
  const skipped = walk.skippedStepCount
    ? ` with ${walk.skippedStepCount} already-satisfied steps skipped`
    : '';
  const summary = `Verified after ${walk.executedStepCount} recorded steps${adaptive}${skipped} on ${URL.parse(startUrl)?.hostname}.`;
  try {
    const reply = await library.submitRecordedWorkflowForReview(workflow, recording, summary);
    if (reply.submitted)
      await library.setWorkflowSubmission(workflow.id, reply.submission).catch(warn('note the submission'));
    return reply;
  } catch (error) {
    return { submitted: false, reason: errorMessage(error) };
  }
}

async function recordedWorkflowLoginHandoff(
  page: Page,
  { domain }: WorkflowDefinition,
  { stepIndex, executedStepCount, skippedStepCount }: Walk,
): Promise<RecordedLoginHandoff> {
  const url = page.url();
  const loginService = recordedWorkflowLoginService(domain, url);
  return {
    needsLogin: true,
    needsUserInput: true,
    reason: 'browser_login_required',
    loginService,
    url,
    title: await page.title().catch(() => ''),
    stepIndex,
    executedStepCount,
    skippedStepCount,
    message: `Sign in to ${loginService} in the open browser. After login, ${BRAND_NAME} will retry the original workflow.`,
  };
}

function recordedWorkflowLoginService(domain: string | undefined, address: string): string {
  const url = parseWebUrl(address);
  const host = url ? plainHostname(url) : 'the site';
  const site = domain?.trim() || host;
  if (/chartmogul/i.test(`${site} ${host}`)) return 'ChartMogul';
  return /atlassian|jira/i.test(`${site} ${host}`) ? 'Atlassian' : site;
}

function approvalError(step: RecordedStep, index: number, next?: RecordedStep): Error {
  // What is typed there is sent as soon as the field is left.
  const isSentSo = step.action === 'fill' && next?.leaves;
  const what = isSentSo ? `filling in ${stepName(step)} and pressing ${next.key}` : deedName(step);
  return refusal(
    'WORKFLOW_APPROVAL_REQUIRED',
    `Replay paused before ${what} at step ${index + 1} because this action requires your review and approval. This action was not executed. Review the open page before continuing manually.`,
  );
}

function heldError(what: string): Error {
  return refusal(
    'WORKFLOW_APPROVAL_REQUIRED',
    `Replay paused at ${what} because this sends something, which requires your review and approval. Nothing was sent. Review the open page before continuing manually.`,
  );
}

/** The error when a page has undone a step. It would do so again, whoever tried. */
function undoneError(step: RecordedStep): Error {
  const what = `The page has set ${stepName(step)} back to what stood there before.`;
  return new Error(`${what} Check what is filled in there, or run the automation again.`);
}

const refusal = (code: string, message: string) => codedError(code, message, { retryable: false });

const warn = (what: string) => (error: unknown) =>
  runtimeLog.warn(BRAND_NAME, `Could not ${what} of a replayed workflow: ${errorMessage(error)}`);
