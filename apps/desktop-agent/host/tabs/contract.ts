import type { PageView } from '#shell/types/index.ts';

/** The tabs of all windows. */
export interface Tabs {
  /** The tab whose page the view shows. */
  pageIdOf(view: PageView): string | undefined;
  /** The views of tabs that show one of the application's own pages, in tab order, of every window. */
  readonly internalDocuments: readonly PageView[];
  /** These tabs went with their window. */
  pagesClosed(pageIds: readonly string[]): void;
  /** The application is about to quit, and every page still exists. */
  saveTabs(): void;
}
