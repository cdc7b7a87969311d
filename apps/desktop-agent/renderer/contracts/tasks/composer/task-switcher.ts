import type { TaskHistorySummary } from '#shared/turns/history.ts';
import type { ApiRequest } from '../../globals/api.ts';
import type { TaskPrivacy } from '../../globals/task-privacy.ts';
import type { WorkspaceState } from '../../globals/workspace-state.ts';
import type { SurfaceControlState } from '../../surface-state.ts';
import type { TaskPhase } from '../task-session.ts';

export interface TaskSwitcherRow {
  readonly id: string;
  readonly title: string;
  readonly status: string;
  /** Empty when it is not known. */
  readonly time: string;
  readonly statusClass: 'is-working' | 'is-waiting' | 'is-blocked' | 'is-complete';
  readonly showStatusDot: boolean;
  /** The task that is open now. */
  readonly current: boolean;
}

export type CurrentRowStatus = Pick<TaskSwitcherRow, 'status' | 'statusClass' | 'showStatusDot'>;

export interface TaskSwitcherList {
  readonly items?: readonly TaskSwitcherRow[];
  readonly emptyMessage?: string;
}

/** The list of recent tasks. */
export interface TaskSwitcherFeature {
  setVisible(isVisible: boolean): void;
  isVisible(): boolean;
  configure(handlers: { readonly onSelect?: (taskId: string, event: MouseEvent) => void }): void;
  render(list: TaskSwitcherList): void;
  updateCurrent(status: CurrentRowStatus): void;
}

export interface TaskSwitcherChromeHandlers {
  readonly onExpand?: () => void;
  readonly onToggleSearch?: () => void;
  readonly onNewTask?: () => void;
  readonly onCollapse?: () => void;
  readonly onSearch?: (query: string) => void;
}

/** The header above the list, and the button that opens it. */
export interface TaskSwitcherChromeFeature {
  configureState(workspace: WorkspaceState | null): void;
  configure(handlers: TaskSwitcherChromeHandlers): void;
  setCollapsed(isCollapsed: boolean): void;
  resetSearch(): void;
  getQuery(): string;
}

/** A saved task, or what stands for the one on screen until it is saved. */
export type SwitcherTask = Pick<TaskHistorySummary, 'id'> &
  Partial<Omit<TaskHistorySummary, 'status'>> & {
    readonly status?: string;
    readonly result?: unknown;
  };

export interface TaskSwitcherSources {
  readonly task: {
    /** The state of the pill in the task's header. */
    getStatus(): SurfaceControlState;
    getTitle(): unknown;
    getCurrentId(): string | null;
    getDraftOpen(): boolean;
    getInitialCommand(): string;
    getCommand(): string;
    /** Milliseconds since the epoch; 0 without a task. */
    getStartedAt(): number;
    getActionCommands(): Readonly<Record<string, string | undefined>>;
    getPhaseSnapshot(taskId: string): Pick<TaskPhase, 'phase' | 'resultStatus' | 'pending'>;
    /** Whether a follow-up waits for the person to come back to the task. */
    hasFollowUp(taskId: string): boolean;
    /** Whether something that the task proposed waits for the person, whatever was said since. */
    hasProposal(taskId: string): boolean;
    readonly privacy: Pick<TaskPrivacy, 'isCurrent'>;
  };
  readonly shell: { readonly state: WorkspaceState };
  readonly history: { getQuery(): string; readonly request: ApiRequest; close(): void };
  readonly view: Pick<TaskSwitcherFeature, 'render' | 'updateCurrent'> & {
    setVisible(isVisible: boolean): void;
    setCollapsed(isCollapsed: boolean): void;
    isDefaultHome(): boolean;
  };
  readonly format: {
    redact(text: string): string;
    /** The service whose sign-in a result waits for, if any. */
    authenticationService(result: unknown): unknown;
    failureStatus(result: unknown): string;
    historyTime(time: string | number | Date): string;
    titleFromCommand(command: string): string;
  };
}

export interface TaskSwitcherController {
  dispose(): void;
  displayTaskCommand(task: SwitcherTask): string;
  displayTaskTitle(task: SwitcherTask): string;
  taskListTitle(task: SwitcherTask): string;
  renderFilteredTaskHistory(): void;
  refreshTaskSwitcher(options?: {
    readonly isCurrent?: () => boolean;
    readonly collapseOnHome?: boolean;
  }): Promise<void>;
  updateCurrentTaskSwitcherItem(): void;
  getTaskSwitcherHistoryItems(): readonly SwitcherTask[];
}

/** Decides when the recent tasks are shown and what their rows say. */
export interface TaskSwitcherControllerFeature {
  init(sources: TaskSwitcherSources): TaskSwitcherController;
}
