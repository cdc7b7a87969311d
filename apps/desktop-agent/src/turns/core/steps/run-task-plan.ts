import { isRecord, type JsonRecord, membersOf, pick } from '#shared/checks.ts';
import { readStepOutput } from '#shared/tasks/step-output.ts';
import { type TaskPlan, type TaskPlanStep, validateTaskPlan } from '#shared/tasks/task-plan.ts';
import { ACTION_DEFINITIONS, PLANNABLE_ACTION_IDS } from '#shared/turns/action-definitions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { parsePlannedGoal, parsePlannedTask, type TaskInputs } from '#shared/turns/plan.ts';
import { barrierDependencies, runDependencySteps } from '../../../execution/dependency-steps.ts';
import { throwIfRequestCancelled } from '../../../execution/request-cancellation.ts';
import { wordsForOthers } from '../../../planner/text-for-others.ts';
import {
  completedTaskPlanPresentation,
  foundText,
  remarksBeside,
  withFoundTold,
} from '../../answers/provider-presentation.ts';
import { mergedTaskAnswerSources } from '../../answers/unverified-answer.ts';
import { staysOpen, waitsForUser } from '../../results/waiting-task.ts';
import { resolvedInput } from './step-input.ts';
import { endedAt, hasApprovedOutput, stepOutput, type TaskPlanProgress } from './task-plan-progress.ts';

/** Runs one step. Its input refers to nothing any more; `dependencies` is what the steps before it gave. */
export type RunStep = (step: TaskPlanStep, dependencies: JsonRecord) => Promise<TaskExecution>;

/**
 * Runs the steps as soon as those before them are done. A step that needs the user ends the run: the execution then
 * carries what is needed to go on from there.
 */
export async function runTaskPlan(progress: TaskPlanProgress, runStep: RunStep): Promise<TaskExecution> {
  const { taskPlan, completedOutputs = {} } = progress;
  const verdict = validateTaskPlan(taskPlan, {
    actionIds: PLANNABLE_ACTION_IDS,
    actionEffects: EFFECTS,
    availableOutputIds: Object.keys(completedOutputs),
  });
  if (!verdict.ok) return refusedPlan(verdict.reason);

  const { steps } = taskPlan;
  const outputs = { ...progress.outputs };
  const order = barrierDependencies(
    steps,
    ({ dependsOn }) => dependsOn,
    ({ approvalRequired }) => approvalRequired,
  );
  const stopped = await runDependencySteps({
    steps,
    completed: new Set(Object.keys(outputs)),
    dependencies: ({ id }) => order.get(id) ?? [],
    mode: ({ capability }) => (capability === 'direct_answer' ? 'parallel' : 'serial'),
    checkCancelled: () => throwIfRequestCancelled(),
    async execute(step) {
      const input = await resolvedInput(step, outputs, completedOutputs);
      if (!input) return { execution: missingOutput(step), input: step.input };
      const execution = await runStep({ ...step, input }, pick(outputs, step.dependsOn));
      if (!execution.ok || waitsForUser(execution)) return { execution, input };
      outputs[step.id] = stepOutput(execution);
      return undefined;
    },
  });
  if (stopped && 'step' in stopped && stopped.result) {
    return stoppedPlan(stopped.step, stopped.result, { ...progress, outputs });
  }
  const done = withPdf(taskPlan, outputs);
  const { message, ...presentation } = completedTaskPlanPresentation(done.taskPlan, done.outputs, null);
  const sources = mergedTaskAnswerSources(...steps.map(({ id }) => readStepOutput(outputs[id]).sources));
  const cited = sources.length > 0 && { sources };
  return {
    ...presentation,
    ...cited,
    ...lastPicture(taskPlan, outputs),
    ...lastOf(taskPlan, outputs, 'writtenFile'),
    ...done,
    ok: true,
    action: 'task_plan',
    message,
    verified: true,
  };
}

/** The last picture, or the place of the last file, that a step has given. */
function lastOf({ steps }: TaskPlan, outputs: JsonRecord, name: 'generatedImage' | 'writtenFile') {
  return steps.map(({ id }) => readStepOutput(outputs[id])[name]).findLast((member) => isRecord(member));
}

function lastPicture(taskPlan: TaskPlan, outputs: JsonRecord): Pick<TaskExecution, 'generatedImage'> {
  const generatedImage = lastOf(taskPlan, outputs, 'generatedImage');
  return generatedImage ? { generatedImage } : {};
}

