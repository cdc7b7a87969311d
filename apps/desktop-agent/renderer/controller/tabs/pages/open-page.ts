import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import { parseInternalTabUrl } from '#shared/tabs/internal-documents.ts';
import type { OpenPageOptions } from '#shared/tabs/requests.ts';
import { plainHostname } from '#shared/web/web-url.ts';
import type { PendingAddressEntry } from '../../../contracts/tabs/pages/browser-page-session.ts';
import type {
  BrowserCloseOptions,
  BrowserOpenOptions,
  PageOpening,
} from '../../../contracts/tabs/pages/operations.ts';
import type { CommittedPage, SurfaceTransition } from '../../../contracts/tabs/pages/surface.ts';
import {
  browserDisplayDomain,
  directBrowserUrl,
  normalizeBrowserUrl,
} from '../../../page/utilities/url-utils.ts';
import { browserViewKey } from '../../../page/workspace/page-addresses.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { askWindowToOpen, hostRequest, openAtHost, openBehindTask, recordBrowserOpen } from './host-pages.ts';
import { LAYOUT_MOTION_MS } from './layout.ts';
import { abandonTaskRestores, enterBrowser, markOpening, surfaceFor } from './page-steps.ts';

/** How long the browser takes to slide in. */
const OPENING_MS = 260;

/** One address on its way to the screen. */
interface Open {
  readonly url: string;
  readonly title: string;
  readonly options: BrowserOpenOptions;
  readonly transition: SurfaceTransition;
  readonly taskContext: boolean;
  /** The task under whose address the page is presented; the empty text for none. */
  readonly taskOwnerId: string;
  /** Not when the person has begun to write elsewhere in this page since, or is to ask about the website there. */
  readonly takesKeyboard: () => boolean;
}

