import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ObservableStore } from '../observable.ts';

/** Held by a launch that has no task yet. It is compared by identity and says nothing else. */
export type LaunchLease = object;

/** The task on screen, and the epochs by which work that waited learns that it was overtaken. */
export interface TaskSessionSnapshot {
  readonly currentTaskId: string | null;
  readonly preTaskLaunchLease: LaunchLease | null;
  readonly draftOpen: boolean;
  readonly taskRestoreEpoch: number;
  /** The first command, as it is shown. */
  readonly currentTaskInitialCommand: string;
  readonly workflowSaveSuggestionVisible: boolean;
  readonly restoringTaskHistory: boolean;
  /** Milliseconds since the epoch; 0 without a task. */
  readonly clientTaskStartedAt: number;
  readonly sessionEpoch: number;
  readonly currentTaskRevision: number;
  readonly currentTaskCommand: string;
  readonly currentExecution: Partial<TaskExecution> | null;
  readonly agentConversation: boolean;
  readonly liveExecutionActivity: readonly unknown[];
  /** Texts of the policy's action commands; each reads as absent once it has expired. */
  readonly actionCommands: Readonly<Record<string, string | undefined>>;
}

export interface TaskPresentationFlags {
  readonly awaitingLogin: boolean;
  readonly agentInputPending: boolean;
  readonly workflowTeaching: boolean;
  readonly directAnswer: boolean;
  readonly conversationalWait: boolean;
  readonly threadHistory: boolean;
}

/** The turn that holds one channel of a task. */
export interface ExecutionScopeEntry {
  readonly taskId: string;
  readonly channel: string;
  readonly turnId: string;
  /** True only after the user's own stop. */
  readonly lifecycle: { cancelRequested: boolean };
  readonly token: number;
  readonly controller: AbortController;
}

export interface WorkspaceTurn {
  readonly execution: ExecutionScopeEntry;
  cancelled: boolean;
  /** Stops following the answer; false when there was nothing to stop. */
  stopResponse: () => boolean;
}

export interface TaskSessionResources {
  readonly workspaceTurns: Map<string, WorkspaceTurn>;
  readonly streamedTaskIds: Set<string>;
  /** What stops each run of an automation that this page lets go on, with the task that shows it. */
  readonly automationRuns: Map<() => void, string>;
}

export interface TaskSelection {
  readonly taskId: string;
  readonly initialCommand: string;
  readonly startedAt: number;
  readonly lease?: LaunchLease | null;
  readonly sessionEpoch: number;
}

export interface TaskSessionState extends ObservableStore<TaskSessionSnapshot> {
  /** Null when the session or the launch has been overtaken; nothing has changed then. */
  beginSelectedTask(selection: TaskSelection): TaskSessionSnapshot | null;
  clearSelectedTask(): void;
  presentation(taskId?: string | null): TaskPresentationFlags;
  setPresentation(flags: Partial<TaskPresentationFlags>, taskId?: string | null): boolean;
  deletePresentation(taskId: string): void;
  suspendPresentation(taskId: string): void;
  resumePresentation(taskId: string): void;
  isPresentationSuspended(taskId: string): boolean;
  readonly resources: TaskSessionResources;
}

export interface PreTaskLaunch {
  /** Takes the launch over from whoever held it. */
  claimPreTaskLaunch(session: TaskSessionState): LaunchLease;
  isCurrentPreTaskLaunch(session: TaskSessionState, lease: LaunchLease | null | undefined): boolean;
  finishPreTaskLaunch(session: TaskSessionState, lease: LaunchLease | null | undefined): boolean;
}

export interface TaskPhase {
  readonly taskId: string;
  readonly phase: 'idle' | 'working' | 'needs_input' | 'complete';
  readonly resultStatus: string;
  readonly pending: boolean;
}

/** The elements of the task view that more than one part works on. */
export interface TaskViewHandles {
  readonly app: HTMLElement | null;
  readonly browserAddress: HTMLInputElement | null;
  readonly browserPanel: HTMLElement | null;
  readonly browserPanelTitle: HTMLElement | null;
  readonly messages: HTMLElement | null;
  readonly startInput: HTMLTextAreaElement | null;
  readonly statusEl: { textContent: string | null };
  readonly taskTitle: HTMLElement | null;
}
