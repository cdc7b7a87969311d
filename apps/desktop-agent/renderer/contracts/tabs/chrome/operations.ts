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
  /**
   * Opens a tab for a command of the person's. From now on that is the tab they mean, though the strip shows the one
   * before it for a moment.
   */
  openMeantTab<Result>(open: () => Promise<Result>): Promise<Result>;
  /** Waits for a tab that is being opened, and never closes the one before it instead. */
  closeActiveBrowserTab(): Promise<void>;
  openSpaceTabs(): void;
  closeSpaceTabs(): void;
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
  /** Closes the menu of more actions and that of the reload button. */
  closeBrowserActionMenus(): void;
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
  clearBrowserOverlaySnapshot(): void;
  /** Lays the active page on the content area as it stands now. */
  syncEmbeddedBrowserBounds(): void;
  /** Shows the page again on the next frame, unless something still covers it. */
  resumeEmbeddedBrowserAfterOverlay(options?: ResumeOptions): Promise<boolean>;
  /** Takes a new picture of the hidden page, as after a change of its zoom. */
  refreshBrowserOverlaySnapshot(): Promise<boolean>;
}

export interface ResumeOptions {
  readonly force?: boolean;
  /** False leaves the keyboard where it is. */
  readonly focus?: boolean;
}

export interface BrowserChromeOperations
  extends TabStripOperations,
    ToolbarOperations,
    PageOverlayOperations {}
