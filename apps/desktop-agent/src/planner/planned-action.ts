import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';

/** The id of the action that a plan names, for itself or for its task. */
export function plannedAction(planned: PlannedTurn): ActionName {
  return actionFrom(planned.action || planned.task?.action);
}
