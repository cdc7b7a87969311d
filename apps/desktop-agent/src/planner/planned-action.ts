import { textOf } from '#shared/checks.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';

/** The id of the action that a plan names, for itself or for its task. */
export function plannedAction(planned: PlannedTurn): string {
  return textOf(planned.action || planned.task?.action).trim();
}
