import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { CoverClaim } from '../../../contracts/core/page-cover.ts';
import type { PageOverlayOperations, ResumeOptions } from '../../../contracts/tabs/chrome/operations.ts';
import { nextFrame } from '../../../page/utilities/next-frame.ts';
import { sleep } from '../../../page/utilities/sleep.ts';
import { feature } from '../../feature.ts';
import { isSeen } from '../../is-seen.ts';
import type { PageParts } from '../../page-parts.ts';
import { whileGivingKeyboard } from '../pages/page-steps.ts';

/** How long taking a page's picture may take. After that the page is hidden without one. */
const SNAPSHOT_LIMIT_MS = 900;
/**
 * How long the picture stays when the page is shown again. The host answers before that is back on the
 * screen.
 */
const SNAPSHOT_LINGER_MS = 250;
const MODALS = 'dialog[open], [aria-modal="true"]';

const nothing = () => undefined;

/**
 * Hides the host's page while something of this page floats over its place, and shows a still picture of it
 * meanwhile. The picture is painted before the page goes and taken away after it is back, so nothing flashes.
 */
export function createBrowserOverlay(page: PageParts): PageOverlayOperations {
  const { browser, workspace } = page.stores;
  const cover = feature('pageCover');
  const snapshot = createSnapshot(() => presentedPage());
  let suspension: { readonly pageId: string; readonly done: Promise<void> } | undefined;
  let isResuming = false;

  const presentedPage = () => page.browserSurface.committed?.nativePageId ?? '';
  const isHidden = () => page.browserSurface.committed?.suspended === true && !isResuming;

  function suspend(reason: string): Promise<void> {
    const pageId = presentedPage();
    if (!pageId || !browser.isBrowserPanelVisible()) return Promise.resolve();
    const isCurrent = browser.beginEpoch('browserOverlayEpoch');
    browser.patch({ browserViewSuspendedForOverlay: true });
    const mine = { pageId, done: hide().catch(nothing) };
    suspension = mine;
    return mine.done.finally(() => {
      if (suspension === mine) suspension = undefined;
    });

    async function hide(): Promise<void> {
      const { currentBrowserUrl, browserLoadFailure } = browser.snapshot();
      if (currentBrowserUrl === BLANK_URL || browserLoadFailure) snapshot.remove();
      else await snapshot.paint(pageId, { fresh: isHidden() });
      // News of a loading page moves the epoch too, and must not leave the page above an open menu.
      if (presentedPage() !== pageId || !(isCurrent() || cover.isClaimed())) return;
      browser.patch({ browserViewSuspendedForOverlay: true });
      await page.browserSurface.suspend(reason);
      page.assistant.syncBrowserComposerOverlay();
    }
  }

  function suspendOnce(): Promise<void> {
    if (suspension?.pageId === presentedPage()) return suspension.done;
    const isDone = isHidden() && snapshot.shows(presentedPage());
    return isDone ? Promise.resolve() : suspend('overlay');
  }

  function resume(options: ResumeOptions = {}): Promise<boolean> {
    const isOnScreen = presentedPage() !== '' && browser.isBrowserPanelVisible();
    const givesKeyboard = options.focus !== false && isOnScreen && !page.browserSurface.isPending();
    return givesKeyboard ? whileGivingKeyboard(() => uncover(options)) : uncover(options);
  }

  async function uncover({ force = false, focus = true }: ResumeOptions): Promise<boolean> {
    const isSuspended = () => browser.snapshot().browserViewSuspendedForOverlay || isHidden() || suspension;
    if (!force && !isSuspended()) return !cover.isClaimed();
    // One popover may be making way for the next.
    await nextFrame();
    if (cover.isClaimed() || browser.snapshot().browserLoadFailure) return false;
    const isCurrent = browser.beginEpoch('browserOverlayEpoch');
    browser.patch({ browserViewSuspendedForOverlay: false });
    suspension = undefined;
    if (!presentedPage() || !browser.isBrowserPanelVisible()) {
      snapshot.remove();
      await page.browserSurface.clearOverlay().catch(nothing);
      return false;
    }
    const wasHidden = isHidden();
    isResuming = true;
    try {
      // Whoever types here, or came here by keyboard, keeps the keyboard. So does who waits for another page.
      const isKept = page.browserSurface.isPending() || document.querySelector(':focus-visible') !== null;
      const takesKeyboard = focus && !isKept;
      await page.browserSurface.resume({ focus: takesKeyboard });
      // What is closed at once has not hidden the page yet, which then only gets the keyboard back.
      if (takesKeyboard && !wasHidden) await page.keyboard.toWebPage();
    } catch (failure) {
      const reason = failure instanceof Error ? failure.message : String(failure);
      if (isCurrent()) page.browser.showEmbeddedBrowserError(browser.snapshot().currentBrowserUrl, reason);
      return false;
    } finally {
      isResuming = false;
      if (!cover.isClaimed()) snapshot.removeSoon();
    }
    page.assistant.syncBrowserComposerOverlay();
    return isCurrent();
  }

  function syncEmbeddedBrowserBounds(): void {
    page.browser.syncBrowserResizeHandle();
    page.assistant.syncBrowserComposerOverlay();
    const { activeBrowserViewId: pageId, browserViewSuspendedForOverlay } = browser.snapshot();
    if (!pageId || pageId !== presentedPage() || !browser.isBrowserPanelVisible()) return;
    if (!browserViewSuspendedForOverlay && !isHidden())
      page.browserSurface.resize(pageId).then(() => page.assistant.syncBrowserComposerOverlay(), nothing);
    else if (!cover.isClaimed()) void resume();
  }

  /**
   * Takes a new picture when another page comes on screen: the old one is of the wrong page, and what floats must not
   * end up beneath it.
   */
  function followPresentedPage(): void {
    if (!snapshot.shows(presentedPage())) snapshot.remove();
    if (cover.isClaimed()) void suspendOnce();
  }

  cover.configure({
    hide: suspendOnce,
    show: resume,
    hasKeyboard: () => page.keyboard.goesToWebPage(),
    giveKeyboard: () => page.keyboard.toWebPage(),
    open: (openings) => window.orvanBrowser?.setPageOpenings?.(openings).catch(nothing),
  });
  watchModals(page);
  page.lifetime.add(workspace.subscribe(followPresentedPage));

  return Object.freeze<PageOverlayOperations>({
    hasBrowserBlockingOverlay: cover.isClaimed,
    clearBrowserOverlaySnapshot() {
      // The picture of the page that is about to come back stays until it has.
      const isStandingIn = snapshot.shows(presentedPage()) && !browser.snapshot().browserLoadFailure;
      if (!isStandingIn) snapshot.remove();
      else if (!isHidden() && !cover.isClaimed()) snapshot.removeSoon();
    },
    syncEmbeddedBrowserBounds,
    resumeEmbeddedBrowserAfterOverlay: resume,
    async refreshBrowserOverlaySnapshot() {
      if (!cover.isClaimed()) return false;
      await suspend('overlay-refresh');
      return snapshot.shows(presentedPage());
    },
  });
}

