import type { BrowserPageOperations } from '../../../contracts/tabs/pages/operations.ts';
import { standIn } from '../../../page/inert-api.ts';
import { feature } from '../../feature.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';

const NO_BROWSER = 'The embedded browser is unavailable in this app build.';

export interface TabsPagesParts {
  readonly browserPages: BrowserPageOperations;
}

export const tabsPagesArea: ControllerArea<TabsPagesParts> = {
  parts: {
    browserPages: createAbsentPages,
  },
};

/** Without a browser, the page still has to leave the one task for the other. */
function createAbsentPages(page: PageParts): BrowserPageOperations {
  const { browser, workspace, view } = page.stores;

  async function refuse(): Promise<boolean> {
    feature('toast').show(NO_BROWSER);
    return false;
  }

  return standIn('browser', {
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
    syncEmbeddedBrowserBounds: () => undefined,
    showTaskRestoreError(_taskId, error) {
      feature('toast').show(error instanceof Error ? error.message : 'Could not restore this task.');
    },
  });
}
