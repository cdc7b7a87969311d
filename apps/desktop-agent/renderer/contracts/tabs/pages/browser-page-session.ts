import type { PreferencesRoute } from '#shared/tabs/internal-documents.ts';
import type { LoadPhase, PageListEntry } from '#shared/tabs/pages.ts';
import type { TaskTabSnapshot } from '../../globals/task-tabs.ts';
import type { WorkspaceSnapshot } from '../../globals/workspace-state.ts';
import type { ObservableStore } from '../../observable.ts';
import type { TaskPresentationFlags } from '../../tasks/task-session.ts';

/** A finished task that the user browsed away from. It comes back unchanged. */
export interface RetainedTaskPresentation {
  readonly taskId: string;
  readonly snapshot: TaskTabSnapshot | null | undefined;
  readonly scrollTop: number;
  readonly presentation: TaskPresentationFlags | null;
}

/** Why a card stands in the place of the active page. */
export type BrowserLoadFailure =
  | {
      readonly kind: 'error';
      readonly id: string | null;
      readonly url: string;
      readonly reason: string;
      /** The card tells of this navigation, and outlives whatever the page still does in it. */
      readonly navigation?: number;
      /** The tab never left its page for this address, and can go back to it. */
      readonly coversPage?: boolean;
    }
  | {
      readonly kind: 'load';
      readonly id: string;
      readonly url: string;
      readonly navigation: number;
      readonly phase: LoadPhase;
    };

/** A page that the host has been asked for. The strip shows a placeholder for it. */
export interface OpeningBrowserPage {
  readonly url: string;
  readonly title: string;
  readonly incognito: boolean;
  /** Empty when it is no task's. */
  readonly taskOwnerId: string;
  readonly previousPageIds: ReadonlySet<string>;
}

/** A blank tab that is being made, and waits for an address. */
export interface PendingAddressEntry {
  /** Under which it is presented until it has a page. */
  readonly tabId: string;
  /** Its page, once there is one. */
  pageId?: string;
  /** Settles when it is there, or has been given up. */
  readonly whenMade: Promise<void>;
}

/** What the browser area shows and is doing. */
export interface BrowserPageSessionSnapshot {
  readonly retainedTaskPresentation: RetainedTaskPresentation | null;
  /** The page is hidden behind an overlay or the card of a failure. */
  readonly browserViewSuspendedForOverlay: boolean;
  readonly browserFullscreen: boolean;
  readonly browserPanelVisible: boolean;
  readonly directBrowseMode: boolean;
  readonly browserLoadFailure: BrowserLoadFailure | null;
  /** Moves whenever an overlay opens or closes. */
  readonly browserOverlayEpoch: number;
  /** Moves with every close and every activation of a tab. */
  readonly tabCloseEpoch: number;
  readonly activeBrowserViewId: string | null;
  readonly activeBrowserIncognito: boolean;
  readonly openingBrowserPage: OpeningBrowserPage | null;
  /** What is typed into the address box meanwhile stays. */
  readonly pendingAddressEntry: PendingAddressEntry | null;
  readonly browserOpening: boolean;
  /** Moves with every workspace navigation; what began before it gives up. */
  readonly workspaceNavigationEpoch: number;
  readonly currentBrowserUrl: string;
  readonly browserLoading: boolean;
  readonly currentBrowserFavicon: string;
  readonly activeSavedAppIdOverride: string;
  /** The host's last list, in its order. Drawing the strip stores it. */
  readonly openBrowserPageState: readonly PageListEntry[];
  readonly draggingBrowserPageId: string | null;
  readonly homeTabClosed: boolean;
  readonly homeTabMinimized: boolean;
  /** The web address being opened. It counts only while its presentation epoch is current. */
  readonly pendingBrowserNavigationUrl: string;
  readonly pendingBrowserNavigationEpoch: number | null;
  /** How many tab activations are under way. */
  readonly browserTabActivationDepth: number;
  readonly dragBrowserPageOrder: readonly string[] | null;
  readonly browserTabOrder: readonly string[];
  /** Milliseconds since 1970. */
  readonly suppressBrowserTabClickUntil: number;
  readonly preferencesRoute: PreferencesRoute | 'agent-builder';
  readonly agentBuilderDraftId: string;
  readonly agentBuilderTitle: string;
}

