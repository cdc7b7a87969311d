import type { JobSearchChatRequest } from '#shared/jobs/job-search.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskPresentationContract } from '#shared/turns/history.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { TaskInputOptions } from './answers/task-input.ts';
import type { TaskInteractions } from './conversation/task-interaction.ts';
import type { TaskOutput } from './conversation/task-output.ts';
import type { TaskProgressController } from './task-progress.ts';
import type { TaskPresentationFlags } from './task-session.ts';
import type { LocalTurnContext, TaskResult } from './task-turn.ts';

/** As much of an execution as the page may have got. */
export type Execution = Partial<TaskExecution> | null | undefined;

export interface TaskViewOperations
  extends Pick<
    TaskProgressController,
    | 'setDuration'
    | 'durationMsFromResult'
    | 'renderLiveExecutionProgress'
    | 'startWorkingActivity'
    | 'stopWorkingActivity'
    | 'renderWorkingActivity'
  > {
  /** The pill beside the title; no class shows it at rest. */
  setTaskState(text: string, className?: string): void;
  setTaskPresentation(flags: Partial<TaskPresentationFlags>): boolean;
  syncTaskPresentation(): void;
  setTaskRoute(route: string): void;
  taskRouteForResult(result: TaskResult): string;
  /** `givesWay`: nobody has asked for it, so whoever is just opening another tab gets that. */
  showHistoryTaskChrome(
    title: string,
    options?: { readonly givesWay?: boolean },
  ): Promise<boolean> | undefined;
  closeHistoryTaskChrome(): void;
  /** Gives the keyboard to where the person was typing in this task. False when no field there takes it. */
  goOnTyping(): boolean;
  resetViewportPosition(): void;
  rememberViewportPosition(): void;
  taskViewportScroller(): Element | null;
  resizeHomeComposer(): void;
  resizeFollowupComposer(): void;
  setPrimaryNavigation(destination: string): void;
  setTodoQueueCollapsed(collapsed: boolean): void;
  setTaskSwitcherVisible(visible: boolean): void;
  renderPlan(steps: readonly PlanStep[], options?: { readonly status?: string }): void;
  shownPlanSteps(): readonly PlanStep[];
  renderPerformedSteps(result: TaskResult | null, state?: string): void;
  renderObservations(result: TaskResult): void;
  renderJobSearchChat(state: unknown, status?: string): void;
  syncTaskInputPresentation(options?: TaskInputOptions): void;
}

export interface TaskLifecycleOperations extends TaskInteractions {
  captureTaskOutput(taskId?: string | null): TaskOutput | null;
  drainQueuedFollowUps(taskId?: string | null): boolean;
  setCurrentTaskPresentation(contract: TaskPresentationContract | null): void;
  taskPresentationContract(
    result: TaskResult | null,
    saved?: TaskPresentationContract | null,
  ): TaskPresentationContract | null;
  currentTaskPresentationContract(result?: TaskResult | null): TaskPresentationContract | null;
}

/** Agents that answer a task's messages without the runtime's agent turn, by what they work on. */
export interface LocalAgentOperations {
  readonly jobSearch?: LocalAgentTurn<JobSearchChatRequest>;
  readonly formAssistance?: LocalAgentTurn<{ readonly execution: Execution }>;
  readonly writing?: LocalAgentTurn<{ readonly execution: Execution }>;
  readonly cookieControls?: LocalAgentTurn<{ readonly message: string }>;
  readonly personalAgentDraft?: LocalAgentTurn<{ readonly message: string; readonly draftId: string }>;
}

export type LocalAgentTurn<Request> = (
  request: Request,
  signal: AbortSignal,
  context: LocalTurnContext,
) => TaskResult | Promise<TaskResult>;
