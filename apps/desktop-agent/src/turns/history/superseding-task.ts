import { textOf } from '#shared/checks.ts';
import type { TaskHistorySummary } from '#shared/turns/history.ts';
import type { ListedTask } from './listed-tasks.ts';

/**
 * The task that stands in the list in place of this one. Earlier versions asked the user to teach them what the agent
 * now does by itself: a later task of the same words that did it takes the place of the one that asked.
 */
export function supersedingTypedTask(
  { summary, kind }: ListedTask,
  tasks: readonly ListedTask[],
): ListedTask | null {
  const command = kind === 'teaching' && normalizedCommand(summary);
  if (!command) return null;
  const successors = tasks.filter(
    (other) =>
      other.kind === 'typed' &&
      other.summary.id !== summary.id &&
      normalizedCommand(other.summary) === command &&
      updatedAt(other.summary) > updatedAt(summary),
  );
  return successors.sort((one, other) => byNewest(one.summary, other.summary))[0] ?? null;
}

export function byNewest(one: TaskHistorySummary, other: TaskHistorySummary): number {
  if (updatedAt(one) === updatedAt(other)) return 0;
  return updatedAt(one) > updatedAt(other) ? -1 : 1;
}

const normalizedCommand = ({ command }: TaskHistorySummary) =>
  textOf(command).trim().toLowerCase().replace(/\s+/g, ' ');

const updatedAt = (task: TaskHistorySummary) => textOf(task.updatedAt);
