import type { ReportedTodoStatus, TodoRecord } from '#shared/home/contract.ts';
import type { TextOfTodo } from '#shared/tasks/unsent-text.ts';

/** What the page does when the user acts on the work queue. */
export interface TodoHandlers {
  run(todo: TodoRecord): unknown;
  /** Shows its result or its progress. */
  view(todo: TodoRecord): unknown;
  openTasksPage(): unknown;
  startTask(): unknown;
  /** False while dictation still writes into the field; otherwise it is ended. */
  finishDictation(field: HTMLElement): boolean;
}

/** The work queue, as the Tasks page, Home's card, the toolbar and the sidebar show it. */
export interface TodosFeature {
  configure(handlers: TodoHandlers): void;
  refresh(): Promise<void>;
  /** What the person has added and the runtime has yet to answer. */
  adding(): readonly TextOfTodo[];
  subscribe(listener: () => void): () => void;
  /** Whether a to-do that an earlier page was adding is in the list. */
  wasAdded(todo: TextOfTodo): Promise<boolean>;
  /** Tells the runtime how the work on a to-do stands. Fails when it refuses. */
  report(
    id: string,
    status: ReportedTodoStatus,
    details?: { readonly taskHistoryId?: string; readonly error?: string },
  ): Promise<TodoRecord>;
}

export interface ToolbarSearchFeature {
  configure(handlers: { onSubmit(text: string): unknown }): void;
}

/** The Activity log of Preferences. */
export interface ActivityLogFeature {
  /** Loads the list anew. */
  show(): Promise<void>;
  /** In whichever window or tab the person has done it. */
  onCleared(listener: () => void): void;
}
