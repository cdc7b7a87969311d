import type { Execution } from '../tasks/operations.ts';

/** Widgets that show what a task has just read or done. */
export interface WidgetOperations {
  showMusicExecution(execution: Execution): void;
  showCalendarExecution(execution: Execution): void;
}
