/*
 * Closes tabs and settles what the window shows afterwards. A close takes one of three paths: the
 * home tab, a tab that belongs to a task, or a plain page. The last two share a handle that marks
 * the tab as closing while it fades, and a successor chosen before anything is awaited. Stores are
 * read again after waits, because the user may have moved on meanwhile. Where the host is asked to
 * close a page and refuses, the tab comes back.
 */
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type {
  TabCloseHandle,
  TabCloseOptions,
  TabSwitching,
} from '../../../contracts/tabs/pages/operations.ts';
import { prefersReducedMotion } from '../../../page/utilities/reduced-motion.ts';
import { sleep } from '../../../page/utilities/sleep.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { abandonTaskRestores } from './page-steps.ts';

const EXIT_MS = 120;

/** One tab on its way out. */
interface Close {
  readonly tabId: string;
  readonly options: TabCloseOptions;
  readonly handle: TabCloseHandle;
  /** The tab that takes its place; the empty text without one. */
  readonly successor: string;
  /** Whether no other tab has been activated or closed since. */
  readonly isLatest: () => boolean;
}

type TabClosing = Omit<TabSwitching, 'openExistingBrowserPage' | 'openTaskDocument'>;

/** Closes tabs, and decides what the window shows in their place. */
export function createTabClosing(page: PageParts): TabClosing {
  const { browser, task, taskTabs, workspace } = page.stores;
  const { resources } = browser;

  // Marks the tab as closing and redraws the list. Null for an empty id or a tab already on its
  // way out, so a second press starts no second close.
  function beginBrowserTabClose(tabId: string): TabCloseHandle | null {
    const { closingBrowserTabIds: closing, exitingBrowserTabIds: exiting } = resources;
    if (!tabId || closing.has(tabId)) return null;
    // Looked up before the redraw below, which may change the elements. The id can also be a
    // task's address, hence the escape.
    const drawn = document.querySelector(`#browser-tabs-list [data-browser-page-id="${CSS.escape(tabId)}"]`);
    closing.add(tabId);
    exiting.add(tabId);
    page.browser.renderOpenBrowserPages();

    let isSettled = false;
    // Takes effect once: true for the first caller, false after that. So a cancel that follows
    // complete neither redraws nor takes the marks off a later close of the same tab.
    function settle(): boolean {
      if (isSettled) return false;
      isSettled = true;
      closing.delete(tabId);
      exiting.delete(tabId);
      return true;
    }
    return Object.freeze({
      animation: drawn && !prefersReducedMotion() ? sleep(EXIT_MS) : Promise.resolve(),
      complete: () => void settle(),
      cancel() {
        if (settle()) page.browser.renderOpenBrowserPages();
      },
    });
  }

  async function closeOpenBrowserPage(tabId: string, options: TabCloseOptions = {}): Promise<boolean> {
    if (tabId === HOME_TAB_ID) return closeHome(options);
    const handle = beginBrowserTabClose(tabId);
    if (!handle) return false;
    // Begun after the check for duplicates, so that a second press on the same tab doesn't make
    // the running close outdated.
    const isLatest = browser.beginEpoch('tabCloseEpoch');
    const close = { tabId, options, handle, isLatest, successor: page.browser.successorAfterClose(tabId) };
    const taskId = taskTabs.resolveTaskId(tabId) || browser.listedPage(tabId)?.taskOwnerId?.trim();
    try {
      return await (taskId ? closeTask(taskId, close) : closePage(close));
    } finally {
      // Without effect after complete. On a refusal or an exception it lifts the marks and draws
      // the tab again.
      handle.cancel();
    }
  }

  async function closeHome({ minimize = false }: TabCloseOptions): Promise<boolean> {
    // Read before the tab is forgotten, which may change the selection.
    const isSelected = workspace.snapshot().selectedTabId === HOME_TAB_ID;
    const successor = page.browser.successorAfterClose(HOME_TAB_ID);
    browser.patch({ homeTabClosed: !minimize, homeTabMinimized: minimize });
    workspace.forgetTab(HOME_TAB_ID);
    page.browser.renderOpenBrowserPages();
    if (isSelected && successor) await page.browser.openExistingBrowserPage(successor);
    else if (isSelected) await page.browser.openNewBrowserTab({ taskContext: false });
    return true;
  }

  async function closeTask(taskId: string, { tabId, options, handle, successor }: Close): Promise<boolean> {
    const address = taskTabs.url(taskId);
    // The page bound to the task, else the tab's own id, unless that is the task's address: then
    // there is no page, and closeTaskBrowserPage answers true for the empty id.
    const pageId = taskTabs.nativeIdFor(taskId) || (tabId === address ? '' : tabId);
    const { pendingTabId, selectedTabId } = workspace.snapshot();
    const wasPending = pendingTabId === address;
    // A restore still under way could otherwise bring the task on screen after its tab has gone.
    if (wasPending) {
      abandonTaskRestores(page);
      workspace.setPendingTab('');
    }
    const isCurrent = task.snapshot().currentTaskId === taskId;
    const isShown = selectedTabId === address || (isCurrent && browser.isPageShown(pageId));
    // Another pending tab means that the window is already on its way elsewhere, so no successor
    // is opened. With 'b' pending, closing the selected task leaves 'b' to arrive.
    const isOnScreen = wasPending || (isShown && !pendingTabId);
    const returnsHome = isOnScreen && (successor === '' || successor === HOME_TAB_ID);
    if (isOnScreen && !returnsHome) await page.browser.openExistingBrowserPage(successor);

    // A moved page lives on: it is unbound from the task, and the host isn't asked to close it.
    if (options.pageMoved) taskTabs.unbindNative(pageId);
    const [isClosed] = await Promise.all([
      options.pageMoved || closeTaskBrowserPage(pageId),
      handle.animation,
    ]);
    if (!isClosed) return false;

    removeTaskTab(taskId, options);
    // Deleting the current entry of a Map while walking it skips none of the others.
    for (const [linkedId, returnTo] of resources.browserLinkReturnTasks) {
      if (returnTo !== taskId) continue;
      resources.browserLinkReturnTasks.delete(linkedId);
      resources.browserTabTitleOverrides.delete(linkedId);
    }
    // Unless the user has chosen another tab while this one faded.
    const selected = workspace.snapshot();
    const isLeftEmpty = [address, ''].includes(selected.selectedTabId) && !selected.pendingTabId;
    if (returnsHome && (wasPending || isLeftEmpty)) await page.navigation.returnTaskToHome();
    handle.complete();
    page.browser.renderOpenBrowserPages();
    return true;
  }

  function removeTaskTab(taskId: string, { detachTask }: TabCloseOptions): void {
    const tab = taskTabs.get(taskId);
    // A detached task keeps its record and presentation; activateTask clears the flag when the tab
    // is opened again.
    if (detachTask && tab) {
      tab.detached = true;
      return;
    }
    taskTabs.close(taskId);
    task.deletePresentation(taskId);
    task.resources.streamedTaskIds.delete(taskId);
    workspace.forgetTab(taskTabs.url(taskId));
  }

  async function closeTaskBrowserPage(pageId: string): Promise<boolean> {
    if (!pageId) return true;
    const url = browser.listedPage(pageId)?.url || browser.snapshot().currentBrowserUrl;
    // A function, because the page on screen can change while the host answers.
    const isActive = () => browser.snapshot().activeBrowserViewId === pageId;
    const answer = await closeAtHost(pageId);
    if (answer?.ok) {
      page.assistant.releasePageChat(pageId);
      taskTabs.unbindNative(pageId);
      browser.forgetPage(pageId);
      if (isActive()) browser.patch({ activeBrowserViewId: null });
    } else {
      const refusal = 'This tab could not be closed. Try again.';
      // A card would take the place of whichever page is on screen.
      if (isActive()) page.browser.showEmbeddedBrowserError(url, refusal);
      else feature('toast').show(refusal);
    }
    page.browser.renderOpenBrowserPages(answer?.pages);
    return answer?.ok === true;
  }

  async function closePage({ tabId, options, handle, successor, isLatest }: Close): Promise<boolean> {
    const isSameWorkspace = browser.watchEpoch('workspaceNavigationEpoch');
    const originatingTaskId = resources.browserLinkReturnTasks.get(tabId) ?? '';
    const entry = browser.listedPage(tabId);
    const isActive = isOnItsWayOrShown(tabId);
    if (isActive) page.addressFocus.release();
    if (entry) page.browserEvents.tell('pageClosing', entry);

    const activation = isActive && successor ? page.browser.openExistingBrowserPage(successor) : null;
    // Home may take a while, and nothing of the page is needed meanwhile.
    const early = isActive && successor === HOME_TAB_ID ? closeAtHost(tabId) : null;
    // Waits for both even when the activation fails; the next line then throws that failure. With
    // any successor but home, the host is asked to close the page after this, once the replacement
    // has had its turn.
    await Promise.allSettled([activation, early ?? handle.animation]);
    await activation;
    // Only the tab on screen needs another in its place: those of another Space go however many close together.
    if (isActive && !successor && !isLatest()) return false;
    const answer = await (early ?? closeAtHost(tabId));
    if (!answer?.ok) return false;

    forgetClosedPage(tabId, entry, answer.pages, options);
    // A tab that was opened meanwhile takes its place, too.
    const leavesNothing = isActive && !successor && isSameWorkspace() && !page.browserSurface.isPending();
    if (leavesNothing) browser.patch({ activeBrowserViewId: null });
    handle.complete();
    page.browser.renderOpenBrowserPages(answer.pages);
    if (leavesNothing) await leaveBrowser(originatingTaskId, answer.pages.length, isSameWorkspace);
    // Whatever was to take its place may have been overtaken, and that in turn have come to nothing.
    else if (browser.snapshot().activeBrowserViewId === tabId) await page.browser.refreshOpenBrowserPages();
    return true;
  }

  // While the surface is busy, a page counts if it is being opened or is what the surface waits
  // for. Otherwise a pending tab outranks the one shown: with 'b' pending over 'a', 'b' gives true
  // and 'a' false.
  function isOnItsWayOrShown(pageId: string): boolean {
    const { activeBrowserViewId, openingBrowserPage } = browser.snapshot();
    const isNavigated = openingBrowserPage !== null && activeBrowserViewId === pageId;
    if (page.browserSurface.isPending())
      return isNavigated || page.browserSurface.isPending({ tabId: pageId });
    return (workspace.snapshot().pendingTabId || activeBrowserViewId) === pageId;
  }

  function forgetClosedPage(
    pageId: string,
    entry: PageListEntry | undefined,
    remaining: readonly PageListEntry[],
    { preserveAssistantThread }: TabCloseOptions,
  ): void {
    // The conversation of a private page is not kept for its address, whatever the option says.
    const keepForUrl = preserveAssistantThread && !entry?.incognito ? entry?.url : undefined;
    const threadId = page.assistant.releasePageChat(pageId, { keepForUrl });
    browser.forgetPage(pageId);
    taskTabs.unbindNative(pageId);
    workspace.forgetTab(pageId);
    if (!entry?.incognito || !threadId) return;
    // Judged by the list in the host's answer: with two private pages open, the first close gives
    // false and the second true.
    const closePrivateBrowser = !remaining.some(({ incognito }) => incognito);
    const body = { threadId, privateSession: true, closePrivateBrowser };
    const headers = { 'content-type': 'application/json' };
    void window.OrvanApi.request('/api/reset-session', { method: 'POST', headers, body }).catch(() => null);
  }

  /** Shows what comes after the page on screen has closed, and no tab takes its place. */
  async function leaveBrowser(originatingTaskId: string, remainingPageCount: number, isSame: () => boolean) {
    // A page that was opened from a task leads back to it, before any other destination is
    // weighed.
    if (originatingTaskId) return page.browser.openTaskDocument(originatingTaskId);
    const hasTaskState = page.assistant.hasDirtySessionForHomeReturn();
    const { destination, resetTask } = feature('workspaceTransition').resolveBrowserPageClose({
      remainingPageCount,
      hasTaskState,
    });
    if (destination !== 'home') return page.browser.closeBrowserToWorkspace();
    if (resetTask && !(await page.navigation.returnTaskToHome({ restoreHomeChrome: false }))) return false;
    if (!resetTask && !(await page.browser.closeInAppBrowser())) return false;
    // The steps above take time; a newer navigation or a pending surface keeps home from taking
    // its place.
    const isUnmoved = isSame() && !page.browserSurface.isPending();
    return isUnmoved && page.navigation.enterInternalHomeBrowser({ replaceWorkspace: true });
  }

  return { beginBrowserTabClose, closeOpenBrowserPage };
}

/** Has the host close a page. A call that fails counts as a refusal. */
async function closeAtHost(pageId: string) {
  // Without the bridge this gives undefined, as a failed call does; callers test answer?.ok, so
  // both keep the tab.
  return window.orvanBrowser?.closePage?.(pageId).catch(() => undefined);
}
