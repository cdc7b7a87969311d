import type { BrowserChromeOperations } from '../../../contracts/tabs/chrome/operations.ts';
import type { ProvidedChromeSources } from '../../../contracts/tabs/chrome/sources.ts';
import type { TabStripController } from '../../../contracts/tabs/chrome/tab-strip.ts';
import { feature } from '../../feature.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';
import { type AddressBox, createAddressBox } from './address-box.ts';
import { createChromeSources } from './chrome-sources.ts';
import { replaceEmptyTabs } from './empty-tabs.ts';
import { createBrowserOverlay } from './page-overlay.ts';
import { createShellChrome, type ShellChrome } from './shell-chrome.ts';
import { createTabStrip } from './tab-strip.ts';
import { type BrowserNavigation, createBrowserNavigation, wireToolbar } from './toolbar.ts';

export interface TabsChromeParts {
  readonly browserChrome: BrowserChromeOperations;
  readonly tabStrip: TabStripController;
  readonly addressBox: AddressBox;
  readonly browserNavigation: BrowserNavigation;
  readonly chromeSources: ProvidedChromeSources;
  readonly shellChrome: ShellChrome;
}

export const tabsChromeArea: ControllerArea<TabsChromeParts> = {
  parts: {
    browserChrome: createBrowserChrome,
    tabStrip: createTabStrip,
    addressBox: createAddressBox,
    browserNavigation: createBrowserNavigation,
    chromeSources: createChromeSources,
    shellChrome: createShellChrome,
  },
  atStart: ['browserChrome', 'tabStrip', 'addressBox', 'browserNavigation', 'shellChrome'],
  start(page) {
    wireToolbar(page);
    if (!page.document.isInternal) replaceEmptyTabs(page);
  },
};

function createBrowserChrome(page: PageParts): BrowserChromeOperations {
  const menu = feature('browserMoreMenuState');
  const { tabStrip } = page;
  return Object.freeze<BrowserChromeOperations>({
    ...createBrowserOverlay(page),
    renderOpenBrowserPages: tabStrip.renderOpenBrowserPages,
    successorAfterClose: tabStrip.successorAfterClose,
    activateRelativeBrowserTab: tabStrip.activateRelativeBrowserTab,
    activateBrowserTabAt: tabStrip.activateBrowserTabAt,
    reorderActiveBrowserTab: tabStrip.reorderActiveBrowserTab,
    openMeantTab: tabStrip.openMeantTab,
    closeActiveBrowserTab: tabStrip.closeActiveBrowserTab,
    openSpaceTabs: tabStrip.openSpaceTabs,
    closeSpaceTabs: tabStrip.closeSpaceTabs,
    updateBrowserNavigationState: (state) => page.browserNavigation.updateBrowserNavigationState(state),
    showPageIdentity: feature('browserPageIdentity').patch,
    closeAddressSuggestions: () => page.addressBox.closeAddressSuggestions(),
    closeBrowserActionMenus() {
      menu.setOpen(false);
      feature('browserReload').closeMenu();
    },
    updateMoreMenu({ fullscreen, incognitoBusy, teachAvailable, recordCurrentAvailable }) {
      if (fullscreen !== undefined) menu.setFullscreen(fullscreen);
      if (incognitoBusy !== undefined) menu.setIncognitoBusy(incognitoBusy);
      if (teachAvailable !== undefined) menu.setTeachAvailable(teachAvailable);
      if (recordCurrentAvailable !== undefined) menu.setRecordCurrentAvailable(recordCurrentAvailable);
    },
  });
}
