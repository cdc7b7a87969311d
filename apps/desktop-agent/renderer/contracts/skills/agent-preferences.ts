/** The panel beside a task in which its agent tells of itself and is set up. */
export interface AgentPreferencesFeature {
  render(brief: unknown): void;
  clear(): void;
  setStatus(text: string, options?: { readonly busy?: boolean }): void;
}
