import type { SavedMessage, TaskHistoryEntry, TaskPresentationContract } from '#shared/turns/history.ts';
import type { TaskTabCollection, TaskTabSnapshot } from '../../globals/task-tabs.ts';
import type { TaskSessionState } from '../task-session.ts';
import type { TaskResult } from '../task-turn.ts';

/** What a task waits on, as it can be asked again later: a question, an approval… */
export interface PendingInteraction {
  readonly type: string;
  readonly [member: string]: unknown;
}

export interface HistoryPresentation {
  redact(text: unknown): string;
  /** What the header calls the task on screen. */
  title(): string;
  titleFromCommand(command: string): string;
  conversationWithResult(result: TaskResult): SavedMessage[];
  currentConversation(): SavedMessage[];
  pendingInteraction(taskId: string): PendingInteraction | null;
  currentTaskPresentation(result: TaskResult): TaskPresentationContract | null;
  historySafeResult(result: TaskResult | null | undefined): TaskResult | null;
}

export interface HistoryStorage {
  save(entry: TaskTabSnapshot): Promise<TaskHistoryEntry | null>;
  /** Tells the other windows. */
  publish(taskId: string, state: { readonly snapshot: TaskTabSnapshot }): Promise<unknown> | undefined;
  selectLastWorkspaceTask(taskId: string): void;
}

export interface TaskHistoryPersistenceSources {
  readonly session: {
    snapshot: TaskSessionState['snapshot'];
    isCurrentPrivate(): boolean;
    isTaskPrivate(taskId: string): boolean;
  };
  readonly taskTabs: Pick<TaskTabCollection, 'get' | 'setSnapshot'>;
  readonly presentation: HistoryPresentation;
  readonly storage: HistoryStorage;
  readonly clock: { now(): number };
}

export interface TaskHistoryPersistence {
  /** Null when nothing was saved: without a task, for a private one, or when the runtime refused. */
  saveCurrentTaskHistory(result: TaskResult): Promise<TaskHistoryEntry | null>;
  savePendingTaskInteraction(taskId: string, interaction: PendingInteraction | null): Promise<void>;
}

export interface TaskHistoryPersistenceFeature {
  create(sources: TaskHistoryPersistenceSources): TaskHistoryPersistence;
}
