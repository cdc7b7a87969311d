/** Questions that a task asks in a card of its own. */
export interface TaskInputFeature {
  /** The question that waits for the user, without what was typed into it. */
  describe(taskId: string): object | null | undefined;
}
