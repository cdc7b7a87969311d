import type { TaskBrowserContext, TaskHistoryEntry } from '#shared/turns/history.ts';
import type { ApiRequest } from '../../globals/api.ts';
import type { TaskTabSnapshot } from '../../globals/task-tabs.ts';
import type { TaskResult } from '../task-turn.ts';

export interface TaskOptionsHandlers {
  readonly onOpenNewTab?: (taskId: string) => void;
  readonly onFeedback?: (taskId: string) => void;
  /** Whether the menu of the task on screen is open. */
  readonly onCurrentMenuChange?: (open: boolean) => void;
}

export type TaskPageContext = Pick<TaskBrowserContext, 'url' | 'kind'>;

/** The menu of a saved task, and the rules by which tasks are saved. */
export interface TaskHistoryMenuFeature {
  /** The page that a task belongs to, if any. */
  pageContext(item: TaskTabSnapshot, fallbackUrl?: string): TaskPageContext | null;
  configure(handlers: TaskOptionsHandlers): void;
  /** Opens the menu of the task on screen; once more closes it. */
  open(task: { readonly id: string | null; readonly trigger: Element | null }): void;
  close(): void;
  isOpen(): boolean;
  dispose(): void;
  /** A copy without what must not be kept or is too large to keep. */
  historySafeResult(result: TaskResult): TaskResult;
  compactHistoryResult(value: unknown, depth?: number, limit?: number): unknown;
  /** Changes the value that it is given. */
  redactSensitiveWorkflowHistory(value: unknown): void;
  readLegacyTaskHistory(): unknown[];
  /**
   * One save of a task after the other, in the order of the calls. One that is refused is tried again: `whenSaved` also
   * hears when that succeeds.
   */
  saveTaskHistory(apiRequest: ApiRequest, task: object, whenSaved?: () => void): Promise<TaskHistoryEntry>;
  taskHistoryUnsaved(taskId: string): boolean;
  /** When the history is deleted: they must not come back. */
  forgetUnsavedTasks(): void;
  /** Hands tasks that an older version kept in the page to the runtime. */
  migrateLegacyTaskHistory(apiRequest: ApiRequest): Promise<void>;
}
