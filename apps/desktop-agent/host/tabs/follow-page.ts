import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import type { AuthorizationNavigation } from '#shared/tabs/pages.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { LifecycleDiagnostics } from '../app/lifecycle-diagnostics.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { InternalDocuments } from './internal/internal-documents.ts';
import { ABORTED_LOAD } from './load/load-state.ts';
import { browserNavigationFailureIsCurrent, leaveSourceView, type TabNavigation } from './navigation.ts';
import type { PageList } from './page-list.ts';
import { browserPageTitle, type Tab } from './tab.ts';
import type { TabListeners } from './tab-listeners.ts';
import type { TabLookup } from './tab-store.ts';

const INTERACTION_PAUSE_MS = 500;

export interface PageFollowers {
  readonly store: TabLookup;
  readonly pageList: PageList;
  readonly listeners: Pick<TabListeners, 'tell'>;
  readonly internalDocuments: Pick<InternalDocuments, 'loadedFrom'>;
  readonly navigation: Pick<TabNavigation, 'browserPageZoom' | 'navigateBrowserPage'>;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
  readonly diagnostics: Pick<
    LifecycleDiagnostics,
    'captureBrowserLifecycleFailure' | 'logBrowserConsoleError'
  >;
  readonly quitting: () => boolean;
}

/** Turns what a new tab's page does into changes of its record and into messages to its window. */
export function followPage(tab: Tab, parts: PageFollowers): void {
  followNavigations(tab, parts);
  followAppearance(tab, parts);
  followFailures(tab, parts);
  observeAuthorizationNavigation(tab, parts);
  followPerson(tab, parts);
}

function followNavigations(tab: Tab, { pageList, listeners, internalDocuments }: PageFollowers): void {
  const { view, loadState } = tab;
  /** Why the page on screen could not open. Whoever gives up the next one is told so again. */
  let failure: Tab['lastLoadError'] = null;

  view.on('navigation-started', ({ url, mainFrame, inPage }) => {
    if (!mainFrame) return;
    if (!inPage) tab.resourceDocumentEpoch++;
    tab.navigationUrl = url;
    tab.lastLoadError = null;
  });
  view.on('redirected', ({ url, mainFrame }) => {
    if (mainFrame) tab.navigationUrl = url;
  });
  view.on('loading', (loading) => {
    if (!loading) {
      // A page that could not open has no other name.
      if (!failure) tab.returningTitle = '';
      if (loadState.snapshot().phase === 'stopped') tab.lastLoadError ??= failure;
    }
    pageList.emitState(tab, { loading });
    pageList.emitOpenBrowserPages();
  });
  view.on('load-failed', ({ mainFrame, code, description }) => {
    if (mainFrame && code !== ABORTED_LOAD) failure = { code, description };
  });
  view.on('committed', ({ url, mainFrame, httpStatus }) => {
    if (!mainFrame) return;
    failure = null;
    tab.resourceCaptureRequested = false;
    tab.typedInto = false;
    tab.losesText = false;
    if (!loadState.acceptsCommit(url)) return;
    tab.navigationUrl = url;
    tab.lastLoadError = null;
    showOwnDocument(url);
    handleNavigation({ httpStatus });
  });
  view.on('history', () => {
    pageList.emitState(tab);
    pageList.emitOpenBrowserPages();
  });
  view.on('embedded-went-on', () => pageList.emitState(tab));
  view.on('navigated-in-page', ({ mainFrame }) => {
    if (mainFrame && loadState.isCurrentDocument()) handleNavigation({});
  });

  /** Shows one of the application's own pages to which Back or Forward has led from another. */
  function showOwnDocument(url: string): void {
    const document = tab.internalDocument && internalDocuments.loadedFrom(url);
    if (!document || document.loadUrl === tab.internalDocument?.loadUrl) return;
    tab.internalDocument = document;
    tab.displayUrl = document.displayUrl;
    tab.displayTitle = document.title;
  }

  function handleNavigation(response: { readonly httpStatus?: number }): void {
    const url = tab.currentUrl;
    const isBlank = url === BLANK_URL;
    // The blank page that a discarded tab is left with is no place that the person went to.
    if (!(isBlank && tab.discarding)) {
      if (!isBlank || tab.pendingUrl === BLANK_URL) tab.pendingUrl = '';
      if (!isBlank) leaveSourceView(tab);
      listeners.tell('visited', tab, { url, ...response });
      pageList.emitState(tab);
    }
    pageList.emitOpenBrowserPages();
  }
}

