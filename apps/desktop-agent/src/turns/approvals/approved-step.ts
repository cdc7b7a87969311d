import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { knownActionId } from '../../planner/action-catalog.ts';

const PLANS = [
  'providerPlan',
  'codexPlan',
  'wordpressPlan',
  'calendarApiPlan',
  'gmailApiPlan',
  'dynamicApiPlan',
  'sandboxPlan',
] as const;

/** Notes of an action that asks for leave what it was told, so that its approval runs just that. A plan says it itself. */
export function withApprovedStep(
  execution: TaskExecution,
  { action: asked, parameters }: { readonly action: ActionName; readonly parameters: TaskInputs },
): TaskExecution {
  const action = knownActionId(asked);
  const hasPlan = execution.approvedStep || PLANS.some((plan) => execution[plan]);
  if (execution.reason !== 'permission_required' || hasPlan || !action) return execution;
  // What the executor has made of the inputs, such as the whole path of a file, is what was shown.
  return { ...execution, approvedStep: { action, parameters: { ...parameters, ...execution.pendingTask } } };
}
