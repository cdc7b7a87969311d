import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { WithBrowserPageLock } from '../../browser/contract.ts';
import { withBrowserExecutionOwner } from '../../browser/contract.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import { withAITaskScope } from '../../hosted/ai/scope/task-scope.ts';
import { googleCalendarRedirectUri } from '../../integrations/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { endedAt, progressAfter, taskPlanProgress } from '../core/steps/task-plan-progress.ts';
import type { ResumeConnectedProviderTurn } from '../core/types.ts';
import { providerRedirectUrl } from '../executors/connected-provider.ts';
import { pendingTaskForExecution, staysOpen } from '../results/waiting-task.ts';
import { attachApprovalChallenge } from './approval-challenge.ts';
import { withApprovedRun } from './approved-run.ts';
import { withApprovedStep } from './approved-step.ts';
import type { ApprovedStep, ProposedStep } from './proposed-step.ts';

const ASKED_AGAIN = 'This is no longer exactly what you approved, so it has not been done yet.';

/**
 * How long to wait for the page. The user has decided: one that somebody else holds for longer is not theirs to wait
 * for.
 */
const PAGE_WAIT_MS = 15_000;

/**
 * Hears that the approved step is done, what then waits of its task, and by what the step's work is found again. A press
 * on a page was only sent by then: whether it did anything is not confirmed.
 */
export type OnApprovedStepDone = (
  rest: PendingTask | null | undefined,
  isConfirmed: boolean,
  given?: string,
) => void;

/** Runs exactly the step that was approved, then the rest of the task it belongs to. Nothing is planned anew. */
export async function executeApprovalContinuation(
  approval: ProposedStep,
  services: RuntimeServices,
  onDone: OnApprovedStepDone,
): Promise<TaskExecution | null> {
  const { taskPlanContinuation, sandboxPlan } = approval.plans;
  let hasRun = false;
  let waiting = approval.pendingTask;
  const noteDone: OnApprovedStepDone = (rest, isConfirmed, given) => {
    hasRun = true;
    if (rest !== undefined) waiting = rest;
    onDone(rest, isConfirmed, given);
  };
  const ran = await withApprovedRun(
    (rest, given) =>
      noteDone(
        rest && taskPlanContinuation ? restOfTask(rest, taskPlanContinuation) : rest,
        !sandboxPlan,
        given,
      ),
    () => runApprovedPlan(approval, services),
  );
  if (ran?.ok) {
    const progress = progressAfter(taskPlanContinuation, ran);
    noteDone(progress && { ...progress, action: 'task_plan' }, true);
  }
  const approved = hasRun ? ran : ran && withReasonToAskAgain(ran, approval);
  const execution =
    approved?.ok && taskPlanContinuation
      ? await withAITaskScope(approval.turnId, () =>
          services.billing.withAskBillingSession(() =>
            continueTaskPlan(approval, taskPlanContinuation, approved, services),
          ),
        )
      : approved && withRestOfTask(approved, taskPlanContinuation);
  if (!execution) return null;
  const hasEarlierSteps = approval.hasEarlierSteps || hasRun;
  const pendingTask = pendingTaskForExecution(execution, waiting);
  const origin = { ...approval, hasEarlierSteps, pendingTask, assistantMessage: execution.message };
  return attachApprovalChallenge(execution, origin, services.proposals);
}

function withReasonToAskAgain(execution: TaskExecution, { plans }: ProposedStep): TaskExecution {
  const { reason, calendarApiPlan, gmailApiPlan, providerPlan } = execution;
  // What could not be sent for now is still what was approved. A connected app's step says itself why it is asked again.
  const isUnchanged =
    providerPlan ||
    (calendarApiPlan && calendarApiPlan === plans.calendarApiPlan) ||
    (gmailApiPlan && gmailApiPlan === plans.gmailApiPlan);
  if (reason !== 'permission_required' || isUnchanged) return execution;
  return { ...execution, message: `${ASKED_AGAIN} ${execution.message ?? ''}`.trim() };
}

/**
 * What came of the step, with the rest of its task. A step may need the user once more, or have done only a part: then
 * the steps after it go on waiting. Any other failure has ended them.
 */
function withRestOfTask(execution: TaskExecution, continuation: PlannedTask | null): TaskExecution {
  if (!continuation) return execution;
  if (!staysOpen(execution)) {
    const progress = taskPlanProgress(continuation);
    return progress ? endedAt(execution, progress, continuation.pendingStep?.id) : execution;
  }
  const rest = restOfTask(execution.pendingTask ?? {}, continuation);
  return {
    ...execution,
    ...(execution.pendingTask && { pendingTask: rest }),
    ...(execution.reason === 'permission_required' && { taskPlanContinuation: rest }),
  };
}

/** The task to which a step belongs that has come so far. */
function restOfTask(stepTask: PlannedTask, continuation: PlannedTask): PendingTask {
  const { pendingStep: step } = continuation;
  const pendingStep = { ...step, task: { ...step?.task, ...stepTask } };
  return { ...continuation, pendingStep, action: 'task_plan' };
}

