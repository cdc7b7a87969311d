import type { ListedWorkflow } from '#shared/workflows/contract.ts';
import type { WebsiteSuggestion } from '../../core/orvan-dialog.ts';
import type { ApiRequest } from '../../globals/api.ts';

/** A suggestion picked on Home. It counts while the field still holds what the pick wrote there. */
export interface HomeChoice {
  /** An address, a search for the text, or the text as a task. */
  readonly kind: 'url' | 'search' | 'ask';
  readonly value: string;
}

/** A saved workflow as it is launched; an agent's has the agent's id and further names. */
export interface SavedAutomation extends ListedWorkflow {
  readonly agentId?: string;
  readonly aliases?: readonly string[];
}

export type SuggestionKind = HomeChoice['kind'] | 'connector' | 'mcp' | 'agent' | 'workflow' | 'skill';

/** Something that a composer may suggest. */
export interface AutocompleteItem {
  readonly kind: SuggestionKind;
  readonly id: string;
  readonly label: string;
  readonly description: string;
  /** What the composer receives when it is chosen. */
  readonly value: string;
  /** Lower-case words by which it is found, besides its label. */
  readonly searchText?: string;
  /** When it was last used, in milliseconds. */
  readonly recentAt?: number;
  readonly workflow?: SavedAutomation | null;
  /** The sites for which a skill is made. */
  readonly domains?: readonly string[];
  readonly disabled?: boolean;
  /** One of the things that the text on Home may mean. */
  readonly homeIntent?: boolean;
  readonly icon?: 'chat';
  readonly iconUrl?: string | undefined;
}

export interface ShownSuggestions {
  readonly items: readonly AutocompleteItem[];
  /** The field that the list belongs to. */
  readonly anchor: HTMLElement;
  /** What is marked in labels and descriptions, in lower case. */
  readonly query: string;
  readonly onPoint: (index: number) => void;
  readonly onPress: (index: number) => void;
}

/** The one list of suggestions of all composers. It only draws, and does so before the call returns. */
export interface ComposerAutocompleteList {
  isOpen(): boolean;
  /** -1 without a selection. */
  selectedIndex(): number;
  show(suggestions: ShownSuggestions): void;
  /** Goes round at both ends and past disabled rows. -1 when there is nothing to select. */
  select(index: number): number;
  clear(): void;
}

export interface ComposerAutocompleteSources {
  readonly apiRequest: ApiRequest;
  /** The web page on screen, or the empty text. */
  getCurrentBrowserUrl(): string;
  getActiveBrowserIncognito(): boolean;
  canSearchHomeInput(): boolean;
  getHomeNavigationUrl(text: string): string;
  getHomeAddressSuggestions(text: string): Promise<readonly WebsiteSuggestion[]>;
  submitHomeInput(): void;
}

/** The suggestions under the composers, and what they tell of the text about to be sent. */
export interface ComposerAutocomplete {
  /** Watches a composer. `onWritten` follows when a chosen row has changed its text. */
  setupComposerAutocomplete(field: HTMLTextAreaElement | null, onWritten?: (text: string) => void): void;
  /** Whether this composer has anything to hand a request to. */
  hasComposerActions(field: HTMLElement | null): Promise<boolean>;
  /** Lists all of that. True when the list opened. */
  openComposerActions(field: HTMLElement | null): Promise<boolean>;
  consumeHomeChoiceFor(field: HTMLElement | null): HomeChoice | null;
  selectedHomeChoice(): HomeChoice | null;
  resolveWorkflowForSubmission(
    field: HTMLElement | null,
    options?: { readonly allowUnprefixedExact?: boolean },
  ): Promise<SavedAutomation | null>;
  /** True when the key was for the suggestions. */
  handleComposerAutocompleteKeydown(event: KeyboardEvent): boolean;
  closeComposerAutocomplete(): void;
}

export interface ComposerAutocompleteFeature {
  init(sources: ComposerAutocompleteSources): ComposerAutocomplete;
}
