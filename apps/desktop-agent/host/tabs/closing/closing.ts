import type { ShellWindow } from '#shell/types/index.ts';
import type { TabNavigation } from '../navigation.ts';
import type { PageList } from '../page-list.ts';
import type { PageViews } from '../page-views.ts';
import type { TabSession } from '../session/tab-session.ts';
import type { SpareView } from '../spare-view.ts';
import type { TabListeners } from '../tab-listeners.ts';
import type { TabStore } from '../tab-store.ts';

export interface TabClosing {
  /** False, changing nothing, when no strip lists such a tab. The page is not asked. */
  closeBrowserPage(pageId: string): Promise<boolean>;
  /** A window has closed, and these tabs with it. With the last window all tabs go, and the saved session keeps them. */
  pagesClosed(pageIds: readonly string[]): void;
}

export function createTabClosing(parts: {
  readonly store: TabStore;
  readonly views: Pick<PageViews, 'removeTab'>;
  readonly pageList: Pick<PageList, 'emitOpenBrowserPages'>;
  readonly navigation: Pick<TabNavigation, 'beginBrowserViewNavigation'>;
  readonly listeners: Pick<TabListeners, 'tell'>;
  readonly session: TabSession;
  readonly spare: SpareView;
  readonly windows: () => readonly ShellWindow[];
  readonly quitting: () => boolean;
}): TabClosing {
  const { store, views, pageList, listeners, session, spare } = parts;

  async function closeBrowserPage(pageId: string): Promise<boolean> {
    const tab = store.remembered().find(({ id }) => id === pageId);
    const closed = tab?.userVisible ? tab : store.minimizedRecord(pageId);
    if (!closed) return false;
    listeners.tell('closing', closed);
    if (tab) parts.navigation.beginBrowserViewNavigation(tab);
    store.forget(pageId);
    session.commitBrowserSessionTopology();
    pageList.emitOpenBrowserPages();
    spare.scheduleBrowserViewPoolRefill();
    if (tab) await views.removeTab(tab);
    return true;
  }

  function destroyBrowserViews(): void {
    session.checkpoint();
    spare.discardBrowserViewPool();
    for (const tab of store.remembered()) void views.removeTab(tab);
    for (const { id } of store.minimizedRecords()) store.forget(id);
  }

  function pagesClosed(pageIds: readonly string[]): void {
    if (parts.windows().length === 0) destroyBrowserViews();
    else if (!parts.quitting()) for (const id of pageIds) void closeBrowserPage(id);
  }

  return Object.freeze({ closeBrowserPage, pagesClosed });
}
