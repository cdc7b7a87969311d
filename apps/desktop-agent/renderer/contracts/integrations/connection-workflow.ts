/** Tells in a task of an automation that waits for a connection. */
export interface ConnectionWorkflowFeature {
  /** Null clears it. */
  render(pending: unknown): void;
}
