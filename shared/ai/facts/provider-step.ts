/** What a guide reads of the context in which a connected app is worked with. The rest is shown to the model as it is. */
export interface ProviderStepContext {
  readonly userRequest: string;
  readonly plannerFeedback: { readonly kind: string } | null;
  /** Whether the choices are shown to the person, and why the last answer was refused: no model need know. */
  readonly inputChoicesRendered: boolean;
  readonly completionFeedback?: object;
  /** Whether the person changes what waits, and doesn't ask for something beside it. */
  readonly takesPlace: boolean;
  readonly prerequisiteTools: readonly string[];
  readonly resourceDiscovery: { readonly complete: boolean; readonly requiredTool: string | null };
}
