import type {
  BackgroundRetention,
  LinkDisposition,
  PageListEntry,
  ReopenedPage,
  TabState,
  TabStateChange,
} from '#shared/tabs/pages.ts';
import type { ViewBounds } from '#shared/tabs/surface.ts';
import type { BrowserFallbackCard } from './browser-fallback.ts';
import type { AppSaveIntent } from './browser-page-session.ts';
import type { CommittedPage } from './surface.ts';

/** Whose a new page is. */
export interface PageBelongingOptions {
  /** True: the current task's. False: the user's own. Left out: whatever is on screen decides. */
  readonly taskContext?: boolean;
  readonly taskOwnerId?: string | undefined;
  readonly incognito?: boolean | undefined;
  /** The active Space when left out. */
  readonly spaceId?: string | null | undefined;
  readonly backgroundRetention?: BackgroundRetention | null | undefined;
  readonly savedAppLaunch?: boolean | undefined;
  readonly savedAppId?: string | undefined;
  readonly savedAppAccountId?: string | undefined;
}

export interface BrowserOpenOptions extends PageBelongingOptions {
  /** The user typed or picked the address. */
  readonly manualNavigation?: boolean;
  /** Navigates the page on screen. */
  readonly reuseActivePage?: boolean;
  /** False always makes a new tab. */
  readonly reuseExisting?: boolean;
  /** Gives the address a tab in the background when the person has turned to something else before it had one. */
  readonly isOwedTab?: boolean;
  /** Takes only a tab at this very address. So it is outside a task, unless `preserveExistingPage` is set. */
  readonly reuseExactUrl?: boolean;
  /** Any tab on the same site will do, and stays where it is: for opening an app rather than an address. */
  readonly preserveExistingPage?: boolean;
  /** Reloads a tab that was found at this very address. */
  readonly refreshExistingPage?: boolean;
  /** The address was typed without "https://". */
  readonly schemeIsGuessed?: boolean;
  /** Goes there in place of the address, unless it turns out to be empty. */
  readonly knownPlace?: Promise<string>;
  readonly launchContextSpaceId?: string | null;
  /** An app that belongs to no Space. */
  readonly universalApp?: boolean;
  readonly pageComposer?: boolean;
  readonly forceTaskChatOpen?: boolean;
  /** Opens the page of a task where nobody sees it, as it does whenever another task is the current one. */
  readonly isUnseen?: boolean;
  readonly instantTabSwitch?: boolean;
  /** The restore that opens the page: leaving the task on screen doesn't end it. */
  readonly taskRestoreEpoch?: number;
}

export interface NewTabOptions extends PageBelongingOptions {
  /** A blank tab that waits for an address, when left out. */
  readonly url?: string;
  readonly title?: string | undefined;
  readonly disposition?: LinkDisposition | undefined;
  /** A background tab loads when it is first shown. */
  readonly deferLoad?: boolean;
  readonly openerId?: string | undefined;
  /** The task, or the page, to return to when the new page is done. */
  readonly originatingTaskId?: string | null | undefined;
  readonly originatingViewId?: string | null | undefined;
  readonly viewSource?: boolean | undefined;
  readonly authentication?: boolean;
  readonly appSaveIntent?: AppSaveIntent;
  readonly openAssistant?: boolean;
  /** Only of a tab that was closed. */
  readonly returning?: ReopenedPage;
  /** In the strip, also when something else is shown by the time the tab is there. */
  readonly place?: number | undefined;
  readonly replaceTaskPresentation?: boolean;
  readonly preserveRequestedTabTitle?: boolean;
  /** Only when the tab is shown. */
  readonly onCreated?: (pageId: string) => void;
}

export interface TabActivationOptions {
  readonly instantTabSwitch?: boolean;
  readonly freshAssistant?: boolean;
  readonly preserveAddressEntry?: boolean;
  /** False leaves the keyboard where it is. */
  readonly focusPage?: boolean;
  readonly forceHistoryRestore?: boolean;
  /** The task is opened from the task history. */
  readonly historyEntry?: boolean;
  readonly replaceCurrentTask?: boolean;
  /** The task is only a page chat, and keeps no tab. */
  readonly pageChatOnly?: boolean;
}

