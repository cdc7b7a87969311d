import type { ClosedTabSnapshot, PageListEntry, SavedAppLaunch } from '#shared/tabs/pages.ts';
import type { TearOffAction } from '#shared/windows/tear-off.ts';
import type { TaskInputDescriptor } from '../../tasks/answers/task-input.ts';
import type { InlineApprovalOptions } from '../../tasks/conversation/task-inline-approval.ts';
import type { TabStripOperations } from './operations.ts';

/** The addresses of a tab's icon, tried in this order. Any may be empty. */
export interface TabIcons {
  readonly iconUrl: string;
  readonly fallbackIconUrl: string;
  readonly secondaryFallbackIconUrl: string;
}

/** One tab as the strip draws it. Plain values only, so that an unchanged tab is cheap to tell. */
export interface BrowserTabView extends TabIcons {
  /** A host page id, a task's address, the id of the Home tab or that of a page still opening. */
  readonly id: string;
  readonly spaceId: string | null;
  readonly url: string;
  readonly title: string;
  readonly visibleTitle: string;
  readonly initial: string;
  readonly isBlank: boolean;
  readonly isActive: boolean;
  readonly internal: boolean;
  readonly isTask: boolean;
  /** Empty for a tab of the user's own. */
  readonly taskId: string;
  readonly isPending: boolean;
  readonly isLoading: boolean;
  readonly isAudible: boolean;
  /** Its task or the conversation beside its page waits for the person. */
  readonly needsAnswer: boolean;
  readonly isIncognito: boolean;
}

export type TabLabel = Pick<BrowserTabView, 'visibleTitle'> & Partial<BrowserTabView>;

/**
 * Handles the events of a dragged tab. Each event's current target is the tab; its `data-browser-page-id` says which.
 */
export interface TabDragHandlers {
  readonly onDragStart?: (event: DragEvent) => void;
  readonly onDragOver?: (event: DragEvent) => void;
  readonly onDrop?: (event: DragEvent) => void;
  readonly onDragEnd?: (event: DragEvent) => void;
  readonly callOff?: () => Promise<TearOffAction | undefined>;
}

export interface TabStripInteractions extends TabDragHandlers {
  readonly onOpen?: (tabId: string) => void;
  readonly onClose?: (tabId: string) => void;
  readonly onMinimize?: (tabId: string) => void;
  readonly onKeyDown?: (event: KeyboardEvent) => void;
}

export interface TabStripRenderState {
  readonly tabs: readonly BrowserTabView[];
  readonly draggingId: string | null;
  readonly closingIds: readonly string[];
  readonly enteringIds: readonly string[];
  /** The same object every time: tabs compare it by identity. */
  readonly interactions: TabStripInteractions;
}

/** The row of tabs. It draws what it is given, before the call returns. */
export interface BrowserTabsFeature {
  render(state: Pick<TabStripRenderState, 'tabs'> & Partial<TabStripRenderState>): void;
  /** Draws the preview of a tab that is dragged in from another window. */
  renderDropSlot(element: Element, tab: TabLabel): void;
  unmountDropSlot(element: Element): void;
}

/** What a task waits for the user to do. */
export type PendingTaskInteraction =
  | TaskInputDescriptor
  | { readonly type: 'approval'; readonly approvalId: string; readonly options: InlineApprovalOptions }
  | { readonly type: 'jira'; readonly runId: string; readonly workflowName: string };

/** The strip's controller, with what dragging tabs needs of it. A drag keeps its state in the browser's store. */
export interface TabStripController extends TabStripOperations {
  renderedTabs(): readonly BrowserTabView[];
  setDragHandlers(handlers: TabDragHandlers): void;
  /**
   * Something outside the strip has taken the dragged tab: it keeps its place and its window. "none" when the person had
   * given the drag up.
   */
  clearBrowserTabDrag(): Promise<TearOffAction | undefined>;
  /** Holds every drawing back. The function it gives ends that, and draws the newest list. */
  holdRenders(): () => void;
  /** Puts a page that is new in this window at this place as soon as it is listed, and tells the host. */
  expectDrop(pageId: string, index: number, onPlaced: () => void): void;
  /** A tab that is made for what this opens comes to that place. */
  openAt<Result>(place: number | undefined, open: () => Promise<Result>): Promise<Result>;
  /** Tells the host the order of the strip. */
  pushTabOrder(): Promise<void>;
  iconsFor(page: Pick<PageListEntry, 'url' | 'faviconUrl' | 'internal'>): TabIcons;
  getTaskInteraction(taskId: string): PendingTaskInteraction | undefined;
  /** Lists the tasks that were open before this page, or the application, was left. */
  restoreTaskTabs(): Promise<void>;
  /** Lists those of the window that had this key, too. It has closed, and its other tabs are here already. */
  takeOverWindow(key: string): Promise<void>;
  /** The task that this window showed last, given the one that any window did. Empty without one. */
  ownTaskFor(lastTaskId: string): string;
  /** For a window that comes back: the tab of the task that was on screen in it, or else its first one. */
  tabLeftOnScreen(): string;
  /** Brings back the tab that was closed last, in whatever window. */
  reopenLastClosed(): Promise<void>;
  /** The host has this closed tab opened again: it leaves the list of them. Gives the place that it had here. */
  tabReopened(tab: ClosedTabSnapshot): number | undefined;
  /** Empties this window's list of recently closed tabs. */
  clearRecentlyClosedTabs(): void;
}

/** Enough of a closed tab to list it and to open it again. */
export interface RecentlyClosedTab extends Partial<SavedAppLaunch> {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly iconUrl: string;
  readonly spaceId: string | null;
  readonly internal: boolean;
  readonly taskId: string;
  /** Milliseconds since 1970. */
  readonly closedAt: number;
  /** Where in the order of this window's tabs it stood. */
  readonly place?: number;
}

/** One row of the list of all tabs. */
export interface TabListEntry extends TabIcons {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly spaceId: string | null;
  readonly spaceName: string;
  readonly currentSpace: boolean;
  /** The name of the saved app that it shows. */
  readonly searchText: string;
  readonly state: 'open' | 'minimized' | 'closed';
  readonly closable: boolean;
  readonly active: boolean;
  readonly incognito: boolean;
  readonly internal: boolean;
  readonly isTask: boolean;
  readonly audible: boolean;
  readonly closedAt?: number;
}

export interface TabListState {
  readonly pages: readonly TabListEntry[];
  readonly closed: readonly TabListEntry[];
  readonly open: boolean;
  readonly announcement: string;
  readonly announcementVisible: boolean;
  readonly onOpen?: () => void;
  readonly onDismiss?: () => void;
  readonly onRestore?: (entry: TabListEntry) => void;
  readonly onClose?: (entries: readonly TabListEntry[]) => Promise<{ readonly failed: number }>;
}

/** The list of all tabs, and its button in the sidebar. Changes are drawn before the call returns. */
export interface MinimizedTabsFeature {
  update(fields: Partial<TabListState>): void;
  open(fields?: Partial<TabListState>): void;
  close(): void;
  announce(text: string, options?: { readonly visible?: boolean }): void;
}
