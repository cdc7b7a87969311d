import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';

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
  { action, parameters }: { readonly action: string; readonly parameters: JsonRecord },
): TaskExecution {
  const hasPlan = execution.approvedStep || PLANS.some((plan) => execution[plan]);
  if (execution.reason !== 'permission_required' || hasPlan) return execution;
  // What the executor has made of the inputs, such as the whole path of a file, is what was shown.
  return { ...execution, approvedStep: { action, parameters: { ...parameters, ...execution.pendingTask } } };
}