export interface TabCloseOptions {
  /** Only of the Home tab. */
  readonly minimize?: boolean;
  /** A task keeps its record, marked `detached`. */
  readonly detachTask?: boolean;
  /** The task's page went to another window, and stays open. */
  readonly pageMoved?: boolean;
  readonly preserveAssistantThread?: boolean;
}

/** A tab's way out of the strip. Whichever of `complete` and `cancel` comes first counts. */
export interface TabCloseHandle {
  readonly animation: Promise<void>;
  complete(): void;
  cancel(): void;
}

export interface BrowserCloseOptions {
  readonly retainBrowserChrome?: boolean;
  readonly retainRendererCanvas?: boolean;
  readonly preserveRendererCanvas?: boolean;
}

/** Opening pages, and taking the browser away. False: overtaken, refused or failed. */
export interface PageOpening {
  openInAppBrowser(url: string, title?: string, options?: BrowserOpenOptions): Promise<boolean>;
  /** Opens only what is a web or file address already; for another task than the current one, in its background. */
  openShortcutUrl(url: string, options?: BrowserOpenOptions): Promise<boolean>;
  /** Fails when the host can't make the tab. */
  openNewBrowserTab(options?: NewTabOptions): Promise<boolean>;
  recordBrowserOpen(): Promise<void>;
  closeInAppBrowser(options?: BrowserCloseOptions): Promise<boolean>;
}

/**
 * Brings tabs on screen. A tab id is a host page id, a task's address or `HOME_TAB_ID` of
 * `page/workspace/tab-document.ts`.
 */
export interface TabSwitching {
  openExistingBrowserPage(tabId: string, options?: TabActivationOptions): Promise<unknown>;
  openTaskDocument(taskOrTabId: string, options?: TabActivationOptions): Promise<unknown>;
  /** Null when the tab is closing already. */
  beginBrowserTabClose(tabId: string): TabCloseHandle | null;
  /** True when the tab is gone; false when it stays, or was closing already. */
  closeOpenBrowserPage(tabId: string, options?: TabCloseOptions): Promise<boolean>;
}

export interface PageListing {
  refreshOpenBrowserPages(): Promise<void>;
  /** After a change that the host's next list tells of, too: the host is asked only when none comes. */
  expectOpenBrowserPages(): void;
  handleOpenBrowserPages(pages: readonly PageListEntry[]): void;
}

/** Keeps address box, title and toolbar in step with the page on screen. */
export interface PageChrome {
  setBrowserPanelUrl(url: string, title?: string): void;
  setBrowserPanelTitle(title: string): void;
  /** For a document that this page draws; null leaves the address as it was typed. */
  showDocument(address: string | null, title: string): void;
  /** Private mode, address, title and the back and forward buttons, all at once. */
  showPageInChrome(page: CommittedPage, fallback?: { readonly url?: string; readonly title?: string }): void;
  setBrowserIncognitoMode(incognito: boolean): void;
  activeBrowserPageIsIncognito(): boolean;
  syncBrowserSiteSettings(): void;
  /** Hides the buttons of answers that would open the page on screen. */
  syncOpenAnswerActions(): void;
  updateBrowserToolbarActions(context?: {
    readonly taskContext?: boolean;
    readonly recordingContext?: boolean;
  }): void;
  /** Shows the task beside the page on screen. */
  enterCompactBrowserTaskMode(options?: { readonly instant?: boolean }): void;
  exitCompactBrowserTaskMode(): void;
}

/** What the card says when a provider's sign-in did not finish. */
export interface AuthorizationRecovery {
  readonly title: string;
  readonly detail: string;
  readonly retryLabel?: string;
  readonly onRetry?: () => unknown;
}

