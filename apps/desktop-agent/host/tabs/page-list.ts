import { BRAND_NAME } from '#shared/brand-config.ts';
import { isInternalUrl } from '#shared/tabs/addresses.ts';
import {
  mediaProviderForUrl,
  type PageListEntry,
  type TabState,
  type TabStateChange,
} from '#shared/tabs/pages.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { TabSession } from './session/tab-session.ts';
import type { SurfaceCoordinator } from './surface-coordinator.ts';
import {
  belongingOf,
  browserPageTitle,
  keptUrl,
  type MinimizedTabRecord,
  savedAppOf,
  type Tab,
} from './tab.ts';
import type { TabListeners } from './tab-listeners.ts';
import type { TabStore } from './tab-store.ts';

/** What the windows' pages are told about tabs. */
export interface PageList {
  /** Fails for a tab whose page is gone. */
  browserViewState(tab: Tab): TabState;
  listOpenBrowserPages(window: ShellWindow | undefined): readonly PageListEntry[];
  /** Something about a tab has changed. However often it is called in one turn, each window gets its list once. */
  emitOpenBrowserPages(): void;
  /** Pushes the tab's state, if its window shows it. The others' changes travel in the list. */
  emitState(tab: Tab, change?: TabStateChange): void;
  /** Whether it is its window's selected tab, or the UI draws its error in its place. */
  isInFront(tab: Tab): boolean;
}

export function createPageList(parts: {
  readonly store: TabStore;
  readonly windows: () => readonly ShellWindow[];
  /** Undefined for a window that has presented nothing yet. */
  readonly surfaceOf: (window: ShellWindow) => SurfaceCoordinator | undefined;
  readonly listeners: Pick<TabListeners, 'ask' | 'tell'>;
  readonly session: Pick<TabSession, 'scheduleBrowserSessionStateSave'>;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
  readonly quitting: () => boolean;
}): PageList {
  const { store, surfaceOf, listeners, events } = parts;
  let isQueued = false;

  /** What the state of a tab and its list entry have in common. */
  function describe(tab: Tab) {
    return {
      id: tab.id,
      title: browserPageTitle(tab),
      loading: !tab.discardedPage && tab.view.state.loading,
      loadState: tab.loadState.snapshot(),
      incognito: tab.incognito,
      openerId: tab.openerId,
      ...belongingOf(tab),
      authentication: listeners.ask('isAuthenticating', tab, tab.pendingUrl || tab.currentUrl) ?? false,
    };
  }

  function browserViewState(tab: Tab): TabState {
    const { closed, canGoBack, canGoForward, zoom } = tab.view.state;
    if (closed) throw new Error('The browser page is no longer available.');
    return {
      ...describe(tab),
      url: tab.displayUrl || tab.discardedPage?.url || tab.loadState.recoveryDestination() || keptUrl(tab),
      ...(tab.lastLoadError && { error: tab.lastLoadError.description }),
      canGoBack,
      canGoForward,
      zoomFactor: Math.round(zoom * 100) / 100,
    };
  }

  function entryOf(tab: Tab, activeId: string | undefined): PageListEntry {
    const url = tab.displayUrl || keptUrl(tab);
    return {
      ...describe(tab),
      ...savedAppOf(tab),
      url,
      faviconUrl: tab.faviconUrl,
      audible: !tab.discardedPage && tab.view.state.audible,
      discarded: tab.discardedPage !== null,
      active: tab.id === activeId,
      attached: tab.attached,
      visible: tab.attached && tab.view.state.visible,
      minimized: tab.minimized,
      mediaProvider: tab.incognito ? null : mediaProviderForUrl(url),
      internal: tab.internalDocument !== null,
      lastActivatedAt: tab.lastActivatedAt,
      ...(tab.typedAddress && { typedAddress: tab.typedAddress }),
    };
  }

  function activeIdIn(window: ShellWindow): string | undefined {
    const presentation = surfaceOf(window)?.presentation;
    // A page that begins asks what is on screen, and only then shows the selected tab.
    if (!presentation?.revision) return store.selectedIdIn(window);
    return presentation.mode === 'native' ? presentation.nativePageId : undefined;
  }

  function listOpenBrowserPages(window: ShellWindow | undefined): readonly PageListEntry[] {
    if (!window) return [];
    const activeId = activeIdIn(window);
    return store
      .ordered()
      .filter((tab) => store.windowOf(tab) === window)
      .flatMap((tab) => {
        if (!('view' in tab)) return { ...minimizedPageState(tab), active: tab.id === activeId };
        return store.isLive(tab) && tab.userVisible ? entryOf(tab, activeId) : [];
      });
  }

  const openWindows = () => parts.windows().filter(({ state }) => !state.closed);

  function emitOpenBrowserPages(): void {
    parts.session.scheduleBrowserSessionStateSave();
    // The pages go one by one, and the windows keep what they know of their strips.
    if (parts.quitting()) return;
    // At once: print dialogs name the document after the window, and a page may print before the list is sent.
    for (const window of openWindows()) {
      const shown = store.selectedIn(window) ?? store.inWindow(window).find(isInFront);
      const title = shown ? browserPageTitle(shown) : BRAND_NAME;
      if (title !== window.state.title) window.setTitle(title).catch(() => {});
    }
    if (!isQueued) setImmediate(sendLists);
    isQueued = true;
  }

  function sendLists(): void {
    isQueued = false;
    for (const window of openWindows()) {
      events.pushToWindow(window, 'orvan-browser:pages', listOpenBrowserPages(window));
      listeners.tell('listed', window);
    }
  }

  function isInFront(tab: Tab): boolean {
    const window = store.windowOf(tab);
    if (!window || !store.isLive(tab)) return false;
    return store.selectedIn(window) === tab || (surfaceOf(window)?.ownsPageState(tab.id) ?? false);
  }

  function emitState(tab: Tab, change: TabStateChange = {}): void {
    const window = store.windowOf(tab);
    if (window && store.isLive(tab) && (change.oauthCallback || isInFront(tab)))
      events.pushToWindow(window, 'orvan-browser:state', { ...browserViewState(tab), ...change });
  }

  return Object.freeze({
    browserViewState,
    listOpenBrowserPages,
    emitOpenBrowserPages,
    emitState,
    isInFront,
  });
}

export function minimizedPageState(record: MinimizedTabRecord): PageListEntry {
  const { id, url, title, faviconUrl, incognito, backgroundRetention, lastActivatedAt } = record;
  return {
    id,
    url,
    title,
    faviconUrl,
    incognito,
    backgroundRetention,
    lastActivatedAt,
    ...(record.typedAddress && { typedAddress: record.typedAddress }),
    ...belongingOf(record),
    ...savedAppOf(record),
    minimized: record.waiting?.minimized ?? true,
    internal: isInternalUrl(url),
    discarded: true,
    active: false,
    attached: false,
    visible: false,
    loading: false,
    audible: false,
    mediaProvider: incognito ? null : mediaProviderForUrl(url),
  };
}
