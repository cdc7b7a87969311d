/** What the tab strip and the address box show. */
export interface BrowserChromeOperations {
  renderOpenBrowserPages(): void;
  /** What the address box and the title say; null leaves the address as it was typed. */
  showDocument(address: string | null, title: string): void;
}
