// Every load that the host begins in a tab. Each raises the tab's generation, so a slow one never touches a newer one.
import { errorCode } from '#shared/coded-error.ts';
import { BLANK_URL, comparableBrowserUrl, isWebUrl } from '#shared/tabs/addresses.ts';
import type { PageHistory, TabState } from '#shared/tabs/pages.ts';
import type { ReloadMode, ZoomAction } from '#shared/tabs/requests.ts';
import { nextBrowserZoom } from '#shared/tabs/zoom.ts';
import type { Dialogs, LoadResult, Partitions } from '#shell/types/index.ts';
import type { DocumentEnd } from './closing/unsent-text.in-page.ts';
import { holdsTypedText } from './closing/unsent-text.ts';
import { historyWithout, pagesAt } from './history/past-pages.ts';
import { afterStaying, letGoOfButtons } from './keyboard.ts';
import { ABORTED_LOAD } from './load/load-state.ts';
import type { LocalFiles } from './local-files.ts';
import type { PageList } from './page-list.ts';
import type { LeftPages } from './session/left-pages.ts';
import { fetchSourceDocument, sourceViewTarget, VIEW_SOURCE } from './source-view.ts';
import {
  historyAt,
  keptPageOf,
  keptUrl,
  type RetainedPage,
  type Tab,
  takeRetainedBrowserPage,
  untitledPageName,
} from './tab.ts';
import type { TabListeners } from './tab-listeners.ts';
import type { TabStore } from './tab-store.ts';
import { writeDocument } from './write-document.in-page.ts';

interface Question {
  readonly message: string;
  readonly detail?: string;
  readonly button: string;
}
const LEAVE: Question = { message: 'Leave this page?', button: 'Leave page' };
const RELOAD: Question = {
  message: 'Reload this page?',
  detail: 'What you typed into it will be lost.',
  button: 'Reload',
};
/**
 * The question before a page is reloaded that answers a form. An order or a payment must not be repeated by a
 * key that only wanted the page anew.
 */
const SEND_AGAIN: Question = {
  message: 'Send the form again?',
  detail:
    'This page answers a form that you sent. Reloading sends it again, and what it did may happen twice.',
  button: 'Send again',
};

/**
 * The errors of a site without secure pages: nobody answers there, the site or the network's proxy hangs up,
 * or the answer isn't in their protocol. A certificate that is wrong is another matter.
 */
const NO_SECURE_PAGE: readonly number[] = [-100, -101, -102, -107, -111];

const PAGE_CLOSED = 'The browser page was closed before it could load.';

/** How a load ended that didn't fail. `aborted`: another navigation took its place, as redirects of sign-ins do. */
export type LoadOutcome = 'loaded' | 'download' | 'aborted' | 'source-document';

export interface BrowserViewNavigation {
  /** Fails when the page could not be loaded; nobody has to wait for it. */
  readonly completion: Promise<LoadOutcome>;
  /** Whether the host has begun no other navigation of the tab since. */
  isCurrent(): boolean;
}

export interface NavigationDetails {
  /** What the tab shows as its address meanwhile, if not the one that it loads. */
  readonly shownUrl?: string | undefined;
  readonly title?: string | undefined;
  /** The page begins a sign-in. */
  readonly signIn?: boolean | undefined;
  /** It may be a site that has no secure page at all. */
  readonly schemeIsGuessed?: boolean | undefined;
}

export interface TabNavigation {
  /** Sends the tab to a web page, a local file, `about:blank` or a `view-source:` address. */
  startBrowserViewNavigation(tab: Tab, url: string, details?: NavigationDetails): BrowserViewNavigation;
  /** Its next document is on the way, perhaps not yet known to the engine. Until that is there the engine loses keys. */
  awaitsDocument(tab: Tab): boolean;
  /** Gives up whatever the host was loading in the tab. Returns whether nothing newer has begun since. */
  beginBrowserViewNavigation(tab: Tab): () => boolean;
  /**
   * Loads the page that a discarded or deferred tab retains; false when it has none. An answer to a form would come
   * back as another page, so the person is offered to load it.
   */
  restoreDiscardedBrowserView(tab: Tab): boolean;
  /**
   * Before the tab is sent elsewhere: false when the person wants to keep what they typed into its page. Nobody is asked
   * about what is there again when they come back.
   */
  mayLeavePage(tab: Tab, end?: DocumentEnd): Promise<boolean>;
  /** Asks the person before a link in the page is followed. The page has told what would be lost. */
  mayFollowLink(tab: Tab): Promise<boolean>;
  navigateBrowserPage(tab: Tab, direction: 'back' | 'forward'): Promise<void>;
  /** False when the reload could not start. The person is asked before it costs them anything. */
  reloadBrowserPage(tab: Tab, mode?: ReloadMode): Promise<boolean>;
  browserPageZoom(tab: Tab, action: ZoomAction): Promise<TabState>;
  /**
   * The tabs stay where they are, and Back and Forward lead to none of these addresses; nowhere when they are left out.
   * Private ones keep what goes with them anyway.
   */
  forgetPastPages(urls?: readonly unknown[]): void;
}

