import type { HiddenEntry, SavedApp, Space, SpaceListing, SpaceResource } from '#shared/home/contract.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { PageLifetime } from '../core/page-lifetime.ts';
import type { ObservableStore } from '../observable.ts';
import type { KnownSite, SavedAppItem } from '../tabs/chrome/sources.ts';

export type SidebarPosition = 'left' | 'top';
/** What makes the rail compact for a while, without the user having chosen that. */
export type AutoCollapseReason = 'recent-tasks' | 'browser-assistant';

export interface SidebarHandlers {
  /** Called when the rail is folded, hidden or shown, also for every step of a drag and of a reveal. */
  onLayoutChange(layout: { readonly collapsed: boolean; readonly hidden: boolean }): void;
  goHome(): unknown;
  isBrowserOpening(): boolean;
  /** By the id of the Space's record, `GENERAL_SPACE_KEY` included. */
  openSpace(spaceId: string): unknown;
  manageSpace(spaceId: string): unknown;
  createSpace(): unknown;
  chooseApps(spaceId: string, folderId?: string, folderName?: string): unknown;
  /** The tab that is being dragged out of the strip, and whether it may change its Space. */
  draggedTab(): { readonly canMove: boolean } | null;
  dropTab(spaceId: string): unknown;
  onSpacesPopoverChange?(isOpen: boolean): void;
}

/** The rail beside the workspace, or the dock in the tab row. */
export interface SidebarFeature {
  configure(handlers: SidebarHandlers, lifetime: PageLifetime): void;
  readonly collapse: {
    isCollapsed(): boolean;
    /** The user's choice, which is saved. */
    setCollapsed(collapsed: boolean): void;
    toggle(): void;
    setAutoCollapse(reason: AutoCollapseReason, active: boolean): void;
    /** Shows a compact rail whole for a while, and leaves the user's choice alone. */
    holdOpen(isHeldOpen: boolean): void;
    hasAutoCollapseReason(reason: AutoCollapseReason): boolean;
    /** Makes a rail that is compact for a while the user's own choice. */
    keepCollapsed(): void;
  };
  readonly spacesPopover: { isOpen(): boolean; open(): void; close(): void };
  /** Any control of the sidebar that has `data-tooltip` gets it. */
  readonly tooltip: { hide(): void };
}

export interface SpaceListState {
  /** The General Space first, archived ones included. Empty until they are loaded. */
  readonly spaces: readonly Space[];
  /** Its quick button plays the ring of an arrival once. */
  readonly arrivingSpaceId: string | null;
  /** It is among the quick buttons, wherever it stands in the list. */
  readonly landingSpaceId: string | null;
}

/**
 * The Spaces as this window knows them; the sidebar draws from it. Which is active stands in the workspace state,
 * where the General Space is null. What the runtime refuses fails with its words. Only `removeResources` reloads.
 */
export interface SpaceListFeature extends ObservableStore<SpaceListState> {
  /** Those that aren't archived. */
  available(): Space[];
  active(): Space | null;
  /** Leaves the active Space alone. */
  load(): Promise<SpaceListing>;
  addResource(spaceId: string, resource: Omit<SpaceResource, 'id'>): Promise<SpaceResource>;
  /** False when any of them stayed. */
  removeResources(spaceId: string, resourceIds: readonly string[]): Promise<boolean>;
  hideInGeneral(entry: Omit<HiddenEntry, 'id'>): Promise<HiddenEntry>;
  showInGeneral(entryId: string): Promise<void>;
}

/** What the sidebar's rows are marked by. */
export interface BrowserSituation {
  readonly pages: readonly PageListEntry[];
  /** The address of the web page on screen; empty without one, and for a private one. */
  readonly currentUrl: string;
  /** The app that this page was launched as, or that is being opened. */
  readonly activeAppId: string;
}

export interface SavedAppLaunchRequest {
  readonly url: string;
  readonly savedAppId: string;
  readonly savedAppAccountId: string;
  /** A tab that shows it already. */
  readonly resumePageId: string;
}

/** The saved apps and their folders, as this window knows them. What the runtime refuses fails with its words. */
export interface SavedAppsFeature {
  configure(handlers: { openSavedAppUrl(launch: SavedAppLaunchRequest): unknown }): void;
  /** Hears of every new list of apps. */
  subscribe(listener: () => void): () => void;
  /** Without those that a utility of the sidebar stands for. */
  getSavedAppsState(): readonly SavedApp[];
  /** False until a list has come: an empty one then doesn't mean that nothing is saved. */
  isLoaded(): boolean;
  /** Loads apps and folders. What can't be loaded stays as it was. */
  refreshSavedApps(): Promise<void>;
  /** Takes the list that a route answered with. The row of `savedAppRowId` lights up. */
  renderSavedApps(apps: readonly SavedApp[], highlightedRowId?: string): void;
  showBrowser(situation: BrowserSituation): void;
  /** Tells the library where the user is in each app, and which address a Gmail account has. */
  persistSavedAppPageUrls(pages: readonly PageListEntry[]): Promise<void>;

  railItemForPage(page: PageListEntry): SavedAppItem | null;
  getSearchItems(): SavedAppItem[];
  savedAppIconUrls(site: { readonly domain: string }): {
    readonly iconUrl: string;
    readonly fallbackIconUrl: string;
  };
  savedAppOwnsPage(page: PageListEntry): boolean;
}

/** The bookmarks, and the panel that shows them. */
export interface BookmarksFeature {
  configure(handlers: {
    openUrl(url: string, title: string): unknown;
    onToggle(isOpen: boolean): void;
  }): void;
  list(): readonly KnownSite[];
  /** The sites that an import found in another browser's history. */
  recentSites(): readonly KnownSite[];
  /** Fails when they can't be loaded, and keeps the lists then. */
  refreshBookmarks(recentSites?: readonly (KnownSite & { readonly history: number })[]): Promise<void>;
  toggle(): void;
  /** Opens the panel with its form filled in. */
  openForPage(page: { readonly url: string; readonly title: string }): void;
  close(): void;
}
