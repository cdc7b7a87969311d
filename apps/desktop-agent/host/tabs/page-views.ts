// Makes the view and the record of every tab, and takes them away again.
import { randomBytes } from 'node:crypto';

import { codedError } from '#shared/coded-error.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { PageHistory } from '#shared/tabs/pages.ts';
import { normalizeViewBounds, type ViewBounds } from '#shared/tabs/surface.ts';
import type { PageView, Shell, ShellWindow, ViewOptions } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { InternalDocument, InternalDocuments } from './internal/internal-documents.ts';
import { createBrowserLoadState, type LoadState } from './load/load-state.ts';
import type { LocalFiles } from './local-files.ts';
import { browserNavigationFailureIsCurrent } from './navigation.ts';
import type { PageList } from './page-list.ts';
import type { KeptCookies } from './session/kept-cookies.ts';
import type { IncognitoSessions } from './session/private-sessions.ts';
import {
  browserPageCreationMetadata,
  keptPageOf,
  type MinimizedTabRecord,
  minimizedPageRecord,
  type Tab,
  type TabCreationOptions,
  type TabMetadata,
} from './tab.ts';
import type { TabListeners } from './tab-listeners.ts';
import type { TabStore } from './tab-store.ts';

/**
 * How long to wait for the end of a view's window. The engine may tell of the view's end before it tells of
 * the end of the window that took it along.
 */
const WINDOW_FOLLOWS_WITHIN_MS = 500;
const SLOW_CLOSE_MS = 2_000;

export interface BrowserViewOptions extends TabCreationOptions {
  readonly window: ShellWindow;
  /** For a private tab that must share another's storage. */
  readonly partition?: string | undefined;
  readonly internalDocument?: InternalDocument | null | undefined;
  /** The size that its page is laid out in before it is shown; else like the selected tab, else like the window. */
  readonly bounds?: ViewBounds | undefined;
}

export interface PageViews {
  /**
   * A blank, hidden tab at the end of the order, or in the place of the tab or minimized record of that id. The view of
   * a tab that it replaces stays open: close it with `closeView`.
   */
  createBrowserView(id: string, options: BrowserViewOptions): Promise<Tab>;
  /** The two halves of that, for a view that the engine makes. */
  viewOptionsFor(options: BrowserViewOptions): ViewOptions;
  adopt(id: string, view: PageView, options: BrowserViewOptions): Tab;
  /** Forgets the tab and closes its page without asking it. Saves and publishes nothing. */
  removeTab(tab: Tab): Promise<void>;
  /** Closes only the page: the tab has another view by now, or a minimized record. */
  closeView(tab: Tab): Promise<void>;
  /** Makes a minimized or waiting record a tab again, which loads when it is shown. Else the tab of that id, if there is one. */
  reviveMinimizedBrowserPage(id: string): Promise<Tab | undefined>;
}

export function newTabId(prefix = 'view'): string {
  return `${prefix}-${Date.now().toString(36)}-${randomBytes(4).toString('hex')}`;
}