async function runApprovedPlan(
  approval: ProposedStep,
  services: RuntimeServices,
): Promise<TaskExecution | null> {
  const { agentTurnCore, publishing, connectedProviders, dynamicPrograms, googleApps } = services;
  const { wordpressPlan, codexPlan, providerPlan, dynamicApiPlan, ...plans } = approval.plans;

  // A step has one plan; where it has more, the first of these counts.
  if (wordpressPlan) return publishing.executeWordpressPublish(wordpressPlan, { approved: true });
  if (codexPlan) return agentTurnCore.runKnownAction(null, 'run_codex_task', codexPlan);
  if (providerPlan) {
    return connectedProviders.runApprovedProviderPlan(providerPlan, {
      redirectUrl: providerRedirectUrl(services.serverOrigin),
      conversationMessages: approval.conversation ?? [],
    });
  }
  if (dynamicApiPlan) {
    return dynamicPrograms.runApprovedDynamicApiPlan(dynamicApiPlan, {
      ...plans.inlineApiApprovalContext,
      redirectUri: googleCalendarRedirectUri({ origin: services.serverOrigin }),
    });
  }
  if (plans.calendarApiPlan) return googleApps.sendReviewedInvitation(plans.calendarApiPlan);
  if (plans.gmailApiPlan) return googleApps.sendReviewedMail(plans.gmailApiPlan);
  if (plans.approvedStep) return runApprovedAction(approval, plans.approvedStep, services);
  return plans.sandboxPlan && runBrowserPlan(approval, plans.sandboxPlan, services);
}

/** The task that asked for the approval: what the browser does is shown beside it. */
const ownerOf = ({ threadId, turnId }: ProposedStep) => ({ taskId: threadId, turnId, surfaceId: 'approval' });

/**
 * Runs an approved action with the inputs that were shown. It finds its leave only while it would still do the same.
 */
async function runApprovedAction(
  approval: ProposedStep,
  step: ApprovedStep,
  { agentTurnCore, billing, browser, browserAutomation, rootDir }: RuntimeServices,
): Promise<TaskExecution> {
  const { threadId, turnId, command, privateSession, activeBrowserUrl, activePageContext } = approval;
  const turn = {
    ...approval.credentials,
    rootDir,
    threadId,
    message: command,
    activeBrowserUrl,
    activePageContext,
    resolveRuntime: privateSession ? browser.getPrivateRuntime : browser.getRuntime,
    withBrowserPageLock: briefPageLock(browserAutomation),
  };
  const run = () => agentTurnCore.runKnownAction(null, step.action, step.parameters, turn);
  const execution = await withBrowserExecutionOwner(ownerOf(approval), () =>
    withAITaskScope(turnId, () => billing.withAskBillingSession(run)),
  );
  return withApprovedStep(execution, step);
}

function briefPageLock({ browserPageOperations }: RuntimeServices['browserAutomation']): WithBrowserPageLock {
  const stopped = getRequestCancellationSignal();
  return (page, work) => {
    const late = AbortSignal.timeout(PAGE_WAIT_MS);
    const signal = stopped ? AbortSignal.any([stopped, late]) : late;
    return browserPageOperations.run(page, work, { signal });
  };
}

async function runBrowserPlan(
  approval: ProposedStep,
  plan: SandboxBrowserPlan,
  { billing, browser, browserAutomation }: RuntimeServices,
): Promise<TaskExecution> {
  const { turnId, command, privateSession } = approval;
  const withBrowserPageLock = briefPageLock(browserAutomation);
  return withBrowserExecutionOwner(ownerOf(approval), async () => {
    const browserRuntime = await (privateSession ? browser.getPrivateRuntime() : browser.getRuntime());
    // The user may have thought better of it while the browser started.
    throwIfRequestCancelled();
    const run = () =>
      browserAutomation.runApprovedSandboxPlan(browserRuntime, command, plan, { withBrowserPageLock });
    const execution = await withAITaskScope(turnId, () => billing.billApprovedTask(run));
    // The answer is marked like those that needed no approval.
    return { route: 'browser', ...execution };
  });
}

async function continueTaskPlan(
  approval: ProposedStep,
  continuation: PlannedTask,
  execution: TaskExecution,
  { agentTurnCore, browser, browserAutomation, connectedProviders, serverOrigin }: RuntimeServices,
): Promise<TaskExecution> {
  const {
    privateSession,
    activeBrowserUrl,
    activePageContext,
    command,
    attachments = [],
    conversation = [],
  } = approval;
  const resolveProviderTurn: ResumeConnectedProviderTurn = (request) =>
    connectedProviders.resolveConnectedProviderTurn({
      ...request,
      userRequest: request.userRequest || continuation.originalCommand || command,
      activeUrl: activeBrowserUrl,
      conversationMessages: conversation,
      redirectUrl: providerRedirectUrl(serverOrigin),
      allowUnavailableFallback: true,
    });
  const browserRuntime = await (privateSession ? browser.getPrivateRuntime() : browser.getRuntime()).catch(
    () => null,
  );
  // Null once the person or the step has led it elsewhere: what it shows now was not asked about.
  const activeBrowserPage =
    activePageContext && activeBrowserUrl
      ? browserAutomation.selectActiveRuntimePage(browserRuntime?.context.pages() ?? [], activeBrowserUrl)
      : null;
  return withBrowserExecutionOwner(ownerOf(approval), () =>
    agentTurnCore.runTaskPlanContinuation(browserRuntime, continuation, execution, {
      activeBrowserPage,
      activeBrowserUrl,
      activePageContext,
      conversationAttachments: attachments,
      conversationMessages: conversation,
      resolveProviderTurn: privateSession ? null : resolveProviderTurn,
    }),
  );
}
