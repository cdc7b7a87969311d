import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { HistoryPresentation } from '../../../../contracts/tasks/conversation/task-history-persistence.ts';

/** A task as it may leave the page: to the runtime and to other windows. */
export function historyCopy(
  snapshot: TaskTabSnapshot,
  historySafeResult: HistoryPresentation['historySafeResult'],
): TaskTabSnapshot {
  const { result } = snapshot;
  return result ? { ...snapshot, result: historySafeResult(result) } : snapshot;
}