export function createPageViews(parts: {
  readonly shell: Pick<Shell, 'views' | 'partitions' | 'system'>;
  readonly store: TabStore;
  readonly listeners: TabListeners;
  readonly pageList: PageList;
  readonly internalDocuments: Pick<InternalDocuments, 'viewOptions' | 'resolve'>;
  readonly incognitoSessions: IncognitoSessions;
  readonly keptCookies: Pick<KeptCookies, 'areBack'>;
  readonly localFiles: Pick<LocalFiles, 'shownUrl'>;
  readonly activeBrowserPartition: () => string;
  readonly quitting: () => boolean;
}): PageViews {
  const { shell, store, listeners, pageList } = parts;
  const usedPartitions = new Set<string>();
  const removed = new WeakSet<Tab>();
  const reviving = new Map<string, Promise<Tab>>();

  function viewOptionsFor(options: BrowserViewOptions): ViewOptions {
    const { window, internalDocument } = options;
    const bounds = firstViewport(
      options.bounds,
      store.selectedIn(window)?.view.state.bounds,
      window.state.contentBounds,
    );
    if (internalDocument) return { ...parts.internalDocuments.viewOptions(internalDocument), window, bounds };

    const incognito = options.incognito === true;
    const partition = incognito
      ? options.partition || parts.incognitoSessions.ensurePartition()
      : parts.activeBrowserPartition();
    if (!usedPartitions.has(partition)) {
      usedPartitions.add(partition);
      listeners.tell('partitionUsed', shell.partitions.get(partition), { incognito });
    }
    return { window, bounds, partition, scripts: listeners.pageScripts() };
  }

  async function createView(options: BrowserViewOptions): Promise<PageView> {
    const view = await shell.views.create(viewOptionsFor(options));
    if (!options.internalDocument && !options.incognito) await parts.keptCookies.areBack();
    return view;
  }

  async function createBrowserView(id: string, options: BrowserViewOptions): Promise<Tab> {
    return adopt(id, await createView(options), options);
  }

  function adopt(id: string, view: PageView, options: BrowserViewOptions): Tab {
    const tab: Tab = {
      id,
      view,
      ...firstMetadata(options, view.partition),
      loadState: loadStateFor(view, () => tab, !options.internalDocument),
      get currentUrl() {
        return parts.localFiles.shownUrl(view.state.url) || BLANK_URL;
      },
      get history() {
        return shownHistory(view.state.history);
      },
      get answersForm() {
        const { answersForm, history } = view.state;
        // Until its page is there, a tab that came back has nothing but the history.
        return tab.currentUrl === BLANK_URL
          ? history.entries[history.current]?.answersForm === true
          : answersForm;
      },
    };
    store.add(tab, options.window);
    view.on('closed', () => viewDied(tab));
    listeners.tell('created', tab);
    return tab;
  }

  /**
   * The history that the page's view can have: the same one, unless a local file is in it. No other view could go back
   * to that.
   */
  function shownHistory(history: PageHistory): PageHistory {
    const { entries, current } = history;
    const isLocal = ({ url }: { readonly url: string }) => parts.localFiles.shownUrl(url) !== url;
    if (!entries.some(isLocal)) return history;
    const before = entries.slice(0, current).filter((entry) => !isLocal(entry));
    const after = entries.slice(current + 1).filter((entry) => !isLocal(entry));
    const shown = entries
      .slice(current, current + 1)
      .map(({ url, title }) => ({ url: parts.localFiles.shownUrl(url), title }));
    return { entries: [...before, ...shown, ...after], current: before.length };
  }

  function loadStateFor(view: PageView, tab: () => Tab, isWebsite: boolean): LoadState {
    const isActive = () => pageList.isInFront(tab()) && !view.window.state.minimized;
    return createBrowserLoadState(view, {
      changed({ phase }) {
        if (phase === 'loading' || phase === 'document' || phase === 'ready') tab().lastLoadError = null;
        // Also where a link led: a reload and the next start go there, and not back to the page before.
        if (phase === 'renderer-exited')
          tab().pendingUrl ||= parts.localFiles.shownUrl(tab().loadState.cutOffDestination());
        pageList.emitState(tab());
        pageList.emitOpenBrowserPages();
      },
      failureIsCurrent: (url) => browserNavigationFailureIsCurrent(tab(), url),
      rendererExitIsExpected: () => parts.quitting() || !store.isLive(tab()) || tab().minimizing,
      networkRecovery: isWebsite ? { isActive, isOnline: () => shell.system.online } : undefined,
    });
  }

  /** Tells that a tab's view has gone. False when that was told before. */
  function tellRemoved(tab: Tab): boolean {
    if (removed.has(tab)) return false;
    removed.add(tab);
    listeners.tell('removed', tab);
    return true;
  }

  /**
   * Tells that the view of a tab has died. The tab itself ends a little later: whoever handles the end of a window must
   * still find it, to save it or remember it as closed.
   */
  function viewDied(tab: Tab): void {
    if (!tellRemoved(tab)) return;
    pageList.emitOpenBrowserPages();
    settleSoon(tab);
  }

  function settleSoon(tab: Tab): void {
    setTimeout(() => {
      if (tab.minimizing || !store.remembered().includes(tab)) return;
      const window = store.windowOf(tab);
      if (window?.closing) return settleSoon(tab);
      if (window && tab.userVisible) {
        hostLog.warn(`The page of tab ${tab.id} ended without being closed, and will be made again.`);
        store.addMinimized(waitingRecordOf(tab), window);
      } else store.forget(tab.id);
      pageList.emitOpenBrowserPages();
    }, WINDOW_FOLLOWS_WITHIN_MS).unref();
  }

  /**
   * The record of a tab that nobody has closed: its page went with a window whose tabs another one has taken over, or
   * didn't get to the window that it was moved to. It is made again when it is shown.
   */
  function waitingRecordOf(tab: Tab): MinimizedTabRecord {
    const { taskOwnerId, minimized } = tab;
    const record = minimizedPageRecord(tab, keptPageOf(tab));
    return { ...record, taskOwnerId, waiting: { minimized, deferred: true } };
  }

  function closeView(tab: Tab): Promise<void> {
    tellRemoved(tab);
    return closeBrowserContents(tab.view);
  }

  function removeTab(tab: Tab): Promise<void> {
    if (store.remembered().includes(tab)) store.forget(tab.id);
    return closeView(tab);
  }

  async function reviveMinimizedBrowserPage(id: string): Promise<Tab | undefined> {
    const record = store.minimizedRecord(id);
    const window = store.windowOf({ id });
    if (!record || !window) return store.get(id);

    async function revive(record: MinimizedTabRecord, window: ShellWindow): Promise<Tab> {
      const { url, title, faviconUrl, answersForm, history } = record;
      const internalDocument = parts.internalDocuments.resolve(url);
      const view = await createView({ ...record, window, internalDocument });
      const isWanted = store.minimizedRecord(id) === record;
      const owner = store.windowOf({ id });
      if (!isWanted || owner !== window) {
        await view.close();
        // Another window has taken the tab over, as one does that is back after the others.
        if (isWanted && owner) return revive(record, owner);
        throw new Error('The browser page is no longer available.');
      }
      // Its space or its task may have changed meanwhile.
      const tab = adopt(id, view, {
        ...record,
        window,
        internalDocument,
        userVisible: true,
        minimized: record.waiting?.minimized,
      });
      tab.typedAddress = record.typedAddress ?? '';
      if (url === BLANK_URL) return tab;
      tab.discardedPage = { url, title, faviconUrl, answersForm, history };
      tab.faviconUrl = faviconUrl;
      tab.deferredLoad = true;
      return tab;
    }

    if (!reviving.has(id))
      reviving.set(
        id,
        revive(record, window).finally(() => reviving.delete(id)),
      );
    return reviving.get(id);
  }

  return Object.freeze({
    createBrowserView,
    viewOptionsFor,
    adopt,
    removeTab,
    closeView,
    reviveMinimizedBrowserPage,
  });
}

