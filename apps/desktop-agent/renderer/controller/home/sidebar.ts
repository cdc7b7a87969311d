import { errorMessage } from '#shared/coded-error.ts';
import { savedAppForUrl, sidebarUtilityOwnsUrl } from '#shared/home/contract.ts';
import type { SidebarOperations } from '../../contracts/home/operations.ts';
import type { SavedAppLaunchRequest } from '../../contracts/home/sidebar.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

const SECOND_LOAD_MS = 5000;
const NOT_OPENED = 'Could not open that saved app.';

/** What the rest of the page asks of the sidebar. */
export function createSidebarOperations(): SidebarOperations {
  const { collapse, tooltip } = feature('sidebar');
  return Object.freeze<SidebarOperations>({
    ...collapse,
    setAutoCollapse(reason, active) {
      if (active && !collapse.hasAutoCollapseReason(reason)) tooltip.hide();
      collapse.setAutoCollapse(reason, active);
    },
    releaseFromAssistant: () => collapse.setAutoCollapse('browser-assistant', false),
    backgroundRetentionFor(url) {
      if (sidebarUtilityOwnsUrl(url)) return 'utility';
      return savedAppForUrl(feature('savedApps').getSavedAppsState(), url) ? 'saved-app' : undefined;
    },
  });
}

/** Joins the sidebar, the saved apps and the bookmarks to a window's page. */
export function startSidebar(page: PageParts): void {
  const { lifetime, browserEvents } = page;
  const host = window.orvanBrowser;
  const [sidebar, savedApps, bookmarks] = [feature('sidebar'), feature('savedApps'), feature('bookmarks')];
  const menu = feature('browserMoreMenuState');

  bookmarks.configure({
    openUrl: (url) => page.browser.openShortcutUrl(url, { taskContext: false }),
    onToggle: menu.setBookmarksOpen,
  });
  if (page.document.isInternal) return;

  /** Does something while the card of the guided tour makes way for what it has led to. */
  async function whileTourWaits(name: string, work: () => Promise<unknown>): Promise<void> {
    page.guidedTour.setExternalSurfaceOpen(`spaces:${name}`, true);
    await work().finally(() => page.guidedTour.setExternalSurfaceOpen(`spaces:${name}`, false));
  }

  sidebar.configure(
    {
      onLayoutChange(layout) {
        sidebar.tooltip.hide();
        page.shellChrome.onSidebarCollapseChange(layout);
      },
      goHome: () => page.navigation.handleHomeNavigation(),
      isBrowserOpening: () => page.stores.browser.snapshot().browserOpening,
      openSpace: (spaceId) => whileTourWaits('activation', () => page.spaces.activate(spaceId)),
      manageSpace: (spaceId) => page.spaces.manage(spaceId),
      createSpace: () => whileTourWaits('dialog', () => page.spaces.createNew()),
      onSpacesPopoverChange(isOpen) {
        page.guidedTour.setExternalSurfaceOpen('spaces:popover', isOpen);
        if (isOpen) page.contextualGuidance.markUsed('spaces');
      },
      chooseApps: (...where) => page.spaces.chooseApps(...where),
      draggedTab: () => page.spaces.draggedTab(),
      dropTab: (spaceId) => page.spaces.dropTab(spaceId),
    },
    lifetime,
  );
  savedApps.configure({ openSavedAppUrl: (launch) => openSavedAppUrl(page, launch) });
  window.OrvanRenderer.surfaceState('control-center').patch('profile-menu-button', { hidden: false });
  page.chromeSources.provide({
    getSavedApps: savedApps.getSearchItems,
    savedAppForPage: savedApps.railItemForPage,
    savedAppIconUrl: (site) => savedApps.savedAppIconUrls(site).iconUrl,
    getSavedAppsState: savedApps.getSavedAppsState,
    getImportedBookmarksState: bookmarks.list,
    getImportedRecentSitesState: bookmarks.recentSites,
  });

  const endings = [
    page.stores.browser.subscribe(() => markRows(page)),
    page.stores.workspace.subscribe(() => markRows(page)),
    savedApps.subscribe(() => {
      markRows(page);
      page.browser.renderOpenBrowserPages(page.stores.browser.snapshot().openBrowserPageState);
    }),
    feature('spaceList').subscribe(() => page.shellChrome.revealProgressiveFeature('spaces')),
    browserEvents.on('pagesListed', savedApps.persistSavedAppPageUrls),
    browserEvents.on('pageClosing', (closing) => savedApps.persistSavedAppPageUrls([closing])),
    browserEvents.on('navigationBegan', sidebar.tooltip.hide),
    menu.setBookmarkHandler(bookmarks.toggle),
    host?.onBookmarkPage?.(bookmarks.openForPage),
    host?.onToggleSidebar?.(sidebar.collapse.toggle),
  ];
  for (const end of endings) if (end) lifetime.add(end);

  const load = () =>
    Promise.allSettled([page.spaces.load(), savedApps.refreshSavedApps(), bookmarks.refreshBookmarks()]);
  // A rail that could not be loaded must not stay empty for the rest of the day.
  const loadMissing = () => void (!(savedApps.isLoaded() && feature('spaceList').active()) && load());
  void load().then(() => page.schedulePageTimeout(loadMissing, SECOND_LOAD_MS));
  lifetime.listen(window, 'focus', loadMissing);
}

function markRows({ stores: { browser, workspace } }: PageParts): void {
  const savedApps = feature('savedApps');
  const shown = browser.snapshot();
  const isWebPage = workspace.snapshot().selectedTabDocumentKind === 'web' && browser.isBrowserPanelVisible();
  const currentUrl = isWebPage && !shown.activeBrowserIncognito ? shown.currentBrowserUrl : '';
  const isLaunch = browser.listedPage(shown.activeBrowserViewId)?.savedAppLaunch;
  const launchedId = isLaunch ? savedAppForUrl(savedApps.getSavedAppsState(), currentUrl)?.id : '';
  const activeAppId = (currentUrl && (shown.activeSavedAppIdOverride || launchedId)) || '';
  savedApps.showBrowser({ pages: shown.openBrowserPageState, currentUrl, activeAppId });
}

async function openSavedAppUrl(
  page: PageParts,
  { url, resumePageId, ...app }: SavedAppLaunchRequest,
): Promise<void> {
  const { browser, workspace } = page.stores;
  if (browser.listedPage(resumePageId))
    return void (await page.browser.openExistingBrowserPage(resumePageId));

  const opening = page.browser.openShortcutUrl(url, {
    ...app,
    taskContext: false,
    reuseExactUrl: true,
    universalApp: true,
    backgroundRetention: 'saved-app',
    savedAppLaunch: true,
    launchContextSpaceId: workspace.snapshot().activeSpaceId,
  });
  // Its row stays marked while the page has no address of the app yet.
  browser.patch({ activeSavedAppIdOverride: app.savedAppId });
  const presentation = page.browserPresentation.current();
  const failure = await opening.then(
    (isOpen) => (isOpen ? '' : NOT_OPENED),
    (error) => errorMessage(error) || NOT_OPENED,
  );
  if (browser.snapshot().activeSavedAppIdOverride === app.savedAppId)
    browser.patch({ activeSavedAppIdOverride: '' });
  // An opening that a later choice has replaced did not fail.
  if (failure && page.browserPresentation.isCurrent(presentation)) feature('toast').show(failure);
}
