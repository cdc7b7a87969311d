// What the host tells of single pages: one that wants to be shown, and changes of the one on screen.
import { errorMessage } from '#shared/coded-error.ts';
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import type { LinkedPageMessage, TabState, TabStateChange, TabStateMessage } from '#shared/tabs/pages.ts';
import type { HostBridge } from '../../../contracts/globals/host.ts';
import { createSpokenLine } from '../../../page/utilities/spoken-line.ts';
import { browserUrlForState } from '../../../page/workspace/page-addresses.ts';
import type { PageParts } from '../../page-parts.ts';
import { showsNativeWebPage } from './page-list.ts';
import { activatePage, enterBrowser, rememberPage, surfaceOfPage } from './page-steps.ts';

type PageState = TabState & TabStateChange;

const REMEMBERED_REPLACEMENTS = 256;
/** Tasks that wait for sign-ins which may come back in a tab that nobody looks at. */
const BACKGROUND_SIGN_INS = ['connected_provider', 'google_workspace'];

export function listenForPageEvents(page: PageParts, host: HostBridge): void {
  const handleLinkedPage = createLinkedPages(page);
  const endings = [
    host.onLinkedPage?.((linked) => void handleLinkedPage(linked)),
    host.onState?.((state) => void handlePageState(page, state)),
    readTitlesOut(page, host),
  ];
  for (const end of endings) if (end) page.lifetime.add(end);
}

/** Has a screen reader say which page has come, or come back: by itself it notices only new windows. */
function readTitlesOut({ stores: { browser, workspace } }: PageParts, host: HostBridge): () => void {
  const line = document.getElementById('page-read-out');
  const say = createSpokenLine((text) => line?.replaceChildren(text));
  let awaited = '';
  let selected = workspace.snapshot().selectedTabId;

  const endOfStates = host.onState?.((state) => {
    if ('authorizationNavigation' in state || !browser.isPageShown(state.id)) return;
    const navigation = `${state.id} ${state.loadState.navigation}`;
    if (state.loading) awaited = navigation;
    else if (awaited === navigation && state.title) {
      awaited = '';
      say(state.title);
    }
  });
  const endOfSelections = workspace.subscribe(({ selectedTabId }) => {
    if (selectedTabId === selected) return;
    selected = selectedTabId;
    const entry = browser.listedPage(selected);
    say(entry && !entry.loading ? entry.title : '');
  });
  return () => {
    endOfStates?.();
    endOfSelections();
  };
}

