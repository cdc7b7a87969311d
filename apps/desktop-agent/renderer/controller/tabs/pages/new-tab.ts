import { errorMessage } from '#shared/coded-error.ts';
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import { spaceOfPage } from '#shared/tabs/pages.ts';
import type { CreatePageOptions } from '#shared/tabs/requests.ts';
import type { AddressFocusRequest } from '../../../contracts/tabs/beside-tasks/operations.ts';
import type { PendingAddressEntry } from '../../../contracts/tabs/pages/browser-page-session.ts';
import type { NewTabOptions, PageOpening } from '../../../contracts/tabs/pages/operations.ts';
import type { CommittedPage, SurfaceTransition } from '../../../contracts/tabs/pages/surface.ts';
import { browserDisplayDomain, normalizeBrowserUrl } from '../../../page/utilities/url-utils.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import {
  abandonTaskRestores,
  enterBrowser,
  markOpening,
  surfaceFor,
  whileGivingKeyboard,
} from './page-steps.ts';

interface NewTab {
  readonly url: string;
  readonly title: string;
  readonly options: NewTabOptions;
  /** The empty text for a tab of the user's own. */
  readonly taskOwnerId: string;
  /** Under which it is awaited. What is typed until it is there is kept under the same id. */
  readonly surface: ReturnType<typeof surfaceFor>;
  /** Only of a blank tab, whose address box gets the keyboard. */
  readonly focus: AddressFocusRequest | null;
  readonly entry: PendingAddressEntry | null;
}

