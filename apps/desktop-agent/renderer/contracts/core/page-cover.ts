import type { PageOpening } from '#shared/tabs/surface.ts';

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
  /** Whether the person is writing or reading in the web page, whatever they have clicked here since. */
  hasKeyboard(): boolean;
  /** To the page, which is not hidden. */
  giveKeyboard(): unknown;
  /** Replaces the openings in the page. */
  open(openings: readonly PageOpening[]): unknown;
}

/**
 * The host draws a web page above everything that this page draws. Whatever floats over its place claims that place
 * for as long as it is open. `<Popover>` does so by itself.
 *
 * A claim takes the page and its keyboard away, so only what the person has opened may make one. What opens by itself
 * is seen through an opening in the page, which stays as it is.
 */
export interface PageCoverFeature {
  claim(): CoverClaim;
  isClaimed(): boolean;
  /** For what opens without a claim: remembers whether the page has the keyboard, for `leaveToPage`. */
  noteKeyboard(): void;
  /**
   * For Escape: true where the person had clicked something open while writing in the web page. They go on there, so the
   * page gets the keyboard, with the end of the last claim if there is one, and no control here may keep it.
   */
  leaveToPage(): boolean;
  /** Makes an opening in the page where the element lies. It follows its size; call it again when the place changes. */
  openAt(element: HTMLElement): void;
  closeAt(element: HTMLElement): void;
  /** Hears every claim and release. */
  subscribe(listener: () => void): () => void;
  /** Asks every open popover that the user could dismiss to close. */
  dismissPopovers(): void;
  /** The person writes in the web page: what is open around it may close. */
  leavePopovers(): void;
  /** The person has pressed into the web page: what had the keyboard beside it closes. */
  pageTookKeyboard(): void;
  /** The browser says how its page is hidden and shown. */
  configure(hiding: PageHiding): void;
}
