import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { FormEvidence } from '../web/form-evidence.in-page.ts';
import type { DetachPoint } from '../windows/tear-off.ts';
import type { HistoryMatch, NavigationHistoryEntry, RecentlyClosedEntry } from './history.ts';
import type {
  LinkedPageMessage,
  OpenLinkMessage,
  PageListEntry,
  SelectionAction,
  TabState,
  TabStateMessage,
} from './pages.ts';
import type {
  ActiveSpaceResult,
  CreatePageOptions,
  FocusShellResult,
  NavigateOptions,
  NavigateResult,
  OpenPageOptions,
  PageChoice,
  PageResult,
  PagesResult,
  ReloadMode,
  RevealedMediaPage,
  ShowPageOptions,
  ZoomAction,
} from './requests.ts';
import type {
  BeginSurfaceOptions,
  BegunSurface,
  CommitSurfaceOptions,
  PageOpening,
  PresentedSurface,
  SurfacePresentation,
  SurfaceResult,
  SurfaceSnapshot,
  ViewBounds,
} from './surface.ts';

/** Tabs and their pages. Every method acts on the caller's own window. */
export interface TabsContract extends AreaContract {
  methods: {
    /** Opens an address in the tab named, in one at the same site, or in a new one. */
    open(options: OpenPageOptions): TabState;
    /** Always makes a new tab. */
    create(options?: CreatePageOptions): TabState;
    show(options: ShowPageOptions): TabState;
    navigate(options: NavigateOptions): NavigateResult;
    /** Whether the page has the menu of reload modes: only while developer tools are open. */
    getReloadMenuState(id: string): Done;
    reloadWithMode(id: string, mode: ReloadMode): Done;
    zoom(options: PageChoice & { readonly action: ZoomAction }): Ok<TabState> | { readonly ok: false };
    /** A picture of the page as a data address. `fresh` waits for what has just changed to be painted. */
    snapshot(options?: PageChoice & { readonly fresh?: boolean }): Done & { readonly dataUrl: string | null };
    inspectPage(
      options?: PageChoice,
    ):
      | Ok<FormEvidence>
      | { readonly ok: false; readonly application: { readonly eligible: false; readonly reason: string } };

    beginSurfacePresentation(options: BeginSurfaceOptions): BegunSurface;
    commitSurfacePresentation(options: CommitSurfaceOptions): PresentedSurface;
    cancelSurfacePresentation(token: string): SurfaceResult;
    suspendSurfacePresentation(options?: { readonly reason?: string }): SurfaceResult;
    resumeSurfacePresentation(options?: {
      readonly bounds?: ViewBounds;
      readonly focus?: boolean;
    }): PresentedSurface;
    resizeSurfacePresentation(options: {
      readonly pageId?: string;
      readonly bounds: ViewBounds;
    }): SurfaceResult;
    getSurfacePresentation(): SurfaceSnapshot;
    /** Where the UI is seen and pressed through the tab that lies over it. They stay until the next call. */
    setPageOpenings(openings: readonly PageOpening[]): Done;
    /** Gives the keyboard to the tab on screen. */
    focusPage(): Done;
    resize(options: PageChoice & { readonly bounds: ViewBounds }): Done;
    hide(options?: { readonly overlay?: boolean; readonly clearOverlay?: boolean }): Done;
    /** Takes the keyboard from the tab; with a `pageId` only while that page is still the one presented. */
    focusShell(options?: { readonly pageId?: string }): FocusShellResult;

    /** `activeSpaceId` is that of the window, and missing until it is in one. */
    listPages(): PagesResult & { readonly activeSpaceId?: string | null | undefined };
    reorderPages(pageIds: readonly string[]): PagesResult;
    /** Asks the pages of tabs that the person closes. Not `ok` when they want to keep what a page would lose. */
    askToLeavePages(ids: readonly string[]): Done;
    closePage(id: string): PagesResult;
    /** Moves the tab into a window of its own. */
    detachPage(
      id: string,
      point?: DetachPoint,
    ): Done & {
      readonly reason?: string;
      readonly windowId?: number;
      readonly pages: readonly PageListEntry[];
    };
    setActiveSpace(spaceId: string | null): ActiveSpaceResult;
    setPageSpace(id: string, spaceId: string | null): PageResult;
    setPageTaskOwner(id: string, taskOwnerId: string | null): PageResult;
    /** Keeps what stands unfinished in the address box while this tab is shown; the empty text for nothing. */
    keepTypedAddress(id: string, text: string): Done;
    /**
     * Takes a tab out of the strip and keeps it open. Refused for the selected tab, a task's and an internal document.
     */
    minimizePage(id: string): PagesResult;
    /** Finds the tab of a music service's player, for the caller to select. */
    revealMediaPage(provider: string): RevealedMediaPage;

    /**
     * The keys of this window and of the others that are open, will come back or may be opened again. What only a
     * window's page knows, it keeps under its own key; what lies under the others is theirs.
     */
    getWindowKeys(): Ok<{ own: string; others: readonly string[] }>;
    getRecentlyClosed(): Ok<{ entries: readonly RecentlyClosedEntry[] }>;
    /**
     * Takes the tab off the list of closed ones and pushes it as `reopenTab`. With its window, if it closed with one,
     * all tabs of that come back there instead.
     */
    reopenRecentlyClosed(index: number, options?: { readonly withWindow?: boolean }): Done;
    /** What the address box suggests: seven at most, and nothing for a private tab. */
    getAddressSuggestions(
      query: string,
      options?: { readonly incognito?: boolean },
    ): Ok<{ suggestions: readonly HistoryMatch[] }>;
    /** The pages that were visited: the newest 300 unless told otherwise, with a query the best ten. */
    getHistory(options?: {
      readonly query?: string;
      readonly limit?: number;
    }): Done & { readonly entries: readonly NavigationHistoryEntry[] };
    clearHistory(): Done;
    removeHistory(urls: readonly string[]): Done & { readonly removed: number };
  };
  events: {
    state: TabStateMessage;
    pages: readonly PageListEntry[];
    surfaceState: SurfacePresentation;
    linkedPage: LinkedPageMessage;
    contextOpenLink: OpenLinkMessage;
    /**
     * The id of the tab to select. Empty for the one that was on screen when the window was left, if only its page knows
     * it.
     */
    activatePage: string;
    /** The window with this key has closed, and this one has its tabs now. Its conversations are to follow them. */
    windowTakenOver: string;
    selectionAction: SelectionAction;
    /**
     * The person is typing in the selected tab, or has opened a feature there, or the page gives reason to introduce
     * one.
     */
    browserInteraction: {
      readonly pageId: string;
      readonly feature?: 'cookies' | 'writing';
      readonly opened?: 'writing';
    };
  };
}
