// The two ways to a page: `open` finds the tab for an address, `create` always makes a new one.
import { withoutAbsent } from '#shared/checks.ts';
import { createEpoch, type Epoch } from '#shared/epoch.ts';
import { createSequence } from '#shared/sequence.ts';
import { BLANK_URL, comparableBrowserUrl, isInternalUrl, isWebUrl } from '#shared/tabs/addresses.ts';
import {
  normalizeLinkedPageDisposition,
  spaceOfPage,
  type TabBelonging,
  type TabState,
} from '#shared/tabs/pages.ts';
import type { CreatePageOptions, NewPageOptions, OpenPageOptions } from '#shared/tabs/requests.ts';
import { webHost } from '#shared/web/web-url.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { TabArranging } from './arranging.ts';
import type { InternalDocument, InternalDocuments } from './internal/internal-documents.ts';
import { browserFileUrl, type LocalFiles } from './local-files.ts';
import type { TabNavigation } from './navigation.ts';
import type { PageList } from './page-list.ts';
import { type BrowserViewOptions, firstViewport, newTabId, type PageViews } from './page-views.ts';
import type { LeftPages } from './session/left-pages.ts';
import type { TabSession } from './session/tab-session.ts';
import type { TabShowing } from './showing.ts';
import { VIEW_SOURCE } from './source-view.ts';
import type { SpareView } from './spare-view.ts';
import {
  backgroundRetentionFrom,
  browserPageCreationMetadata,
  browserPageDestination,
  deferBrowserPageNavigation,
  keptUrl,
  shortText,
  spaceIdFrom,
  type Tab,
} from './tab.ts';
import type { TabStore } from './tab-store.ts';

export interface ReuseOptions {
  readonly userVisible?: boolean;
  readonly incognito?: boolean | undefined;
  readonly exactUrl?: boolean | undefined;
  /** Only a tab of this Space, null being Work. Without it, one of any. */
  readonly spaceId?: string | null | undefined;
  /** The task that the page is for; null for one that is yet to begin. */
  readonly taskOwnerId?: string | null | undefined;
}

/** Opens tabs. Both operations answer once the session with the tab is saved; the page may still be loading. */
export interface TabOpening {
  openBrowserPage(window: ShellWindow, options: OpenPageOptions): Promise<TabState>;
  createNativeBrowserPage(window: ShellWindow, options: CreatePageOptions): Promise<TabState>;
  /** The window's first tab at the same site, or at that very address. */
  findReusableBrowserView(window: ShellWindow, url: string, options?: ReuseOptions): Tab | undefined;
}

