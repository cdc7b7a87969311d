/** A suggestion picked on Home. It counts while the field still holds what the pick wrote there. */
export interface HomeChoice {
  /** An address, a search for the text, or the text as a task. */
  readonly kind: 'url' | 'search' | 'ask';
  readonly value: string;
}

export interface SavedAutomation {
  readonly id?: string;
  readonly [member: string]: unknown;
}

/** What the suggestions under a composer tell of the text about to be sent. Nothing without any. */
export interface ComposerAutocomplete {
  consumeHomeChoiceFor(field: HTMLElement | null): HomeChoice | null | undefined;
  selectedHomeChoice(): HomeChoice | null | undefined;
  resolveWorkflowForSubmission(
    field: HTMLElement | null,
    options?: { readonly allowUnprefixedExact?: boolean },
  ): Promise<SavedAutomation | null | undefined> | undefined;
  /** True when the key was for the suggestions. */
  handleComposerAutocompleteKeydown(event: KeyboardEvent): boolean | undefined;
  closeComposerAutocomplete(): void;
}
