/*
 * Describes a controller that shows how a task is getting on, and everything it is built from.
 * `createController` receives the clock and timers, the task's state and the drawing functions as
 * `sources`, so the controller can run without reaching for page globals. Callers then pass it
 * results, progress and activity items, and the `view` functions do the drawing.
 */
import type { PlanStep } from '#shared/turns/result.ts';
import type { TaskSessionState } from './task-session.ts';
import type { TaskResult } from './task-turn.ts';

export interface TaskProgressController {
  durationMsFromResult(result: TaskResult): number;
  renderLiveExecutionProgress(progress: unknown): void;
  renderWorkingActivity(items: readonly unknown[], options?: { readonly compact?: boolean }): void;
  /**
   * The number may be left out, and `renderDuration` accepts the same, so both sides have to
   * handle a duration that is not known.
   */
  setDuration(ms?: number): void;
  startWorkingActivity(items: readonly unknown[], options?: { readonly compact?: boolean }): void;
  stopWorkingActivity(): void;
  dispose(): void;
}

export interface TaskProgressSources {
  readonly runtime: {
    readonly beginLiveProgress: () => void;
    readonly isWorking: () => boolean;
    readonly now: () => number;
    readonly setInterval: (callback: () => void, delay: number) => unknown;
    /**
     * Takes back exactly what `setInterval` returned; the handle is `unknown`, so the controller
     * can store it but not look into it.
     */
    readonly clearInterval: (timer: unknown) => void;
  };
  /**
   * Narrowed to reading and patching: a controller that needs more of the task's state must have
   * this `Pick` widened first.
   */
  readonly task: Pick<TaskSessionState, 'patch' | 'snapshot'>;
  readonly view: {
    readonly renderDuration: (ms?: number) => void;
    readonly renderPlan: (steps: readonly PlanStep[], options?: { readonly status?: string }) => void;
    /** True when the conversation shows the activity itself. */
    readonly renderInlineActivity: (item?: readonly unknown[]) => boolean;
    readonly renderWorkingActivity: (model: unknown) => void;
    readonly updateBrowserStatus: (item?: readonly unknown[]) => void;
  };
}

export interface TaskProgressFeature {
  createController(sources: TaskProgressSources): TaskProgressController;
}
