export interface BrowserFallbackCard {
  /** "error" for a page that cannot be shown, "load" for a slow one; any other kind tells how a task stands. */
  readonly kind: string;
  readonly state?: string;
  readonly label?: string;
  readonly title: string;
  readonly detail?: string;
  readonly url?: string;
  readonly retryLabel?: string;
  /** Takes the place of the usual retry. */
  readonly onRetry?: () => unknown;
  readonly allowKeepWaiting?: boolean;
  readonly allowRetry?: boolean;
  readonly allowExternalBrowser?: boolean;
  readonly [member: string]: unknown;
}

export interface BrowserFallbackHandlers {
  readonly retry?: (card: BrowserFallbackCard) => unknown;
  readonly keepWaiting?: (card: BrowserFallbackCard) => unknown;
  readonly openDefault?: (url: string) => unknown;
}

/** What stands in the browser's place when there is no page to show. */
export interface BrowserFallbackFeature {
  configure(handlers: BrowserFallbackHandlers): void;
  render(card: BrowserFallbackCard): void;
  clear(): void;
  /** What is wrong with the page beside the task stays. */
  clearTaskStatus(): void;
}

/** Puts the engine's names for failed loads into words. The platform says whether it is `online`, unless told. */
export interface EmbeddedBrowserErrorFeature {
  embeddedBrowserErrorTitle(reason?: string, options?: { readonly online?: boolean }): string;
  embeddedBrowserErrorMessage(reason?: string, options?: { readonly online?: boolean }): string;
  /** Whether another browser would fail just the same. */
  isNetworkError(reason: string): boolean;
}