export function createTabNavigation(parts: {
  readonly store: Pick<TabStore, 'isLive' | 'all' | 'minimizedRecords'>;
  readonly pageList: PageList;
  readonly listeners: Pick<TabListeners, 'tell'>;
  readonly partitions: Partitions;
  readonly localFiles: Pick<LocalFiles, 'servedUrl'>;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly leftPages: Pick<LeftPages, 'movePast' | 'reloads'>;
  /** A secure page of the site has opened before. */
  readonly isKnownSecure: (url: URL) => Promise<boolean>;
}): TabNavigation {
  const { store, pageList, listeners, partitions } = parts;
  const asked = new WeakSet<Tab>();
  /** Tabs that were sent to an address of which the engine has told nothing yet. */
  const departing = new WeakSet<Tab>();

  function begin(tab: Tab, url = '', signIn = false): () => boolean {
    tab.loadState.cancelRecovery();
    const left = url ? historyOfRetained(takeRetainedBrowserPage(tab)) : undefined;
    // Before the page is asked for, so that it comes into its place there.
    if (left) tab.view.continueHistory(historyAt(url, left)).catch(() => {});
    tab.returningTo = '';
    // Its name is still the one to show when the same page is only tried again.
    if (url !== keptUrl(tab)) tab.returningTitle = '';
    const generation = ++tab.navigationGeneration;
    tab.navigationUrl = url || tab.view.state.url;
    listeners.tell('navigationBegun', tab, { url, signIn });
    return () => store.isLive(tab) && tab.navigationGeneration === generation;
  }

  function startBrowserViewNavigation(
    tab: Tab,
    url: string,
    details: NavigationDetails = {},
  ): BrowserViewNavigation {
    if (tab.view.state.closed) throw new Error(PAGE_CLOSED);
    const { shownUrl = url, title = '', signIn, schemeIsGuessed = false } = details;
    const awaited = awaitedPage(tab);
    const isCurrent = begin(tab, url, signIn);
    tab.pendingUrl = shownUrl;
    tab.lastLoadError = null;
    pageList.emitOpenBrowserPages();

    function end(outcome: LoadOutcome | 'failed'): void {
      if (!isCurrent()) return;
      if (outcome === 'download' && awaited && awaited.url !== shownUrl && tab.currentUrl === BLANK_URL) {
        Object.assign(tab, { discardedPage: awaited, pendingUrl: '' });
        restoreDiscardedBrowserView(tab);
        return;
      }
      const keepsAddress = outcome === 'failed' && (waitsForFirstDocument(tab) || tab.view.state.crashed);
      if (tab.pendingUrl === shownUrl && !keepsAddress) tab.pendingUrl = '';
      if (outcome !== 'failed' && outcome !== 'download')
        listeners.tell('requestLoaded', tab, { url: shownUrl, title });
      pageList.emitState(tab);
      pageList.emitOpenBrowserPages();
    }

    const completion = load(tab, url, schemeIsGuessed, isCurrent).catch((error: unknown) => {
      throw tab.view.state.closed ? new Error(PAGE_CLOSED, { cause: error }) : error;
    });
    completion.then(end, (error: unknown) => {
      // The calls to an engine that died fail before its pages count as closed: the tab still has to go there.
      if (errorCode(error) !== 'gone') end('failed');
    });
    return { completion, isCurrent };
  }

  async function load(
    tab: Tab,
    url: string,
    schemeIsGuessed: boolean,
    isCurrent: () => boolean,
  ): Promise<LoadOutcome> {
    const sourceUrl = sourceViewTarget(url);
    if (sourceUrl) return loadSourceView(tab, sourceUrl, isCurrent);

    const isFile = new URL(url).protocol === 'file:';
    leaveSourceView(tab);
    const address = isFile ? await parts.localFiles.servedUrl(url, partitions.get(tab.partition)) : url;
    if (!isCurrent()) return 'aborted';
    const result = await depart(tab, address);
    if (tab.view.state.closed) throw new Error(PAGE_CLOSED);
    if (result.ok && result.download) return 'download';
    if (tab.view.state.crashed) throw new Error('The page stopped working while it loaded.');
    if (result.ok) return 'loaded';
    if (!isCurrent()) return 'aborted';
    const mayBeInsecure = schemeIsGuessed && NO_SECURE_PAGE.includes(result.code);
    if (mayBeInsecure && !(await parts.isKnownSecure(new URL(url))) && isCurrent()) {
      await loadInsecurePage(tab, url);
      return 'aborted';
    }
    if (result.code !== ABORTED_LOAD) {
      const { code, description } = result;
      throw Object.assign(new Error(description || 'The page could not load.'), { code, errno: code });
    }
    await untilIdle(tab);
    if (!isCurrent() || tab.loadState.snapshot().phase !== 'stopped') return 'aborted';
    // Perhaps nobody stopped it: so ends a load, too, whose process dies before its document has come.
    if (waitsForFirstDocument(tab)) tab.loadState.offerReload();
    throw new Error('The page navigation was stopped.');
  }

  async function depart(tab: Tab, address: string): Promise<LoadResult> {
    departing.add(tab);
    const arrive = () => void departing.delete(tab);
    const offs = [
      tab.view.on('committed', ({ mainFrame }) => mainFrame && arrive()),
      tab.view.on('navigated-in-page', ({ mainFrame }) => mainFrame && arrive()),
      tab.view.on('loading', (isLoading) => isLoading || arrive()),
    ];
    return tab.view.load(address).finally(() => {
      for (const off of offs) off();
      arrive();
    });
  }

  const awaitsDocument = (tab: Tab) =>
    departing.has(tab) || (tab.view.state.loading && !tab.loadState.isCurrentDocument());

  /** Loads a page without encryption in the place of the failed one, where Back would lead otherwise. */
  async function loadInsecurePage(tab: Tab, secureUrl: string): Promise<void> {
    const url = secureUrl.replace(/^https:/, 'http:');
    begin(tab, url);
    tab.pendingUrl = url;
    tab.lastLoadError = null;
    await tab.view.call(replacePage, [url]);
  }

  async function loadSourceView(tab: Tab, url: URL, isCurrent: () => boolean): Promise<LoadOutcome> {
    // From the start, or the tab would have no address that a strip lists while the source is on its way.
    tab.sourceDocumentUrl = url.href;
    tab.displayUrl = url.href;
    tab.displayTitle = `Source: ${url.hostname}`;
    const html = await fetchSourceDocument(partitions.get(tab.partition), url);
    if (isCurrent() && tab.view.state.url !== BLANK_URL) await tab.view.load(BLANK_URL);
    if (!isCurrent()) return 'aborted';
    await tab.view.call(writeDocument, [html]);
    return 'source-document';
  }

  function restoreDiscardedBrowserView(tab: Tab): boolean {
    if (!tab.discardedPage?.answersForm) return loadRetained(tab);
    const { history } = tab.discardedPage;
    if (history) tab.view.continueHistory(history).catch(() => {});
    tab.loadState.offerReload('form-answer');
    return true;
  }

  function loadRetained(tab: Tab): boolean {
    if (!tab.discardedPage) return false;
    const { url, title, faviconUrl } = tab.discardedPage;
    tab.faviconUrl = faviconUrl || tab.faviconUrl;
    startBrowserViewNavigation(tab, tab.internalDocument?.loadUrl ?? url, { shownUrl: url, title });
    Object.assign(tab, { returningTo: url, returningTitle: title });
    return true;
  }

  /** Begins a step in the tab's history. What the host had asked for is no longer where the tab is going. */
  function beginWithinHistory(tab: Tab): () => boolean {
    const isCurrent = begin(tab);
    tab.pendingUrl = '';
    return isCurrent;
  }

  async function mayLeavePage(tab: Tab, end: DocumentEnd = 'left'): Promise<boolean> {
    return !(await wouldLose(tab, end)) || ask(tab, LEAVE, true);
  }

  async function mayFollowLink(tab: Tab): Promise<boolean> {
    const { losesText } = tab;
    tab.losesText = false;
    // The page doesn't take long: it waits for the answer.
    return !losesText || !tab.userVisible || tab.loadState.whileAnswering(ask(tab, LEAVE, true));
  }

  /**
   * Whether the page would lose a typed text without a question. One that objects to being left asks by
   * itself.
   */
  async function wouldLose(tab: Tab, end: DocumentEnd): Promise<boolean> {
    // It gets its texts back, as one does that has died.
    if (tab.loadState.snapshot().phase === 'unresponsive') return false;
    // Until the document of a link is there the engine holds back every question to this one, and its site may never
    // answer. It isn't wanted any more.
    if (awaitsDocument(tab)) await tab.view.stop().catch(() => {});
    return (await holdsTypedText(tab, end)) && !(await tab.view.objectsToLeaving({ toPerson: true }));
  }

  /** Asks the person. Whoever presses again meanwhile gets no second question. */
  async function ask(
    tab: Tab,
    { message, detail = '', button }: Question,
    losesText: boolean,
  ): Promise<boolean> {
    if (asked.has(tab)) return false;
    asked.add(tab);
    const { view } = tab;
    letGoOfButtons(view);
    const left = new AbortController();
    const offs = (['committed', 'closed'] as const).map((event) => view.on(event, () => left.abort()));
    try {
      const answer = await parts.dialogs.message({
        window: view.window,
        signal: left.signal,
        kind: 'question',
        message,
        detail: [detail, losesText && 'What you typed into it may be lost.'].filter(Boolean).join(' '),
        buttons: [button, 'Cancel'],
        defaultButton: 1,
        cancelButton: 1,
        ...(view.state.visible && { goesOnIn: afterStaying(view) }),
      });
      return answer.button === 0;
    } finally {
      asked.delete(tab);
      for (const off of offs) off();
    }
  }

  async function navigateBrowserPage(tab: Tab, direction: 'back' | 'forward'): Promise<void> {
    const { view } = tab;
    if (tab.discarding || (tab.discardedPage && !tab.discardedPage.answersForm)) return;
    if (!(direction === 'back' ? view.state.canGoBack : view.state.canGoForward)) return;
    // Whoever presses again before the page is there has left this one. To ask it would stop the step before.
    if (!tab.loadState.isReturning() && !(await mayLeavePage(tab))) return;
    const isBlank = takeRetainedBrowserPage(tab) !== null;
    const isCurrent = beginWithinHistory(tab);
    if (isBlank) nameAfterNext(tab, direction === 'back' ? -1 : 1);
    const answerAt = await (direction === 'back' ? view.goBack() : view.goForward());
    if (answerAt !== undefined && isCurrent()) await offerFormAnswer(tab, answerAt);
  }

  /**
   * Names the tab after the page that a step leads to. It has no document of its own until that is there, and
   * would count as a new one.
   */
  function nameAfterNext(tab: Tab, step: number): void {
    const { entries, current } = tab.history;
    const page = entries[current + step];
    if (page) Object.assign(tab, { pendingUrl: page.url, returningTitle: page.title });
  }

  /** Goes to a page of the tab's history, and leaves it to the person whether to load it without its form. */
  async function offerFormAnswer(tab: Tab, place: number): Promise<void> {
    const { entries } = tab.history;
    const page = entries[place];
    if (!page) return;
    const retained = {
      url: page.url,
      title: page.title || untitledPageName(page.url),
      faviconUrl: '',
      answersForm: true,
      history: { entries, current: place },
    };
    Object.assign(tab, { discardedPage: retained, discarding: true, pendingUrl: '' });
    if (tab.currentUrl !== BLANK_URL) await tab.view.load(BLANK_URL);
    if (!store.isLive(tab) || tab.discardedPage !== retained) return;
    await tab.view.continueHistory(retained.history);
    if (!store.isLive(tab) || tab.discardedPage !== retained) return;
    tab.discarding = false;
    tab.loadState.offerReload('form-answer');
  }

  async function reloadBrowserPage(tab: Tab, mode: ReloadMode = 'normal'): Promise<boolean> {
    if (!store.isLive(tab)) return false;
    if (loadRetained(tab)) return true;
    if (tab.sourceDocumentUrl) {
      await startBrowserViewNavigation(tab, `${VIEW_SOURCE}${tab.sourceDocumentUrl}`).completion;
      return true;
    }
    // Before the new document has come, the engine would reload the one before it.
    const { loading, crashed } = tab.view.state;
    const isFirst = waitsForFirstDocument(tab);
    const isCutOff = crashed && !tab.internalDocument;
    const onItsWay = isFirst || isCutOff || (loading && isWebUrl(tab.pendingUrl)) ? tab.pendingUrl : '';
    const destination = (isFirst || mode === 'normal') && (tab.loadState.retryDestination() || onItsWay);
    if (destination) {
      // The engine would take a second request for the same address for a double click, and drop it. It may go on with
      // the first one when the process of the page before is dead.
      if ((loading || isCutOff) && onItsWay) tab.view.stop().catch(() => {});
      startBrowserViewNavigation(tab, destination);
      return true;
    }
    // Staying is the person's choice, and no failure.
    const losesText = await wouldLose(tab, 'closed');
    const isRefused = tab.answersForm
      ? !(await ask(tab, SEND_AGAIN, losesText))
      : losesText && !(await ask(tab, RELOAD, false));
    if (isRefused) return true;
    try {
      if (mode === 'empty-cache-hard') await partitions.get(tab.partition).clearCache();
      else if (mode !== 'normal' && mode !== 'hard') return false;
      const title = tab.returningTitle || tab.view.state.title;
      parts.leftPages.reloads(tab);
      beginWithinHistory(tab);
      tab.returningTitle = title;
      await tab.view.reload({ ignoreCache: true });
      return true;
    } catch {
      return false;
    }
  }

  async function browserPageZoom(tab: Tab, action: ZoomAction): Promise<TabState> {
    await tab.view.setZoom(nextBrowserZoom(tab.view.state.zoom, action));
    pageList.emitState(tab);
    return pageList.browserViewState(tab);
  }

  function forgetPastPages(urls?: readonly unknown[]): void {
    const isGone = pagesAt(urls);
    for (const { id, incognito, view, discardedPage } of store.all()) {
      if (incognito) continue;
      const left = historyWithout(isGone, view.state.history);
      if (left) view.continueHistory(left.history).catch(() => {});
      if (discardedPage) shorten(id, discardedPage, isGone);
      else if (left) parts.leftPages.movePast(id, left.places);
    }
    for (const record of store.minimizedRecords()) if (!record.incognito) shorten(record.id, record, isGone);
    pageList.emitOpenBrowserPages();
  }

  function shorten(id: string, page: RetainedPage, isGone: (url: string) => boolean): void {
    const left = historyWithout(isGone, page.history);
    if (!left) return;
    parts.leftPages.movePast(id, left.places);
    Object.assign(page, { history: left.history });
  }

  return Object.freeze({
    startBrowserViewNavigation,
    awaitsDocument,
    beginBrowserViewNavigation: (tab: Tab) => begin(tab),
    restoreDiscardedBrowserView,
    mayLeavePage,
    mayFollowLink,
    navigateBrowserPage,
    reloadBrowserPage,
    browserPageZoom,
    forgetPastPages,
  });
}

