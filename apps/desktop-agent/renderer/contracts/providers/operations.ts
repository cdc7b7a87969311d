import type { WorkflowRun } from '#shared/workflows/run.ts';
import type { Execution } from '../tasks/operations.ts';

/** Widgets that show what a task has just read or done. */
export interface WidgetOperations {
  showMusicExecution(execution: Execution): void;
  showCalendarExecution(execution: Execution): void;
}

export interface MusicOperations {
  playFromQuery(query: string): Promise<unknown>;
}

/** Where the user connects Jira for a run that waits for it. */
export interface InlineJiraSetup {
  openInlineJiraSetup(run: WorkflowRun): unknown;
}
