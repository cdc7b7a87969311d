/** The panel beside a task in which its agent tells of itself and is set up. */
export interface AgentPreferencesFeature {
  render(brief: unknown): void;
  setStatus(text: string, options?: { readonly busy?: boolean }): void;
}
