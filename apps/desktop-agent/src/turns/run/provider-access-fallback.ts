// When an app cannot be reached with the access that the user has, its website often can.
import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { currentExecution } from '../../execution/scope.ts';
import { retainedTask } from '../../planner/retained-task.ts';

const NOTICE =
  'API/MCP access was unavailable, so I switched to the website. Connect or reconnect API/MCP in Connections for more accurate, reliable access.';

const ACCESS_FAILURES = [
  'provider_connection_required',
  'provider_authentication_required',
  'provider_authorization_required',
  'provider_login_required',
  'provider_setup_required',
] as const;

/**
 * Runs a turn, and again on the website when it failed for lack of access: once, or once for each step of a longer
 * task. `runTurn` is then given the task to go on with, provided that `hasWebsite` holds for it.
 */
export async function withProviderAccessFallback(
  runTurn: (recovered?: PendingTask) => Promise<AgentTurnResult>,
  hasWebsite: (recovered: PendingTask) => Promise<boolean>,
): Promise<AgentTurnResult> {
  const recoveries = new Map<string, { service: string; reason: string }>();
  let result = await runTurn();
  for (;;) {
    const recovery = providerAccessBrowserRecovery(result);
    if (!recovery || recoveries.has(recovery.key) || !(await hasWebsite(recovery.pendingTask))) break;
    const { key, pendingTask, ...told } = recovery;
    recoveries.set(key, told);
    result = await runTurn(pendingTask);
  }
  if (recoveries.size === 0) return result;
  const message = [result.assistantMessage || result.execution?.message, NOTICE].filter(Boolean).join('\n\n');
  const providerFallback = {
    route: 'browser',
    recoveries: [...recoveries.values()],
    notice: NOTICE,
  } as const;
  return {
    ...result,
    assistantMessage: message,
    execution: { ok: result.ok, ...result.execution, message, providerFallback },
  };
}

/**
 * The offer to go on at an app's website. What the app has begun, may have written or was chosen for by the
 * user stays with it.
 */
function providerAccessBrowserRecovery({ execution, pendingTask: pending = null }: AgentTurnResult) {
  const retained = retainedTask(pending);
  if (!pending || !retained || !execution || execution.outcomeUnknown || !isAccessFailure(execution))
    return null;
  // The user connects or chooses the account right in the answer. The page that happens to be open is none of it.
  if (execution.nativeSetup) return null;
  if (retained.providerSequence || retained.connectionMode === 'provider') return null;
  const providerGoal = pending.pendingStep?.goal ?? retained.providerGoal;
  if (currentExecution()?.mutationAttempted && providerGoal?.effect !== 'read') return null;
  const service = textOf(retained.service || execution.provider);
  if (!service) return null;

  const { accessGuide } = execution;
  const task = {
    ...retained,
    connectedProvider: true,
    connectionRequired: true,
    service,
    ...(providerGoal && { providerGoal }),
    ...(Boolean(accessGuide) && { accessGuide }),
  };
  const told = { service, reason: textOf(execution.reason) };
  if (pending.action !== 'task_plan')
    return { ...told, key: 'single', pendingTask: { ...pending, ...task } as PendingTask };
  const pendingStep = { ...pending.pendingStep, task };
  return { ...told, key: textOf(pendingStep.id), pendingTask: { ...pending, pendingStep } };
}

function isAccessFailure(execution: TaskExecution): boolean {
  const { reason, accessFailure, retryable } = execution;
  if (reason === 'provider_access_unavailable') return accessFailure?.stage === 'catalog';
  if (reason !== 'dynamic_api_execution_failed') return isOneOf(reason, ACCESS_FAILURES);
  return retryable === true && membersOf(membersOf<unknown>(execution).details).stage === 'preview';
}
