// How far a task of several steps has come, and what the person is told of that.
import {
  isOneOf,
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
} from '#shared/checks.ts';
import { readStepOutput, type StepOutput } from '#shared/tasks/step-output.ts';
import type { TaskPlan } from '#shared/tasks/task-plan.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import { foundText, retainedProviderPresentation } from '../../answers/provider-presentation.ts';
import { staysOpen } from '../../results/waiting-task.ts';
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
export function stepOutput(execution: TaskExecution): StepOutput {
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
