import type { AssistantSuggestion } from '#shared/policy/suggestions/browser-assistant-suggestions.ts';
import type { ListedWorkflow } from '#shared/workflows/contract.ts';

/** What is known of the form on a page: that there is one, or that it is a job application. */
export type FormKind = 'form' | 'application' | 'applicationWithoutResume';

/** A suggestion under the empty panel. */
export type SuggestionChip =
  | (AssistantSuggestion & { readonly kind: 'page' | 'form' | 'application' })
  | { readonly kind: 'resumeUpload'; readonly label: string }
  | { readonly kind: 'workflow'; readonly label: string; readonly workflow: ListedWorkflow };

export interface SuggestedPage {
  readonly url: string;
  readonly title: string;
  readonly form?: FormKind | undefined;
}

/** Says what is suggested for a page. */
export interface SuggestionsControllerFeature {
  /** Loads the policy and the automations when they are due. Without a policy there are none. */
  browserAssistantSuggestionsForPage(page: SuggestedPage): Promise<readonly SuggestionChip[]>;
  /** The automations are read again when they are next needed. */
  forgetWorkflows(): void;
}

/** Gives why the chip could not do its work, in words for the user. */
export type ChipHandler = (chip: SuggestionChip, file?: File) => Promise<string | undefined>;

/** The row of chips. */
export interface SuggestionsFeature {
  render(chips: readonly SuggestionChip[], onSelect: ChipHandler): void;
}
