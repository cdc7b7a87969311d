/*
 * Declares a controller that answers whether a task is private, for the current one or by id,
 * built from a draft, an element and a task lookup.
 */
import type { PrivateDraft } from '../tasks/composer/task-starter.ts';

/** Whether the task on screen leaves anything behind. */
export interface TaskPrivacy extends PrivateDraft {
  isCurrent(): boolean;
  isTaskPrivate(taskId: string | null | undefined): boolean;
  setCurrent(enabled: unknown): boolean;
}

export interface TaskPrivacySources {
  readonly draft: PrivateDraft;
  readonly app: Element | null;
  /**
   * A function, so the task can be looked up at each question; null means that there is none.
   */
  readonly currentTaskId: () => string | null;
}

export interface TaskPrivacyGlobal {
  createTaskPrivacyController(sources: TaskPrivacySources): TaskPrivacy;
}
