import type { HomeCard, HomeConfiguration, HomeShortcut, HomeSuggestions } from '#shared/home/contract.ts';

export interface HomeCardView extends HomeCard {
  /** Say on the card's button what it starts. */
  readonly launchAttributes: Readonly<Record<string, string | undefined>>;
}

export interface HomeCardsHandlers {
  /** A card that nothing would answer is not shown. */
  readonly canLaunch?: (card: HomeCard) => boolean;
  readonly onLaunch?: (card: HomeCardView, press: MouseEvent) => unknown;
  readonly onRetry?: () => void;
}

/** The quick actions under the composer of Home, or why there are none yet. */
export interface HomeCardsFeature {
  configure(handlers: HomeCardsHandlers): void;
  render(cards: readonly HomeCardView[], configuration?: HomeConfiguration): void;
  /** Frees the cards when a quick start has ended elsewhere. */
  resetPending(): void;
  dispose(): void;
}

export interface HomeCardsDataFeature {
  init(): { renderDefaultHomeCards(cards: readonly HomeCard[], configuration?: HomeConfiguration): void };
}

export interface HomeSuggestionsSources {
  load(options: { readonly retry: boolean }): Promise<HomeSuggestions | { readonly ok: false } | null>;
  renderDefaultCards(cards: readonly HomeCard[], configuration: HomeConfiguration): void;
  /** Null hides them. */
  renderShortcuts(shortcuts: readonly HomeShortcut[] | null): void;
  /** True when the user asked to try again. */
  recoverStorage?(configuration: HomeConfiguration): Promise<boolean>;
  readonly retryDelayMs?: number;
}

export interface HomeSuggestionsLoader {
  refresh(options?: { readonly preserveVisible?: boolean; readonly retry?: boolean }): Promise<void>;
  dispose(): void;
}

export interface HomeSuggestionsFeature {
  create(sources: HomeSuggestionsSources): HomeSuggestionsLoader;
}
