export interface UncoverOptions {
  /** False leaves the keyboard where it is. Otherwise the page gets it, unless the user is working elsewhere. */
  readonly focus?: boolean;
}

/** One thing's claim on the place of the host's page view. */
export interface CoverClaim {
  /** Settles when a still picture stands in for the page, so that nothing hides what is drawn there. */
  readonly ready: Promise<void>;
  /** The page comes back when no other claim is left. Only the first call counts. */
  release(options?: UncoverOptions): void;
}

export interface PageHiding {
  hide(): Promise<unknown>;
  show(options: UncoverOptions): unknown;
}

/**
 * The host draws a web page above everything that this page draws. Whatever floats over its place claims that place
 * for as long as it is open. `<Popover>` does so by itself.
 */
export interface PageCoverFeature {
  claim(): CoverClaim;
  isClaimed(): boolean;
  /** Hears every claim and release. */
  subscribe(listener: () => void): () => void;
  /** Asks every open popover that the user could dismiss to close. */
  dismissPopovers(): void;
  /** The browser says how its page is hidden and shown. */
  configure(hiding: PageHiding): void;
}
