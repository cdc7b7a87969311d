/*
 * Builds the parts that deal with browser tabs and pages, and connects them to the host. The
 * factories get the shared page object, through which the parts reach one another's operations.
 * The surface reports what it has put on screen, and that goes to either the page list or the
 * workspace store. Once started, the area also follows the window's size, page events and commands
 * from the host.
 */
import type { BrowserEvents, BrowserPageOperations } from '../../../contracts/tabs/pages/operations.ts';
import type { BrowserPresentation, BrowserSurface } from '../../../contracts/tabs/pages/surface.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';
import { createTabActivation } from './activate-tab.ts';
import { createBrowserEvents } from './browser-events.ts';
import { createTabClosing } from './close-tab.ts';
import { listenForCommands } from './host-commands.ts';
import { createBrowserLayout, followWindowSize } from './layout.ts';
import { createLoadFailures, wireFallbackCard } from './load-failures.ts';
import { createNewTabs } from './new-tab.ts';
import { createPageOpening } from './open-page.ts';
import { createPageChrome, followWebsiteDocument } from './page-chrome.ts';
import { listenForPageEvents } from './page-events.ts';
import { createPageList, type PageList } from './page-list.ts';

export interface TabsPagesParts {
  readonly browserPages: BrowserPageOperations;
  readonly browserPresentation: BrowserPresentation;
  readonly browserSurface: BrowserSurface;
  readonly browserEvents: BrowserEvents;
  readonly browserPageList: PageList;
}

export const tabsPagesArea: ControllerArea<TabsPagesParts> = {
  parts: {
    browserPresentation: () => new window.OrvanBrowserPresentation.BrowserPresentationController(),
    browserSurface: createSurface,
    browserEvents: createBrowserEvents,
    browserPageList: createPageList,
    // One frozen object out of eight sets of operations. If two sets had the same name, the later
    // one's function would win, so the order of the spreads counts.
    browserPages: (page) =>
      Object.freeze({
        ...createBrowserLayout(page),
        ...createPageChrome(page),
        ...createLoadFailures(page),
        ...page.browserPageList.operations,
        ...createPageOpening(page),
        ...createNewTabs(page),
        ...createTabActivation(page),
        ...createTabClosing(page),
      }),
  },
  atStart: ['browserSurface'],
  // The fallback card and the website document are wired in any case. The rest needs the host's
  // bridge, and an internal document stops before it even where the bridge exists.
  start(page) {
    wireFallbackCard(page);
    followWebsiteDocument(page);
    if (!window.orvanBrowser || page.document.isInternal) return;
    followWindowSize(page);
    page.browserPageList.listen(window.orvanBrowser);
    listenForPageEvents(page, window.orvanBrowser);
    listenForCommands(page, window.orvanBrowser);
  },
};

/**
 * The part that puts pages on the screen. Every commit goes into the workspace state, so the selection follows what is
 * really there.
 */
function createSurface(page: PageParts): BrowserSurface {
  const surface = new window.OrvanBrowserSurface.BrowserSurfaceController({
    // An internal document fills a tab itself, and has no say over the window's content area.
    bridge: page.document.isInternal ? undefined : window.orvanBrowser,
    presentation: page.browserPresentation,
    // Functions, so that bounds and overlays are looked up when the surface asks and not when it
    // is built.
    bounds: () => page.browser.browserContentBounds(),
    isOverlayBlocking: () => page.browser.hasBrowserBlockingOverlay(),
    // The window must have focus too: activeElement alone stays set in a window that has lost it.
    keepsKeyboard: () => document.hasFocus() && document.activeElement === page.stores.view.browserAddress,
    onCommitted(committed, by) {
      // A commit by the host that has a page goes to the page list instead. One without a page
      // falls through to the workspace, like the surface's own.
      if (by === 'host' && committed.nativePageId) {
        page.browserPageList.followHostCommit(committed);
        return;
      }
      page.stores.workspace.commitSurfacePresentation(committed);
      // The buttons still lead away from a page that failed.
      if (!committed.nativePageId && committed.documentKind !== 'error')
        page.browser.updateBrowserNavigationState();
    },
  });
  page.lifetime.add(() => surface.dispose());
  return surface;
}
