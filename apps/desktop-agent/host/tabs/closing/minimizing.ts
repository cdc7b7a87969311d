import { supportedMeetingPageUrl } from '#shared/meetings/meeting-page.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import { canReclaimPage } from '../memory/page-probe.ts';
import type { PageList } from '../page-list.ts';
import type { PageViews } from '../page-views.ts';
import type { TabSession } from '../session/tab-session.ts';
import { isSavedAppPage, keptPageOf, keptUrl, minimizedPageRecord, type Tab } from '../tab.ts';
import type { TabListeners } from '../tab-listeners.ts';
import type { TabStore } from '../tab-store.ts';

const PROBE_LIMIT_MS = 3_000;

export interface TabMinimizing {
  /**
   * Puts a tab away without losing what it holds: it gives up its page when that is safe, and else keeps it hidden.
   * False for the selected tab, a task's, an internal document, and one that changed meanwhile. Fails, leaving the tab
   * as it was, when the session cannot be saved.
   */
  minimizeBrowserPage(pageId: string): Promise<boolean>;
}

export function createTabMinimizing(parts: {
  readonly store: TabStore;
  readonly views: Pick<PageViews, 'closeView' | 'reviveMinimizedBrowserPage'>;
  readonly pageList: Pick<PageList, 'emitOpenBrowserPages'>;
  readonly listeners: Pick<TabListeners, 'ask'>;
  readonly session: TabSession;
  readonly quitting: () => boolean;
}): TabMinimizing {
  const { store, views, session } = parts;

  async function minimizeBrowserPage(pageId: string): Promise<boolean> {
    const record = store.minimizedRecord(pageId);
    if (record && !record.waiting) return true;
    const tab = record ? await views.reviveMinimizedBrowserPage(pageId) : store.get(pageId);
    if (!tab?.userVisible || tab.internalDocument || tab.minimizing || !isUnclaimed(tab)) return false;

    if (isSavedAppPage(tab)) keepHidden(tab);
    else if (!(await putAway(tab))) return false;

    session.commitBrowserSessionTopology();
    parts.pageList.emitOpenBrowserPages();
    return true;
  }

  async function putAway(tab: Tab): Promise<boolean> {
    const url = keptUrl(tab);
    const epoch = tab.resourceDocumentEpoch;
    if (!isWebUrl(url) && !url.startsWith('file:')) return false;
    tab.minimizing = true;
    try {
      const mayUnload = !isWorking(tab) && (tab.discardedPage !== null || (await holdsNothing(tab)));
      if (!isUnclaimed(tab) || tab.resourceDocumentEpoch !== epoch || keptUrl(tab) !== url) return false;
      if (mayUnload && !isWorking(tab)) replaceByRecord(tab);
      else keepHidden(tab);
      return true;
    } finally {
      tab.minimizing = false;
    }
  }

  /**
   * Puts a record in the place of a tab with its page, in one breath: nothing can come between the page's end and the
   * record that stands for it.
   */
  function replaceByRecord(tab: Tab): void {
    const record = minimizedPageRecord(tab, keptPageOf(tab));
    session.saveNow(record);
    store.addMinimized(record, tab.view.window);
    void views.closeView(tab);
  }

  function isUnclaimed(tab: Tab): boolean {
    const isTasks = tab.taskOwnerId !== null || tab.backgroundRetention === 'task';
    return (
      store.isLive(tab) && !isTasks && store.selectedIn(store.windowOf(tab)) !== tab && !parts.quitting()
    );
  }

  function isWorking(tab: Tab): boolean {
    const { resourceCaptureRequested, resourceDownloads, view } = tab;
    const isBusy = resourceCaptureRequested || resourceDownloads > 0 || view.state.loading;
    return isBusy || parts.listeners.ask('needsPage', tab) === true;
  }

  return Object.freeze({ minimizeBrowserPage });
}

async function holdsNothing({ view, currentUrl, answersForm }: Tab): Promise<boolean> {
  if (answersForm) return false;
  const includeMedia = supportedMeetingPageUrl(currentUrl);
  const isFree = await canReclaimPage(view, PROBE_LIMIT_MS, { includeMedia });
  return isFree === true && !(await view.objectsToLeaving());
}

function keepHidden(tab: Tab): void {
  tab.minimized = true;
  tab.view.setVisible(false).catch(() => {});
}
