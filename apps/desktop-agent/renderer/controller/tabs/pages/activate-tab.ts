import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { TabActivationOptions, TabSwitching } from '../../../contracts/tabs/pages/operations.ts';
import { keepTypingUntilShown } from '../../../page/start/early-typing.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import type { PageParts } from '../../page-parts.ts';
import { activateTask } from './activate-task.ts';
import { LAYOUT_MOTION_MS } from './layout.ts';
import { tabInUse } from './page-chrome.ts';
import {
  abandonTaskRestores,
  countChoices,
  enterBrowser,
  rememberPage,
  returnToField,
  whileGivingKeyboard,
} from './page-steps.ts';

/** Makes a tab the selected one: Home, a page of the host, or a task. */
export function createTabActivation(
  page: PageParts,
): Pick<TabSwitching, 'openExistingBrowserPage' | 'openTaskDocument'> {
  const { browser, task, taskTabs, workspace, view } = page.stores;
  /** The tabs in which the text of Home's field was written. New tabs all have the same one, with the same text. */
  const questionIn = new Set<string>();
  if (view.startInput)
    page.lifetime.listen(view.startInput, 'input', (event) => {
      const isBegun = view.startInput?.value === (event as InputEvent).data;
      if (isBegun) questionIn.clear();
      questionIn.add(tabInUse(page));
    });

  async function openExistingBrowserPage(tabId: string, options: TabActivationOptions = {}) {
    if (browser.resources.closingBrowserTabIds.has(tabId)) return false;
    page.taskView.rememberViewportPosition();
    changeDepth(1);
    page.browser.scheduleBrowserSurfaceSync(0, { replaceDeadline: true });
    const isLatest = browser.beginEpoch('tabCloseEpoch');
    const entry = browser.listedPage(tabId);
    const taskId =
      taskTabs.resolveTaskId(tabId) || taskTabs.taskId(entry?.url) || (entry?.taskOwnerId?.trim() ?? '');
    const pendingTabId = taskId ? taskTabs.url(taskId) : (entry?.id ?? '');
    showPending(pendingTabId);
    try {
      if (taskId || tabId === HOME_TAB_ID) leaveAddressBox(page);
      if (taskId) {
        const box = page.keyboard.isInAddress(pendingTabId) ? view.browserAddress : null;
        const isOfTask = (field: Element) =>
          (box ? field === box : field.closest('.task-chat') !== null) &&
          task.snapshot().currentTaskId === taskId;
        const showing = activateTask(page, taskId, options).then((isShown) => {
          if (isShown && options.focusPage !== false) box?.focus({ preventScroll: true });
          return isShown;
        });
        return await keepTypingUntilShown(pendingTabId, showing, isOfTask);
      }
      if (tabId === HOME_TAB_ID) return await page.navigation.handleHomeNavigation();
      if (!entry) return false;
      const takesKeyboard = options.focusPage !== false && !page.keyboard.fieldBeside(entry.id);
      if (!takesKeyboard || browser.isBlank(entry.id)) return await activatePage(entry, options);
      page.keyboard.leaveForTab({ isChosen: true });
      return await whileGivingKeyboard(() => activatePage(entry, options));
    } finally {
      changeDepth(-1);
      if (isLatest() || workspace.snapshot().pendingTabId === pendingTabId) showPending('');
      if (taskId) afterTask(taskId);
      // Where nothing has opened, the task is still there, and what waited for it meanwhile.
      else page.taskLifecycle.drainQueuedFollowUps();
    }
  }

  function changeDepth(change: 1 | -1): void {
    const browserTabActivationDepth = browser.snapshot().browserTabActivationDepth + change;
    browser.patch({ browserTabActivationDepth });
    countChoices(change);
  }

  function showPending(tabId: string): void {
    if (workspace.snapshot().pendingTabId === tabId) return;
    workspace.setPendingTab(tabId);
    page.browser.renderOpenBrowserPages();
  }

  function afterTask(taskId: string): void {
    const isOnScreen = task.snapshot().currentTaskId === taskId && !workspace.snapshot().pendingTabId;
    if (isOnScreen && !view.app?.classList.contains('is-browsing'))
      page.assistant.syncBrowserComposerOverlay();
  }

  async function activatePage(entry: PageListEntry, options: TabActivationOptions): Promise<boolean> {
    const { browserSurface: surface } = page;
    const hasChosenField = page.keyboard.watchForField();
    abandonTaskRestores(page);
    if (options.focusPage !== false && !options.preserveAddressEntry) leaveAddressBox(page);
    if (browser.isBlank(entry.id) && !entry.incognito) return showNewTabPage(entry, options);
    const transition = await surface.begin({
      tabId: entry.id,
      documentKind: entry.internal ? 'internal' : 'web',
    });
    if (!transition) return false;

    const isFromHome = workspace.snapshot().selectedTabDocumentKind === 'home';
    const isInPlace =
      options.instantTabSwitch === true || (!isFromHome && page.browser.canSwitchDirectBrowserTabInPlace());
    browser.beginEpoch('browserOverlayEpoch');
    browser.patch({ browserViewSuspendedForOverlay: false });
    page.browserEvents.tell('navigationBegan');
    page.browser.clearBrowserOverlaySnapshot();

    // Where the content area stays as it is, the chrome changes together with the page.
    const switchesLater = isFromHome || isInPlace;
    if (!switchesLater) switchChrome(entry, options, isInPlace);
    const takesKeyboard = options.focusPage !== false;
    const fieldBeside = takesKeyboard ? page.keyboard.fieldBeside(entry.id) : undefined;
    const shown = await surface
      .commitNative(transition, entry.id, { focus: takesKeyboard && !fieldBeside && !hasChosenField() })
      .catch(async (failure: unknown) => {
        await surface.cancel(transition);
        throw failure;
      });
    if (!shown) return false;
    if (switchesLater) switchChrome(entry, options, isInPlace);

    page.browser.clearEmbeddedBrowserError();
    rememberPage(page, shown);
    page.browser.showPageInChrome(shown, entry);
    page.browser.setBrowserLoading(shown.loading ?? false);
    if (page.browser.showPageTrouble(shown, entry.url)) return true;
    await page.assistant.restoreWorkspaceTaskForBrowserView(entry.id);
    // Whoever has pressed into Ask meanwhile is about to write there.
    const field = takesKeyboard && hasChosenField() ? document.activeElement : fieldBeside;
    if (field instanceof HTMLElement) await returnToField(page, entry.id, field);
    if (page.browserPresentation.isCurrent(transition.epoch))
      page.browser.scheduleBrowserSurfaceSync(isInPlace ? 0 : LAYOUT_MOTION_MS, {
        replaceDeadline: isInPlace,
      });
    return true;
  }

  function switchChrome(entry: PageListEntry, options: TabActivationOptions, isInPlace: boolean): void {
    const { assistant } = page;
    const leftPageId = browser.snapshot().activeBrowserViewId;
    assistant.detachWorkspaceTaskForBrowserSwitch(leftPageId, entry.id);
    if (!isInPlace) enterBrowser(page, { taskContext: false });
    page.browser.setBrowserIncognitoMode(entry.incognito);
    assistant.activateBrowserAssistantThread(entry.id, {
      url: entry.url,
      fresh: options.freshAssistant,
      surfaceSyncDuration: isInPlace ? 0 : LAYOUT_MOTION_MS,
    });
    browser.patch({ activeBrowserViewId: entry.id });
    page.browser.setBrowserPanelUrl(entry.url || BLANK_URL, entry.title || 'New page');
    assistant.updateAssistantDockVisibility();
    page.overlays.closeToolbarPopovers();
    page.browser.syncEmbeddedBrowserBounds();
  }

  /** Shows a blank tab: Home, and an address box that waits. */
  async function showNewTabPage(
    entry: PageListEntry,
    { preserveAddressEntry = false }: TabActivationOptions,
  ) {
    page.assistant.detachWorkspaceTaskForBrowserSwitch(browser.snapshot().activeBrowserViewId, entry.id);
    const options = { newTabPage: entry, preserveAddressEntry, replaceWorkspace: true };
    const hasChosenField = page.keyboard.watchForField();
    const isShown = await page.navigation.enterInternalHomeBrowser(options);
    // An address may be on its way into the tab by now, and the person in Home's field, which looks the same in each.
    if (isShown && !page.browserSurface.isPending() && !hasChosenField()) {
      const goesOnAsking = questionIn.has(entry.id) && Boolean(view.startInput?.value);
      const isForAddress = preserveAddressEntry || page.keyboard.isInAddress(entry.id);
      const field = goesOnAsking && !isForAddress ? view.startInput : view.browserAddress;
      field?.focus({ preventScroll: true });
    }
    return isShown;
  }

  /** Shows a conversation beside its page, also when that has gone to another address since. */
  function showChatPage({ id, url }: PageListEntry, options: TabActivationOptions): Promise<boolean> {
    const { field } = page.askPanel;
    // Shows the page and gives the conversation the keyboard: what is typed next is for that, and not for a
    // form of the page.
    async function show(): Promise<boolean> {
      if (!(await openExistingBrowserPage(id, { ...options, focusPage: false }))) return false;
      page.assistant.presentPageChat({ url, forceOpen: true });
      if (options.focusPage === false || !field) return true;
      leaveAddressBox(page);
      await returnToField(page, id, field);
      return true;
    }
    return keepTypingUntilShown(id, show(), (shown) => shown === field);
  }

  async function openTaskDocument(taskOrTabId: string, options: TabActivationOptions = {}) {
    const taskId = taskTabs.taskId(taskOrTabId.trim()) || taskOrTabId.trim();
    if (!taskId) return false;
    const chatPage =
      options.forceHistoryRestore || taskTabs.get(taskId) ? undefined : page.assistant.pageOfChat(taskId);
    if (chatPage && !browser.isBlank(chatPage.id)) return showChatPage(chatPage, options);
    if (!options.historyEntry) return openExistingBrowserPage(taskTabs.url(taskId), options);
    view.app?.classList.remove('is-internal-home', 'is-browsing', 'is-browser-assistant-open');
    const lease = workspace.beginTaskRestore();
    try {
      return await openExistingBrowserPage(taskTabs.url(taskId), options);
    } finally {
      workspace.finishTaskRestore(lease);
    }
  }

  return { openExistingBrowserPage, openTaskDocument };
}

/**
 * Closes the address box's suggestions. A switch by keyboard doesn't move the focus by itself, and they would
 * go on covering the page.
 */
function leaveAddressBox(page: PageParts): void {
  page.addressFocus.release();
  page.browser.closeAddressSuggestions();
}