/** A wish to save a page as an app once it has settled. */
export interface AppSaveIntent {
  readonly spaceId: string;
  readonly spaceName: string;
  readonly folderId?: string;
}

/** What outlives single snapshots and tells nobody of a change. Maps are by page id unless they say otherwise. */
export interface BrowserPageResources {
  /** The page last shown for a view key. Never a private one. */
  readonly browserViewCache: Map<string, string>;
  /** The task that a link or a sign-in page leads back to when it closes. */
  readonly browserLinkReturnTasks: Map<string, string>;
  /** The page that a sign-in page leads back to. */
  readonly browserLinkReturnPages: Map<string, string>;
  /** Sign-in pages being opened. One may be back from its provider before it is known where it leads. */
  readonly openingSignIns: Set<Promise<unknown>>;
  /** The page that opened a tab. One that closes again at once is in no list of pages. */
  readonly linkedPageOpeners: Map<string, string>;
  readonly browserTabTitleOverrides: Map<string, string>;
  /** What stands in the address box for a tab, and was neither opened nor given up. */
  readonly typedAddresses: Map<string, string> & {
    /** What the host has kept of them, unless this page has heard of it before. */
    bringBack(pages: readonly PageListEntry[]): void;
  };
  /** Executions whose sign-in page is open already. */
  readonly browserPreparedExecutions: WeakSet<object>;
  readonly pendingAppSaveIntents: Map<string, AppSaveIntent>;
  readonly pendingAppSaveTimers: Map<
    string,
    { readonly timer: ReturnType<typeof setTimeout>; readonly url: string }
  >;
  /** Tabs that were asked for a page, until the host's list tells of it. */
  readonly addressedTabIds: Set<string>;
  /** Tabs being closed: none of them is selected again. */
  readonly closingBrowserTabIds: Set<string>;
  /** Tabs that play their closing animation. */
  readonly exitingBrowserTabIds: Set<string>;
}

export type BrowserEpochName = 'workspaceNavigationEpoch' | 'browserOverlayEpoch' | 'tabCloseEpoch';

export interface BrowserPageSessionState extends ObservableStore<BrowserPageSessionSnapshot> {
  readonly resources: BrowserPageResources;
  setBrowserPanelVisible(visible: unknown): void;
  isBrowserPanelVisible(): boolean;
  /** Raises the epoch; gives the test whether it still stands there. */
  beginEpoch(name: BrowserEpochName): () => boolean;
  /** Gives the test whether the epoch still stands there, without raising it. */
  watchEpoch(name: BrowserEpochName): () => boolean;
  /** The entry of the host's last list. */
  listedPage(pageId: string | null | undefined): PageListEntry | undefined;
  /** Whether the tab has no page and was asked for none, so that it may serve for something else. */
  isBlank(pageId: string): boolean;
  /** Whether it is the active page of a visible panel. */
  isPageShown(pageId: string): boolean;
  /** Has the end of every sign-in wait until this one's page is there. */
  openingSignIn<Result>(opening: Promise<Result>): Promise<Result>;
  /** Drops all that the resources hold of a page that is gone. */
  forgetPage(pageId: string): void;
}

export interface BrowserComposerFacts {
  readonly workspace: Pick<WorkspaceSnapshot, 'selectedTabDocumentKind' | 'browserDocumentOwner'>;
  readonly browser: BrowserPageSessionSnapshot;
  readonly internalDocumentKind: '' | 'preferences' | 'agent-builder';
  readonly panelVisible: boolean;
  readonly embeddedBrowserAvailable: boolean;
}

export interface BrowserPageSessionFeature {
  createState(): BrowserPageSessionState;
  /** Whether the composer of the page chat is offered, and whether it can be used yet. */
  browserComposerAccess(facts: BrowserComposerFacts): {
    readonly visible: boolean;
    readonly available: boolean;
  };
  isAppearancePage(browser: Pick<BrowserPageSessionSnapshot, 'currentBrowserUrl'>): boolean;
}
