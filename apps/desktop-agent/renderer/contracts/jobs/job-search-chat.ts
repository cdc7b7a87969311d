/** The guided conversation of the agent that looks for jobs. */
export interface JobSearchChatFeature {
  /** Null clears it. */
  render(state: unknown, options?: { readonly preservePreferences?: boolean }): void;
}
