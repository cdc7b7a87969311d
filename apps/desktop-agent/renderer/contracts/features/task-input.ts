/** Questions that a task asks in a card of its own. */
export interface TaskInputFeature {
  /** The question that waits for the user, without what was typed into it. */
  describe(taskId: string): object | null | undefined;
  /** Ends the question unanswered. */
  close(taskId: string): void;
  /** Offers a typed message as the answer; true when the question took it. */
  submitText(text: string, taskId?: string, userMessageId?: string): boolean | undefined;
  /** Draws the question of this task and of no other. */
  activate(taskId: string): void;
  deactivate(taskId?: string): void;
  /** Hears the task whose question came or went. */
  subscribe(listener: (taskId: string) => void): (() => void) | undefined;
}