/** The card that stands in the place of a page that can't be shown. */
export interface LoadFailures {
  setBrowserLoading(loading: boolean): void;
  clearEmbeddedBrowserError(options?: { readonly preserveOverlaySnapshot?: boolean }): void;
  showBrowserNavigationProgress(url: string, title?: string): void;
  showEmbeddedBrowserError(
    url: string,
    reason?: string,
    state?: Partial<TabState> & { readonly authorizationRecovery?: AuthorizationRecovery },
  ): void;
  showEmbeddedBrowserLoadState(state: Partial<TabState>): void;
  /** Shows whichever card the page's state asks for; false when the page is well. */
  showPageTrouble(state: CommittedPage, fallbackUrl?: string): boolean;
  /** The page that an address which could not be opened covers: its tab never left it. */
  coveredPageId(): string | undefined;
  recoverBrowserLoad(action: 'reload' | 'keep-waiting', card: BrowserFallbackCard): Promise<void>;
  showTaskRestoreError(taskId: string, error: unknown): void;
}

/** Where the browser stands in the window. */
export interface BrowserLayout {
  canUseEmbeddedBrowser(): boolean;
  /** The rectangle on which the host lays pages. */
  browserContentBounds(): ViewBounds;
  setBrowserWorkspaceVisible(visible: boolean): void;
  setBrowserDirectBrowse(enabled: boolean): void;
  setBrowserFullscreen(fullscreen: boolean): void;
  syncWorkspaceLayout(): void;
  /** Lays the page out once, on the next frame. */
  scheduleBrowserResizeSync(options?: { readonly resizeTaskComposer?: boolean }): void;
  /** Lays the page out on every frame while the layout moves; 320 ms unless told. */
  scheduleBrowserSurfaceSync(durationMs?: number, options?: { readonly replaceDeadline?: boolean }): void;
  taskOwnsBrowserDocument(): boolean;
  /** Whether the current task is what the window shows, with or without a page. */
  selectedTaskOwnsSurface(): boolean;
  /** Whether the current task is what the window shows, and no other tab is on its way to take its place. */
  selectedTaskStays(): boolean;
}

export interface BrowserPageOperations
  extends PageOpening,
    TabSwitching,
    PageListing,
    PageChrome,
    LoadFailures,
    BrowserLayout {}

/** The page on screen, as those hear of it who show something about it. */
export interface ShownPage {
  readonly url: string;
  /** Empty while there is no page. */
  readonly tabId: string;
  readonly incognito: boolean;
  readonly websiteDocument: boolean;
}

/** What happens in the browser, for the areas that add something to it. */
export interface BrowserHappenings {
  pagesListed: [pages: readonly PageListEntry[]];
  /** Address, private mode or kind of the document on screen may have changed. */
  pageShown: [page: ShownPage];
  /** The host told something of the page on screen, and the chrome shows it. */
  pageUpdated: [state: TabState & TabStateChange];
  toolbarUpdated: [];
  /** Another page is about to be shown: tooltips and the like should go. */
  navigationBegan: [];
  /** One of the product's own documents is on screen, asked for from this page. */
  documentOpened: [fromPageId: string];
  pageClosing: [page: PageListEntry];
  /** A temporary tab, such as a download's, has gone, and the page that opened it is back. */
  sourceReturned: [replacedPageId: string];
  /** A task went beside its page, or left it. */
  compactModeChanged: [];
  /** A provider's sign-in has ended in this tab, well or not. `openerId` is the page that began it. */
  authorizationEnded: [
    ended: {
      readonly callback: TabStateChange['oauthCallback'];
      readonly pageId: string;
      readonly openerId?: string;
    },
  ];
  /** The browser is being taken away, as when the user goes home. */
  browserClosing: [];
}

export interface BrowserEvents {
  /** Gives the function that ends the subscription. */
  on<Name extends keyof BrowserHappenings>(
    name: Name,
    listener: (...told: BrowserHappenings[Name]) => void,
  ): () => void;
  tell<Name extends keyof BrowserHappenings>(name: Name, ...told: BrowserHappenings[Name]): void;
}
