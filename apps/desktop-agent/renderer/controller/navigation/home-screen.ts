import type { HomeEntryOptions } from '../../contracts/core/operations.ts';
import { HOME_ADDRESS, HOME_TAB_ID } from '../../page/workspace/tab-document.ts';
import type { PageParts } from '../page-parts.ts';
import type { StartScreen } from './start-screen.ts';

/** Classes of the pages that fill the workspace in place of Home. */
export const PAGE_CLASSES = [
  'is-internal-preferences',
  'is-internal-agents',
  'is-agents-open',
  'is-workflows-open',
  'is-workspace-page-open',
  'is-agent-builder-page',
];

/** Shows Home, or the same canvas as the page of a new tab. */
export function createHomeEntry(page: PageParts, startScreen: StartScreen) {
  const { browser, workspace, view } = page.stores;
  const navigationSurface = window.OrvanRenderer.surfaceState('browserNavigation');

  return async function enterInternalHomeBrowser({
    newTabPage,
    replaceWorkspace = false,
    preserveAddressEntry = false,
  }: HomeEntryOptions = {}): Promise<boolean> {
    if (replaceWorkspace) makeRoom();
    if (page.navigation.hasFullPageWorkspaceSurface() || page.document.isInternal) return false;
    const home = { tabId: newTabPage?.id ?? HOME_TAB_ID, documentKind: 'home' } as const;
    if (!(await page.browserSurface.presentRenderer(home).catch(() => false))) return false;

    page.overlays.closeProfileMenu();
    page.home.resetHomeQuickStartState();
    view.app?.classList.remove(...PAGE_CLASSES);
    page.taskView.closeHistoryTaskChrome();
    workspace.setPrimaryNavigation('home');
    workspace.setTaskSwitcherCollapsed(true);
    view.app?.classList.add('is-internal-home', 'is-browsing');

    const address = newTabPage ? 'about:blank' : HOME_ADDRESS;
    browser.patch({
      ...(!newTabPage && { homeTabClosed: false, homeTabMinimized: false }),
      activeBrowserViewId: newTabPage?.id ?? null,
      browserPanelVisible: true,
      currentBrowserUrl: address,
    });
    page.browser.setBrowserDirectBrowse(true);
    page.browser.clearEmbeddedBrowserError();
    const entry = newTabPage ? '' : HOME_ADDRESS;
    page.browser.showDocument(preserveAddressEntry ? null : entry, newTabPage ? 'New tab' : 'Home');
    navigationSurface.patch('browser-back', { disabled: true });
    navigationSurface.patch('browser-forward', { disabled: true });
    navigationSurface.patch('browser-reload', { disabled: false });
    startScreen.moveToBrowser();
    page.assistant.restoreBrowserAssistantThread(newTabPage?.id ?? null, { url: address });
    page.assistant.updateAssistantDockVisibility();
    page.unsentText.putBackOnHome();
    // Beside a page the list of recent tasks is neither shown nor kept up.
    void page.history.refreshTaskSwitcher({ collapseOnHome: true });
    // While the page opens it takes no focus yet, and to try has the engine work out every style.
    const isElsewhere = page.guidedTour.isOpen() || page.addressFocus.isWanted();
    const takesFocus = !newTabPage && !view.app?.inert && !isElsewhere;
    const field = page.keyboard.isInAddress(HOME_ADDRESS) ? view.browserAddress : view.startInput;
    if (takesFocus) field?.focus({ preventScroll: true });
    return true;
  };

  /** Clears the workspace, because the last tab is gone or a guide begins. */
  function makeRoom(): void {
    const { workspaceNavigationEpoch } = browser.snapshot();
    browser.patch({ workspaceNavigationEpoch: workspaceNavigationEpoch + 1 });
    page.navigation.closeFullPageWorkspaceSurfaces();
    workspace.setControlCenterMode('closed');
    view.app?.classList.remove(...PAGE_CLASSES);
  }
}
