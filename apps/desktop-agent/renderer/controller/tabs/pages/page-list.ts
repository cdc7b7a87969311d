import { createEpoch } from '#shared/epoch.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { SurfacePresentation } from '#shared/tabs/surface.ts';
import type { HostBridge } from '../../../contracts/globals/host.ts';
import type { PageListing } from '../../../contracts/tabs/pages/operations.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import type { PageParts } from '../../page-parts.ts';
import { activatePage, enterBrowser } from './page-steps.ts';

/** How long the host gets to say what takes the place of a page that has gone. */
const SUCCESSOR_WAIT_MS = 150;
const LIST_WAIT_MS = 100;

export interface PageList {
  readonly operations: PageListing;
  listen(host: HostBridge): void;
  /** The host has put a page on the screen that this page did not ask for. */
  followHostCommit(committed: SurfacePresentation): void;
}

/** Follows the host's list of pages. It presents none: it brings this page in line with what the host shows. */
export function createPageList(page: PageParts): PageList {
  const { browser, task, taskTabs, workspace } = page.stores;
  const lists = createEpoch();
  let listed: readonly PageListEntry[] = [];
  let stopWaiting: (() => void) | undefined;

  /** Asks the host for the list of pages. One that is pushed meanwhile is newer than the answer. */
  async function refreshOpenBrowserPages(): Promise<void> {
    const isNewest = lists.begin();
    const { listPages } = window.orvanBrowser ?? {};
    if (!listPages) return handleOpenBrowserPages([]);
    const answer = await listPages().catch(() => null);
    if (isNewest() && answer?.pages) handleOpenBrowserPages(answer.pages);
  }

  function expectOpenBrowserPages(): void {
    const noneCame = lists.watch();
    page.schedulePageTimeout(() => {
      if (noneCame()) void refreshOpenBrowserPages();
    }, LIST_WAIT_MS);
  }

  function handleOpenBrowserPages(pages: readonly PageListEntry[]): void {
    lists.begin();
    listed = pages;
    browser.resources.typedAddresses.bringBack(pages);
    // Asked while the strip still holds the tab.
    if (isActivePageGone()) awaitSuccessor();
    taskTabs.reconcileNativePages(pages);
    taskTabs.syncNativePageSpaces(pages);
    page.browserEvents.tell('pagesListed', pages);
    page.browser.renderOpenBrowserPages(pages);

    if (!showsNativeWebPage(page) || isBusy()) return;
    if (pages.length === 0 && showsNothing()) {
      void page.navigation.enterInternalHomeBrowser();
      return;
    }
    const active = pages.find((entry) => entry.active);
    if (!active || !browser.isBrowserPanelVisible() || browser.snapshot().draggingBrowserPageId) return;
    const isNewPage = !browser.isPageShown(active.id);
    follow(active);
    if (isNewPage) void showNativeState(active.id);
  }

  const isBusy = () => page.browserSurface.isPending() || workspace.snapshot().taskExitTransitionId !== 0;

  /**
   * Whether nothing is on screen that one could return from. Before the first commit that is so: the first
   * screen is chosen elsewhere.
   */
  function showsNothing(): boolean {
    const { openingBrowserPage, activeBrowserViewId } = browser.snapshot();
    const { taskOwnsBrowserDocument, taskRestorePending } = workspace.presentation();
    const isTaskNear = taskOwnsBrowserDocument || taskRestorePending || task.snapshot().draftOpen;
    return (
      page.browserSurface.committed !== null && !openingBrowserPage && !activeBrowserViewId && !isTaskNear
    );
  }

  function follow(entry: PageListEntry): void {
    const { assistant } = page;
    const leftId = browser.snapshot().activeBrowserViewId;
    if (taskTabs.nativeOwnershipTransferPending(entry.id)) return;
    const owner = assistant.browserConversationOwner(entry.id, listed);
    const isTaskPage = owner.kind === 'task';
    if (isTaskPage ? assistant.taskConversationIsProjected(owner.id, entry.id) : entry.id === leftId) return;

    const isSameConversation = !isTaskPage && assistant.carryPageChatTo(entry);
    if (isSameConversation) browser.patch({ activeBrowserViewId: entry.id });
    else {
      assistant.detachWorkspaceTaskForBrowserSwitch(leftId, entry.id);
      activatePage(page, entry.id, isTaskPage, entry.url);
    }
    page.browser.setBrowserIncognitoMode(entry.incognito);
    page.browser.setBrowserPanelUrl(entry.url || BLANK_URL, entry.title || 'New page');
    page.browser.scheduleBrowserSurfaceSync();
    if (!isSameConversation) void restoreTaskOf(entry.id);
  }

  async function restoreTaskOf(pageId: string): Promise<void> {
    const epoch = page.browserPresentation.current();
    await page.assistant.restoreWorkspaceTaskForBrowserView(pageId).catch(() => false);
    if (page.browserPresentation.current() === epoch && browser.isPageShown(pageId))
      page.browser.scheduleBrowserSurfaceSync();
  }

  /**
   * Follows a page that the host has put on the screen. Its list came first, while Home or a task still
   * counted as selected, and so was not followed.
   */
  function followHostCommit(committed: SurfacePresentation): void {
    const entry = listed.find(({ id }) => id === committed.nativePageId);
    const isNewPage = !browser.isPageShown(committed.nativePageId);
    if (isNewPage)
      page.assistant.detachWorkspaceTaskForBrowserSwitch(
        browser.snapshot().activeBrowserViewId,
        committed.nativePageId,
      );
    page.browser.clearEmbeddedBrowserError();
    enterBrowser(page, { taskContext: committed.documentKind === 'task' });
    workspace.commitSurfacePresentation(committed);
    if (entry) follow(entry);
    page.browser.scheduleBrowserSurfaceSync();
    void showNativeState(committed.nativePageId);
  }

  /** Shows a page's history and its error, of which the list says nothing. */
  async function showNativeState(pageId: string): Promise<void> {
    const { native } = (await window.orvanBrowser?.getSurfacePresentation?.().catch(() => null)) ?? {};
    if (native?.id !== pageId || !browser.isPageShown(pageId) || page.browserSurface.isPending()) return;
    page.browser.setBrowserLoading(native.loading);
    page.browser.updateBrowserNavigationState(native);
    page.browser.showPageTrouble(native);
  }

  /** Whether the page on screen is gone. It may close itself, or be closed from elsewhere. */
  function isActivePageGone(): boolean {
    const { activeBrowserViewId: pageId } = browser.snapshot();
    if (!pageId || browser.resources.closingBrowserTabIds.has(pageId)) return false;
    return !listed.some(({ id }) => id === pageId);
  }

  function awaitSuccessor(): void {
    if (stopWaiting) return;
    const pageId = browser.snapshot().activeBrowserViewId ?? '';
    const taskId = taskTabs.ownerOfNative(pageId);
    const successor = taskId
      ? taskTabs.url(taskId)
      : (openerOf(pageId) ?? page.browser.successorAfterClose(pageId));
    stopWaiting = page.schedulePageTimeout(() => {
      stopWaiting = undefined;
      if (!isActivePageGone() || isBusy()) return;
      if (browser.snapshot().activeBrowserViewId !== pageId) return awaitSuccessor();
      browser.patch({ activeBrowserViewId: null });
      browser.forgetPage(pageId);
      workspace.forgetTab(pageId);
      page.browser.renderOpenBrowserPages(listed);
      const isThere = taskTabs.taskId(successor) !== '' || listed.some(({ id }) => id === successor);
      void returnTo(isThere ? successor : HOME_TAB_ID, pageId);
    }, SUCCESSOR_WAIT_MS);
  }

  async function returnTo(tabId: string, fromPageId: string): Promise<void> {
    if (await page.browser.openExistingBrowserPage(tabId))
      page.browserEvents.tell('sourceReturned', fromPageId);
  }

  /** The tab that opened another. A sign-in pop-up is a tab here, and has done its work for the page that opened it. */
  function openerOf(pageId: string): string | undefined {
    const openerId = browser.listedPage(pageId)?.openerId ?? browser.resources.linkedPageOpeners.get(pageId);
    return listed.find(({ id, minimized }) => id === openerId && !minimized)?.id;
  }

  return Object.freeze({
    operations: { refreshOpenBrowserPages, expectOpenBrowserPages, handleOpenBrowserPages },
    followHostCommit,
    listen(host: HostBridge) {
      const stop = host.onPages?.(handleOpenBrowserPages);
      if (!stop) return;
      page.lifetime.add(stop);
      void refreshOpenBrowserPages();
    },
  });
}

export function showsNativeWebPage(page: PageParts): boolean {
  const kind = page.stores.workspace.snapshot().selectedTabDocumentKind;
  return (kind === '' || kind === 'web') && (page.browserSurface.committed?.mode ?? 'native') === 'native';
}