/** Shows a page that another page opened, or that the host returns to from a temporary tab. */
function createLinkedPages(page: PageParts) {
  const { browser } = page.stores;
  const replaced = new Set<string>();

  /**
   * Whether to follow the host back from a tab that it ends. Only whoever is still looking at that one does.
   */
  function followsReturnFrom(pageId: string): boolean {
    replaced.add(pageId);
    for (const oldest of replaced) if (replaced.size > REMEMBERED_REPLACEMENTS) replaced.delete(oldest);
    const { browserSurface: surface } = page;
    if (surface.isPending()) return surface.isPending({ tabId: pageId });
    const showsCard =
      surface.committed?.documentKind === 'error' && surface.committed.committedTabId === pageId;
    return browser.isPageShown(pageId) && (showsCard || showsNativeWebPage(page));
  }

  return async function handleLinkedPage(linked: LinkedPageMessage): Promise<void> {
    const { id, replacesPageId } = linked;
    if (replacesPageId && !followsReturnFrom(replacesPageId)) return;
    if (replaced.has(id) || !(linked.activate || browser.isBrowserPanelVisible())) return;
    if (linked.openerId) browser.resources.linkedPageOpeners.set(id, linked.openerId);
    const request = surfaceOfPage(page, linked);
    const isTaskPage = request.documentKind === 'task';
    // Every page has a question of its own: one that is half written would be cut in two.
    if (linked.openerId && !replacesPageId && !isTaskPage && isAsking(page)) return;
    // A sign-in leads back to the page that it was begun beside, or to Preferences.
    const { activeBrowserViewId: openerId } = browser.snapshot();
    const { selectedTabDocumentKind: kind } = page.stores.workspace.snapshot();
    const isBesidePage = kind === 'web' || (kind === 'task' && browser.isBrowserPanelVisible());
    const leadsBack = kind === 'internal' || (isBesidePage && linked.authentication && !linked.openerId);
    if (leadsBack && openerId && openerId !== id) browser.resources.browserLinkReturnPages.set(id, openerId);
    page.keyboard.leaveForTab({ isChosen: false });
    const transition = await page.browserSurface.begin(request);
    if (!transition) return;
    const isCurrent = () => !replaced.has(id) && page.browserPresentation.isCurrent(transition.epoch);
    if (!isCurrent()) return void page.browserSurface.cancel(transition);

    page.assistant.detachWorkspaceTaskForBrowserSwitch(browser.snapshot().activeBrowserViewId, id);
    page.browser.clearEmbeddedBrowserError();
    enterBrowser(page, { taskContext: isTaskPage });
    rememberPage(page, linked);
    activatePage(page, id, isTaskPage, linked.url);
    page.browser.showPageInChrome(linked, { title: 'New page' });
    page.assistant.updateAssistantDockVisibility();

    // Whoever writes beside the page that opened this one goes on writing, also to a task, which may have opened it.
    const focus = !((isTaskPage || linked.openerId) && isWritingHere());
    try {
      const shown = await page.browserSurface.commitNative(transition, id, { focus });
      if (!shown || !isCurrent()) return;
      // It has gone on loading since the host told of it.
      page.browser.showPageInChrome(shown, linked);
      page.browser.setBrowserLoading(shown.loading ?? false);
      page.browser.scheduleBrowserSurfaceSync();
      if (replacesPageId) page.browserEvents.tell('sourceReturned', replacesPageId);
      page.browser.showPageTrouble(shown);
    } catch (failure) {
      await page.browserSurface.cancel(transition);
      if (!isCurrent()) return;
      // One that has closed again, such as a download's, is no failure: the list leads back to its opener.
      await page.browser.refreshOpenBrowserPages();
      if (browser.listedPage(id)) page.browser.showEmbeddedBrowserError(linked.url, errorMessage(failure));
      return;
    }
    await page.assistant.restoreWorkspaceTaskForBrowserView(id);
    await page.browser.refreshOpenBrowserPages();
  };
}

/** Whether somebody is in the middle of a question about the page on screen. */
function isAsking({ askPanel: { field } }: PageParts): boolean {
  const own = field?.ownerDocument;
  return own?.hasFocus() === true && own.activeElement === field && field?.value.trim() !== '';
}

const isWritingHere = () =>
  document.hasFocus() && document.activeElement?.matches('input, textarea, [contenteditable]') === true;

async function handlePageState(page: PageParts, state: TabStateMessage): Promise<void> {
  // Whoever waits for a provider's sign-in page listens for these itself.
  if ('authorizationNavigation' in state) return;
  const { browser } = page.stores;
  const { id, oauthCallback } = state;
  const mayComplete = browser.isPageShown(id) || BACKGROUND_SIGN_INS.includes(oauthCallback?.provider ?? '');
  if (oauthCallback && mayComplete && (await page.browser.completeOAuthCallback(oauthCallback, state)))
    return;
  if (!browser.isPageShown(id) || staysCovered(page, state)) return;

  const { pendingBrowserNavigationUrl, pendingBrowserNavigationEpoch } = browser.snapshot();
  const isNavigating = page.browserPresentation.isCurrent(pendingBrowserNavigationEpoch);
  const shown = { ...state, url: browserUrlForState(state, isNavigating ? pendingBrowserNavigationUrl : '') };
  // A card, or the end of one, must not overtake a switch: the commit of a page tells how it stands.
  const isSwitching = page.browserSurface.isPending({ mode: 'native' }) || isLeavingForDocument(page);
  const isWell = !isSwitching && !page.browser.showPageTrouble(shown);

  if (isWebUrl(state.url)) browser.patch({ pendingBrowserNavigationUrl: '' });
  showPageState(page, shown);
  if (isWell && hasRecovered(page, state)) await bringPageBack(page, state);
}