function firstMetadata(options: BrowserViewOptions, partition: string): TabMetadata {
  const internalDocument = options.internalDocument ?? null;
  return {
    ...browserPageCreationMetadata(options, { incognito: options.incognito === true, partition }),
    internalDocument,
    displayUrl: internalDocument?.displayUrl ?? '',
    displayTitle: internalDocument?.title ?? '',
    sourceDocumentUrl: '',
    discardedPage: null,
    discarding: false,
    deferredLoad: false,
    minimizing: false,
    faviconUrl: '',
    faviconSiteKey: '',
    pendingUrl: '',
    navigationUrl: '',
    navigationGeneration: 0,
    lastLoadError: null,
    lastActivatedAt: Date.now(),
    attached: false,
    arrival: null,
    resourceDocumentEpoch: 0,
    typedInto: false,
    typedAddress: '',
    losesText: false,
    returningTo: '',
    returningTitle: '',
    resourceCaptureRequested: false,
    resourceDownloads: 0,
    htmlFullscreenWindow: null,
  };
}

/** The first size that a page can be laid out in, so that one which nobody sees yet has a real viewport. */
export function firstViewport(...candidates: readonly (ViewBounds | undefined)[]): ViewBounds {
  const usable = candidates.map(normalizeViewBounds).find(({ width, height }) => width > 1 && height > 1);
  if (usable) return { ...usable, x: 0, y: 0 };
  throw codedError(
    'BROWSER_VIEWPORT_UNAVAILABLE',
    'The browser window is not ready to lay out the task page.',
  );
}

/** Closes a page and logs how far that got: only `destroyed` proves that it has let go of camera and microphone. */
async function closeBrowserContents(view: PageView): Promise<void> {
  if (view.state.closed) return;
  const record = (stage: string) =>
    console.debug(JSON.stringify({ event: 'browser_page_close', contentsId: view.id, stage }));
  record('requested');
  const slow = setTimeout(() => record('still_pending'), SLOW_CLOSE_MS).unref();
  await view.close().then(
    () => record('destroyed'),
    () => record('failed'),
  );
  clearTimeout(slow);
}
