import type { TaskResult } from '../tasks/task-turn.ts';

/** The user's to-dos, as far as tasks work on them. */
export interface TodoOperations {
  /** Shows in the toolbar how many are open. */
  showOpenCount(): void;
  updateExecutionState(
    todoId: string,
    status: string,
    options?: { readonly taskHistoryId?: string; readonly refresh?: boolean },
  ): Promise<unknown>;
  syncOwnedFromResult(result: TaskResult, todoId: string, taskId: string): Promise<unknown>;
}

/** What moves to Home and back must tell the sidebar. */
export interface SidebarOperations {
  isCollapsed(): boolean;
  /** Whether something else than the user has collapsed it for now. */
  hasAutoCollapseReason(reason: string): boolean;
  /** Makes it the user's own choice. */
  keepCollapsed(): void;
  releaseFromAssistant(): void;
  setAutoCollapse(reason: 'recent-tasks' | 'browser-assistant', active: boolean): void;
  /** Whether a saved app or a utility of the sidebar keeps the page of this address loaded. */
  backgroundRetentionFor(url: string): 'saved-app' | 'utility' | undefined;
}