/**
 * Whether the page goes on behind the card of an address that it could not open. It may change its own address as often as
 * it likes; only another document takes the card away.
 */
function staysCovered({ stores: { browser } }: PageParts, { id, loadState }: PageState): boolean {
  const { browserLoadFailure: failure } = browser.snapshot();
  if (failure?.kind !== 'error' || failure.id !== id || !failure.coversPage) return false;
  const { navigation, phase } = loadState;
  const isSame = failure.navigation === undefined ? phase !== 'loading' : failure.navigation === navigation;
  browser.patch({ browserLoadFailure: { ...failure, ...(isSame ? { navigation } : { coversPage: false }) } });
  return isSame;
}

function isLeavingForDocument({ browserSurface: surface }: PageParts): boolean {
  return surface.isPending({ mode: 'renderer' }) && !surface.isPending({ documentKind: 'error' });
}

function showPageState(page: PageParts, state: PageState): void {
  const { browser, view } = page.stores;
  const { id, url, loading, faviconUrl } = state;
  page.browser.setBrowserIncognitoMode(state.incognito);
  page.browser.setBrowserLoading(loading);
  if (url) {
    // First: a conversation that goes along with its page keeps the panel open.
    page.assistant.syncBrowserAssistantVisibility(url, { navigationViewId: id });
    page.browser.setBrowserPanelUrl(url);
  }
  rememberPage(page, state);
  if (faviconUrl) browser.patch({ currentBrowserFavicon: faviconUrl });
  const title =
    state.notice || (browser.snapshot().currentBrowserUrl === BLANK_URL ? 'New tab' : state.title);
  if (title) page.browser.setBrowserPanelTitle(title);
  page.browser.updateBrowserNavigationState(state);
  page.browserEvents.tell('pageUpdated', state);

  const seen = { loading, url, title: state.title || (view.browserPanelTitle?.textContent ?? '') };
  page.browser.reconcileApprovalWithAuthenticationPage(seen);
  page.browser.scheduleLoginContinuationCheck(seen);
  if (url || state.title) page.browser.expectOpenBrowserPages();
}

/**
 * Whether the card of a page in trouble can go. An error stays on screen while its page tries again; the card
 * of a slow or crashed page goes at once.
 */
function hasRecovered({ stores: { browser } }: PageParts, { id, loading, loadState }: PageState): boolean {
  const failure = browser.snapshot().browserLoadFailure;
  if (failure?.id !== id || ['failed', 'renderer-exited'].includes(loadState.phase)) return false;
  // Google's page goes on loading for a moment after its sign-in was cancelled.
  if (failure.kind === 'error' && failure.navigation === loadState.navigation) return false;
  return failure.kind === 'load' || !loading;
}

/**
 * Shows the page again in the place of its card. It gets the keyboard back from that, but not from somebody who has
 * begun to type elsewhere.
 */
async function bringPageBack(page: PageParts, state: PageState): Promise<void> {
  const { browserSurface: surface, stores } = page;
  const transition = await surface.begin(surfaceOfPage(page, state)).catch(() => null);
  if (!transition) return;
  // The next blank would press a button again that was only clicked, such as Back.
  const focus =
    document.activeElement?.matches('body, #browser-fallback *, button:not(:focus-visible)') ?? true;
  const shown = stores.browser.isPageShown(state.id)
    ? await surface.commitNative(transition, state.id, { focus }).catch(() => null)
    : null;
  if (!shown) return void (transition.settled || surface.cancel(transition));
  page.browser.clearEmbeddedBrowserError({ preserveOverlaySnapshot: true });
  // While the card stood, no change of the layout reached the page.
  page.browser.syncEmbeddedBrowserBounds();
  page.browser.setBrowserLoading(shown.loading ?? false);
  page.browser.showPageTrouble(shown);
}
