import { isOneOf } from '#shared/checks.ts';
import type { ApprovalDecision, GrantedApproval } from '#shared/turns/contract.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PermissionGrant } from '#shared/turns/permissions.ts';
import { executionFailure } from '../../execution/failure.ts';
import { externalOperationKey } from '../../execution/operation-key.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { logAction } from '../../storage/action-log.ts';
import { permissionCanBeRemembered } from '../permissions/rememberable.ts';
import { type FinishedTurn, turnResult } from '../results/turn-result.ts';
import { commitThread } from '../thread/commit-thread.ts';
import type { ThreadState } from '../thread/thread-state.ts';
import type { StepApproval } from './approval-challenge.ts';
import { runOwnedExecution } from './owned-execution.ts';
import { executeApprovalContinuation } from './run-approved-step.ts';
import { withOwners } from './stamp-owners.ts';

const ONE_USE_MS = 5 * 60_000;

/** Runs the step that the user approved. Null when the token is spent or was never given. */
export async function grantApproval(
  { approvalToken, remember }: ApprovalDecision,
  services: RuntimeServices,
): Promise<GrantedApproval | null> {
  const approval = services.approvals.consume(approvalToken) as StepApproval | null;
  if (!approval) return null;
  const { threadId, turnId, privateSession, command } = approval;
  const threads = privateSession ? services.privateThreadStates : services.threadStates;
  const thread = threads.captureTurn(threadId, turnId);
  const known = await thread.snapshot();
  const grant = await storeGrant(approval, remember, services);

  const startedAt = new Date().toISOString();
  const execution = await runApproval(approval, approvalToken, services);
  const patch = execution ? threadPatch(execution, known, services) : {};
  if (execution) {
    await commitThread(thread, patch, approval, services);
    if (!privateSession) {
      await logAction(services.rootDir, command, execution, startedAt);
      await saveAsResult(
        approval,
        { execution, startedAt, pendingTask: patch.pendingTask ?? null },
        services,
      );
    }
  }
  const { pendingTask, evidenceCache } = { ...known, ...patch };
  const serverState = {
    threadId,
    privateSession,
    hasPendingTask: pendingTask !== null,
    hasEvidenceCache: evidenceCache !== null,
  };
  return { grant, command, execution, serverState };
}

function threadPatch(
  execution: TaskExecution,
  { pendingTask }: ThreadState,
  { agentTurnCore }: Pick<RuntimeServices, 'agentTurnCore'>,
): Partial<ThreadState> {
  const { ok, reason, evidenceCache } = execution;
  // Nothing may resume an operation that has perhaps happened.
  const isResumable = reason !== 'execution_outcome_unknown';
  return {
    pendingTask: isResumable ? agentTurnCore.pendingTaskForExecution(execution, pendingTask) : null,
    ...(ok && evidenceCache && { evidenceCache }),
  };
}

/** A plan runs now and needs no leave of its own. Anything else is tried again and finds its leave then. */
async function storeGrant(
  approval: StepApproval,
  remember: boolean,
  { permissions }: Pick<RuntimeServices, 'permissions'>,
): Promise<PermissionGrant | null> {
  const { permission, privateSession } = approval;
  if (remember && !privateSession && permissionCanBeRemembered(permission)) {
    return permissions.grantPermission(permission);
  }
  const { wordpressPlan, sandboxPlan, dynamicApiPlan, providerPlan, calendarApiPlan, gmailApiPlan } =
    approval;
  const runsNow =
    wordpressPlan ?? sandboxPlan ?? dynamicApiPlan ?? providerPlan ?? calendarApiPlan ?? gmailApiPlan;
  if (runsNow) return null;
  const expiresAt = new Date(Date.now() + ONE_USE_MS).toISOString();
  return permissions.grantPermission(permission, { consumeOnUse: true, expiresAt });
}

async function runApproval(
  approval: StepApproval,
  approvalToken: string,
  services: RuntimeServices,
): Promise<TaskExecution | null> {
  const { threadId, privateSession } = approval;
  const id = externalOperationKey(['approval', approvalToken]);
  const turnId = approval.turnId || id;
  const registry = services.agentTurnExecutions;
  const { rootDir } = services;
  const execution = await runOwnedExecution({ registry, threadId, turnId, id, rootDir, privateSession }, () =>
    executeApprovalContinuation(approval, services),
  ).catch((error: unknown) => notRun(approval, error));
  return execution && withOwners(execution, { taskId: threadId, turnId: approval.turnId });
}

/** A page cannot change a task's saved result, which would go on asking for the leave that was given. */
async function saveAsResult(
  { threadId, turnId }: StepApproval,
  outcome: Omit<FinishedTurn, 'planned'>,
  { taskHistory }: RuntimeServices,
): Promise<void> {
  try {
    const entry = await taskHistory.getTaskHistory(threadId);
    if (entry?.lastTurnId !== turnId) return;
    const result = turnResult({ ...outcome, planned: {} });
    await taskHistory.saveTaskHistory({ ...entry, result });
  } catch {
    // The work is done all the same.
  }
}

function notRun(approval: StepApproval, error: unknown): TaskExecution {
  const { execution, message } = executionFailure(error);
  const isKnown = isOneOf(execution?.reason, ['execution_outcome_unknown', 'execution_stalled']);
  const reason = isKnown ? execution?.reason : 'approved_execution_failed';
  return { ...execution, ok: false, action: actionOf(approval), reason, message };
}

function actionOf(approval: StepApproval): string {
  if (approval.wordpressPlan) return 'publish_wordpress_document';
  if (approval.codexPlan) return 'run_codex_task';
  if (approval.providerPlan) return 'connected_provider_action';
  if (approval.dynamicApiPlan) return 'dynamic_api_code';
  if (approval.calendarApiPlan) return 'send_calendar_invite';
  return String(approval.gmailApiPlan?.action || 'sandboxed_browser_steps');
}
