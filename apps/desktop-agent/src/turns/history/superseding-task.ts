import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';

/**
 * Earlier versions asked the user to teach them what the agent now does by itself. A later task of the same words
 * that did it stands in the place of the one that asked.
 */
export function supersedingTypedTask(
  task: TaskHistoryEntry,
  tasks: readonly TaskHistoryEntry[],
): TaskHistoryEntry | null {
  const command = normalizedCommand(task);
  if (!command || !isTeachingTask(task)) return null;
  const successors = tasks.filter(
    (other) =>
      other.id !== task.id &&
      normalizedCommand(other) === command &&
      updatedAt(other) > updatedAt(task) &&
      hasTypedResult(other),
  );
  return successors.sort(byNewest)[0] ?? null;
}

export function byNewest(one: TaskHistoryEntry, other: TaskHistoryEntry): number {
  if (updatedAt(one) === updatedAt(other)) return 0;
  return updatedAt(one) > updatedAt(other) ? -1 : 1;
}

export function isTeachingTask(task: TaskHistoryEntry): boolean {
  const { status, pendingTask, execution } = membersOf(task.result);
  return (
    status === 'needs_input' &&
    membersOf(pendingTask).action === 'user_steps' &&
    membersOf(execution).reason === 'workflow_recording_required'
  );
}

function hasTypedResult(task: TaskHistoryEntry): boolean {
  const { pendingTask, execution } = membersOf(task.result);
  const action = textOf(membersOf(pendingTask).action || membersOf(execution).action).trim();
  return !isOneOf(action, ['sandboxed_browser_steps', 'unsupported']) && actionDefinition(action) !== null;
}

const normalizedCommand = ({ command }: TaskHistoryEntry) =>
  textOf(command).trim().toLowerCase().replace(/\s+/g, ' ');

const updatedAt = (task: TaskHistoryEntry) => textOf(task.updatedAt);