export function createTabOpening(parts: {
  readonly store: TabStore;
  readonly views: PageViews;
  readonly spare: Pick<SpareView, 'claimPrewarmedBrowserView'>;
  readonly pageList: PageList;
  readonly navigation: Pick<
    TabNavigation,
    'mayLeavePage' | 'startBrowserViewNavigation' | 'restoreDiscardedBrowserView'
  >;
  readonly showing: TabShowing;
  readonly arranging: TabArranging;
  readonly session: TabSession;
  readonly leftPages: Pick<LeftPages, 'reopens'>;
  readonly internalDocuments: InternalDocuments;
  readonly localFiles: Pick<LocalFiles, 'servedUrl'>;
}): TabOpening {
  const { store, views, pageList, navigation, showing, arranging, session, internalDocuments } = parts;
  /**
   * Chooses tabs one after the other. Views take a moment to make. Meanwhile a second request for the same
   * page must wait, or there would be two.
   */
  const chooseInTurn = createSequence();
  const openingsOf = new WeakMap<ShellWindow, Epoch>();

  async function openBrowserPage(window: ShellWindow, given: OpenPageOptions): Promise<TabState> {
    const findId = () => windowScopedPageId(store, window, given.id ?? '', isInternalUrl(given.url ?? ''));
    const record = store.minimizedRecord(findId());
    const options = record ? { ...record, ...withoutAbsent(given), incognito: record.incognito } : given;
    const url = options.url || record?.url || BLANK_URL;
    const document = internalDocumentFor(url, options);
    const mayPresent = watchSurface(window, options);
    if (!document) await checkAddress(url);

    // Whatever was asked for before may have made another page of that tab.
    const { tab, retireOutgoing } = await chooseInTurn(() =>
      chooseTab(window, { ...options, id: findId(), url }, document),
    );
    try {
      takeOwnership(tab, options);
      if (document) return await openInternalDocument(tab, document, options, mayPresent);
      // At once in an empty tab: the next request for the same page looks for it there.
      const isEmpty = tab.currentUrl === BLANK_URL;
      if (shouldNavigateBrowserView(tab, url, options) && (isEmpty || (await navigation.mayLeavePage(tab)))) {
        const { title, schemeIsGuessed } = options;
        navigation.startBrowserViewNavigation(tab, url, { title, schemeIsGuessed });
        present(tab, url, options, mayPresent);
      } else if (options.activate !== false && mayPresent())
        showing.presentBrowserView(tab, { bounds: options.bounds });
      await session.saveDurably();
      return pageList.browserViewState(tab);
    } finally {
      retireOutgoing?.();
      pageList.emitOpenBrowserPages();
    }
  }

  function internalDocumentFor(url: string, options: NewPageOptions): InternalDocument | undefined {
    if (!isInternalUrl(url)) return undefined;
    const document = internalDocuments.resolve(url);
    if (!document) throw new Error('That internal page is not available.');
    if (options.incognito) throw new Error('Internal pages cannot be opened in an incognito tab.');
    return document;
  }

  /** Refuses what no tab can show before a tab is made for it. */
  async function checkAddress(url: string, isReopened = false): Promise<void> {
    if (/^file:/i.test(url)) await parts.localFiles.servedUrl(isReopened ? url : browserFileUrl(url));
    else if (url !== BLANK_URL && !isWebUrl(url)) throw new Error('That address cannot be opened in a tab.');
  }

  async function chooseTab(
    window: ShellWindow,
    options: OpenPageOptions & { readonly id: string; readonly url: string },
    internalDocument: InternalDocument | undefined,
  ): Promise<{ readonly tab: Tab; readonly retireOutgoing?: () => void }> {
    const { id, url, incognito, reuseExactUrl } = options;
    const mayReuse = options.reuseExisting !== false;
    const key = mayReuse && !reuseExactUrl ? windowScopedPageId(store, window, options.key ?? '') : '';
    const atSameSite =
      mayReuse && !id
        ? (findReusableBrowserView(window, url, {
            incognito,
            exactUrl: reuseExactUrl,
            spaceId: options.launchContextSpaceId,
            taskOwnerId: options.taskOwnerId,
          }) ?? findWaitingTab(window, options))
        : undefined;
    const keyed = store.get(key) ?? store.minimizedRecord(key);
    // A private page must never load into the storage that is kept, whatever tab the key names.
    const usableKey = keyed && keyed.incognito !== (incognito === true) ? '' : key;
    const wantedId = id || atSameSite?.id || usableKey;
    const existing = await views.reviveMinimizedBrowserPage(wantedId);
    const fresh = {
      ...options,
      taskOwnerId: null,
      window,
      internalDocument,
      userVisible: true,
      minimized: false,
    };

    if (!existing) {
      const spare = !internalDocument && !id && claimSpare(fresh);
      return { tab: spare || (await views.createBrowserView(wantedId || newTabId(), fresh)) };
    }
    if (trustOf(existing.internalDocument) === trustOf(internalDocument)) return { tab: existing };

    // The scripts of a view are fixed when it is made, so a page of another trust needs another view.
    const kept = { ...existing, incognito: existing.incognito && !internalDocument };
    const tab = await views.createBrowserView(existing.id, {
      ...kept,
      window,
      internalDocument,
      bounds: options.bounds,
    });
    const retire = () => void views.closeView(existing);
    const documents = [existing.internalDocument, internalDocument];
    if (documents.every((one) => one && one.kind !== 'agent-builder'))
      return { tab, retireOutgoing: showing.retainOutgoingView(existing, retire) };
    retire();
    return { tab };
  }

  /** Makes the spare view a new ordinary tab, at the end of the order. */
  function claimSpare(options: BrowserViewOptions): Tab | undefined {
    if (options.incognito || options.openerId) return undefined;
    const tab = parts.spare.claimPrewarmedBrowserView(options.window);
    if (!tab) return undefined;
    Object.assign(tab, browserPageCreationMetadata(options, tab));
    tab.lastActivatedAt = Date.now();
    store.moveToEnd([tab.id]);
    tab.view.setBounds(firstViewport(options.bounds, tab.view.state.bounds)).catch(() => {});
    return tab;
  }

  function takeOwnership(tab: Tab, options: OpenPageOptions): void {
    const wasListed = tab.userVisible;
    tab.userVisible = true;
    if (options.taskOwnerId !== undefined) arranging.assignBrowserViewTaskOwner(tab.id, options.taskOwnerId);
    if (tab.incognito) return;
    if (options.spaceId !== undefined) {
      const spaceId = spaceIdFrom(options.spaceId);
      // Brought there from another Space, it stands last in the strip, also after the next start.
      if (wasListed && tab.spaceId !== spaceId) store.moveToEnd([tab.id]);
      tab.spaceId = spaceId;
    }
    if (options.launchContextSpaceId !== undefined)
      tab.launchContextSpaceId = spaceIdFrom(options.launchContextSpaceId);
    tab.backgroundRetention = backgroundRetentionFrom(options.backgroundRetention) ?? tab.backgroundRetention;
    if (options.savedAppLaunch !== undefined) tab.savedAppLaunch = options.savedAppLaunch === true;
    if (options.savedAppId !== undefined) tab.savedAppId = shortText(options.savedAppId);
    if (options.savedAppAccountId !== undefined) tab.savedAppAccountId = shortText(options.savedAppAccountId);
  }

  /**
   * Opens a page of the application in a tab. The UI shows a loading document itself once it is ready, so one
   * that the person has left meanwhile never comes back.
   */
  async function openInternalDocument(
    tab: Tab,
    document: InternalDocument,
    options: OpenPageOptions,
    mayPresent: () => boolean,
  ): Promise<TabState> {
    tab.internalDocument = document;
    tab.displayUrl = document.displayUrl;
    tab.displayTitle = shortText(options.title) || document.title;
    if (!options.refreshExistingPage && tab.currentUrl === document.loadUrl && !tab.lastLoadError) {
      if (options.activate !== false && mayPresent())
        showing.presentBrowserView(tab, { bounds: options.bounds });
      return pageList.browserViewState(tab);
    }
    const details = { shownUrl: document.displayUrl, title: tab.displayTitle };
    const { completion, isCurrent } = navigation.startBrowserViewNavigation(tab, document.loadUrl, details);
    const rest = await tab.view.keepRendering();
    try {
      await session.saveDurably();
      const ready = await internalDocuments.waitForInternalDocumentPresentation(
        tab.view,
        document,
        completion,
      );
      if (!ready && isCurrent()) throw new Error('The internal page did not finish opening.');
      return pageList.browserViewState(tab);
    } finally {
      rest();
    }
  }

  async function createNativeBrowserPage(window: ShellWindow, options: CreatePageOptions): Promise<TabState> {
    const url = options.url || BLANK_URL;
    const viewSource = options.viewSource === true && isWebUrl(url);
    const mayPresent = watchSurface(window, options);
    if (url !== BLANK_URL) await checkAddress(url, options.returning !== undefined);
    const addressEntry = options.addressEntry === true && url === BLANK_URL;
    // A sign-in that the host opens by itself stays in the Space that asked for it.
    const isHosts = options.authentication === true && options.spaceId === undefined;
    const spaceId = isHosts ? store.spaces.activeBrowserSpaceId : options.spaceId;
    const fresh = { ...options, spaceId, taskOwnerId: null, window, userVisible: true, addressEntry };
    const tab = (!viewSource && claimSpare(fresh)) || (await views.createBrowserView(newTabId(), fresh));

    if (options.taskOwnerId) arranging.assignBrowserViewTaskOwner(tab.id, options.taskOwnerId);
    if (tab.openerId)
      arranging.placeLinkedBrowserPageAfterSource(
        tab.openerId,
        tab.id,
        normalizeLinkedPageDisposition(options.disposition),
      );
    pageList.emitOpenBrowserPages();

    const mayDefer = options.deferLoad === true && options.activate === false && !viewSource;
    if (mayDefer && deferBrowserPageNavigation(tab, url, options.title))
      session.commitBrowserSessionTopology();
    else {
      // A new view is blank already; loading that again would only leave an entry in its history.
      const { title, returning: reopened, authentication: signIn } = options;
      const { tabId, ...returning } = reopened ?? {};
      if (tabId && url === BLANK_URL) session.noteOpenAgain(tabId);
      if (reopened && url !== BLANK_URL) {
        tab.discardedPage = { url, title: shortText(title), faviconUrl: '', ...returning };
        if (tabId) {
          parts.leftPages.reopens(tab, tabId);
          session.noteOpenAgain(tabId);
        }
        navigation.restoreDiscardedBrowserView(tab);
      } else if (url !== BLANK_URL)
        navigation.startBrowserViewNavigation(tab, viewSource ? `${VIEW_SOURCE}${url}` : url, {
          title,
          signIn,
        });
      present(tab, url, options, mayPresent);
      await session.saveDurably();
    }
    return pageList.browserViewState(tab);
  }

  /** Whether the window has shown, or begun to show, nothing else since. A page that took a while must not take it back. */
  function watchSurface(window: ShellWindow, { activate }: NewPageOptions): () => boolean {
    if (activate === false) return () => false;
    const coordinator = showing.getBrowserSurfaceCoordinator(window);
    const latestToken = () =>
      (coordinator.presentation.pending ?? coordinator.presentation.settledTransition)?.token;
    const seen = latestToken();
    const openings = openingsOf.get(window) ?? createEpoch();
    openingsOf.set(window, openings);
    const isNewest = openings.begin();
    return () => isNewest() && latestToken() === seen;
  }

  /** Shows a page that has begun to load: at once, or as a preview of the transition that the UI has open for it. */
  function present(tab: Tab, url: string, options: NewPageOptions, mayPresent: () => boolean): void {
    const { bounds, presentationToken: token, presentationTabId, resumeOverlay } = options;
    if (mayPresent()) showing.presentBrowserView(tab, { bounds });
    else if (token && isWebUrl(url))
      showing
        .getBrowserSurfaceCoordinator(tab.view.window)
        .preview({ token, tabId: presentationTabId || tab.id, pageId: tab.id, bounds, resumeOverlay });
  }

  function findReusableBrowserView(
    window: ShellWindow,
    url: string,
    options: ReuseOptions = {},
  ): Tab | undefined {
    const { userVisible = true, incognito, exactUrl, spaceId, taskOwnerId } = options;
    const identityOf = exactUrl ? comparableBrowserUrl : webHost;
    const wanted = identityOf(url);
    if (!wanted) return undefined;
    const found = store
      .inWindow(window)
      .filter(
        (tab) =>
          tab.userVisible === userVisible && tab.incognito === (incognito === true) && !tab.internalDocument,
      )
      .filter((tab) => isOfSpace(tab, spaceId) && identityOf(browserPageDestination(tab)) === wanted);
    return found.find((tab) => mayServe(tab, taskOwnerId));
  }

  /** The tab that an address can go to, among the restored ones whose views have not been made yet. */
  function findWaitingTab(window: ShellWindow, options: OpenPageOptions) {
    const { url = '', incognito, reuseExactUrl, launchContextSpaceId, taskOwnerId } = options;
    const identityOf = reuseExactUrl ? comparableBrowserUrl : webHost;
    if (incognito || !identityOf(url)) return undefined;
    return store
      .minimizedRecords()
      .filter((tab) => isOfSpace(tab, launchContextSpaceId) && mayServe(tab, taskOwnerId))
      .find(
        (tab) => tab.waiting && store.windowOf(tab) === window && identityOf(tab.url) === identityOf(url),
      );
  }

  return Object.freeze({ openBrowserPage, createNativeBrowserPage, findReusableBrowserView });
}

