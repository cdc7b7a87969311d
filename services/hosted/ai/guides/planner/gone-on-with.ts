// What of all that waits a plan goes on with, and so takes the place of.
import { textOf } from '#shared/checks.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { asOne } from '../same-thing.ts';
import type { EarlierPlan } from './connect-steps.ts';
import type { Facts } from './facts.ts';
import type { Plan } from './plan.ts';
import { hasRest, isOneOfSeveral, openSteps, planOf, stepsLeftOf, waitingList } from './waiting.ts';

/** The tasks that the plan takes the place of. */
export function tasksGoneOnWith({ relationship, replaces }: Plan, facts: Facts): TaskInputs[] {
  if (relationship !== 'continue_pending') return [];
  return waitingList(facts).filter(
    ({ waitingId: id }) => !isOneOfSeveral(facts) || replaces?.includes(textOf(id)),
  );
}

/** What is still to be done of the longer task that the plan takes the place of. */
export function openStepsGoneOnWith(plan: Plan, facts: Facts) {
  return openSteps(tasksGoneOnWith(plan, facts).find(hasRest) ?? {});
}

/** What waits of the kind of a step. Of a longer task, the step that the person is asked about has its whole text. */
export const waitingOfKind = (action: string, plan: Plan, facts: Facts): TaskInputs | undefined =>
  tasksGoneOnWith(plan, facts)
    .flatMap((task) => [task, ...stepsLeftOf(task)])
    .findLast((task) => task.action === action);

/** What waits of this kind and is for people. Of a longer task it is a step, if that is the only one of its kind. */
export function addressedBefore(kind: unknown, plan: Plan, facts: Facts): TaskInputs | undefined {
  const isOfKind = ({ action }: TaskInputs) => asOne(action) === asOne(kind);
  const tasks = tasksGoneOnWith(plan, facts);
  const [step, ...others] = tasks.flatMap(stepsLeftOf).filter(isOfKind);
  return tasks.findLast(isOfKind) ?? (others.length === 0 ? step : undefined);
}

/** The plan that this one takes the place of. Of several tasks the application goes on with the newest. */
export function earlierPlan(plan: Plan, facts: Facts): EarlierPlan {
  return planOf(tasksGoneOnWith(plan, facts).at(-1) ?? {});
}

/** What a plan says by names, as it says it of a single task that waits. */
export function asOfSeveral(plan: Plan): Plan {
  const { replaces, refuses = [] } = plan;
  return {
    ...plan,
    relationship: replaces ? (replaces.length > 0 ? 'continue_pending' : 'new_task') : plan.relationship,
    refuses_pending: refuses.length > 0 || plan.refuses_pending,
  };
}

/** The plan in place of these tasks, whatever it said of that. */
export function inPlaceOf(tasks: readonly TaskInputs[], plan: Plan, facts: Facts): Plan {
  return isOneOfSeveral(facts)
    ? asOfSeveral({ ...plan, replaces: tasks.map(({ waitingId }) => textOf(waitingId)) })
    : { ...plan, relationship: tasks.length > 0 ? 'continue_pending' : 'related_request' };
}
