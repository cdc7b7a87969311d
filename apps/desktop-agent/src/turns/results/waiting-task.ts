import { isOneOf, isRecord, textOf } from '#shared/checks.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask, PlannedTurn } from '#shared/turns/plan.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { currentAITaskId } from '../../hosted/ai/scope/task-scope.ts';
import { plannedAction } from '../../planner/planned-action.ts';

const WAITING_REASONS: readonly Reason[] = ['permission_required', 'provider_connection_required'];

/** Whether the user has to answer, sign in, connect or allow something before the work can go on. */
export function waitsForUser({ needsUserInput, needsLogin, reason }: TaskExecution): boolean {
  return needsUserInput === true || needsLogin === true || isOneOf(reason, WAITING_REASONS);
}

/**
 * Whether a task stays open at a step that is not done: it waits for the user, perhaps with only a part done. Nothing may
 * go on with what has perhaps happened already, even when the user is asked to look after it.
 */
export function staysOpen(execution: TaskExecution): boolean {
  return !execution.outcomeUnknown && (Boolean(execution.pendingTask) || waitsForUser(execution));
}

/** Whether the work goes on by itself once the user has signed in or connected something. */
export const waitsForSignIn = ({ needsLogin, reason }: Partial<TaskExecution>): boolean =>
  needsLogin === true || reason === 'provider_connection_required';

/** The task that waits for the user after an execution. */
export function pendingTaskForExecution(
  execution: TaskExecution | null,
  pendingTask: PendingTask | null,
): PendingTask | null {
  if (!execution) return pendingTask;
  const isDone = execution.ok && !waitsForUser(execution);
  // Nothing may go on with what has perhaps happened already.
  if (isDone || execution.outcomeUnknown) return null;
  if (isPendingTask(execution.pendingTask)) return execution.pendingTask;
  return execution.retryable === false ? null : pendingTask;
}

/** Keeps a task, so that the next message can complete it or go on with it. */
export function keepTask(task: PlannedTask, planned: PlannedTurn, message: string): PendingTask {
  const aiTaskId = currentAITaskId();
  return {
    ...(planned.goal && { goal: planned.goal }),
    ...task,
    action: task.action || plannedAction(planned),
    originalCommand: textOf(task.originalCommand) || message,
    ...(aiTaskId && { aiTaskId }),
  };
}

function isPendingTask(value: unknown): value is PendingTask {
  return isRecord(value) && typeof value.action === 'string';
}
