// Where links lead: pages that websites open become tabs, and the application's own pages hand theirs to the UI.
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import { type LinkDisposition, type OpenLinkMessage, spaceOfPage } from '#shared/tabs/pages.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type {
  Frame,
  NavigationRequest,
  PageView,
  ShellWindow,
  WindowOpenAnswer,
  WindowOpenRequest,
} from '#shell/types/index.ts';
import type { LifecycleDiagnostics } from '../app/lifecycle-diagnostics.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { TabArranging } from './arranging.ts';
import { loggedUrl } from './follow-page.ts';
import type { InternalDocuments } from './internal/internal-documents.ts';
import { browserFileUrl, type LocalFiles } from './local-files.ts';
import type { PageList } from './page-list.ts';
import { type BrowserViewOptions, newTabId, type PageViews } from './page-views.ts';
import type { Tab } from './tab.ts';
import type { TabListeners } from './tab-listeners.ts';
import type { TabLookup } from './tab-store.ts';

/** The engine's code for an address whose scheme it cannot load. */
const UNKNOWN_SCHEME = -302;

const DENY: WindowOpenAnswer = Object.freeze({ action: 'deny' });

export interface TabLinks {
  /** Decides from now on over the navigations and the new windows that a new tab's page asks for. */
  routeLinksOf(tab: Tab): void;
  /** Brings a tab that a page or the host opened before the person: the UI selects it, unless it is a background tab. */
  presentLinkedBrowserPage(tab: Tab, disposition: LinkDisposition): Promise<void>;
  /** Has the UI of the tab's window open the link in a new tab. */
  openLinkFromInternalPage(tab: Tab, link: OpenLinkMessage): void;
}

