import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { withBrowserExecutionOwner } from '../../browser/execution-owner.ts';
import type { WithBrowserPageLock } from '../../browser/types.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import { withAITaskScope } from '../../hosted/ai/scope/task-scope.ts';
import { googleCalendarRedirectUri } from '../../integrations/google/oauth-config.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { ResumeConnectedProviderTurn } from '../core/types.ts';
import { providerRedirectUrl } from '../executors/connected-provider.ts';
import { waitsForUser } from '../results/waiting-task.ts';
import { attachApprovalChallenge, type StepApproval } from './approval-challenge.ts';

/** The user has decided; a page that somebody else holds for so long is not theirs to wait for. */
const PAGE_WAIT_MS = 15_000;

/** Runs the plan that was approved, then the rest of the task it belongs to. Null when leave alone was asked for. */
export async function executeApprovalContinuation(
  approval: StepApproval,
  services: RuntimeServices,
): Promise<TaskExecution | null> {
  const { taskPlanContinuation } = approval;
  const approved = await runApprovedPlan(approval, services);
  const execution =
    approved?.ok && taskPlanContinuation
      ? await withAITaskScope(approval.turnId, () =>
          services.billing.withAskBillingSession(() =>
            continueTaskPlan(approval, taskPlanContinuation, approved, services),
          ),
        )
      : approved && withRestOfTask(approved, taskPlanContinuation);
  return execution && attachApprovalChallenge(execution, approval, services.approvals);
}

/** A step may need the user once more. The steps after it then go on waiting. */
function withRestOfTask(execution: TaskExecution, continuation: JsonRecord | null): TaskExecution {
  if (!continuation || !waitsForUser(execution)) return execution;
  const step = membersOf(continuation.pendingStep);
  const pendingStep = { ...step, task: { ...membersOf(step.task), ...execution.pendingTask } };
  const rest = { ...continuation, pendingStep };
  return {
    ...execution,
    ...(execution.pendingTask && { pendingTask: { ...rest, action: 'task_plan', approvalCommand: null } }),
    ...(execution.reason === 'permission_required' && { taskPlanContinuation: rest }),
  };
}

async function runApprovedPlan(
  approval: StepApproval,
  services: RuntimeServices,
): Promise<TaskExecution | null> {
  const { privateSession, inlineApiApprovalContext } = approval;
  const { agentTurnCore, publishing, connectedProviders, dynamicPrograms, googleApps } = services;
  const google = { redirectUri: googleCalendarRedirectUri({ origin: services.serverOrigin }) };
  const provider = { privateSession, redirectUrl: providerRedirectUrl(services.serverOrigin) };

  /** A step has one plan; where it has more, the first of these counts. */
  const runners: readonly [JsonRecord | null | undefined, (plan: JsonRecord) => Promise<TaskExecution>][] = [
    [approval.wordpressPlan, (plan) => publishing.executeWordpressPublish(plan, { approved: true })],
    [approval.codexPlan, (plan) => agentTurnCore.runKnownAction(null, 'run_codex_task', plan)],
    [approval.providerPlan, (plan) => connectedProviders.runApprovedProviderPlan(plan, provider)],
    [
      approval.dynamicApiPlan,
      (plan) => dynamicPrograms.runApprovedDynamicApiPlan(plan, { ...inlineApiApprovalContext, ...google }),
    ],
    [approval.calendarApiPlan, googleApps.runGoogleCalendarInvitePlan],
    [approval.gmailApiPlan, googleApps.runGmailSendPlan],
  ];
  for (const [plan, run] of runners) if (plan) return run(plan);
  return approval.sandboxPlan && runBrowserPlan(approval, approval.sandboxPlan, services);
}

/** What the browser does after an approval is shown beside the task that asked for it. */
const ownerOf = ({ threadId, turnId }: StepApproval) => ({ taskId: threadId, turnId, surfaceId: 'approval' });

async function runBrowserPlan(
  approval: StepApproval,
  plan: SandboxBrowserPlan,
  { billing, browser, browserAutomation }: RuntimeServices,
): Promise<TaskExecution> {
  const { turnId, command, privateSession } = approval;
  const { browserPageOperations } = browserAutomation;
  const stopped = getRequestCancellationSignal();
  const withBrowserPageLock: WithBrowserPageLock = (page, work) => {
    const late = AbortSignal.timeout(PAGE_WAIT_MS);
    return browserPageOperations.run(page, work, {
      signal: stopped ? AbortSignal.any([stopped, late]) : late,
    });
  };
  return withBrowserExecutionOwner(ownerOf(approval), async () => {
    const runtime = await (privateSession ? browser.getPrivateRuntime() : browser.getRuntime());
    // The user may have thought better of it while the browser started.
    throwIfRequestCancelled();
    const run = () =>
      browserAutomation.runApprovedSandboxPlan(runtime, command, plan, { withBrowserPageLock });
    return withAITaskScope(turnId, () => billing.billApprovedTask(run));
  });
}

async function continueTaskPlan(
  approval: StepApproval,
  continuation: JsonRecord,
  execution: TaskExecution,
  { agentTurnCore, browser, connectedProviders, serverOrigin }: RuntimeServices,
): Promise<TaskExecution> {
  const { privateSession, activeBrowserUrl, activePageContext, command } = approval;
  const resolveProviderTurn: ResumeConnectedProviderTurn = (request) =>
    connectedProviders.resolveConnectedProviderTurn({
      ...request,
      userRequest: request.userRequest || String(continuation.originalCommand || command),
      activeUrl: activeBrowserUrl,
      redirectUrl: providerRedirectUrl(serverOrigin),
      privateSession,
      allowUnavailableFallback: true,
    });
  const runtime = await (privateSession ? browser.getPrivateRuntime() : browser.getRuntime()).catch(
    () => null,
  );
  return withBrowserExecutionOwner(ownerOf(approval), () =>
    agentTurnCore.runTaskPlanContinuation(runtime, continuation, execution, {
      activeBrowserUrl,
      activePageContext,
      resolveProviderTurn: privateSession ? null : resolveProviderTurn,
    }),
  );
}
