import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';

/** The id of the action that a plan names, for itself or for its task. */
export function plannedAction(planned: JsonRecord): string {
  return textOf(planned.action || membersOf(planned.task).action).trim();
}
