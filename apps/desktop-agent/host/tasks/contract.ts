import type { ShellWindow } from '#shell/types/index.ts';

/** Which window shows a task and which runs it. */
export interface Tasks {
  /** Its tab moves to another window: the one that shows it next runs it. */
  unassign(taskId: string): void;
  /** Such a window must stay open. */
  executesForAnotherWindow(window: ShellWindow): boolean;
  /** Settles when all pages of ours have saved what was typed into them. */
  takeLastKeys(): Promise<unknown>;
}
