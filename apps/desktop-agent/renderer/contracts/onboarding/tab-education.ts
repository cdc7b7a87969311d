/** Tells that any site can be saved from the toolbar, beside the element that does it. */
export interface TabEducationFeature {
  createTabEducationController(options: {
    openTab(): unknown;
    /** The card shows while the pointer rests on it; without one it never does. */
    readonly target?: HTMLElement | null;
    readonly storage?: Pick<Storage, 'getItem' | 'setItem'>;
  }): TabEducation;
}

export interface TabEducation {
  /** Hides the card, and answers false. */
  initialize(): boolean;
  /** A tab was opened, perhaps to go somewhere. */
  markOpened(options?: { readonly hasDestination?: boolean }): void;
  markAddressUsed(): void;
  dismiss(): void;
}
