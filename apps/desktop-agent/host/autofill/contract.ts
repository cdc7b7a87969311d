/** Personal details in websites. */
export interface Autofill {
  /** Something more important wants the place over the page. */
  closeChooser(): void;
}