/** Makes every new tab: blank ones, links into the background or a window, sources, tabs that come back. */
export function createNewTabs(page: PageParts): Pick<PageOpening, 'openNewBrowserTab'> {
  const { browser, task, taskTabs, workspace } = page.stores;
  const { resources } = browser;
  const host = window.orvanBrowser ?? {};
  let creations = 0;
  let addressEntries = 0;

  function openNewBrowserTab(options: NewTabOptions = {}): Promise<boolean> {
    const opening = openTab(options);
    return options.authentication ? browser.openingSignIn(opening) : opening;
  }

  async function openTab(options: NewTabOptions): Promise<boolean> {
    const { disposition } = options;
    if (feature('agentDocument').parseUrl(options.url ?? ''))
      return feature('agentDocument').open(options.url ?? '');
    const url = normalizeBrowserUrl(options.url);
    if (disposition === 'background-tab' || disposition === 'new-window') return createUnseen(url, options);
    if (options.viewSource) return createSourceView(url, options);
    if (!host.create) return page.browser.openInAppBrowser(url, options.title, options);

    const taskOwnerId = (
      options.taskOwnerId ||
      (options.taskContext && task.snapshot().currentTaskId) ||
      ''
    ).trim();
    const isBlank = url === BLANK_URL;
    // Each has its own: whoever goes on to the next new tab hasn't typed for that one yet.
    const surface = surfaceFor(taskOwnerId, isBlank ? `${url}#${++addressEntries}` : url);
    const { promise: whenMade, resolve: tellMade } = Promise.withResolvers<void>();
    const entry = isBlank ? { tabId: surface.tabId, whenMade } : null;
    // A dialog gives the focus back when it closes. That must not come after the address box has it.
    if (isBlank) page.navigation.closeFullPageWorkspaceSurfaces();
    const focus = isBlank ? page.addressFocus.createRequest() : null;
    if (entry) browser.patch({ pendingAddressEntry: entry });
    countCreations(1);
    try {
      const title = titleOf(url, options);
      const create = () => createShown({ url, title, options, taskOwnerId, surface, focus, entry });
      if (!focus) page.keyboard.leaveForTab({ isChosen: false });
      // A blank one leaves the keyboard to the address box.
      return await (focus ? create() : whileGivingKeyboard(create));
    } finally {
      if (focus) page.addressFocus.finishCreation(focus);
      if (browser.snapshot().pendingAddressEntry === entry) browser.patch({ pendingAddressEntry: null });
      countCreations(-1);
      tellMade();
    }
  }

  /** Counts the tabs that are being made. The buttons for new tabs rest until the last one is there. */
  function countCreations(change: 1 | -1): void {
    creations += change;
    const isBusy = creations > 0;
    window.OrvanRenderer.surfaceState('browserChrome').patch('browser-new-tab', { disabled: isBusy });
    page.browser.updateMoreMenu({ incognitoBusy: isBusy });
  }

  function belonging(options: NewTabOptions): CreatePageOptions {
    const {
      incognito = false,
      openerId,
      disposition,
      savedAppId,
      savedAppAccountId,
      savedAppLaunch,
    } = options;
    const spaceId = options.spaceId === undefined ? workspace.snapshot().activeSpaceId : options.spaceId;
    return {
      incognito,
      openerId,
      disposition,
      spaceId: incognito ? null : spaceId,
      backgroundRetention: options.backgroundRetention,
      ...(savedAppId && { savedAppId, savedAppAccountId, savedAppLaunch }),
    };
  }

  async function createUnseen(
    url: string,
    options: NewTabOptions,
    entry?: PendingAddressEntry | null,
  ): Promise<boolean> {
    const { deferLoad, title = '', returning } = options;
    if (page.document.isInternal && deferLoad) {
      const answer = await host.internalAction?.({ type: 'import-browser-tab', url, title });
      return answer?.ok === true && Boolean(answer.page?.id);
    }
    const later = deferLoad ? { title, deferLoad } : {};
    const created = await host.create?.({ ...belonging(options), ...later, returning, url, activate: false });
    if (!created) return false;
    takeAddressEntry(entry, created.id);
    settle(created.id, url, options);
    const wantsWindow = options.disposition === 'new-window';
    const detached = wantsWindow ? await host.detachPage?.(created.id).catch(() => null) : null;
    await page.browser.refreshOpenBrowserPages();
    if (wantsWindow && !detached?.ok) await page.browser.openExistingBrowserPage(created.id);
    return true;
  }

  async function createSourceView(url: string, options: NewTabOptions): Promise<boolean> {
    if (!isWebUrl(options.url ?? '') || !host.create) return false;
    const created = await host.create({ ...belonging(options), url, viewSource: true, activate: true });
    settle(created.id, url, options);
    await page.browser.refreshOpenBrowserPages();
    return true;
  }

  async function createShown(tab: NewTab): Promise<boolean> {
    const { url, title, options, taskOwnerId, surface, focus, entry } = tab;
    if (options.taskContext === false) {
      page.taskView.rememberViewportPosition();
    }
    if (focus) {
      abandonTaskRestores(page);
      if (page.stores.view.browserAddress) page.stores.view.browserAddress.value = '';
      resources.typedAddresses.delete(surface.tabId);
      page.browser.closeAddressSuggestions();
      page.addressFocus.start(focus);
      const blankId = spareBlankPage(options);
      if (blankId) return showBlankPage(blankId, focus, options);
    }

    const transition = await page.browserSurface.begin(surface);
    if (!transition) {
      // Something else has taken the screen meanwhile. What was asked for, or typed, must come all the same.
      const isWanted = !focus || resources.typedAddresses.has(surface.tabId);
      return isWanted && !taskOwnerId && createUnseen(url, options, entry);
    }
    const taskContext = makeRoom(tab);
    const endOpening = markOpening(page, { url, title, incognito: options.incognito === true, taskOwnerId });
    try {
      const shown = await createAndCommit(tab, transition);
      if (!shown) return false;
      takePage(tab, shown, taskContext);
      endOpening();
      await finish(tab, shown, taskContext);
      return true;
    } catch (failure) {
      await page.browserSurface.cancel(transition);
      // The chrome has left the former page already; an empty area would say nothing.
      if (page.browserPresentation.isCurrent(transition.epoch))
        page.browser.showEmbeddedBrowserError(url, errorMessage(failure));
      throw failure;
    } finally {
      endOpening();
      void page.browser.refreshOpenBrowserPages();
    }
  }

  /**
   * The blank tab that serves as a new one: from Home or a task one that this Space has already, unless Ask is to stand
   * there.
   */
  function spareBlankPage(options: NewTabOptions): string | undefined {
    const { taskContext, incognito, openAssistant } = options;
    const { activeBrowserViewId, openBrowserPageState, openingBrowserPage } = browser.snapshot();
    if (activeBrowserViewId || openingBrowserPage) return undefined;
    if (taskContext !== false || incognito || openAssistant) return undefined;
    const { closingBrowserTabIds: closing, typedAddresses } = resources;
    // In the selected one a task is just beginning, or it would be on screen.
    const { selectedTabId } = workspace.snapshot();
    const isFree = (id: string) =>
      id !== selectedTabId && !taskTabs.ownerOfNative(id) && !closing.has(id) && !typedAddresses.has(id);
    const ofSpace = openBrowserPageState.filter(
      (one) => spaceOfPage(one) === workspace.snapshot().activeSpaceId,
    );
    return ofSpace.find(({ id, incognito }) => browser.isBlank(id) && !incognito && isFree(id))?.id;
  }

  async function showBlankPage(pageId: string, focus: AddressFocusRequest, options: NewTabOptions) {
    const asNew = { freshAssistant: true, focusPage: false, preserveAddressEntry: true };
    await page.browser.openExistingBrowserPage(pageId, asNew);
    if (!browser.isPageShown(pageId)) return false;
    if (options.appSaveIntent) resources.pendingAppSaveIntents.set(pageId, options.appSaveIntent);
    else resources.pendingAppSaveIntents.delete(pageId);
    await page.addressFocus.bind(focus, pageId);
    return true;
  }

  /** Leaves the page on screen for one that doesn't exist yet. Gives whether that will stand beside a task. */
  function makeRoom({ url, title, options }: NewTab): boolean {
    const { assistant } = page;
    const leftPageId = browser.snapshot().activeBrowserViewId;
    page.browserEvents.tell('navigationBegan');
    page.browser.clearEmbeddedBrowserError();
    const taskContext = enterBrowser(page, options);
    if (!taskContext) {
      assistant.detachWorkspaceTaskForBrowserSwitch(leftPageId, null);
    }
    browser.patch({ activeBrowserViewId: null });
    page.browser.setBrowserIncognitoMode(options.incognito === true);
    if (!taskContext)
      assistant.restoreBrowserAssistantThread(null, { url, forceOpen: options.openAssistant });
    assistant.updateAssistantDockVisibility();
    page.browser.showBrowserNavigationProgress(url, title);
    return taskContext;
  }

  async function createAndCommit(tab: NewTab, transition: SurfaceTransition): Promise<CommittedPage | null> {
    const { url, title, options, taskOwnerId } = tab;
    const isBlank = tab.focus !== null;
    const presentationTabId = taskOwnerId && taskTabs.url(taskOwnerId);
    const owned = belonging(options);
    const created = await host.create?.({
      ...owned,
      url,
      title,
      authentication: options.authentication === true,
      returning: options.returning,
      launchContextSpaceId: owned.spaceId,
      taskOwnerId,
      addressEntry: isBlank,
      presentationToken: isBlank ? '' : transition.token,
      presentationTabId,
      resumeOverlay: !page.browser.hasBrowserBlockingOverlay(),
      activate: false,
      bounds: page.browser.browserContentBounds(),
    });
    if (!created) return null;
    settle(created.id, url, options);
    const how = { tabId: presentationTabId || created.id, focus: !isBlank };
    const shown = await page.browserSurface.commitNative(transition, created.id, how);
    // Whoever has gone on to another tab finds it in this one when they return.
    takeAddressEntry(tab.entry, created.id);
    return shown;
  }

  /**
   * Finishes the opening of a tab, also when the user has turned away meanwhile: the tab is there, and its
   * sign-in must lead back.
   */
  function settle(pageId: string, url: string, options: NewTabOptions): void {
    const { originatingTaskId, originatingViewId, title, appSaveIntent, place, returning } = options;
    if (place !== undefined && place >= 0) page.tabStrip.expectDrop(pageId, place, () => {});
    if (returning) page.assistant.reopenPageChat(pageId, url, returning.tabId);
    if (originatingTaskId) resources.browserLinkReturnTasks.set(pageId, originatingTaskId);
    if (originatingViewId) resources.browserLinkReturnPages.set(pageId, originatingViewId);
    if (options.preserveRequestedTabTitle && title) resources.browserTabTitleOverrides.set(pageId, title);
    if (appSaveIntent) resources.pendingAppSaveIntents.set(pageId, appSaveIntent);
  }

  function takePage(
    { url, title, options, taskOwnerId }: NewTab,
    shown: CommittedPage,
    taskContext: boolean,
  ) {
    const { assistant } = page;
    if (taskContext) assistant.activateTaskConversationView(shown.id);
    browser.patch({ activeBrowserViewId: shown.id });
    page.browser.setBrowserWorkspaceVisible(true);
    if (taskOwnerId)
      taskTabs.bindBrowserContext(taskOwnerId, shown.id, isWebUrl(shown.url ?? '') ? shown.url : url);
    options.onCreated?.(shown.id);
    if (!taskContext)
      assistant.restoreBrowserAssistantThread(shown.id, { url, forceOpen: options.openAssistant });
    page.browser.showPageInChrome(shown, { url, title });
    page.browser.setBrowserLoading(shown.loading ?? false);
  }

  /** Takes what was typed for a new tab into that. What was typed and opened meanwhile is none of it. */
  function takeAddressEntry(entry: PendingAddressEntry | null | undefined, pageId: string): void {
    if (!entry) return;
    const { typedAddresses } = resources;
    entry.pageId = pageId;
    const typed = typedAddresses.get(entry.tabId);
    typedAddresses.delete(entry.tabId);
    if (typed) typedAddresses.set(pageId, typed);
  }

  async function finish({ url, options, focus }: NewTab, shown: CommittedPage, taskContext: boolean) {
    if (!taskContext && isWebUrl(url)) void page.browser.recordBrowserOpen();
    page.browser.scheduleBrowserSurfaceSync();
    if (!focus) return void page.browser.showPageTrouble(shown, url);
    if (!taskContext && !options.incognito)
      await page.navigation.enterInternalHomeBrowser({ newTabPage: shown, preserveAddressEntry: true });
    await page.addressFocus.bind(focus, shown.id);
  }

  return { openNewBrowserTab };
}

function titleOf(url: string, { title, incognito }: NewTabOptions): string {
  if (title) return title;
  if (url !== BLANK_URL) return browserDisplayDomain(url);
  return incognito ? 'New incognito tab' : 'New tab';
}
