import type { PageView, ViewOptions } from '#shell/types/index.ts';

/** One of the application's own pages in a tab. */
export interface InternalDocument {
  readonly id: string;
  readonly kind: 'preferences' | 'passwords' | 'agent-builder';
  readonly route?: string;
  readonly section?: string;
  /** Of the agent builder. */
  readonly draftId?: string;
  /** The `orvanta://` address that the tab shows. */
  readonly displayUrl: string;
  readonly title: string;
  /** What its view really loads. */
  readonly loadUrl: string;
}

/** What tabs need to know of the application's own pages. */
export interface InternalDocuments {
  /** Undefined when the address names none. Fails for one that this edition leaves out. */
  resolve(url: string): InternalDocument | undefined;
  /** Whether this is what the view of an internal document loads. */
  isInternalTabDocumentUrl(url: string): boolean;
  /** How the view of such a document differs from a website's. */
  viewOptions(document: InternalDocument): Omit<ViewOptions, 'window' | 'bounds' | 'visible'>;
  /** False when the page has not become safe to show in time. Fails when its navigation does. */
  waitForInternalDocumentPresentation(
    view: PageView,
    document: InternalDocument,
    navigation: Promise<unknown>,
  ): Promise<boolean>;
}

/** Until the application's own pages open in tabs. */
export function createInternalDocuments(): InternalDocuments {
  return Object.freeze({
    resolve: () => undefined,
    isInternalTabDocumentUrl: () => false,
    viewOptions() {
      throw new Error('That internal page is not available.');
    },
    waitForInternalDocumentPresentation: async () => false,
  });
}
