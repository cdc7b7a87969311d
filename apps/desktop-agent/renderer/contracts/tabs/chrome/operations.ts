import type { PageListEntry, TabState } from '#shared/tabs/pages.ts';

/** The tab strip, and the commands of the keyboard that reach it. */
export interface TabStripOperations {
  /** Stores the list as `openBrowserPageState` and draws the strip; without one, draws the stored list. */
  renderOpenBrowserPages(pages?: readonly PageListEntry[]): void;
  /** The tab to select when this one closes; the empty text without one. */
  successorAfterClose(tabId: string): string;
  activateRelativeBrowserTab(offset: number): void;
  activateBrowserTabAt(index: number, options?: { readonly last?: boolean }): void;
  reorderActiveBrowserTab(offset: number): void;
  closeActiveBrowserTab(): void;
  openSpaceTabs(): void;
}

/** What the toolbar's controls show of the page on screen. */
export interface ToolbarOperations {
  updateBrowserNavigationState(
    state?: Partial<Pick<TabState, 'canGoBack' | 'canGoForward' | 'zoomFactor'>>,
  ): void;
  /** What is left out stays. The title becomes the text of `#browser-panel-title`. */
  showPageIdentity(identity: {
    readonly url?: string;
    readonly domain?: string;
    readonly title: string;
  }): void;
  closeAddressSuggestions(): void;
  /** What the menu of more actions offers. What is left out stays. */
  updateMoreMenu(state: {
    readonly fullscreen?: boolean;
    readonly incognitoBusy?: boolean;
    readonly teachAvailable?: boolean;
    readonly recordCurrentAvailable?: boolean;
  }): void;
}

/** What this page draws over the place of the host's page. */
export interface PageOverlayOperations {
  hasBrowserBlockingOverlay(): boolean;
  hasBrowserOverlaySnapshot(): boolean;
  clearBrowserOverlaySnapshot(): void;
  /** Lays the active page on the content area as it stands now. */
  syncEmbeddedBrowserBounds(): void;
}

export interface BrowserChromeOperations
  extends TabStripOperations,
    ToolbarOperations,
    PageOverlayOperations {}
