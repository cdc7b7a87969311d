import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { TabState } from '#shared/tabs/pages.ts';
import type { NavigateOptions, ZoomAction } from '#shared/tabs/requests.ts';
import { nextBrowserZoom } from '#shared/tabs/zoom.ts';
import type { SurfaceControls } from '../../../contracts/surfaces.ts';
import type { NewTabOptions } from '../../../contracts/tabs/pages/operations.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

type NavigationState = Partial<Pick<TabState, 'canGoBack' | 'canGoForward' | 'zoomFactor'>>;

const nothing = () => undefined;
const KEYBOARD_LIMIT_MS = 1_000;

/** Where the arrow of a task's header leads, and how it says so. */
const HEADER_BACK = {
  editing: { label: 'Back to editing', text: 'Editing' },
  page: { label: 'Back in browser', text: 'Back' },
  home: { label: 'Back to home', text: 'Home' },
} as const;

/** Back, forward, reload and zoom, for the page on screen or for the task whose tab is selected. */
export function createBrowserNavigation(page: PageParts) {
  const { browser, workspace, taskTabs, task } = page.stores;
  const buttons = window.OrvanRenderer.surfaceState('browserNavigation');
  const header = window.OrvanRenderer.surfaceState('taskHeader');
  const host = window.orvanBrowser;
  const preferences = window.OrvanPreferenceStorage;
  let pageCanGoBack = false;
  let pageZoom = 1;
  /** How much Home and the tasks are enlarged, which is kept: websites keep theirs with the host. */
  let contentZoom = Number(preferences.getUiPreference('contentZoom')) || 1;
  drawContentZoom();

  const activePage = () => browser.snapshot().activeBrowserViewId;
  const currentTask = () => taskTabs.get(task.snapshot().currentTaskId);
  const isHome = () => workspace.snapshot().selectedTabDocumentKind === 'home';
  const hasLoadedPage = () => Boolean(activePage()) && browser.snapshot().currentBrowserUrl !== BLANK_URL;

  /** A task's tab that shows its conversation, not its page. */
  function showsConversation(): boolean {
    const { selectedTabDocumentKind, browserDocumentOwner } = workspace.snapshot();
    return selectedTabDocumentKind === 'task' && browserDocumentOwner !== 'task';
  }

  /** The task whose conversation lies behind the page on screen. Beside its conversation a page has nothing before it. */
  function coveredTask() {
    const owner = taskTabs.forNative(activePage() ?? '');
    return owner?.browserContext?.kind === 'task' ? undefined : owner;
  }

  const zoomedPage = () => (isHome() || showsConversation() ? null : activePage());

  function showZoom(): void {
    const percent = Math.round((zoomedPage() ? pageZoom : contentZoom) * 100);
    feature('browserMoreMenuState').setZoom({ percent, active: true });
  }

  function drawContentZoom(): void {
    const { documentElement } = document;
    documentElement.style.setProperty('--content-zoom', String(contentZoom));
    documentElement.classList.toggle('is-content-enlarged', contentZoom > 1);
  }

  function headerBack(): keyof typeof HEADER_BACK {
    if (task.snapshot().currentExecution?.personalAgentDraftId) return 'editing';
    return browser.isBrowserPanelVisible() && pageCanGoBack && !showsConversation() ? 'page' : 'home';
  }

  function updateBrowserNavigationState({
    canGoBack = false,
    canGoForward,
    zoomFactor = 1,
  }: NavigationState = {}): void {
    const isConversation = showsConversation();
    pageCanGoBack = canGoBack;
    buttons.patch('browser-back', {
      disabled: isConversation || !(canGoBack || page.browser.coveredPageId() || coveredTask()),
    });
    buttons.patch('browser-forward', {
      disabled: !(isConversation ? currentTask()?.nativeId : canGoForward),
    });
    buttons.patch('browser-reload', { disabled: !isConversation && !hasLoadedPage() });

    const { label, text } = HEADER_BACK[headerBack()];
    header.patch('header-new-task', { 'aria-label': label, title: label });
    header.patch('header-back-label', { children: text });
    pageZoom = zoomFactor;
    showZoom();
  }

  /** Goes back or forward, or reloads. A task's conversation stands before the first page of its browser. */
  async function navigateBrowserPage(
    action: 'back' | 'forward' | 'reload',
    how: Pick<NavigateOptions, 'isEntered'> = {},
  ): Promise<unknown> {
    const id = activePage();
    if (showsConversation()) {
      const tabId = { back: '', forward: currentTask()?.nativeId, reload: currentTask()?.id }[action];
      return tabId && page.browser.openExistingBrowserPage(tabId);
    }
    if (!id) return;
    const coveredId = page.browser.coveredPageId();
    if (action === 'back' && coveredId) return page.browser.openExistingBrowserPage(coveredId);
    const owner = coveredTask();
    if (action === 'back' && owner && !pageCanGoBack) return page.browser.openExistingBrowserPage(owner.id);
    page.browser.closeAddressSuggestions();
    const state = await host?.navigate?.({ id, action, ...how }).catch(nothing);
    if (!state || activePage() !== id) return;
    if (state.url) page.browser.setBrowserPanelUrl(state.url, state.title || 'Browser');
    updateBrowserNavigationState(state);
  }

  /** Reloads the page that has the keyboard: a question about a lost text gives that back to whoever had it. */
  async function reloadInPage(how?: Pick<NavigateOptions, 'isEntered'>): Promise<unknown> {
    // One that hangs doesn't take it.
    const isLate = new Promise<void>((resolve) => page.schedulePageTimeout(resolve, KEYBOARD_LIMIT_MS));
    await Promise.race([page.keyboard.toWebPage(), isLate]);
    return navigateBrowserPage('reload', how);
  }

  function zoomContent(action: ZoomAction): void {
    contentZoom = nextBrowserZoom(contentZoom, action);
    preferences.setUiPreference('contentZoom', contentZoom);
    drawContentZoom();
    showZoom();
  }

  /** Answers whether a web page was zoomed. */
  async function zoomBrowserPage(action: ZoomAction): Promise<boolean> {
    const id = zoomedPage();
    if (!id) zoomContent(action);
    const answer = id ? await host?.zoom?.({ id, action }).catch(nothing) : undefined;
    if (!answer?.ok || activePage() !== id) return false;
    updateBrowserNavigationState(answer);
    return true;
  }

  /** The page whose reload button may have a menu; the host says whether it has. */
  const pageWithMenu = () =>
    browser.isBrowserPanelVisible() && !isHome() && !showsConversation() && hasLoadedPage() && activePage();

  feature('browserReload').configure({
    reload() {
      if (isHome()) return page.navigation.enterInternalHomeBrowser();
      // Pressed with a key, the button keeps the keyboard.
      const isByKey = document.activeElement?.matches('button:focus-visible');
      return isByKey ? navigateBrowserPage('reload') : reloadInPage();
    },
    stop() {
      const id = activePage();
      if (id) host?.navigate?.({ id, action: 'stop' }).catch(nothing);
    },
    async mayOpenMenu() {
      const id = pageWithMenu();
      return Boolean(id && (await host?.getReloadMenuState?.(id))?.ok && pageWithMenu() === id);
    },
    reloadWithMode(mode) {
      const id = activePage();
      if (id) host?.reloadWithMode?.(id, mode).catch(nothing);
    },
  });
  page.lifetime.add(
    browser.subscribe(() => {
      const isPageLoading = browser.snapshot().browserLoading && hasLoadedPage();
      feature('browserReload').setLoading(isPageLoading && !isHome() && !showsConversation());
    }),
  );
  page.lifetime.add(buttons.on('browser-back', 'click', () => navigateBrowserPage('back')));
  page.lifetime.add(buttons.on('browser-forward', 'click', () => navigateBrowserPage('forward')));
  // A web page hears of these itself; the message in the place of one that could not open is drawn here.
  page.lifetime.listen(window, 'mouseup', (event) => {
    const direction = ({ 3: 'back', 4: 'forward' } as const)[event.button];
    if (!direction) return;
    event.preventDefault();
    void navigateBrowserPage(direction);
  });
  page.lifetime.add(
    feature('browserMoreMenuState').setZoomHandler(
      async (action) => (await zoomBrowserPage(action)) && page.browser.refreshBrowserOverlaySnapshot(),
    ),
  );

  return Object.freeze({
    headerBack,
    updateBrowserNavigationState,
    navigateBrowserPage,
    reloadInPage,
    zoomBrowserPage,
  });
}

