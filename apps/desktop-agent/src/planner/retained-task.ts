import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { readStepOutput } from '#shared/tasks/step-output.ts';
import { parseTaskPlanInput, type TaskPlan, type TaskPlanStep } from '#shared/tasks/task-plan.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTask, PlannedTurn, TaskInputs } from '#shared/turns/plan.ts';

/** The task that waits until its app is connected. Once the app's tools were called for it, it is no longer free. */
export function connectionRecoveryTask(pending: PendingTask | null): PlannedTask | null {
  const task = retainedTask(pending);
  const isWaiting =
    task?.connectedProvider && task.connectionRequired && !task.providerSequence && task.service;
  if (!isWaiting) return null;
  return pending?.action !== 'task_plan' || waitingStep(pending) ? task : null;
}

/** The task that may go on at the app's website, once the user chose that. */
export function browserRecoveryTask(pending: PendingTask | null): PlannedTask | null {
  const recovered = connectionRecoveryTask(pending);
  if (recovered) return recovered;
  const task = retainedTask(pending);
  if (task?.action !== 'sandboxed_browser_steps' || task.providerRouteChoice !== 'browser') return null;
  if (pending?.action !== 'task_plan') return task;
  return waitingStep(pending)?.input?.providerRouteChoice === 'browser' ? task : null;
}

/** What waits: of a task of several steps the step that it stopped at. */
export function retainedTask(pending: PendingTask | null): PlannedTask | null {
  if (pending?.action !== 'task_plan') return pending;
  return pending.pendingStep?.task ?? null;
}

/** All that the user has said of a task since the first words, with the latest. That may be all of it in one text. */
export function wordsSince({ originalCommand, saidSince }: PlannedTask, latest: string): string[] {
  const before = saidSince ?? [];
  const said = latest === before.join('\n\n') ? before : [...before, latest];
  return [...new Set(said)].filter((words) => words !== originalCommand);
}

/** The task without what only its app needed. */
export function withoutApp({
  connectedProvider,
  connectionRequired,
  providerSequence,
  providerGoal,
  ...task
}: PlannedTask): PlannedTask {
  return task;
}

/** A task that an app left waiting, as the action that leads back to the app. */
export function resumableTask<Task extends PlannedTask>(task: Task): Task {
  const { action, pendingStep } = task;
  if (action === 'connected_provider_action')
    return { ...task, action: 'sandboxed_browser_steps' satisfies ActionName };
  if (!pendingStep?.task) return task;
  return { ...task, pendingStep: { ...pendingStep, task: resumableTask(pendingStep.task) } };
}

/** The step of the plan that a task of several steps stopped at. */
export function waitingStep({ taskPlan, pendingStep }: PendingTask): TaskPlanStep | null {
  return taskPlan?.steps.find((step) => step.id === pendingStep?.id) ?? null;
}

/** The plan of a task of several steps, with the waiting step as it is to run now. */
export function planWithWaitingStep(
  { taskPlan, pendingStep }: PendingTask,
  change: (input: TaskInputs) => Pick<TaskPlanStep, 'capability' | 'input'>,
): TaskPlan | undefined {
  if (!taskPlan) return undefined;
  const steps = taskPlan.steps.map((step) =>
    step.id === pendingStep?.id ? { ...step, ...change(parseTaskPlanInput(step.input) ?? {}) } : step,
  );
  return { ...taskPlan, steps };
}

/** A waiting task whose step the user has changed by hand. */
export function withStepInputs(pending: PendingTask, inputs: JsonRecord): PendingTask {
  const step = waitingStep(pending);
  if (pending.action !== 'task_plan' || !step) return { ...pending, ...inputs };
  const taskPlan = planWithWaitingStep(pending, (input) => ({
    capability: step.capability,
    input: { ...input, ...inputs },
  }));
  const task = { ...pending.pendingStep?.task, ...inputs };
  return { ...pending, taskPlan, pendingStep: { ...pending.pendingStep, task } };
}

/** The plan that goes on with a waiting task, as that task is now. Of a longer task only the waiting step changes. */
export function continuationPlan(
  pending: PendingTask,
  task: PlannedTask,
  goal: PlannedTurn['goal'],
): PlannedTurn | null {
  const plan = { status: 'ready', relationship: 'continue_pending' } as const;
  if (pending.action !== 'task_plan') return { ...plan, action: task.action, task, goal };
  if (!waitingStep(pending)) return null;
  const taskPlan = planWithWaitingStep(pending, ({ source: _, proposedCall: _before, ...input }) => ({
    capability: actionFrom(task.action),
    input: { ...input, ...task },
  }));
  const pendingStep = { ...pending.pendingStep, task };
  const outputs = withNewText(pending, task);
  const changed = { ...pending, taskPlan, pendingStep, ...(outputs && { outputs }) };
  return { ...plan, action: 'task_plan', task_plan: taskPlan, task: changed };
}

/** A plain text file has the words of an answer without the marks of its Markdown. */
const wordsIn = (text: unknown) =>
  textOf(text)
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/** What is changed in the text of a file is changed for the steps after it, too, which take the same text. */
function withNewText({ outputs, pendingStep }: PendingTask, { action, content }: TaskInputs) {
  const { content: before }: TaskInputs = pendingStep?.task ?? {};
  if (action !== 'create_workspace_file' || !content || !before || content === before) return outputs;
  const given = Object.entries(outputs ?? {}).map(([id, output]) => {
    const isSame = wordsIn(readStepOutput(output).message) === wordsIn(before);
    return [id, isSame ? { ...membersOf(output), message: content } : output];
  });
  return Object.fromEntries(given);
}
