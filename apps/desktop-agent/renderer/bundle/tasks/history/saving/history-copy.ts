import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { HistoryPresentation } from '../../../../contracts/tasks/conversation/task-history-persistence.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';

/** A task with this result, of which a page may hold more than the runtime gave it. */
export function withResult(snapshot: TaskTabSnapshot, result: TaskResult | null): TaskTabSnapshot {
  return { ...snapshot, result: result as TaskTabSnapshot['result'] };
}

export function resultOf({ result }: TaskTabSnapshot): TaskResult | null {
  return (result as TaskResult | null | undefined) ?? null;
}

/** A task as it may leave the page: to the runtime and to other windows. */
export function historyCopy(
  snapshot: TaskTabSnapshot,
  historySafeResult: HistoryPresentation['historySafeResult'],
): TaskTabSnapshot {
  const result = resultOf(snapshot);
  return result ? withResult(snapshot, historySafeResult(result)) : snapshot;
}
