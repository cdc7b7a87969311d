import { isIntegerWithin } from '#shared/checks.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { RecentlyClosedEntry } from '#shared/tabs/history.ts';
import type { KeptTasks } from '#shared/tabs/kept-tasks.ts';
import { type ClosedTabSnapshot, spaceOfPage } from '#shared/tabs/pages.ts';
import { taskAddress } from '#shared/tasks/task-address.ts';
import type { Dialogs, ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import type { WorkspaceWindows } from '../../windows/contract.ts';
import { historyWithout, pagesAt } from '../history/past-pages.ts';
import type { TabNavigation } from '../navigation.ts';
import type { PageList } from '../page-list.ts';
import type { PageViews } from '../page-views.ts';
import type { LeftPages } from '../session/left-pages.ts';
import type { IncognitoSessions } from '../session/private-sessions.ts';
import { recordOfClosed } from '../session/restoring.ts';
import {
  type ClosedTab,
  type ClosedWithWindow,
  isConversation,
  placeOf,
  safeRestoredTabUrl,
  type WindowPlace,
} from '../session/saved-session.ts';
import type { TabSession } from '../session/tab-session.ts';
import type { SpareView } from '../spare-view.ts';
import { closedBrowserPageSnapshot, isMinimized, type MinimizedTabRecord, type Tab } from '../tab.ts';
import type { TabListeners } from '../tab-listeners.ts';
import type { TabStore } from '../tab-store.ts';
import type { DocumentEnd } from './unsent-text.in-page.ts';
import { type Closing, confirmClosing, holdsTypedText } from './unsent-text.ts';

const MOST_RECENTLY_CLOSED = 20;
const CONVERSATION: ClosedTabSnapshot = {
  url: BLANK_URL,
  title: '',
  returning: {},
  backgroundRetention: null,
  spaceId: null,
  launchContextSpaceId: null,
  taskOwnerId: null,
  savedAppLaunch: false,
};

export interface TabClosing {
  /** False, changing nothing, when no strip lists such a tab. The page is not asked. */
  closeBrowserPage(pageId: string, options?: ClosingOptions): Promise<boolean>;
  /**
   * Before the person closes them, in whatever way: asks about each page that objects to being left, and once about
   * what was typed into the others. False, and no more questions, as soon as something is to stay.
   */
  askToLeave(tabs: readonly Tab[], closing: Closing): Promise<boolean>;
  /**
   * A window has closed, and these tabs with it, unless it has an heir that has taken them. With the last window all tabs
   * go, and the saved session keeps them.
   */
  pagesClosed(pageIds: readonly string[], window: ShellWindow, heir?: ShellWindow): void;
  /** Of all windows, the one closed last first. */
  recentlyClosed(): readonly RecentlyClosedEntry[];
  /**
   * Those with one of these addresses, as the history or this list gives it; all when left out. The others forget that
   * they have been there.
   */
  forgetRecentlyClosed(urls?: readonly unknown[]): void;
  /** Has the window's page open one of them again. False, and it stays on the list, when it cannot be sent. */
  reopenRecentlyClosed(window: ShellWindow | undefined, index: number): boolean;
  /** When that one closed with its window: opens the window again, with all tabs that it had. */
  reopenClosedWindow(index: number): Promise<boolean>;
}

interface ClosingOptions {
  readonly recordRecentlyClosed?: boolean;
  readonly closedAt?: number;
  readonly window?: Omit<ClosedWithWindow, 'wasMinimized'>;
}

export function createTabClosing(parts: {
  readonly store: TabStore;
  readonly views: Pick<PageViews, 'removeTab'>;
  readonly pageList: Pick<PageList, 'emitOpenBrowserPages'>;
  readonly navigation: Pick<TabNavigation, 'beginBrowserViewNavigation' | 'awaitsDocument'>;
  readonly listeners: Pick<TabListeners, 'tell'>;
  readonly session: TabSession;
  readonly leftPages: Pick<LeftPages, 'reopens' | 'forget' | 'movePast' | 'noteStorages'>;
  readonly workspace: Pick<WorkspaceWindows, 'contextOf' | 'workspaceWindows'>;
  /** By the keys of the windows. */
  readonly conversations: () => KeptTasks;
  readonly keepConversations: (all: KeptTasks) => unknown;
  /** Opens one for the tabs that `fill` puts into it; that gives the one to be shown, if it was a tab. */
  readonly openWindow: (
    place: WindowPlace & { readonly key: string },
    fill: (window: ShellWindow) => string,
  ) => Promise<void>;
  readonly spare: SpareView;
  readonly incognitoSessions: Pick<IncognitoSessions, 'clearIfUnused'>;
  readonly events: Pick<HostEvents, 'pushToWindow' | 'pushToPage'>;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly windows: () => readonly ShellWindow[];
  /** The engine has died, so the windows go one after the other without anybody wanting it. */
  readonly engineIsLost: () => boolean;
  readonly quitting: () => boolean;
}): TabClosing {
  const { store, views, pageList, listeners, session, spare } = parts;
  const asked = new Set<Tab>();
  /** The closed tabs that a window's page is opening again, by the ids that they had. */
  const reopening = new Set<string>();
  const offered = () =>
    session.recentlyClosed.filter(({ snapshot }) => !reopening.has(snapshot.returning.tabId ?? ''));

  async function closeBrowserPage(
    pageId: string,
    { recordRecentlyClosed = true, ...how }: ClosingOptions = {},
  ): Promise<boolean> {
    const tab = store.remembered().find(({ id }) => id === pageId);
    const closed = tab?.userVisible ? tab : store.minimizedRecord(pageId);
    if (!closed) return false;
    listeners.tell('closing', closed);
    if (!recordRecentlyClosed || !remember(closed, how)) parts.leftPages.forget([pageId]);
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
      // A page whose link waits for a silent site could not say that nothing in it would be lost.
      const silent = tabs.filter((tab) => tab.typedInto && parts.navigation.awaitsDocument(tab));
      await Promise.all(silent.map(({ view }) => view.stop().catch(() => {})));
      const [objecting, typed] = await Promise.all([
        // A page that an agent opened for itself holds nothing of the person's.
        Promise.all(
          tabs.map(({ view, userVisible }) => userVisible && view.objectsToLeaving({ toPerson: true })),
        ),
        Promise.all(tabs.map((tab) => holdsTypedText(tab, endOf(tab, closing)))),
        parts.leftPages.noteStorages(tabs),
      ]);
      const isTyped = typed.some((isTyped, index) => isTyped && !objecting[index]);
      // "Leave this page?" says nothing of all that ends with it.
      if (isTyped || (closing !== 'tab' && objecting.includes(true))) {
        // One question for all. Those that object may be playing, or sending something.
        const losing = tabs.filter((_, index) => typed[index] || objecting[index]);
        // They may have ended the application in a window that covers those with the tabs.
        const [inFront] = closing === 'application' ? parts.workspace.workspaceWindows : [];
        return await confirmClosing(losing, closing, {
          window: inFront,
          dialogs: parts.dialogs,
          ...(!isTyped && { detail: (titles) => `Playback or unsaved changes in ${titles} may be lost.` }),
        });
      }
      for (const [index, { view }] of tabs.entries())
        if (objecting[index] && !(await view.askToLeave())) return false;
      return true;
    } finally {
      for (const tab of tabs) asked.delete(tab);
    }
  }

  /** How a tab's document ends. With the last window all tabs are saved. */
  function endOf({ incognito, answersForm }: Tab, closing: Closing): DocumentEnd {
    const isSaved = closing === 'application' || (closing === 'window' && parts.windows().length === 1);
    if (incognito || !isSaved) return 'closed';
    return answersForm ? 'replaced' : 'saved';
  }

  /** Adds a tab to the closed ones. False for one that can't be had back. */
  function remember(
    closed: Tab | MinimizedTabRecord,
    { closedAt = Date.now(), window }: ClosingOptions,
  ): boolean {
    if (closed.incognito || ('view' in closed && closed.internalDocument)) return false;
    const snapshot = closedBrowserPageSnapshot(closed);
    const isEmpty =
      snapshot.url === BLANK_URL && (snapshot.taskOwnerId || !session.isWrittenBeside(closed.id));
    if (isEmpty || !safeRestoredTabUrl(snapshot.url)) return false;
    const wasMinimized = isMinimized(closed);
    list({ snapshot, closedAt, ...(window && { window: { ...window, wasMinimized } }) });
    return true;
  }

  function list(...closed: readonly ClosedTab[]): void {
    const all = [...closed, ...session.recentlyClosed];
    // A window is one entry, however many tabs it had.
    let entries = 0;
    const isKept = (tab: ClosedTab, index: number) => {
      if (!closedTogether(tab, all[index - 1])) entries += 1;
      return entries <= MOST_RECENTLY_CLOSED;
    };
    keep(all.filter(isKept));
  }

  /**
   * Keeps the list of closed tabs. What was left in a page goes with its entry, unless that is being opened
   * again. The conversations of a window that nobody can open again any more would come back by themselves at
   * a start.
   */
  function keep(closed: readonly ClosedTab[], reopened?: ClosedTab): void {
    const gone = session.recentlyClosed.filter((tab) => tab !== reopened && !closed.includes(tab));
    parts.leftPages.forget(gone.flatMap(({ snapshot }) => snapshot.returning.tabId ?? []));
    const left = new Set(session.recentlyClosed.flatMap(({ window }) => window?.key ?? []));
    session.keepRecentlyClosed(closed);
    for (const { window } of closed) if (window) left.delete(window.key);
    for (const window of parts.windows()) left.delete(parts.workspace.contextOf(window).key);
    const conversations = Object.entries(parts.conversations());
    if (conversations.some(([key]) => left.has(key)))
      parts.keepConversations(Object.fromEntries(conversations.filter(([key]) => !left.has(key))));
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

  function pagesClosed(pageIds: readonly string[], window: ShellWindow, heir?: ShellWindow): void {
    if (parts.windows().length === 0 || parts.engineIsLost()) destroyBrowserViews();
    else if (parts.quitting()) return;
    else if (heir)
      parts.events.pushToPage(heir.page, 'windowTakenOver', parts.workspace.contextOf(window).key);
    else closeWithWindow(pageIds, window);
  }

  function closeWithWindow(pageIds: readonly string[], window: ShellWindow): void {
    const order = store.ordered().map(({ id }) => id);
    const shownId = session.returningTabOf(window, pageIds);
    const { key } = parts.workspace.contextOf(window);
    const closedAt = Date.now();
    const together = { ...placeOf(window), key };
    const owners = pageIds.map((id) => store.remembered().find((tab) => tab.id === id)?.taskOwnerId);
    const { [key]: conversations = [] } = parts.conversations();
    const withoutPage = conversations.filter(({ id }) => !owners.includes(id));
    list(
      ...withoutPage.map(({ id, spaceId, minimized }) => ({
        snapshot: { ...CONVERSATION, spaceId, taskOwnerId: id },
        closedAt,
        window: { ...together, wasShown: false, wasMinimized: minimized },
      })),
    );
    for (const id of pageIds.toSorted((one, other) => order.indexOf(one) - order.indexOf(other)))
      void closeBrowserPage(id, { closedAt, window: { ...together, wasShown: id === shownId } });
  }

  /** The conversations of closed windows, but for those that somebody has opened again in another one. */
  function closedConversations(): KeptTasks {
    const all = parts.conversations();
    const openKeys = parts.windows().map((window) => parts.workspace.contextOf(window).key);
    const openIds = new Set(openKeys.flatMap((key) => (all[key] ?? []).map(({ id }) => id)));
    const closed = Object.entries(all).filter(([key]) => !openKeys.includes(key));
    return Object.fromEntries(
      closed.map(([key, tasks]) => [key, tasks.filter(({ id }) => !openIds.has(id))]),
    );
  }

  /**
   * A closed tab as the person knows it. Undefined for a conversation that is not closed any more, or was
   * deleted.
   */
  function describe(closed: ClosedTab, conversations: KeptTasks) {
    const { snapshot, window } = closed;
    if (!window || !isConversation(closed)) return snapshot;
    const task = conversations[window.key]?.find(({ id }) => id === snapshot.taskOwnerId);
    return task && { ...snapshot, title: task.title, url: taskAddress(task.id) };
  }

  /**
   * A closed tab whose history has none of the pages that are gone: Back and Forward lead to none of them any
   * more.
   */
  function withoutPast(closed: ClosedTab, isGone: (url: string) => boolean): ClosedTab {
    const { returning } = closed.snapshot;
    const left = historyWithout(isGone, returning.history);
    if (!left) return closed;
    parts.leftPages.movePast(returning.tabId ?? '', left.places);
    const snapshot = { ...closed.snapshot, returning: { ...returning, history: left.history } };
    return { ...closed, snapshot };
  }

  function closedAtIndex(index: number): ClosedTab | undefined {
    const closed = offered();
    return isIntegerWithin(index, 0, closed.length - 1) ? closed[index] : undefined;
  }

  async function reopenClosedWindow(index: number): Promise<boolean> {
    const last = closedAtIndex(index);
    if (!last?.window) return false;
    parts.keepConversations({ ...parts.conversations(), ...closedConversations() });
    await parts.openWindow(last.window, (window) => {
      const together = offered()
        .filter((tab) => closedTogether(tab, last))
        .toReversed();
      // The window's page brings its conversations.
      const pages = together.filter((tab) => !isConversation(tab));
      const records = pages.map((tab) => {
        const record = recordOfClosed(tab);
        const { taskOwnerId } = record;
        // The task may have got another tab since.
        if (store.ordered().some((tab) => tab.taskOwnerId === taskOwnerId)) record.taskOwnerId = null;
        store.addMinimized(record, window);
        parts.leftPages.reopens(record, record.id);
        return record;
      });
      session.keepRecentlyClosed(session.recentlyClosed.filter((tab) => !together.includes(tab)));
      session.commitBrowserSessionTopology();
      return records[pages.findIndex((tab) => tab.window?.wasShown)]?.id ?? '';
    });
    return true;
  }

  function reopenRecentlyClosed(window: ShellWindow | undefined, index: number): boolean {
    const closed = closedAtIndex(index);
    if (!closed || !window || window.state.closed) return false;
    const snapshot = describe(closed, closedConversations()) ?? closed.snapshot;
    const { returning, taskOwnerId } = snapshot;
    // Whoever quits before it is open finds it on the list again.
    if (returning.tabId && !taskOwnerId) reopening.add(returning.tabId);
    else
      keep(
        session.recentlyClosed.filter((other) => other !== closed),
        closed,
      );
    parts.events.pushToWindow(window, 'orvan-browser:reopen-tab', snapshot);
    return true;
  }

  return Object.freeze({
    closeBrowserPage,
    askToLeave,
    pagesClosed,
    recentlyClosed() {
      const conversations = closedConversations();
      return offered().flatMap((closed, index) => {
        const snapshot = describe(closed, conversations);
        if (!snapshot) return [];
        const { title, url, taskOwnerId } = snapshot;
        return { index, title, url, spaceId: spaceOfPage(snapshot), taskOwnerId, closedAt: closed.closedAt };
      });
    },
    forgetRecentlyClosed(urls?: readonly unknown[]) {
      const conversations = closedConversations();
      const isGone = pagesAt(urls);
      keep(session.recentlyClosed.filter((closed) => !isGone(describe(closed, conversations)?.url)));
      session.keepRecentlyClosed(session.recentlyClosed.map((closed) => withoutPast(closed, isGone)));
      session.commitBrowserSessionTopology();
    },
    reopenRecentlyClosed,
    reopenClosedWindow,
  });
}

function closedTogether(tab: ClosedTab, other: ClosedTab | undefined): boolean {
  return tab === other || Boolean(tab.window && other?.window && tab.closedAt === other.closedAt);
}