/** The still picture in the page's place. */
function createSnapshot(presentedPage: () => string) {
  const stack = document.getElementById('browser-webview-stack');
  let painted: { readonly pageId: string; readonly image: HTMLImageElement } | undefined;
  let removal: ReturnType<typeof setTimeout> | undefined;
  let newest: object | undefined;

  function remove(): void {
    clearTimeout(removal);
    painted?.image.remove();
    painted = undefined;
    stack?.classList.remove('has-overlay-snapshot');
  }

  async function capture(pageId: string, fresh: boolean): Promise<void> {
    const image = Object.assign(new Image(), { alt: '', className: 'browser-overlay-snapshot' });
    newest = image;
    const dataUrl = (await window.orvanBrowser?.snapshot?.({ id: pageId, fresh }))?.dataUrl;
    if (!dataUrl) return;
    image.src = dataUrl;
    await image.decode();
    if (newest !== image || presentedPage() !== pageId) return;
    remove();
    painted = { pageId, image };
    stack?.append(image);
    stack?.classList.add('has-overlay-snapshot');
    await nextFrame();
    await nextFrame();
  }

  return Object.freeze({
    remove,
    removeSoon() {
      newest = undefined;
      clearTimeout(removal);
      removal = setTimeout(remove, SNAPSHOT_LINGER_MS);
    },
    shows: (pageId: string) => painted?.pageId === pageId,
    paint(pageId: string, { fresh }: { readonly fresh: boolean }) {
      clearTimeout(removal);
      return Promise.race([capture(pageId, fresh).catch(nothing), sleep(SNAPSHOT_LIMIT_MS)]);
    },
  });
}

/** Claims the page's place for as long as any modal dialog is seen, whoever drew it. */
function watchModals({ lifetime }: PageParts): void {
  let claim: CoverClaim | undefined;

  function syncRendererModalState(): void {
    if ([...document.querySelectorAll(MODALS)].some(isSeen)) {
      claim ??= feature('pageCover').claim();
      return;
    }
    claim?.release();
    claim = undefined;
  }

  const attributeFilter = ['hidden', 'aria-modal', 'open', 'class'];
  lifetime.observe(new MutationObserver(syncRendererModalState), document.body, {
    subtree: true,
    childList: true,
    attributeFilter,
  });
}
