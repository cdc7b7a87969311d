/** The statuses that a page may report; the other two come from preparing groundwork. */
export const REPORTED_TODO_STATUSES = ['pending', 'running', 'needs_input', 'done', 'failed'] as const;

export type ReportedTodoStatus = (typeof REPORTED_TODO_STATUSES)[number];
export type TodoStatus = ReportedTodoStatus | 'preparing' | 'ready';

/** A task that the user hands over now or later. */
export interface TodoRecord {
  readonly id: string;
  readonly title: string;
  readonly notes: string;
  /** YYYY-MM-DD. */
  readonly dueDate: string | null;
  readonly status: TodoStatus;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** The brief of the hosted service, as it came. */
  readonly groundwork: unknown;
  readonly lastPreparedAt: string | null;
  readonly error: string | null;
  readonly preparation?: {
    readonly source: unknown;
    readonly model: unknown;
    readonly query: null;
    readonly searchContext: null;
  };
  readonly startedAt?: string;
  readonly completedAt?: string | null;
  /** The conversation that worked on it. */
  readonly taskHistoryId?: string | null;
  /** Set when it follows the run of a workflow. */
  readonly workflowId?: string;
  readonly workflowRunId?: string;
}

export type TodoPatch = Partial<Omit<TodoRecord, 'id' | 'updatedAt'>>;

export interface TodoActivityEntry {
  readonly id: string;
  readonly type:
    | 'added'
    | 'deleted'
    | 'completed'
    | 'reopened'
    | 'started'
    | 'stopped'
    | 'interrupted'
    | 'needs_input'
    | 'preparing'
    | 'prepared'
    | 'blocked';
  readonly todoId: string;
  readonly title: string;
  readonly detail: string;
  readonly at: string;
  /** The UTC day of `at`. */
  readonly date: string;
}