/** Puts addresses on the screen, and takes the browser away again. The open that began last wins. */
export function createPageOpening(page: PageParts): Omit<PageOpening, 'openNewBrowserTab'> {
  const { browser, task, taskTabs, workspace, privacy, view } = page.stores;
  const opens = createEpoch();

  async function openInAppBrowser(
    address: string,
    title = '',
    options: BrowserOpenOptions = {},
  ): Promise<boolean> {
    if (options.manualNavigation) {
      // Back in the box, an address that is being opened would count as one that is still typed.
      page.addressFocus.release();
      const { pendingAddressEntry: entry } = browser.snapshot();
      if (entry && page.browserSurface.isPending({ tabId: entry.tabId }))
        return openInComingTab(entry, address, title, options);
      abandonTaskRestores(page);
    }
    if (feature('agentDocument').parseUrl(address)) return feature('agentDocument').open(address);
    if (parseInternalTabUrl(address)) return (await page.documents.openInternalAddress(address)) === true;
    const url = normalizeBrowserUrl(address);
    if (page.document.isInternal) return askWindowToOpen((await options.knownPlace) || url, title, options);
    if (taskTabs.taskId(address)) return (await page.browser.openTaskDocument(address)) !== false;

    // A tab that is closing would take the page along.
    const { selectedTabId } = workspace.snapshot();
    if (options.reuseActivePage && browser.resources.closingBrowserTabIds.has(selectedTabId))
      return openPage(
        url,
        title,
        { ...options, reuseActivePage: false, reuseExisting: false, taskContext: false },
        '',
      );

    // An address typed on the tab of a task without a page becomes that task's page.
    const { selectedTabDocumentKind: kind, browserDocumentOwner: owner } = workspace.snapshot();
    const isTypedOnTask = options.reuseActivePage && kind === 'task' && owner === 'none';
    if (!isTypedOnTask) return openPage(url, title, options, '');
    const forTask = { ...options, taskContext: false, incognito: privacy.isCurrent() };
    return openPage(url, title, forTask, task.snapshot().currentTaskId ?? '');
  }

  /** Opens an address in a new tab that was typed for it, also when that tab's page is a moment late. */
  async function openInComingTab(
    tab: PendingAddressEntry,
    url: string,
    title: string,
    options: BrowserOpenOptions,
  ): Promise<boolean> {
    const incognito = browser.snapshot().openingBrowserPage?.incognito ?? options.incognito;
    await tab.whenMade;
    const { activeBrowserViewId, currentBrowserUrl, pendingAddressEntry } = browser.snapshot();
    const isOnScreen = activeBrowserViewId && [undefined, activeBrowserViewId].includes(tab.pageId);
    const isThere = isOnScreen && currentBrowserUrl === BLANK_URL && !pendingAddressEntry;
    if (isThere && !page.browserSurface.isPending())
      return openInAppBrowser(url, title, {
        ...options,
        taskContext: page.browser.taskOwnsBrowserDocument(),
      });
    // The user has gone on to something else, which the address must not replace.
    const place = normalizeBrowserUrl((await options.knownPlace) || url);
    if (!tab.pageId)
      return page.browser.openNewBrowserTab({ url: place, incognito, disposition: 'background-tab' });
    const request = hostRequest(page, place, title, { ...options, incognito });
    return openUnseen(tab.pageId, place, { ...request, reuseExisting: true });
  }

  /**
   * Opens a page in a tab that nobody looks at. Whoever has come back to the tab meanwhile found it empty, and is
   * shown the page now.
   */
  async function openUnseen(id: string, url: string, request: OpenPageOptions): Promise<boolean> {
    await openAtHost(page, url, { ...request, id });
    await page.browser.refreshOpenBrowserPages();
    const { selectedTabId, pendingTabId } = workspace.snapshot();
    // Until a new tab is there, the one that was left for it is still selected.
    const isLeftForNew = browser.snapshot().pendingAddressEntry !== null;
    if ((pendingTabId || (!isLeftForNew && selectedTabId)) !== id) return false;
    await page.browser.openExistingBrowserPage(id);
    return browser.isPageShown(id);
  }

  /**
   * Opens a page. A tab that is to take it counts as used from now on, also before the host's list tells of the page.
   * `attachTo` is a task that gets the page, or empty.
   */
  async function openPage(address: string, title: string, options: BrowserOpenOptions, attachTo: string) {
    const { activeBrowserViewId: id } = browser.snapshot();
    const { addressedTabIds } = browser.resources;
    if (!id || !options.reuseActivePage) return bringPage(address, title, options, attachTo);
    addressedTabIds.add(id);
    try {
      return await bringPage(address, title, options, attachTo);
    } finally {
      void page.browser.refreshOpenBrowserPages().finally(() => addressedTabIds.delete(id));
    }
  }

  /** Waits until the page may take the screen. When the user has gone on by then, it is opened where it belongs. */
  async function bringPage(address: string, title: string, options: BrowserOpenOptions, attachTo: string) {
    const writesElsewhere = watchFields();
    const isAskedAbout = attachTo !== '' && page.websiteQuestion.waitsForWebsite();
    const takesKeyboard = () => !isAskedAbout && !writesElsewhere();
    const ownerId = options.taskOwnerId || (options.taskContext && task.snapshot().currentTaskId) || '';
    const { activeBrowserViewId: id } = browser.snapshot();
    const isTypedInTab = options.manualNavigation && options.reuseActivePage && !attachTo;
    const typed = isTypedInTab && id ? { ...hostRequest(page, address, title, options), id } : undefined;
    // On Home there is no tab yet, and the address gets one.
    const isTypedOnHome = isTypedInTab && !id && !ownerId;
    const transition = await page.browserSurface.begin(surfaceFor(ownerId, address)).catch(() => null);
    const isBehind = () => (typed !== undefined || isTypedOnHome) && isLeftBehind(id);
    const wasBehind = !transition && isBehind();
    const url = (await options.knownPlace) || address;
    if (!transition || !page.browserSurface.isCurrent(transition)) {
      // The tab in which it was typed goes there all the same.
      const isLeft = wasBehind || isBehind();
      if (typed && isLeft) return openUnseen(typed.id, url, { ...typed, url, key: browserViewKey(url) });
      const { taskOwnerId, isOwedTab, incognito, spaceId } = options;
      if (taskOwnerId) return openBehindTask(page, taskOwnerId, url, title);
      if (!isOwedTab && !isLeft) return false;
      const disposition = 'background-tab';
      return page.browser.openNewBrowserTab({ url, title, incognito, spaceId, disposition });
    }
    return putOnScreen({ url, title, options, transition, ownerId, takesKeyboard }, attachTo);
  }

  /** Opens a page whose turn has come, and tells the user when it fails. */
  async function putOnScreen(
    { ownerId, ...asked }: Omit<Open, 'taskContext' | 'taskOwnerId'> & { readonly ownerId: string },
    attachTo: string,
  ): Promise<boolean> {
    const { url, title, options, transition } = asked;
    const isCurrent = () => page.browserPresentation.isCurrent(transition.epoch);
    const endMarks = markNavigation(url, transition);
    const leftPageId = browser.snapshot().activeBrowserViewId;
    const taskContext = enterBrowser(page, options);
    const taskOwnerId = taskContext ? ownerId : '';
    const incognito = options.incognito === true;
    const endOpening = markOpening(page, { url, title, incognito, taskOwnerId });

    let shown: CommittedPage | null = null;
    try {
      shown = await showPage({ ...asked, taskContext, taskOwnerId }, leftPageId);
    } catch (failure) {
      await page.browserSurface.cancel(transition);
      if (isCurrent()) {
        page.browser.clearBrowserOverlaySnapshot();
        page.browser.showEmbeddedBrowserError(url, errorMessage(failure));
      }
    } finally {
      endOpening();
      endMarks(shown ? OPENING_MS : 0);
    }
    if (!shown) return !isCurrent() && taskTabs.nativeIdFor(options.taskOwnerId ?? '') !== '';

    if (attachTo) taskTabs.attachNative(attachTo, shown.id);
    void page.browser.refreshOpenBrowserPages();
    if (page.browser.showPageTrouble(shown, url) || taskContext) return true;
    await page.assistant.restoreWorkspaceTaskForBrowserView(shown.id).catch(() => false);
    return browser.isPageShown(shown.id);
  }

  /** Whether a tab is open while the person has gone on to another one, which may be on its way. */
  function isLeftBehind(pageId: string | null): boolean {
    const { activeBrowserViewId, pendingAddressEntry } = browser.snapshot();
    const { pendingTabId } = workspace.snapshot();
    const isOpen =
      !pageId || (browser.listedPage(pageId) && !browser.resources.closingBrowserTabIds.has(pageId));
    const hasGoneOn = pendingAddressEntry !== null || pendingTabId !== '' || activeBrowserViewId !== pageId;
    return Boolean(isOpen) && hasGoneOn;
  }

  /** Gives what takes the marks away again, unless a newer open has set its own. */
  function markNavigation(url: string, { epoch }: SurfaceTransition): (afterMs: number) => void {
    const isLatest = opens.begin();
    const showOpening = (browserOpening: boolean) => {
      browser.patch({ browserOpening });
      view.app?.classList.toggle('is-browser-opening', browserOpening);
    };
    page.browserEvents.tell('navigationBegan');
    page.browser.clearEmbeddedBrowserError();
    browser.patch({
      pendingBrowserNavigationUrl: isWebUrl(url) ? url : '',
      pendingBrowserNavigationEpoch: epoch,
    });
    showOpening(true);

    return (afterMs) => {
      if (!isLatest()) return;
      browser.patch({ pendingBrowserNavigationUrl: '', pendingBrowserNavigationEpoch: null });
      if (afterMs === 0) showOpening(false);
      else page.schedulePageTimeout(() => isLatest() && showOpening(false), afterMs);
    };
  }

  /** Opens a page and puts it on the screen. Null when something newer took its place. */
  async function showPage(open: Open, leftPageId: string | null): Promise<CommittedPage | null> {
    const { url, options, transition, taskContext, taskOwnerId } = open;
    const { assistant, browserSurface: surface } = page;
    const title = open.title || browserDisplayDomain(url);
    const chosenPageChat = assistant.watchPageChatChoice();
    const request = hostRequest(page, url, title, { ...options, taskContext, taskOwnerId });
    if (!taskContext) {
      assistant.detachWorkspaceTaskForBrowserSwitch(leftPageId, request.id ?? null, options);
      assistant.activateBrowserAssistantThread(request.id ?? null, { url });
    }
    assistant.updateAssistantDockVisibility();
    page.overlays.closeToolbarPopovers();
    page.browser.showBrowserNavigationProgress(url, title);

    const presentationTabId = taskOwnerId && taskTabs.url(taskOwnerId);
    const opened = await openAtHost(page, url, {
      ...request,
      presentationToken: transition.token,
      presentationTabId,
    });
    if (isWebUrl(url) && (options.manualNavigation || !taskContext)) void recordBrowserOpen();
    // The task has its page also when the user has turned elsewhere meanwhile.
    if (options.taskOwnerId) taskTabs.bindBrowserContext(options.taskOwnerId, opened.id, url);
    if (!surface.isCurrent(transition)) return null;

    if (taskContext) assistant.activateTaskConversationView(opened.id);
    else {
      assistant.detachWorkspaceTaskForBrowserSwitch(leftPageId, opened.id, options);
      assistant.activateBrowserAssistantThread(opened.id, {
        url: opened.url,
        openOverride: chosenPageChat(),
      });
    }
    browser.patch({ activeBrowserViewId: opened.id });
    // A task that comes back brings its page by itself, and the next message may be half typed by then.
    const isWrittenBeside = taskContext && !options.manualNavigation && page.keyboard.fieldBeside(opened.id);
    const shown = await surface.commitNative(transition, opened.id, {
      tabId: presentationTabId || opened.id,
      focus: !isWrittenBeside && open.takesKeyboard(),
    });
    if (!shown) return null;

    page.browser.clearBrowserOverlaySnapshot();
    if (taskContext) bindToTask(open, shown);
    page.browser.showPageInChrome(shown, { url, title });
    page.browser.setBrowserLoading(shown.loading ?? false);
    return shown;
  }

  function bindToTask({ url, options, taskOwnerId }: Open, shown: CommittedPage): void {
    const taskId = taskOwnerId || task.snapshot().currentTaskId;
    if (taskId) {
      taskTabs.bindBrowserContext(taskId, shown.id, isWebUrl(shown.url ?? '') ? shown.url : url);
      page.assistant.activateTaskConversationView(shown.id);
    }
    if (!options.forceTaskChatOpen) return;
    const surfaceSyncDuration = options.instantTabSwitch ? 0 : LAYOUT_MOTION_MS;
    page.assistant.setBrowserComposerOpen(true, { focus: false, surfaceSyncDuration });
  }

  async function openShortcutUrl(address: string, given: BrowserOpenOptions = {}): Promise<boolean> {
    const url = /^(?:https?|file):\/\//i.test(address.trim()) ? directBrowserUrl(address) : '';
    const parsed = URL.parse(url);
    if (!parsed) return false;
    const options = { taskContext: false, ...given };
    const { taskOwnerId, isUnseen } = options;
    if (taskOwnerId && (isUnseen || taskOwnerId !== task.snapshot().currentTaskId))
      return openBehindTask(page, taskOwnerId, url, parsed.hostname);
    if (!(await openInAppBrowser(url, plainHostname(parsed), options))) return false;
    const isInstant = options.instantTabSwitch === true;
    page.browser.scheduleBrowserSurfaceSync(isInstant ? 0 : LAYOUT_MOTION_MS, { replaceDeadline: isInstant });
    return true;
  }

  return {
    openInAppBrowser,
    openShortcutUrl,
    recordBrowserOpen,
    closeInAppBrowser: (options = {}) => closeInAppBrowser(page, options),
  };
}

