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

/** Where the user sets up what a run waits for. */
export interface ConnectionOperations {
  openIntegrations(options?: {
    readonly integration?: string;
    readonly runId?: string;
    readonly workflowName?: string;
  }): Promise<boolean>;
  openInlineJiraSetup(run: WorkflowRun): unknown;
}