export type BrowserNavigation = ReturnType<typeof createBrowserNavigation>;

/** Answers the new-tab buttons and the browser's own entries in the menu of more actions. */
export function wireToolbar(page: PageParts): void {
  const { browser, workspace } = page.stores;
  const controls = window.OrvanRenderer.surfaceState('browserChrome');
  const openTab = (options: NewTabOptions) =>
    page.browser.openMeantTab(() => page.browser.openNewBrowserTab(options)).catch(reportError);

  listenNewTabPress(page, 'browser-tab-new', () => openTab({ taskContext: false }));
  listenNewTabPress(page, 'browser-new-tab', () =>
    openTab({ taskContext: workspace.presentation().taskOwnsBrowserDocument }),
  );
  page.lifetime.add(
    controls.on('browser-open-external', 'click', () => {
      const url = browser.snapshot().currentBrowserUrl;
      if (url && url !== BLANK_URL) window.orvanBrowser?.openExternalUrl?.(url).catch(reportError);
    }),
  );

  feature('browserMoreMenuState').setHandlers({
    incognito: () => openTab({ taskContext: false, incognito: true }),
    fullscreen: () => page.browser.setBrowserFullscreen(!browser.snapshot().browserFullscreen),
    openInternal: (route) =>
      page.browser.openMeantTab(() => page.documents.openInternalAddress(`orvanta://${route}`)),
    async developerTools() {
      await page.browser.resumeEmbeddedBrowserAfterOverlay({ focus: false });
      await window.orvanBrowser
        ?.openDevTools?.(browser.snapshot().activeBrowserViewId ?? '')
        .catch(reportError);
    },
  });

  // A menu is about the page that it was opened over.
  let { selectionEpoch } = workspace.snapshot();
  page.lifetime.add(
    workspace.subscribe((now) => {
      if (now.selectionEpoch !== selectionEpoch) page.browser.closeBrowserActionMenus();
      selectionEpoch = now.selectionEpoch;
    }),
  );
}

/** Opens the tab when the button goes down, so that typing can begin before it is let go. */
function listenNewTabPress(
  { lifetime }: PageParts,
  id: SurfaceControls['browserChrome'],
  open: () => unknown,
): void {
  const button = document.getElementById(id);
  if (!(button instanceof HTMLButtonElement)) return;
  let hasOpened = false;
  lifetime.listen(button, 'pointerdown', (event) => {
    const isPlain = event.button === 0 && !(event.altKey || event.ctrlKey || event.metaKey || event.shiftKey);
    hasOpened = isPlain && !button.disabled;
    if (!hasOpened) return;
    event.preventDefault();
    open();
  });
  lifetime.listen(button, 'click', ({ detail }) => {
    // The button moves on with the new tab, so a press may never get its click. That of a key counts no presses.
    if (!hasOpened || detail === 0) open();
    hasOpened = false;
  });
}
