/** The History and the Downloads page. */
export interface PageToolsContract {
  features: {
    browserLibrary: {
      /** Draws the page of this route, if it is one of the two, and keeps it up to date. */
      activate(route: string): void;
      /** Hears when the History page, which is a page of its own, has cleared the history. */
      onHistoryCleared(listener: () => void): void;
    };
  };
}
