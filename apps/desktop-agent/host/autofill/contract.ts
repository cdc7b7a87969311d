/** Personal details in websites. */
export interface Autofill {
  /** Closes the choice of details over a page: something more important wants the place. */
  closeChooser(): void;
}
