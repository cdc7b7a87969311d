import type { PlanStep } from '#shared/turns/result.ts';
import type { WorkingActivityModel } from './answers/result-features.ts';
import type { TaskSessionState } from './task-session.ts';
import type { TaskResult } from './task-turn.ts';

/** Status, title and detail of one thing that the agent does. */
export type ActivityRow = readonly [status: string, title: string, detail?: string];

export interface ActivityOptions {
  readonly compact?: boolean;
  readonly heading?: string;
}

export interface TaskProgressController {
  /** 0 when nobody measured it. */
  durationMsFromResult(result: TaskResult): number;
  renderLiveExecutionProgress(progress: unknown): void;
  renderWorkingActivity(rows: readonly ActivityRow[], options?: ActivityOptions): void;
  setDuration(ms?: number): void;
  startWorkingActivity(rows: readonly ActivityRow[], options?: ActivityOptions): void;
  stopWorkingActivity(): void;
  dispose(): void;
}

export interface TaskProgressSources {
  readonly runtime: {
    readonly beginLiveProgress: () => void;
    readonly isWorking: () => boolean;
    readonly setInterval: (callback: () => void, delay: number) => unknown;
    readonly clearInterval: (timer: unknown) => void;
  };
  readonly task: Pick<TaskSessionState, 'patch' | 'snapshot'>;
  readonly view: {
    readonly renderDuration: (ms?: number) => void;
    readonly renderPlan: (steps: readonly PlanStep[], options?: { readonly status?: string }) => void;
    /** True when the conversation shows the activity itself. */
    readonly renderInlineActivity: (row?: ActivityRow) => boolean;
    readonly renderWorkingActivity: (model: WorkingActivityModel | null) => void;
    readonly updateBrowserStatus: (row?: ActivityRow) => void;
  };
}

export interface TaskProgressFeature {
  createController(sources: TaskProgressSources): TaskProgressController;
}
