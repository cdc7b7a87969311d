/** The row that tells, beside one of Google's web apps, whether the agent may read it. */
export interface WorkspaceAskFeature {
  /** Follows the page beside which a conversation is open; the empty address for none. */
  update(url: string, isPrivate?: boolean): void;
  /** Shows the row in the task's conversation in place of the Ask panel. */
  project(onTaskChat: boolean): void;
  dispose(): void;
}
