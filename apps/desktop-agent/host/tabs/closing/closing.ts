import { isIntegerWithin } from '#shared/checks.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { RecentlyClosedEntry } from '#shared/tabs/history.ts';
import { spaceOfPage } from '#shared/tabs/pages.ts';
import type { Bounds, Dialogs, ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import type { WorkspaceWindows } from '../../windows/contract.ts';
import type { TabNavigation } from '../navigation.ts';
import type { PageList } from '../page-list.ts';
import type { PageViews } from '../page-views.ts';
import type { LeftPages } from '../session/left-pages.ts';
import type { IncognitoSessions } from '../session/private-sessions.ts';
import { recordOfClosed } from '../session/restoring.ts';
import { type ClosedTab, safeRestoredTabUrl } from '../session/saved-session.ts';
import type { TabSession } from '../session/tab-session.ts';
import type { SpareView } from '../spare-view.ts';
import { closedBrowserPageSnapshot, type MinimizedTabRecord, type Tab } from '../tab.ts';
import type { TabListeners } from '../tab-listeners.ts';
import type { TabStore } from '../tab-store.ts';
import { type Closing, confirmClosing, holdsTypedText } from './unsent-text.ts';

const MOST_RECENTLY_CLOSED = 20;

export interface TabClosing {
  /** False, changing nothing, when no strip lists such a tab. The page is not asked. */
  closeBrowserPage(pageId: string, options?: ClosingOptions): Promise<boolean>;
  /**
   * Before the person closes them, in whatever way: asks about each page that objects to being left, and once about
   * what was typed into the others. False, and no more questions, as soon as something is to stay.
   */
  askToLeave(tabs: readonly Tab[], closing: Closing): Promise<boolean>;
  /** A window has closed, and these tabs with it. With the last window all tabs go, and the saved session keeps them. */
  pagesClosed(pageIds: readonly string[], window: ShellWindow): void;
  /** Of all windows, the one closed last first. */
  recentlyClosed(): readonly RecentlyClosedEntry[];
  forgetRecentlyClosed(): void;
  /** Has the window's page open one of them again. False, and it stays on the list, when it cannot be sent. */
  reopenRecentlyClosed(window: ShellWindow | undefined, index: number): boolean;
  /** When that one closed with its window: opens the window again, with all tabs that it had. */
  reopenClosedWindow(index: number): Promise<boolean>;
}

interface ClosingOptions extends Partial<Pick<ClosedTab, 'closedAt' | 'window'>> {
  readonly recordRecentlyClosed?: boolean;
}

export function createTabClosing(parts: {
  readonly store: TabStore;
  readonly views: Pick<PageViews, 'removeTab'>;
  readonly pageList: Pick<PageList, 'emitOpenBrowserPages'>;
  readonly navigation: Pick<TabNavigation, 'beginBrowserViewNavigation'>;
  readonly listeners: Pick<TabListeners, 'tell'>;
  readonly session: TabSession;
  readonly leftPages: Pick<LeftPages, 'reopens'>;
  readonly workspace: Pick<WorkspaceWindows, 'selectedPageIdOf'>;
  readonly keyOf: (window: ShellWindow) => string;
  /** Opens one for the tabs that `fill` puts into it; that gives the one to be shown, if it was a tab. */
  readonly openWindow: (
    place: { readonly bounds: Bounds; readonly key: string },
    fill: (window: ShellWindow) => string,
  ) => Promise<void>;
  readonly spare: SpareView;
  readonly incognitoSessions: Pick<IncognitoSessions, 'clearIfUnused'>;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly windows: () => readonly ShellWindow[];
  /** The engine has died, so the windows go one after the other without anybody wanting it. */
  readonly engineIsLost: () => boolean;
  readonly quitting: () => boolean;
}): TabClosing {
  const { store, views, pageList, listeners, session, spare } = parts;
  const asked = new Set<Tab>();

  async function closeBrowserPage(
    pageId: string,
    { recordRecentlyClosed = true, ...how }: ClosingOptions = {},
  ): Promise<boolean> {
    const tab = store.remembered().find(({ id }) => id === pageId);
    const closed = tab?.userVisible ? tab : store.minimizedRecord(pageId);
    if (!closed) return false;
    listeners.tell('closing', closed);
    if (recordRecentlyClosed) remember(closed, how);
    if (tab) parts.navigation.beginBrowserViewNavigation(tab);
    store.forget(pageId);
    session.commitBrowserSessionTopology();
    pageList.emitOpenBrowserPages();
    spare.scheduleBrowserViewPoolRefill();
    await release(closed);
    return true;
  }

  async function askToLeave(tabs: readonly Tab[], closing: Closing): Promise<boolean> {
    // Whoever presses again meanwhile gets no second question.
    if (tabs.some((tab) => asked.has(tab))) return false;
    for (const tab of tabs) asked.add(tab);
    try {
      const [objecting, typed] = await Promise.all([
        Promise.all(tabs.map(({ view }) => view.objectsToLeaving({ toPerson: true }))),
        Promise.all(tabs.map((tab) => holdsTypedText(tab, comesBack(tab, closing) ? 'saved' : 'closed'))),
      ]);
      for (const [index, { view }] of tabs.entries())
        if (objecting[index] && !(await view.askToLeave())) return false;
      const losing = tabs.filter((_, index) => typed[index] && !objecting[index]);
      return await confirmClosing(losing, closing, parts);
    } finally {
      for (const tab of tabs) asked.delete(tab);
    }
  }

  /** With the last window all tabs are saved. */
  function comesBack({ incognito }: Tab, closing: Closing): boolean {
    return (
      !incognito && (closing === 'application' || (closing === 'window' && parts.windows().length === 1))
    );
  }

  function remember(
    closed: Tab | MinimizedTabRecord,
    { closedAt = Date.now(), window }: ClosingOptions,
  ): void {
    if (closed.incognito || ('view' in closed && closed.internalDocument)) return;
    const snapshot = closedBrowserPageSnapshot(closed);
    if (snapshot.url === BLANK_URL || !safeRestoredTabUrl(snapshot.url)) return;
    const all = [{ snapshot, closedAt, ...(window && { window }) }, ...session.recentlyClosed];
    // A window is one entry, however many tabs it had.
    let entries = 0;
    const isKept = (tab: ClosedTab, index: number) => {
      if (!closedTogether(tab, all[index - 1])) entries += 1;
      return entries <= MOST_RECENTLY_CLOSED;
    };
    session.keepRecentlyClosed(all.filter(isKept));
  }

  async function release(closed: Tab | MinimizedTabRecord): Promise<void> {
    if ('view' in closed) await views.removeTab(closed);
    else store.forget(closed.id);
    if (closed.incognito) await parts.incognitoSessions.clearIfUnused(closed.partition ?? '');
  }

  function destroyBrowserViews(): void {
    session.commitBrowserSessionTopology();
    session.suspendBrowserSessionSaves();
    spare.discardBrowserViewPool();
    for (const closed of store.ordered()) void release(closed);
  }

  function pagesClosed(pageIds: readonly string[], window: ShellWindow): void {
    if (parts.windows().length === 0 || parts.engineIsLost()) destroyBrowserViews();
    else if (!parts.quitting()) closeWithWindow(pageIds, window);
  }

  function closeWithWindow(pageIds: readonly string[], window: ShellWindow): void {
    const order = store.ordered().map(({ id }) => id);
    const shownId = parts.workspace.selectedPageIdOf(window);
    const together = { bounds: window.state.bounds, key: parts.keyOf(window) };
    const closedAt = Date.now();
    for (const id of pageIds.toSorted((one, other) => order.indexOf(one) - order.indexOf(other)))
      void closeBrowserPage(id, { closedAt, window: { ...together, wasShown: id === shownId } });
  }

  function closedAtIndex(index: number): ClosedTab | undefined {
    const { recentlyClosed } = session;
    return isIntegerWithin(index, 0, recentlyClosed.length - 1) ? recentlyClosed[index] : undefined;
  }

  async function reopenClosedWindow(index: number): Promise<boolean> {
    const last = closedAtIndex(index);
    if (!last?.window) return false;
    await parts.openWindow(last.window, (window) => {
      const together = session.recentlyClosed.filter((tab) => closedTogether(tab, last)).toReversed();
      const records = together.map(({ snapshot }) => {
        const record = recordOfClosed(snapshot);
        const { taskOwnerId } = record;
        // The task may have got another tab since.
        if (store.ordered().some((tab) => tab.taskOwnerId === taskOwnerId)) record.taskOwnerId = null;
        store.addMinimized(record, window);
        parts.leftPages.reopens(record, record.url);
        return record;
      });
      session.keepRecentlyClosed(session.recentlyClosed.filter((tab) => !together.includes(tab)));
      session.commitBrowserSessionTopology();
      return records[together.findIndex((tab) => tab.window?.wasShown)]?.id ?? '';
    });
    return true;
  }

  function reopenRecentlyClosed(window: ShellWindow | undefined, index: number): boolean {
    const closed = closedAtIndex(index);
    if (!closed || !window || window.state.closed) return false;
    session.keepRecentlyClosed(session.recentlyClosed.filter((other) => other !== closed));
    parts.events.pushToWindow(window, 'orvan-browser:reopen-tab', closed.snapshot);
    return true;
  }

  return Object.freeze({
    closeBrowserPage,
    askToLeave,
    pagesClosed,
    recentlyClosed: () =>
      session.recentlyClosed.map(({ snapshot, closedAt }, index) => {
        const { title, url, taskOwnerId } = snapshot;
        return { index, title, url, spaceId: spaceOfPage(snapshot), taskOwnerId, closedAt };
      }),
    forgetRecentlyClosed() {
      session.keepRecentlyClosed([]);
      session.commitBrowserSessionTopology();
    },
    reopenRecentlyClosed,
    reopenClosedWindow,
  });
}

function closedTogether(tab: ClosedTab, other: ClosedTab | undefined): boolean {
  return tab === other || Boolean(tab.window && other?.window && tab.closedAt === other.closedAt);
}
