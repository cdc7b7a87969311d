/** The History and the Downloads page. */
export interface PageToolsContract {
  features: {
    browserLibrary: {
      /** The page of this route, if it is one of the two, is drawn and kept up to date. */
      activate(route: string): void;
      /** The History page, which is a page of its own, has cleared the history. */
      onHistoryCleared(listener: () => void): void;
    };
  };
}
