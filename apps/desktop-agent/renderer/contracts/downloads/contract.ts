/** The downloads button and its list. */
export interface DownloadsContract {
  features: {
    browserDownloads: {
      /** The tab that was opened only for a download has closed: the list shows that download again. */
      sourceReturned(pageId: string): void;
    };
  };
}