/** Whether a failure of this address is about the tab's latest navigation, rather than one that it has left behind. */
export function browserNavigationFailureIsCurrent(tab: Tab, failedUrl: string): boolean {
  const failed = comparableBrowserUrl(failedUrl);
  const own = [tab.navigationUrl, tab.pendingUrl, tab.view.state.url]
    .map(comparableBrowserUrl)
    .filter(Boolean);
  return failed === '' || own.length === 0 || own.includes(failed);
}

/**
 * The history of a page that a tab keeps. A form's answer that nobody has loaded again is still a page to
 * come back to.
 */
function historyOfRetained(page: RetainedPage | null): PageHistory | undefined {
  if (!page?.answersForm || page.history) return page?.history;
  const { url, title, answersForm } = page;
  return { entries: [{ url, title, answersForm }], current: 0 };
}

/** Runs in the page. */
function replacePage(url: string): void {
  location.replace(url);
}

/** Whether a tab has nothing but the blank document that it was made with, and has been sent to a website. */
function waitsForFirstDocument({ currentUrl, pendingUrl }: Tab): boolean {
  return currentUrl === BLANK_URL && isWebUrl(pendingUrl);
}

/** The page that the tab is yet to come back to. A download begun there takes nothing from it. */
function awaitedPage(tab: Tab): RetainedPage | null {
  if (tab.discardedPage || !tab.returningTo || !waitsForFirstDocument(tab)) return tab.discardedPage;
  return { ...keptPageOf(tab), faviconUrl: tab.faviconUrl };
}

export function leaveSourceView(tab: Tab): void {
  if (!tab.sourceDocumentUrl) return;
  tab.sourceDocumentUrl = '';
  tab.displayUrl = '';
  tab.displayTitle = '';
}

function untilIdle({ view }: Tab): Promise<void> {
  return new Promise((resolve) => {
    const offs = (['loading', 'crashed', 'closed'] as const).map((event) => view.on(event, look));
    look();

    function look(): void {
      if (view.state.loading && !view.state.closed) return;
      for (const off of offs) off();
      resolve();
    }
  });
}
