import { listOf, textOf } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { ActionPrompts } from '../../../planner/action-prompts.ts';
import { plannedAction } from '../../../planner/planned-action.ts';
import { continuationPlan, retainedTask } from '../../../planner/retained-task.ts';
import { mergePlannedPendingTask, normalizePlannedTurn } from '../../conversation/pending-task.ts';

/**
 * Puts a reply into the step that asked, so that the rest of its task goes on too. Null when the reply belongs to no
 * step, or the planner has planned the rest anew.
 */
export function continueWaitingStep(
  pending: PendingTask | null,
  planned: PlannedTurn,
  { message, actionPrompts }: { readonly message: string; readonly actionPrompts: ActionPrompts },
): PlannedTurn | null {
  const isReplanned = listOf(planned.task_plan?.steps).length > 0;
  if (pending?.action !== 'task_plan' || planned.relationship !== 'continue_pending' || isReplanned)
    return null;
  const waiting = retainedTask(pending);
  const step = waiting && { ...waiting, action: textOf(waiting.action) };
  // The planner may mean the task as a whole, or the step by its own action.
  const isWhole = plannedAction(planned) === 'task_plan';
  const task = isWhole ? step : mergePlannedPendingTask(step, planned, message)?.task;
  if (!task) return null;
  const answered = normalizePlannedTurn({ ...planned, task }, actionPrompts);
  const plan = continuationPlan(pending, answered.task ?? {}, planned.goal);
  return plan && { ...answered, ...plan, status: answered.status };
}
