import { textOf } from '#shared/checks.ts';
import { isReadByOthers } from '#shared/turns/action-definitions.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import { plannedAction } from './planned-action.ts';

type TaskTexts = { readonly [Name in 'content' | 'description']?: unknown };

/** What others read. It travels as `content`, because a task without a description is given the request as one. */
export const textForOthers = (task: TaskTexts) => textOf(task.content ?? task.description);

/**
 * The words of a step that others will read. Without them, they would get the description that the step is given for
 * us.
 */
export function wordsForOthers(action: unknown, input: TaskTexts): { readonly content?: string } {
  return isReadByOthers(action) ? { content: textForOthers(input) } : {};
}

/** The words for others in a plan. A planner that has none repeats the goal. */
export function plannedTextForOthers({ task, goal }: PlannedTurn): string {
  const { content, description }: TaskTexts = task ?? {};
  return textOf(content ?? (description === goal?.outcome ? '' : description));
}

export function withTextForOthers(planned: PlannedTurn): PlannedTurn {
  if (!planned.task || !isReadByOthers(plannedAction(planned))) return planned;
  const texts: TaskTexts = { content: plannedTextForOthers(planned) };
  return { ...planned, task: { ...planned.task, ...texts } as PlannedTurn['task'] };
}
