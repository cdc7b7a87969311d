import type { BrowserChromeOperations } from '../../../contracts/tabs/chrome/operations.ts';
import { standIn } from '../../../page/inert-api.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';

export interface TabsChromeParts {
  readonly browserChrome: BrowserChromeOperations;
}

export const tabsChromeArea: ControllerArea<TabsChromeParts> = {
  parts: {
    browserChrome: createAbsentChrome,
  },
};

const nothing = () => undefined;

function createAbsentChrome(page: PageParts): BrowserChromeOperations {
  const { browser, view } = page.stores;
  return standIn('browser', {
    renderOpenBrowserPages(pages) {
      if (pages) browser.patch({ openBrowserPageState: pages });
    },
    successorAfterClose: () => HOME_TAB_ID,
    activateRelativeBrowserTab: nothing,
    activateBrowserTabAt: nothing,
    reorderActiveBrowserTab: nothing,
    closeActiveBrowserTab: nothing,
    openSpaceTabs: nothing,
    updateBrowserNavigationState: nothing,
    showPageIdentity({ title }) {
      if (view.browserPanelTitle) view.browserPanelTitle.textContent = title;
    },
    closeAddressSuggestions: nothing,
    updateMoreMenu: nothing,
    hasBrowserBlockingOverlay: () => false,
    hasBrowserOverlaySnapshot: () => false,
    clearBrowserOverlaySnapshot: nothing,
    syncEmbeddedBrowserBounds() {
      const { activeBrowserViewId } = browser.snapshot();
      if (activeBrowserViewId) void page.browserSurface.resize(activeBrowserViewId).catch(nothing);
    },
  });
}