/** Gives what tells whether the person has begun to write in another field since. */
function watchFields(): () => boolean {
  const field = document.activeElement;
  return () =>
    document.activeElement !== field &&
    document.activeElement?.matches('input, textarea, [contenteditable]') === true;
}

/**
 * Leaves the browser. Everything but the hand-over happens at once, so that a page opened meanwhile finds
 * nothing left to undo it.
 */
async function closeInAppBrowser(page: PageParts, options: BrowserCloseOptions): Promise<boolean> {
  const { browser, workspace } = page.stores;
  const { selectedTabId, selectedTabDocumentKind: kind, browserDocumentOwner } = workspace.snapshot();
  const hasCanvas =
    kind === 'home' || kind === 'internal' || (kind === 'task' && browserDocumentOwner === 'none');
  const staysVisible = options.retainBrowserChrome || (hasCanvas && options.retainRendererCanvas);
  const hidesLater = !staysVisible && hasCanvas && options.preserveRendererCanvas;
  const { activeBrowserViewId: pageId, browserFullscreen } = browser.snapshot();
  const hide = () => {
    workspace.setHistoryTaskChromeOpen(false);
    page.browser.setBrowserWorkspaceVisible(false);
    page.browser.syncOpenAnswerActions();
  };

  page.browserSurface.invalidate();
  browser.patch({ openingBrowserPage: null, activeBrowserViewId: null });
  page.browser.clearEmbeddedBrowserError();
  if (!staysVisible && !hidesLater) hide();
  page.assistant.hidePageChat();
  page.browserEvents.tell('browserClosing');
  if (browserFullscreen) page.browser.setBrowserFullscreen(false);
  page.browser.setBrowserIncognitoMode(false);
  page.browser.closeAddressSuggestions();

  const tabId = selectedTabId || 'workspace';
  if (!(await page.browserSurface.presentRenderer({ tabId }).catch(() => false))) return false;
  if (pageId) void page.keyboard.toThisPage();
  if (hidesLater) hide();
  page.browser.syncBrowserResizeHandle();
  page.browser.renderOpenBrowserPages();
  page.assistant.updateAssistantDockVisibility();
  return true;
}
