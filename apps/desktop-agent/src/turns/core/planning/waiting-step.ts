import { isDeepStrictEqual } from 'node:util';
import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import { isRecord, type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import type { TaskPlan, TaskPlanStep } from '#shared/tasks/task-plan.ts';
import { resolveTaskPlanReferences } from '#shared/tasks/task-plan-references.ts';
import { isReadByOthers } from '#shared/turns/action-definitions.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn, TaskInputs } from '#shared/turns/plan.ts';
import type { ActionPrompts } from '../../../planner/action-prompts.ts';
import { freeToMove } from '../../../planner/connections/free-to-move.ts';
import { plannedAction } from '../../../planner/planned-action.ts';
import { continuationPlan, retainedTask } from '../../../planner/retained-task.ts';
import { mergePlannedPendingTask, normalizePlannedTurn } from '../../conversation/pending-task.ts';
import { foundTextsFor } from '../steps/found-texts.ts';

/**
 * The plan of a single step with the texts that it takes from the finished steps of the task that waits. A longer plan
 * keeps its references: its steps may need each other.
 */
export async function withFinishedTexts(
  planned: PlannedTurn,
  pending: PendingTask | null,
): Promise<PlannedTurn> {
  if (!pending || planned.task_plan) return planned;
  const { task, goal } = planned;
  const outputs = { ...pending.completedOutputs, ...pending.outputs };
  const finished = await foundTextsFor(plannedAction(planned), task ?? {}, outputs);
  try {
    return { ...planned, ...membersOf(resolveTaskPlanReferences({ task, goal }, finished, finished)) };
  } catch {
    return planned;
  }
}

/**
 * Puts a reply into the task that waits, so that all of it goes on. Null when the reply belongs to no step, or to a
 * task of one step.
 */
export function continueWaitingStep(
  pending: PendingTask | null,
  planned: PlannedTurn,
  {
    message,
    actionPrompts,
    connections,
  }: {
    readonly message: string;
    readonly actionPrompts: ActionPrompts;
    readonly connections: readonly ConnectedApp[];
  },
): PlannedTurn | null {
  if (!pending || planned.relationship !== 'continue_pending') return null;
  const steps = listOf(planned.task_plan?.steps);
  if (planned.task_plan && steps.length > 0) {
    return steps.every(isRecord) ? amendedPlan(pending, planned, planned.task_plan) : null;
  }
  if (pending.action !== 'task_plan') return null;
  const waiting = retainedTask(pending);
  const step = waiting && { ...waiting, action: actionFrom(waiting.action) };
  // The planner may mean the task as a whole, or the step by its own action.
  const isWhole = plannedAction(planned) === 'task_plan';
  const changed = isWhole ? step : mergePlannedPendingTask(step, planned, message)?.task;
  const task = changed && freeToMove(changed, step, connections);
  if (!task) return null;
  const answered = normalizePlannedTurn({ ...planned, task }, actionPrompts);
  const plan = continuationPlan(pending, answered.task ?? {}, planned.goal);
  return plan && { ...answered, ...plan, status: answered.status };
}

/**
 * A new plan for the task that waits. It says only what changes: the rest of each step stays as it was, and a finished
 * step that stays the same is not done again.
 */
function amendedPlan(pending: PendingTask, planned: PlannedTurn, proposed: TaskPlan): PlannedTurn {
  const outputs: JsonRecord = {};
  const steps = proposed.steps.map((step) => {
    const earlier = earlierStep(pending, proposed.steps, step);
    if (!earlier) return step;
    const known = knownInput(pending, earlier);
    const said = Object.entries(step.input ?? {}).filter(([, value]) => (value ?? '') !== '');
    const input = withNewText(step, known, Object.fromEntries(said));
    const output = pending.outputs?.[earlier.id];
    if (output && isDeepStrictEqual(input, known)) outputs[step.id] = output;
    const isReadAnew =
      readsItsTime(step) &&
      (earlier.id === pending.pendingStep?.id || isNewlyInformed(pending, step, earlier));
    return { ...step, input: { ...input, ...(isReadAnew && { isReadAnew }) } };
  });
  const taskPlan = { ...proposed, steps: withAppsResults(pending, steps) };
  const { originalCommand, completedOutputs } = pending;
  const known = { ...completedOutputs, ...pending.outputs };
  const task = { ...planned.task, taskPlan, outputs, completedOutputs: known, originalCommand };
  return { ...planned, task_plan: taskPlan, task };
}

/**
 * The steps, of which the first one for the app that waits goes on with what that has told: the person may have approved
 * each call, and an answer such as "The second one, and call her" makes several steps of one.
 */
function withAppsResults(pending: PendingTask, steps: TaskPlanStep[]): TaskPlanStep[] {
  const { providerSequence, service } = retainedTask(pending) ?? {};
  const next = steps.find(({ input }) => input.service === service);
  if (!providerSequence || steps.some(({ input }) => input.providerSequence)) return steps;
  return steps.map((step) =>
    step === next ? { ...step, input: { ...step.input, providerSequence } } : step,
  );
}

/**
 * Whether a step finds out by itself when it is. "After my last meeting": the planner can't know that, and leaves the
 * time out.
 */
const readsItsTime = ({ capability, dependsOn, input }: TaskPlanStep) =>
  capability === 'send_calendar_invite' && dependsOn.length > 0 && !input.startsAt;

/**
 * Whether a step comes after more steps than it did. One that nobody speaks of comes back with as many before it as
 * it had.
 */
function isNewlyInformed({ taskPlan }: PendingTask, step: TaskPlanStep, earlier: { readonly id: string }) {
  const before = taskPlan?.steps.find(({ id }) => id === earlier.id)?.dependsOn ?? [];
  return step.dependsOn.length > before.length;
}

/**
 * A step's inputs with what was said since. What others read has a member of its own by now, which would hide
 * a new description.
 */
function withNewText({ capability }: TaskPlanStep, known: TaskInputs, said: TaskInputs): TaskInputs {
  const { description = known.description } = said;
  const hasOwnText = Object.hasOwn(known, 'content' satisfies keyof TaskInputs);
  const isNew = description !== known.description && hasOwnText && isReadByOthers(capability);
  const renewed: TaskInputs = isNew ? { content: description } : {};
  return { ...known, ...renewed, ...said };
}

/**
 * The same step in the earlier plan. Which one is meant is clear when there are as many for its app, or of its kind, and
 * else when it stays as it was.
 */
function earlierStep(pending: PendingTask, steps: readonly TaskPlanStep[], step: TaskPlanStep) {
  const sameKind = ({ capability }: Pick<TaskPlanStep, 'capability'>) => capability === step.capability;
  const sameApp = ({ input }: Pick<TaskPlanStep, 'input'>) => input?.service === step.input?.service;
  const isDone = ({ id }: Pick<TaskPlanStep, 'id'>) => Object.hasOwn(pending.outputs ?? {}, id);
  const alone = pending.connectedProvider ? [] : [{ id: '', capability: pending.action, input: pending }];
  const earlier = (pending.taskPlan?.steps ?? alone).filter(sameKind).map((one) => asItWaits(pending, one));
  const now = steps.filter(sameKind);
  const ofApp = counterpart(earlier.filter(sameApp), now.filter(sameApp));
  return ofApp ?? counterpart(earlier, now) ?? earlier.find((one) => !isDone(one) && staysAsItWas(one, step));

  function counterpart(before: typeof earlier, after: readonly TaskPlanStep[]) {
    const open = before.filter((one) => !isDone(one));
    if (open.length === after.length) return open[after.indexOf(step)];
    // With a new one there may be as many only by chance.
    const isRepeated = before.every((one, index) => !isDone(one) || staysAsItWas(one, after[index]));
    return before.length === after.length && isRepeated ? before[after.indexOf(step)] : undefined;
  }
}

function staysAsItWas({ input }: Pick<TaskPlanStep, 'input'>, step?: TaskPlanStep): boolean {
  return isDeepStrictEqual({ ...input, ...step?.input }, input);
}

/** A step as it waits. That has more to it than was planned, such as how far it has come. */
function asItWaits<Step extends Pick<TaskPlanStep, 'id' | 'input'>>(
  { pendingStep }: PendingTask,
  step: Step,
) {
  if (step.id !== pendingStep?.id) return step;
  // What was proposed last took the place of what an earlier plan knows of.
  const { proposedCall: _before, ...input } = step.input;
  return { ...step, input: { ...input, ...pendingStep.task } };
}

/** A step's input with what other steps gave it. What has yet to come is told by the new plan itself. */
function knownInput(pending: PendingTask, { input }: Pick<TaskPlanStep, 'input'>): TaskInputs {
  const members = Object.entries(input).flatMap(([name, value]) => {
    try {
      return [[name, resolveTaskPlanReferences(value, pending.outputs ?? {}, pending.completedOutputs)]];
    } catch {
      return [];
    }
  });
  return Object.fromEntries(members);
}
