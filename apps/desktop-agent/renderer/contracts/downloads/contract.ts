/** The downloads button and its list. */
export interface DownloadsContract {
  features: {
    browserDownloads: {
      /** Shows a download in the list again, because the tab that was opened only for it has closed. */
      sourceReturned(pageId: string): void;
    };
  };
}
