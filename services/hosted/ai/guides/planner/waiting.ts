// What waits for the person: a single action, or a longer task with the steps that it has left.
import {
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { readStepOutput } from '#shared/tasks/step-output.ts';
import type { TaskPlan, TaskPlanStep } from '#shared/tasks/task-plan.ts';
import { isPlainYes } from '#shared/turns/plain-yes.ts';
import type { PlannedTask, TaskInputs } from '#shared/turns/plan.ts';
import { ANSWER, isGuided } from '../actions.ts';
import { asOne } from '../same-thing.ts';
import type { EarlierPlan } from './connect-steps.ts';
import { type Facts, isAskedLast } from './facts.ts';

/** All that waits, in the order in which the person was asked. The application tells of it with the newest. */
export function waitingList({ pendingTask }: Facts): TaskInputs[] {
  const { alsoWaiting, ...newest } = membersOf(pendingTask as Unread<PlannedTask>);
  const waiting = [...listOf(alsoWaiting).map(membersOf), newest];
  return waiting.toSorted((one, other) => Number(one.waitingId) - Number(other.waitingId));
}

/** Whether more than one thing waits: then the model calls each by its id in `waiting`. */
export const isOneOfSeveral = (facts: Facts) => waitingList(facts).length > 1;

/** What only the application itself needs of a task that waits. */
const KEPT_FOR_LATER = new Set(['goal', 'aiTaskId', 'approvedStateChange', 'enforcedRisk']);

/** The facts with all that waits in one list, where it is more than one thing. */
export function withWaitingList(facts: Facts): JsonRecord {
  if (!isOneOfSeveral(facts)) return facts;
  const { pendingTask: _, pendingMissingFields: _missing, ...others } = facts;
  return {
    ...others,
    waiting: waitingList(facts).map(({ waitingId: id, ...task }) => {
      const said = Object.entries(task).filter(
        ([name, value]) => value !== null && !KEPT_FOR_LATER.has(name),
      );
      return { id, ...Object.fromEntries(said) };
    }),
  };
}

/** The steps of a longer task that have yet to change something. What only tells of them goes on with them. */
export function openSteps({ taskPlan, outputs }: TaskInputs): UnreadMembers<TaskPlanStep>[] {
  const steps = listOf(membersOf(taskPlan as Unread<TaskPlan>).steps).map(membersOf);
  return steps.filter(
    ({ id, capability }) => !Object.hasOwn(membersOf(outputs), textOf(id)) && capability !== ANSWER,
  );
}

/** Whether a task has more steps than the one that the person is asked about. */
export const hasRest = (task: TaskInputs) => openSteps(task).length > 1;

/** What is still to be done of a longer task, each as a task of its own. Last the step that the person is asked about. */
export function stepsLeftOf(task: TaskInputs): TaskInputs[] {
  const { id: asked, task: shown } = membersOf(task.pendingStep);
  const later = openSteps(task).filter(({ id }) => !asked || id !== asked);
  return [
    ...later.map(({ capability, input }) => ({
      ...membersOf(input as Unread<TaskInputs>),
      action: capability,
    })),
    ...(shown ? [membersOf(shown as Unread<TaskInputs>)] : []),
  ];
}

/** What is to be done of a task that waits, as steps. */
export function partsOf(task: TaskInputs) {
  const steps = openSteps(task).map(({ capability, input }) => ({
    action: capability,
    input: membersOf(input),
  }));
  return [{ action: task.action, input: task }, ...steps].filter(
    ({ action }) => action !== ANSWER && isGuided(textOf(asOne(action))),
  );
}

/** What a plan may refer to that goes on with this task. */
export function planOf({ taskPlan, outputs, completedOutputs }: TaskInputs): EarlierPlan {
  const given = { ...membersOf(completedOutputs), ...membersOf(outputs) };
  const ids = [
    ...listOf(membersOf(taskPlan as Unread<TaskPlan>).steps).map((step) => textOf(membersOf(step).id)),
    ...Object.keys(given),
  ];
  return {
    finished: Object.keys(given).filter((id) => textOf(readStepOutput(given[id]).message)),
    count: Math.max(0, ...ids.map((id) => Number(/^step(\d+)$/.exec(id)?.[1] ?? 0))),
  };
}

/**
 * Whether the person agrees to what waits. Many models answer a yes with "Sent!", though words never begin
 * that. One to a question may mean that.
 */
export const agreesToPending = (facts: Facts): boolean =>
  Boolean(facts.pendingTask) && isPlainYes(textOf(facts.message)) && !isAskedLast(facts);

/**
 * Whether the person agrees to replace a file. "Yes, replace it", said when one is there already, wants no
 * other text in it.
 */
export const agreesToReplace = ({ overwrite }: TaskInputs, facts: Facts): boolean =>
  overwrite === true &&
  isAskedLast(facts) &&
  isPlainYes(textOf(facts.message).replace(/\b(?:replace|overwrite)\b/gi, 'do'));