function followAppearance(tab: Tab, { pageList }: PageFollowers): void {
  tab.view.on('title', () => {
    pageList.emitState(tab, { title: browserPageTitle(tab) });
    pageList.emitOpenBrowserPages();
  });
  tab.view.on('icons', (icons) => {
    const faviconUrl = icons.find(isWebUrl);
    // A local file's icon lies behind an address that only its own page may know.
    const page = parseWebUrl(tab.currentUrl);
    if (!faviconUrl || !page) return;
    tab.faviconUrl = faviconUrl;
    tab.faviconSiteKey = plainHostname(page);
    pageList.emitState(tab, { faviconUrl });
    pageList.emitOpenBrowserPages();
  });
  tab.view.on('audible', pageList.emitOpenBrowserPages);
}

function followFailures(tab: Tab, { store, pageList, diagnostics, quitting }: PageFollowers): void {
  const { view } = tab;
  view.on('load-failed', ({ mainFrame, code, description, url }) => {
    if (!mainFrame || code === ABORTED_LOAD || !browserNavigationFailureIsCurrent(tab, url)) return;
    tab.lastLoadError = { code, description };
    diagnostics.captureBrowserLifecycleFailure('navigation', {
      url: loggedUrl(tab, url),
      code,
      reason: description,
    });
    pageList.emitState(tab, { loading: false });
  });
  view.on('crashed', ({ reason, exitCode }) => {
    if (quitting() || !store.isLive(tab) || tab.minimizing) return;
    tab.lastLoadError = null;
    diagnostics.captureBrowserLifecycleFailure('renderer_exit', {
      url: loggedUrl(tab),
      code: exitCode,
      reason,
    });
    pageList.emitState(tab, { loading: false });
  });
  view.on('console', ({ level, message }) => {
    if (level === 'error' && !tab.incognito) diagnostics.logBrowserConsoleError(tab.currentUrl, message);
  });
}

/** Logs are kept on the disk, and must not tell where a private tab has been. */
export function loggedUrl(tab: Tab, url = tab.currentUrl): string {
  return tab.incognito ? '' : url;
}

/** Tells the window how every load went: it may be waiting for a provider's sign-in page in this tab. */
function observeAuthorizationNavigation(tab: Tab, { store, events }: PageFollowers): void {
  const { id, view } = tab;
  function publish(authorizationNavigation: AuthorizationNavigation): void {
    const window = store.windowOf(tab);
    if (window) events.pushToWindow(window, 'orvan-browser:state', { id, authorizationNavigation });
  }
  view.on('navigation-started', ({ mainFrame, inPage }) => {
    if (mainFrame && !inPage) publish({ phase: 'loading' });
  });
  view.on('committed', ({ url, mainFrame, httpStatus }) => {
    if (mainFrame && tab.loadState.acceptsCommit(url)) publish({ phase: 'document', httpStatus });
  });
  view.on('load-failed', ({ url, mainFrame, code }) => {
    if (mainFrame && code !== ABORTED_LOAD && browserNavigationFailureIsCurrent(tab, url))
      publish({ phase: 'failed', failed: true });
  });
}

function followPerson(tab: Tab, { store, navigation, events }: PageFollowers): void {
  const { view } = tab;
  const isSelected = () => store.selectedIn(view.window) === tab;
  let lastInteractionAt = 0;

  view.on('key', ({ type }) => {
    if (type !== 'keyDown' || tab.incognito || tab.internalDocument || !isSelected()) return;
    if (Date.now() - lastInteractionAt < INTERACTION_PAUSE_MS) return;
    lastInteractionAt = Date.now();
    events.pushToWindow(view.window, 'orvan-browser:interaction', { pageId: tab.id });
  });
  view.on('zoom-requested', (direction) => void navigation.browserPageZoom(tab, direction).catch(() => {}));
  view.on('step-requested', (direction) => navigation.navigateBrowserPage(tab, direction).catch(() => {}));
}