/**
 * The plan without the step that saves a PDF: there is a button for that under the answer. What it needs is told. Where
 * no step answers, the PDF is that of the answer before. A plan need not say what it needs: then that is also what was
 * written for a file or a mail, which would otherwise hold only "Created sea.txt".
 */
function withPdf(
  taskPlan: TaskPlan,
  outputs: JsonRecord,
): Required<Pick<TaskExecution, 'taskPlan' | 'outputs'>> & Pick<TaskExecution, 'pdfSource'> {
  const pdf = taskPlan.steps.find(({ capability }) => capability === 'export_conversation_pdf');
  if (!pdf) return { taskPlan, outputs };
  const others = taskPlan.steps.filter(({ capability }) => capability !== pdf.capability);
  if (others.every(({ approvalRequired }) => approvalRequired)) {
    return { taskPlan, outputs, pdfSource: 'previous' };
  }
  const written = others.filter(({ capability }) => capability === 'direct_answer').map(({ id }) => id);
  const namesText = others.some(
    ({ id, approvalRequired }) => !approvalRequired && pdf.dependsOn.includes(id),
  );
  const steps = others.map((step) => {
    const told = step.approvalRequired && !namesText ? [...pdf.dependsOn, ...written] : pdf.dependsOn;
    return { ...step, dependsOn: step.dependsOn.filter((id) => !told.includes(id)) };
  });
  const ids = steps.map(({ id }) => id);
  return { taskPlan: { ...taskPlan, steps }, outputs: pick(outputs, ids), pdfSource: 'self' };
}

const EFFECTS = Object.fromEntries(
  [...ACTION_DEFINITIONS].flatMap(([id, { effect }]) => (effect ? [[id, effect]] : [])),
);

function stoppedPlan(
  { id, capability, verification, goal }: TaskPlanStep,
  { execution, input }: { readonly execution: TaskExecution; readonly input: JsonRecord },
  progress: TaskPlanProgress,
): TaskExecution {
  const taskPlan = withNewTime(progress.taskPlan, id, execution.pendingTask);
  // Whoever does the step in another way has only words to go by.
  const words = capability !== 'direct_answer' && { description: verification };
  const planned = { ...words, ...parsePlannedTask(input), ...wordsForOthers(capability, input) };
  const task = { ...planned, action: capability, ...execution.pendingTask };
  const pendingStep = { id, task, goal: parsePlannedGoal(goal) };
  const isWaiting = waitsForUser(execution);
  // Whoever asks "Are they open? Then order" decides by the answer.
  const found = staysOpen(execution) && foundText(taskPlan, progress.outputs);
  const outputs = isWaiting ? withFoundTold(taskPlan, progress.outputs) : progress.outputs;
  const kept = { ...progress, taskPlan, outputs };
  const needsLeave = execution.reason === 'permission_required';
  const textRemark = needsLeave && [...remarksBeside(task, progress.outputs)].join('\n\n');
  const { message } = execution;
  // True of this step alone, it would deny what the steps before it have done.
  const told =
    message && hasApprovedOutput(progress) ? message.replace(/ No changes were made\.$/, '') : message;
  return {
    ...lastPicture(taskPlan, progress.outputs),
    ...endedAt({ ...execution, message: [found, told].filter(Boolean).join('\n\n') }, progress, id),
    taskPlan,
    pendingTask: { ...kept, action: 'task_plan', pendingStep },
    ...(needsLeave && { taskPlanContinuation: { ...kept, pendingStep } }),
    ...(textRemark && { textRemark }),
  };
}

/**
 * The plan with the new time of an invitation, which may have moved by what was read for it. The old one must not stand
 * beside it.
 */
function withNewTime(taskPlan: TaskPlan, id: string, task?: TaskInputs | null): TaskPlan {
  const steps = taskPlan.steps.map((step) => {
    if (step.id !== id || !step.input.isReadAnew) return step;
    return {
      ...step,
      input: { ...step.input, ...pick(membersOf(task), ['startsAt', 'overlaps', 'isReadAnew']) },
    };
  });
  return { ...taskPlan, steps };
}

function missingOutput({ capability }: TaskPlanStep): TaskExecution {
  const message = 'An earlier step did not find what the next one needs, so I stopped there.';
  return { ok: false, action: capability, reason: 'step_output_missing', message };
}

function refusedPlan(reason: string): TaskExecution {
  return {
    ok: false,
    action: 'task_plan',
    reason: 'invalid_task_plan',
    technicalError: reason,
    retryable: true,
    message: 'I couldn’t work out the steps for this. Try again, or ask for one thing at a time.',
  };
}
