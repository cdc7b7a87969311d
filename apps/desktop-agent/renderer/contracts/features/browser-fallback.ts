export interface BrowserFallbackCard {
  readonly kind: string;
  readonly state?: string;
  readonly label?: string;
  readonly title: string;
  readonly detail?: string;
  readonly [member: string]: unknown;
}

/** What stands in the browser's place when there is no page to show. */
export interface BrowserFallbackFeature {
  render(card: BrowserFallbackCard): void;
  clear(): void;
}
