import type { ExecutionScopeEntry } from '../tasks/task-session.ts';

export type ExecutionChannel = 'workspace' | 'assistant';

/** One live turn per task and channel: a newer one ends the one before it. */
export interface ExecutionScopes {
  start(
    taskId: string,
    channel?: ExecutionChannel,
    metadata?: { readonly turnId?: string },
  ): ExecutionScopeEntry;
  current(taskId: string | null | undefined, channel?: ExecutionChannel): ExecutionScopeEntry | null;
  isCurrent(entry: ExecutionScopeEntry | null | undefined): boolean;
  finish(entry: ExecutionScopeEntry | null | undefined): boolean;
  abort(taskId: string | null | undefined, channel?: ExecutionChannel, reason?: unknown): boolean;
  /** The user's own stop, which alone ends a turn as stopped. */
  cancel(taskId: string | null | undefined, channel?: ExecutionChannel, reason?: unknown): boolean;
  abortTask(taskId: string, reason?: unknown): boolean;
}

export interface TaskExecutionScopesGlobal {
  readonly TaskExecutionScopes: new () => ExecutionScopes;
}
