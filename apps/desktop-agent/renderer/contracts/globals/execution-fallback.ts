import type { TaskResult } from '../tasks/task-turn.ts';

/** What lists and results say of tasks that did not succeed. */
export interface ExecutionFallbackGlobal {
  isUserStoppedResult(result: unknown): boolean;
  /** A few words; empty for a task that did succeed. */
  taskFailureStatus(result: TaskResult | null | undefined): string;
}