export function createTabLinks(parts: {
  readonly store: TabLookup;
  readonly views: Pick<PageViews, 'viewOptionsFor' | 'adopt'>;
  readonly pageList: PageList;
  readonly arranging: TabArranging;
  readonly listeners: Pick<TabListeners, 'ask' | 'tell'>;
  readonly internalDocuments: Pick<InternalDocuments, 'isInternalTabDocumentUrl'>;
  readonly localFiles: Pick<LocalFiles, 'shownUrl'>;
  readonly events: Pick<HostEvents, 'pushToWindow' | 'pushToPage'>;
  readonly diagnostics: Pick<LifecycleDiagnostics, 'logLinkedBrowserPage'>;
  readonly closeTab: (tab: Tab) => Promise<unknown>;
}): TabLinks {
  const { store, views, pageList, arranging, listeners, localFiles, events } = parts;

  function routeLinksOf(tab: Tab): void {
    tab.view.answerWindowOpen((request) => answerWindowOpen(tab, request));
    tab.view.on('outside-link', ({ url, frame }) => followOutsideLink(tab, url, frame));
    // In a tab without a page, a redirect to such an address is known only by its failure.
    tab.view.on('load-failed', ({ code, url, mainFrame }) => {
      if (mainFrame && code === UNKNOWN_SCHEME) followOutsideLink(tab, url, tab.view.mainFrame);
    });
    // The engine lets only a page close itself that another page opened, or that has been nowhere else.
    tab.view.on('close-requested', () => void parts.closeTab(tab));
    tab.view.guardNavigation((request) => (mayNavigate(tab, request) ? 'allow' : 'block'));
  }

  function followOutsideLink(tab: Tab, url: string, frame: Frame): void {
    if (frame.parent || !listeners.ask('interceptAddress', tab, url))
      listeners.tell('outsideLink', tab, { url, frame });
  }

  function mayNavigate(tab: Tab, request: NavigationRequest): boolean {
    const { url } = request;
    if (localFiles.shownUrl(url) !== url && !mayShowFiles(tab)) return false;
    if (listeners.ask('interceptAddress', tab, url) || listeners.ask('blocksNavigation', tab, request))
      return false;
    if (tab.internalDocument?.kind === 'passwords') return false;
    if (!tab.internalDocument || parts.internalDocuments.isInternalTabDocumentUrl(url)) return true;
    if (isWebUrl(url)) openLinkFromInternalPage(tab, { url });
    return false;
  }

  /**
   * Whether a tab may lead to local files. A new one may be asked about the first address, which its opener
   * was allowed to open.
   */
  const mayShowFiles = (tab: Tab) => showsFile(tab) || tab.pendingUrl.startsWith('file:');

  function answerWindowOpen(
    tab: Tab,
    request: WindowOpenRequest,
  ): WindowOpenAnswer | Promise<WindowOpenAnswer> {
    const { url, disposition } = request;
    if (tab.internalDocument?.kind === 'passwords' || listeners.ask('interceptAddress', tab, url))
      return DENY;
    if (!tab.internalDocument)
      return listeners.ask('answerWindowOpen', tab, request) ?? linkedBrowserPageResponse(tab, request);
    if (isWebUrl(url)) openLinkFromInternalPage(tab, { url, disposition, openerId: tab.id });
    return DENY;
  }

  /**
   * Whether somebody looks at the tab. What a page does otherwise, as in an agent's hands, takes neither the
   * screen nor the keyboard.
   */
  const isFollowed = (source: Tab) => store.selectedIn(store.windowOf(source)) === source;

  async function linkedBrowserPageResponse(
    source: Tab,
    request: WindowOpenRequest,
  ): Promise<WindowOpenAnswer> {
    const url = localFiles.shownUrl(request.url);
    if (!linkedPageTargetAllowed(url, { fileUrlAllowed: showsFile(source) })) return DENY;
    // A pop-up speaks with its opener, which only a page in the same window can. A blank page is yet to be filled by it.
    const isFilled = request.disposition === 'new-window' && url === BLANK_URL;
    const disposition = request.popup || isFilled ? 'foreground-tab' : request.disposition;
    parts.diagnostics.logLinkedBrowserPage({
      source: loggedUrl(source),
      destination: loggedUrl(source, url),
      chromiumDisposition: request.disposition,
      orvanDisposition: disposition,
    });
    // Made beforehand: a page that moves there loads again, and a link may be good for one time only.
    const newWindow =
      disposition === 'new-window' && isFollowed(source) ? await listeners.ask('openWindow') : undefined;
    const options: BrowserViewOptions = {
      window: newWindow ?? source.view.window,
      userVisible: true,
      openerId: source.id,
      incognito: source.incognito,
      partition: source.partition,
      spaceId: spaceOfPage(source),
      launchContextSpaceId: source.launchContextSpaceId ?? source.spaceId,
    };

    // Makes the new page a tab. The engine makes the first request itself, with its body, its referrer and
    // the link to the opener.
    function created(view: PageView): void {
      const tab = views.adopt(newTabId(), view, options);
      tab.pendingUrl = url === BLANK_URL ? '' : url;
      listeners.tell('linked', tab, source);
      if (newWindow) return void setImmediate(() => showAlone(tab, newWindow));
      arranging.placeLinkedBrowserPageAfterSource(source.id, tab.id, disposition);
      const isBehind =
        disposition !== 'background-tab' && (!isFollowed(source) || request.whileWriting === true);
      setImmediate(() => void (isBehind ? joinTask(tab) : presentLinkedBrowserPage(tab, disposition)));
    }

    return { action: 'adopt', options: views.viewOptionsFor(options), created };
  }

  function showAlone(tab: Tab, window: ShellWindow): void {
    // The page must know the tab before it is asked to select it.
    events.pushToPage(window.page, 'pages', pageList.listOpenBrowserPages(window));
    events.pushToPage(window.page, 'activatePage', tab.id);
  }

  /** Puts a page into its opener's place beside the opener's task. */
  function joinTask(tab: Tab): void {
    const task = store.get(tab.openerId ?? '')?.taskOwnerId;
    if (task) arranging.assignBrowserViewTaskOwner(tab.id, task);
    pageList.emitOpenBrowserPages();
  }

  async function presentLinkedBrowserPage(tab: Tab, disposition: LinkDisposition): Promise<void> {
    if (disposition === 'background-tab') return pageList.emitOpenBrowserPages();
    tab.arrival ??= Promise.withResolvers();
    const window = store.windowOf(tab);
    if (!window || !store.isLive(tab)) return;

    joinTask(tab);
    // Not left to the publisher: the UI must know the tab before it is asked to select it.
    events.pushToWindow(window, 'orvan-browser:pages', pageList.listOpenBrowserPages(window));
    const state = pageList.browserViewState(tab);
    events.pushToWindow(window, 'orvan-browser:linked-page', {
      ...state,
      disposition,
      activate: true,
      linked: true,
    });
  }

  function openLinkFromInternalPage(tab: Tab, link: OpenLinkMessage): void {
    const window = store.windowOf(tab);
    if (window) events.pushToWindow(window, 'orvan-browser:context-open-link', link);
  }

  return Object.freeze({ routeLinksOf, presentLinkedBrowserPage, openLinkFromInternalPage });
}

const showsFile = (tab: Tab) => tab.currentUrl.startsWith('file:');

/**
 * Whether a page may open this address in a new tab. Sites open a blank page first and send it on once they know where
 * to.
 */
export function linkedPageTargetAllowed(url: string, { fileUrlAllowed = false } = {}): boolean {
  return (
    url === BLANK_URL ||
    isWebUrl(url) ||
    (fileUrlAllowed && url.startsWith('file:') && browserFileUrl(url) !== '')
  );
}

/** Keeps a window's own page on the UI's origin: its web links open as tabs, and all others do nothing. */
export function installShellLinkRouting(
  page: PageView,
  options: {
    readonly shellUrl: () => string;
    readonly openLink: (url: string, disposition: LinkDisposition) => void;
    /** For a window that the UI opens for itself. */
    readonly popupOptions: (request: WindowOpenRequest) => WindowOpenAnswer | undefined;
  },
): void {
  function openIfWeb(address: string, disposition: LinkDisposition): void {
    const url = parseWebUrl(address);
    if (url) options.openLink(url.href, disposition);
  }

  page.answerWindowOpen((request) => {
    const own = options.popupOptions(request);
    if (!own) openIfWeb(request.url, request.disposition);
    return own ?? DENY;
  });
  page.guardNavigation(({ url }) => {
    const origin = parseWebUrl(url)?.origin;
    if (origin && origin === parseWebUrl(options.shellUrl())?.origin) return 'allow';
    openIfWeb(url, 'foreground-tab');
    return 'block';
  });
}