/**
 * Whether a tab belongs to the caller's Space. One that is taken for an address joins that, and would be
 * missed in its own.
 */
function isOfSpace(
  tab: TabBelonging & { readonly incognito: boolean },
  spaceId: string | null | undefined,
): boolean {
  return spaceId === undefined || tab.incognito || spaceOfPage(tab) === spaceIdFrom(spaceId);
}

/**
 * Whether a task may have the tab. It works in a page of its own: in the person's, it would take the place of
 * what they read and asked there.
 */
function mayServe(tab: TabBelonging, taskOwnerId: string | null | undefined): boolean {
  return taskOwnerId === undefined || (taskOwnerId !== null && tab.taskOwnerId === taskOwnerId);
}

/** How far a document is trusted. Pages of the same trust can share a view. */
function trustOf(document: InternalDocument | null | undefined): 'website' | 'application' | 'passwords' {
  if (!document) return 'website';
  return document.kind === 'passwords' ? 'passwords' : 'application';
}

function shouldNavigateBrowserView(tab: Tab, url: string, options: OpenPageOptions): boolean {
  if (options.refreshExistingPage || tab.sourceDocumentUrl) return true;
  const current = browserPageDestination(tab);
  const isSamePage = comparableBrowserUrl(current) === comparableBrowserUrl(url);
  if (isSamePage && (tab.lastLoadError || tab.view.state.crashed)) return true;
  if (options.preserveExistingPage && isWebUrl(current) && (isSamePage || !options.reuseExactUrl))
    return false;
  return URL.parse(current)?.href !== URL.parse(url)?.href;
}

/**
 * The id under which a window opens a page with a fixed name, such as Preferences: that of the window's own one, which
 * may have come from a window that is gone; else the name itself, or a name of the window's when another page has that.
 * A document's tab that has gone on to a website is that website's, and a document must not take it back.
 */
export function windowScopedPageId(
  store: TabStore,
  window: ShellWindow,
  id: string,
  isForDocument = false,
): string {
  if (!id) return '';
  const pages = [...store.all(), ...store.minimizedRecords()];
  const isOfName = (page: { readonly id: string }) =>
    page.id === id || (page.id.startsWith(`${id}@`) && /^\d+(#\d+)?$/.test(page.id.slice(id.length + 1)));
  const own = pages.filter(
    (page) =>
      isOfName(page) && store.windowOf(page) === window && (!isForDocument || isInternalUrl(keptUrl(page))),
  );
  const [first] = own;
  if (first) return own.some((page) => page.id === id) ? id : first.id;

  const isTaken = (name: string) => pages.some((page) => page.id === name);
  if (!isTaken(id)) return id;
  const scopedId = `${id}@${window.id}`;
  let name = scopedId;
  for (let copy = 2; isTaken(name); copy++) name = `${scopedId}#${copy}`;
  return name;
}
