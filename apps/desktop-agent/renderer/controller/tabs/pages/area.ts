import type { BrowserEvents, BrowserPageOperations } from '../../../contracts/tabs/pages/operations.ts';
import type { BrowserPresentation, BrowserSurface } from '../../../contracts/tabs/pages/surface.ts';
import { createInertApi, standIn } from '../../../page/inert-api.ts';
import { feature } from '../../feature.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';
import { createBrowserEvents } from './browser-events.ts';

const NO_BROWSER = 'The embedded browser is unavailable in this app build.';

export interface TabsPagesParts {
  readonly browserPages: BrowserPageOperations;
  readonly browserPresentation: BrowserPresentation;
  readonly browserSurface: BrowserSurface;
  readonly browserEvents: BrowserEvents;
}

export const tabsPagesArea: ControllerArea<TabsPagesParts> = {
  parts: {
    browserPages: createAbsentPages,
    browserPresentation: () => new window.OrvanBrowserPresentation.BrowserPresentationController(),
    browserSurface: (page) =>
      new window.OrvanBrowserSurface.BrowserSurfaceController({
        bridge: window.orvanBrowser,
        presentation: page.browserPresentation,
        bounds: () => page.browser.browserContentBounds(),
      }),
    browserEvents: createBrowserEvents,
  },
};

/** Without a browser, the page still has to leave the one task for the other. */
function createAbsentPages(page: PageParts): BrowserPageOperations {
  const { browser, workspace, view } = page.stores;

  async function refuse(): Promise<boolean> {
    feature('toast').show(NO_BROWSER);
    return false;
  }

  const absent = createInertApi<BrowserPageOperations>('browser');
  return standIn('browser', {
    getOrCreateBrowserView: absent.getOrCreateBrowserView,
    recordBrowserOpen: absent.recordBrowserOpen,
    openExistingBrowserPage: absent.openExistingBrowserPage,
    beginBrowserTabClose: absent.beginBrowserTabClose,
    closeOpenBrowserPage: absent.closeOpenBrowserPage,
    closeTaskBrowserPage: absent.closeTaskBrowserPage,
    detachTaskPresentation: absent.detachTaskPresentation,
    refreshOpenBrowserPages: absent.refreshOpenBrowserPages,
    handleOpenBrowserPages: absent.handleOpenBrowserPages,
    setBrowserPanelUrl: absent.setBrowserPanelUrl,
    setBrowserPanelTitle: absent.setBrowserPanelTitle,
    showPageInChrome: absent.showPageInChrome,
    setBrowserIncognitoMode: absent.setBrowserIncognitoMode,
    syncBrowserSiteSettings: absent.syncBrowserSiteSettings,
    syncOpenAnswerActions: absent.syncOpenAnswerActions,
    updateBrowserToolbarActions: absent.updateBrowserToolbarActions,
    resetBrowserAssistantScroll: absent.resetBrowserAssistantScroll,
    enterCompactBrowserTaskMode: absent.enterCompactBrowserTaskMode,
    exitCompactBrowserTaskMode: absent.exitCompactBrowserTaskMode,
    setBrowserLoading: absent.setBrowserLoading,
    clearEmbeddedBrowserError: absent.clearEmbeddedBrowserError,
    showBrowserNavigationProgress: absent.showBrowserNavigationProgress,
    showEmbeddedBrowserError: absent.showEmbeddedBrowserError,
    showEmbeddedBrowserLoadState: absent.showEmbeddedBrowserLoadState,
    showPageTrouble: absent.showPageTrouble,
    recoverBrowserLoad: absent.recoverBrowserLoad,
    canUseEmbeddedBrowser: absent.canUseEmbeddedBrowser,
    browserContentBounds: absent.browserContentBounds,
    setBrowserWorkspaceVisible: absent.setBrowserWorkspaceVisible,
    setBrowserDirectBrowse: absent.setBrowserDirectBrowse,
    setBrowserFullscreen: absent.setBrowserFullscreen,
    syncWorkspaceLayout: absent.syncWorkspaceLayout,
    scheduleBrowserResizeSync: absent.scheduleBrowserResizeSync,
    scheduleBrowserSurfaceSync: absent.scheduleBrowserSurfaceSync,
    taskOwnsBrowserDocument: absent.taskOwnsBrowserDocument,
    selectedTaskOwnsSurface: absent.selectedTaskOwnsSurface,
    openShortcutUrl: refuse,
    openInAppBrowser: refuse,
    openNewBrowserTab: refuse,
    openTaskDocument: (taskId, options) =>
      page.history.restoreTaskHistory(taskId, { ...options, taskTab: true, reopenEvidence: false }),
    async closeInAppBrowser({ retainBrowserChrome = false } = {}) {
      const { selectedTabId } = workspace.snapshot();
      workspace.commitSurfacePresentation({
        committedTabId: selectedTabId || 'workspace',
        documentKind: 'workspace',
      });
      if (retainBrowserChrome) return;
      workspace.setHistoryTaskChromeOpen(false);
      browser.patch({ browserPanelVisible: false, directBrowseMode: false });
      view.app?.classList.remove('is-browsing');
    },
    activeBrowserPageIsIncognito: () => false,
    showDocument(address, title) {
      if (view.browserAddress && address !== null) view.browserAddress.value = address;
      page.browser.showPageIdentity({ title });
    },
    showTaskRestoreError(_taskId, error) {
      feature('toast').show(error instanceof Error ? error.message : 'Could not restore this task.');
    },
  });
}
