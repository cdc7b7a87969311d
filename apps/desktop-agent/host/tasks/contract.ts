import type { ShellWindow } from '#shell/types/index.ts';

/** Which window shows a task and which runs it. */
export interface Tasks {
  /** Frees a task whose tab moves to another window: the one that shows it next runs it. */
  unassign(taskId: string): void;
  /** Whether the window runs a task that another one shows. It must stay open. */
  executesForAnotherWindow(window: ShellWindow): boolean;
  /** Settles when all pages of ours have saved what was typed into them. */
  takeLastKeys(): Promise<unknown>;
}
