import type { PageParts } from '../../page-parts.ts';

/**
 * One Escape closes one layer. Dialogs, popovers and lists take the key before it gets here, and prevent its default;
 * these are the layers below them, topmost first.
 */
export function listenForEscape(page: PageParts): void {
  const { browser, workspace } = page.stores;
  const stopLoading = () =>
    window.orvanBrowser
      ?.navigate?.({ id: browser.snapshot().activeBrowserViewId, action: 'stop' })
      .catch(() => {});
  const layers: readonly (readonly [isOpen: () => boolean, close: () => unknown])[] = [
    [() => browser.snapshot().browserFullscreen, () => page.browser.setBrowserFullscreen(false)],
    [
      () => page.assistant.isBrowserComposerOpen(),
      () => {
        page.assistant.setBrowserComposerOpen(false);
        void page.keyboard.toWebPage();
      },
    ],
    // From a control beside a page, or from the card that stands in its place, it means that page, also while that is
    // still covered by the menu that an Escape before has closed. A task's page closes.
    [
      () => Boolean(page.browserSurface.committed?.nativePageId) && !page.browser.taskOwnsBrowserDocument(),
      () => Promise.all([stopLoading(), page.keyboard.toWebPage()]),
    ],
    [() => browser.snapshot().browserLoadFailure?.kind === 'load', stopLoading],
    [
      () => page.browser.coveredPageId() !== undefined,
      () => page.browserNavigation.navigateBrowserPage('back'),
    ],
    // What stands in place of a page that could not open is the tab's, which stays.
    [
      () => Boolean(browser.snapshot().browserLoadFailure) && !page.browser.taskOwnsBrowserDocument(),
      () => {},
    ],
    // A page that is about to take the screen must not leave Home in its place.
    [() => Boolean(browser.snapshot().openingBrowserPage), stopLoading],
    [
      () => browser.isBrowserPanelVisible() && workspace.snapshot().browserDocumentOwner !== 'none',
      () => page.browser.closeBrowserToWorkspace(),
    ],
  ];

  // On the window, so that every listener of the document comes first.
  page.lifetime.listen(window, 'keydown', ({ key, defaultPrevented, repeat, isComposing }) => {
    if (key !== 'Escape' || defaultPrevented || repeat || isComposing) return;
    if (page.browser.hasBrowserBlockingOverlay()) return;
    layers.find(([isOpen]) => isOpen())?.[1]();
  });
}
