/** A question as it can be asked again: secrets that were typed into it are left out. */
export interface TaskInputQuestion {
  readonly options?: object;
}

export interface TaskInputAnswer {
  /** False when the user closed the question. */
  readonly confirmed: boolean;
  readonly [member: string]: unknown;
}

/** Questions that a task asks in a card of its own. */
export interface TaskInputFeature {
  /** The question that waits for the user, without what was typed into it. */
  describe(taskId: string): TaskInputQuestion | null | undefined;
  /** Asks again what another window asks, or what was saved with the task. */
  restore(taskId: string, options: object, submit: (answer: TaskInputAnswer) => unknown): void;
  /** Hears, a moment after the last key, that what is typed into a question has changed. */
  bindDraftPersistence(save: (taskId: string) => Promise<unknown>): void;
  /** Ends the question unanswered. */
  close(taskId: string): void;
  /** Offers a typed message as the answer; true when the question took it. */
  submitText(text: string, taskId?: string, userMessageId?: string): boolean | undefined;
  /** Offers what was answered in another window; true when the question took it. */
  submitResult(result: unknown, taskId: string): boolean | undefined;
  /** Draws the question of this task and of no other. */
  activate(taskId: string): void;
  deactivate(taskId?: string): void;
  /** Hears the task whose question came or went. */
  subscribe(listener: (taskId: string) => void): (() => void) | undefined;
}
