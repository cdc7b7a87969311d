import {
  isOneOf,
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  pick,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import { GIVEN_BY_STEPS, readStepOutput, type StepOutput } from '#shared/tasks/step-output.ts';
import { type TaskPlan, type TaskPlanStep, validateTaskPlan } from '#shared/tasks/task-plan.ts';
import { referencedTaskPlanStepIds, resolveTaskPlanReferences } from '#shared/tasks/task-plan-references.ts';
import {
  ACTION_DEFINITIONS,
  isReadByOthers,
  PLANNABLE_ACTION_IDS,
} from '#shared/turns/action-definitions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { type PlannedTask, parsePlannedGoal, parsePlannedTask, type TaskInputs } from '#shared/turns/plan.ts';
import { barrierDependencies, runDependencySteps } from '../../../execution/dependency-steps.ts';
import { throwIfRequestCancelled } from '../../../execution/request-cancellation.ts';
import { wordsForOthers } from '../../../planner/text-for-others.ts';
import {
  completedTaskPlanPresentation,
  foundText,
  remarksIn,
  retainedProviderPresentation,
  withFoundTold,
} from '../../answers/provider-presentation.ts';
import { mergedTaskAnswerSources } from '../../answers/unverified-answer.ts';
import { staysOpen, waitsForUser } from '../../results/waiting-task.ts';
import { foundTextsFor } from './found-texts.ts';
import { leftOutNote, leftOutSteps } from './left-out-steps.ts';

/** A task of several steps, and how far it has come. */
export interface TaskPlanProgress {
  readonly taskPlan: TaskPlan;
  /** What finished steps gave, by their ids. */
  readonly outputs: JsonRecord;
  /** What an earlier plan of the same task found out. */
  readonly completedOutputs?: JsonRecord;
  /** What the user typed first. */
  readonly originalCommand: string;
  /** What the user has said of it since. It may change steps that have yet to begin. */
  readonly saidSince?: string[];
}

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

function lastOf({ steps }: TaskPlan, outputs: JsonRecord, name: keyof StepOutput) {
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

/** A task that waits, as it was kept. */
type Waiting = Unread<PlannedTask>;

/** How far a task had come when it stopped. Null for a record that is none. */
export function taskPlanProgress(record: unknown): TaskPlanProgress | null {
  const { taskPlan, outputs, completedOutputs, originalCommand, saidSince } = membersOf(record as Waiting);
  if (!isRecord(taskPlan)) return null;
  return {
    // It is checked as a whole before it runs.
    taskPlan: taskPlan as unknown as TaskPlan,
    outputs: membersOf(outputs),
    completedOutputs: membersOf(completedOutputs),
    originalCommand: textOf(originalCommand),
    ...(Array.isArray(saidSince) && { saidSince: saidSince.map(textOf) }),
  };
}

/**
 * How far a task has come once the step at which it had stopped is done. Null when that was no step of a longer task.
 */
export function progressAfter(continuation: unknown, execution: TaskExecution): TaskPlanProgress | null {
  const stopped = taskPlanProgress(continuation);
  const { id } = membersOf(membersOf(continuation as Waiting).pendingStep);
  if (!stopped || typeof id !== 'string') return null;
  return { ...stopped, outputs: { ...stopped.outputs, [id]: stepOutput(execution) } };
}

/** Whether a task has changed something already. */
export function hasApprovedOutput(record: unknown): boolean {
  const { taskPlan, outputs = {} } = taskPlanProgress(record) ?? {};
  return listOf(taskPlan?.steps).some((step) => {
    const { id, approvalRequired } = membersOf(step);
    return approvalRequired === true && Object.hasOwn(outputs, textOf(id));
  });
}

/** What later steps may refer to, and what the user is shown in the end. */
function stepOutput(execution: TaskExecution): StepOutput {
  const { message, url, title, sources = [], output, path, bytes } = execution;
  const presentation = retainedProviderPresentation(execution);
  const read = textRead(execution);
  return {
    message: read || message,
    ...(url && { url }),
    ...(title && { title }),
    ...(sources.length > 0 && { sources }),
    ...(isRecord(output) ? output : output !== undefined && { output }),
    // An output comes from outside, and names no picture or file of ours.
    generatedImage: execution.generatedImage,
    writtenFile: bytes === undefined ? undefined : { path, bytes },
    isTold: undefined,
    ...((presentation || read) && { resultPresentation: { ...presentation, message } }),
  };
}

/** The text that a step has read. It tells the user only that it did, but the steps after it want the text. */
function textRead({ action, output }: TaskExecution): string {
  if (!isOneOf(action, ['read_page_content', 'read_google_doc'])) return '';
  const { text, content } = readStepOutput(output);
  return textOf(text) || textOf(content);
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
  const textRemark = needsLeave && [...remarksIn(progress.outputs)].join('\n\n');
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

/**
 * What came of a task that ends with a failed step: it tells what was found and what is left out.
 */
export function endedAt(execution: TaskExecution, progress: TaskPlanProgress, id: unknown): TaskExecution {
  if (execution.ok || staysOpen(execution)) return execution;
  const { taskPlan, outputs } = progress;
  const found = foundText(taskPlan, outputs);
  const message = [found, execution.message, leftOutNote(leftOutSteps(progress, id))]
    .filter(Boolean)
    .join('\n\n');
  return { ...execution, message };
}

/** What a task has found out before the step at which it waits, and nobody has been told yet. */
export function foundNote(task: unknown): string {
  const progress = taskPlanProgress(task);
  return progress ? foundText(progress.taskPlan, progress.outputs) : '';
}

/**
 * What a task has found out so far, and what follows on the step at which it waits. Empty for a task that has no other
 * steps.
 */
export function restNote(task: unknown, isStepDone = false): string {
  const progress = taskPlanProgress(task);
  if (!progress) return '';
  const { id } = membersOf(membersOf(task as Waiting).pendingStep);
  const left = leftOutSteps(progress, id);
  // Behind a step that is done the next one may have begun, but none that the person has to approve.
  const mayHaveBegun = isStepDone && left.some(({ approvalRequired }) => !approvalRequired);
  const leftOut = leftOutNote(left, mayHaveBegun);
  // Below a failed step the page says how to go on. Nothing does below what this is added to.
  const advice = mayHaveBegun ? 'Check before you ask for it again.' : 'Ask again for what you still want.';
  return [foundNote(task), leftOut && `${leftOut} ${advice}`].filter(Boolean).join('\n\n');
}

/** A step's input with what other steps gave it. Null when one of them did not give what it needs. */
async function resolvedInput(step: TaskPlanStep, outputs: JsonRecord, completedOutputs: JsonRecord) {
  const found = await foundTextsFor(step.capability, outputs);
  const completed = await foundTextsFor(step.capability, completedOutputs);
  try {
    const input = membersOf(resolveTaskPlanReferences(step.input, found, completed));
    return {
      ...input,
      ...informedDescription(step, input, found),
      ...sourceOfInvitation(step, input, found),
      ...addressFound(step, input),
    };
  } catch {
    return null;
  }
}

/**
 * The address in the answer of an earlier step. Asked for one alone, many models and apps say "Marta's email
 * address is marta@example.com."
 */
function addressFound({ capability, input: planned }: TaskPlanStep, { recipient }: TaskInputs): TaskInputs {
  const isFound = capability === 'send_email' && referencedTaskPlanStepIds(planned.recipient).length === 1;
  if (!isFound) return {};
  const words = textOf(recipient).split(/[\s<>()[\],;:"“”„*`]+/);
  const found = words
    .filter((word) => word.includes('@'))
    .map((word) => word.replace(/^['‘]|['’.!?]+$/g, ''));
  const [address, ...others] = new Set(found);
  return address && others.length === 0 ? { recipient: address } : {};
}

/**
 * The description with what the step needs and doesn't refer to: whoever works by a description knows only what it
 * says.
 */
function informedDescription(step: TaskPlanStep, input: TaskInputs, outputs: JsonRecord): TaskInputs {
  const description = textOf(input.description);
  // An answer gets all that was found, and guests read what was written for them.
  if (!description || step.capability === 'direct_answer' || isReadByOthers(step.capability)) return {};
  const referred = referencedTaskPlanStepIds(step.input);
  const found = step.dependsOn
    .filter((id) => !referred.includes(id))
    .map((id) => textOf(readStepOutput(outputs[id]).message))
    // A step that had to wait comes back with them.
    .filter((message) => message && !description.includes(message));
  return found.length > 0 ? { description: [description, GIVEN_BY_STEPS, ...found].join('\n\n') } : {};
}

/** Where an invitation finds what it lacks, such as the guests in who wrote to whom in a mail. */
function sourceOfInvitation(
  { capability, dependsOn }: TaskPlanStep,
  input: TaskInputs,
  outputs: JsonRecord,
): TaskInputs {
  if (capability !== 'send_calendar_invite' || input.source) return {};
  const found = dependsOn.map((id) => readStepOutput(outputs[id])).filter(({ message }) => textOf(message));
  if (found.length === 0) return {};
  const headers = pick(found.find(({ metadata }) => metadata) ?? {}, ['title', 'metadata']);
  const source: UnreadMembers<WrittenSource> = {
    ...headers,
    content: found.map(({ message }) => message).join('\n\n'),
  };
  return { source };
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
