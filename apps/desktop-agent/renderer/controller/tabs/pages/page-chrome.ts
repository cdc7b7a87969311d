import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import { writtenAddress } from '#shared/web/readable-addresses.ts';
import type { PageChrome } from '../../../contracts/tabs/pages/operations.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import { browserDisplayDomain } from '../../../page/utilities/url-utils.ts';
import { sameBrowserDestination, urlFromOpenCommand } from '../../../page/workspace/page-addresses.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { LAYOUT_MOTION_MS } from './layout.ts';

const BOUNDS_SETTLED_MS = 180;

/** Keeps the one address box, title and toolbar of the window in step with the page on screen. */
export function createPageChrome(page: PageParts): PageChrome {
  const { browser, task, taskTabs, view } = page.stores;
  const { surfaceState } = window.OrvanRenderer;
  const showAddress = createAddressBox(page);

  function setBrowserPanelUrl(url: string, title = ''): void {
    const formerUrl = browser.snapshot().currentBrowserUrl;
    const isNew = url !== formerUrl;
    const domain = browserDisplayDomain(url);
    browser.patch({
      currentBrowserUrl: url,
      ...(isNew && { activeSavedAppIdOverride: '' }),
      ...(domain !== browserDisplayDomain(formerUrl) && { currentBrowserFavicon: '' }),
    });
    page.assistant.syncBrowserAssistantVisibility(url);
    showAddress(url === BLANK_URL ? '' : url);

    const titleOfAddress = url === BLANK_URL ? 'New tab' : domain;
    const shown = title || (isNew ? titleOfAddress : view.browserPanelTitle?.textContent);
    page.browser.showPageIdentity({ url, domain, title: titleText(shown) });
    syncBrowserSiteSettings();
    syncOpenAnswerActions();
  }

  function setBrowserPanelTitle(title: string): void {
    page.browser.showPageIdentity({ title: titleText(title) });
  }

  function showDocument(address: string | null, title: string): void {
    const { browserLoadFailure, browserLoading, currentBrowserUrl: url } = browser.snapshot();
    if (browserLoadFailure || browserLoading) page.browser.clearEmbeddedBrowserError();
    browser.patch({ currentBrowserFavicon: '' });
    if (address !== null) showAddress(address);
    page.browser.showPageIdentity({ url, domain: browserDisplayDomain(url), title: titleText(title) });
    setBrowserIncognitoMode(false);
    syncOpenAnswerActions();
    page.browser.renderOpenBrowserPages();
  }

  function setBrowserIncognitoMode(incognito: boolean): void {
    browser.patch({ activeBrowserIncognito: incognito });
    syncBrowserSiteSettings();
    view.browserPanel?.classList.toggle('is-incognito', incognito);
    surfaceState('browserChrome').patch('browser-incognito-indicator', { hidden: !incognito });
    if (view.browserAddress)
      view.browserAddress.placeholder = incognito ? 'Search or enter URL privately' : 'Search or enter URL';
    surfaceState('browserAssistantPanel').patch('browser-assistant-voice-mode', { hidden: incognito });
    const recording = page.recording.getRecordingState();
    updateBrowserToolbarActions({
      taskContext: page.browser.taskOwnsBrowserDocument(),
      recordingContext: Boolean(
        recording.workflowRecordingActive || recording.workflowRecordingAwaitingLogin,
      ),
    });
    page.assistant.syncBrowserComposerOverlay();
  }

  function activeBrowserPageIsIncognito(): boolean {
    const { activeBrowserViewId: pageId, activeBrowserIncognito, openBrowserPageState } = browser.snapshot();
    const entry = browser.listedPage(pageId) ?? openBrowserPageState.find(({ active }) => active);
    return entry ? entry.incognito : pageId !== null && activeBrowserIncognito;
  }

  function syncBrowserSiteSettings(): void {
    const { currentBrowserUrl, activeBrowserViewId, activeBrowserIncognito } = browser.snapshot();
    page.browserEvents.tell('pageShown', {
      url: currentBrowserUrl,
      tabId: activeBrowserViewId ?? '',
      incognito: activeBrowserIncognito,
      websiteDocument: showsWebsiteDocument(page),
    });
  }

  let addressOfAnswerActions = '';

  /**
   * Tells the conversation which address is on screen. It is drawn anew for that, so it is told only of a
   * change.
   */
  function syncOpenAnswerActions(): void {
    const { browserPanelVisible, currentBrowserUrl } = browser.snapshot();
    const shownUrl = browserPanelVisible && isWebUrl(currentBrowserUrl) ? currentBrowserUrl : '';
    if (shownUrl === addressOfAnswerActions) return;
    addressOfAnswerActions = shownUrl;
    feature('conversation').setActionVisibility((action) => !opensOnly(action, shownUrl));
  }

  function updateBrowserToolbarActions({ taskContext = false, recordingContext = false } = {}): void {
    const mayRecord =
      page.recording.getRecordingState().workflowRecordingAvailable &&
      !browser.snapshot().activeBrowserIncognito;
    const mayTeach = mayRecord && (taskContext || recordingContext);
    const isTaskPage = page.browser.taskOwnsBrowserDocument();
    feature('taskChatRecording').setTeachAvailable(mayTeach && isTaskPage);
    page.browser.updateMoreMenu({
      teachAvailable: mayTeach && !isTaskPage,
      recordCurrentAvailable: mayRecord,
    });
    page.browserEvents.tell('toolbarUpdated');
  }

  function enterCompactBrowserTaskMode({ instant = false } = {}): void {
    page.browser.setBrowserTaskContext(true);
    const taskId =
      taskTabs.ownerOfNative(browser.snapshot().activeBrowserViewId) || task.snapshot().currentTaskId;
    if (taskId && taskTabs.get(taskId))
      page.assistant.projectTaskBrowserComposer(taskId, {
        surfaceSyncDuration: instant ? 0 : LAYOUT_MOTION_MS,
      });
    page.browserEvents.tell('compactModeChanged');
    updateBrowserToolbarActions({ taskContext: true });
    page.browser.renderOpenBrowserPages();
    if (instant) {
      layOutSplit();
      return;
    }
    requestAnimationFrame(layOutSplit);
    page.schedulePageTimeout(() => page.browser.syncEmbeddedBrowserBounds(), BOUNDS_SETTLED_MS);
  }

  function layOutSplit(): void {
    page.browser.restoreBrowserSplitPreference();
    page.browser.syncBrowserResizeHandle();
    page.browser.syncEmbeddedBrowserBounds();
    page.taskView.resizeFollowupComposer();
  }

  function exitCompactBrowserTaskMode(): void {
    page.browser.setBrowserTaskContext(false);
    page.browserEvents.tell('compactModeChanged');
    page.browser.renderOpenBrowserPages();
    page.browser.syncBrowserResizeHandle();
    requestAnimationFrame(() => page.taskView.resizeFollowupComposer());
  }

  return {
    setBrowserPanelUrl,
    setBrowserPanelTitle,
    showDocument,
    showPageInChrome(shown, fallback = {}) {
      const listed = browser.listedPage(shown.id);
      const wanted = fallback.url ?? listed?.url;
      setBrowserIncognitoMode(shown.incognito ?? listed?.incognito ?? false);
      // A page that has only just been asked for an address is still blank.
      const url = shown.url && shown.url !== BLANK_URL ? shown.url : wanted || BLANK_URL;
      setBrowserPanelUrl(url, url === BLANK_URL ? fallback.title : shown.title || fallback.title);
      page.browser.updateBrowserNavigationState(shown);
    },
    setBrowserIncognitoMode,
    activeBrowserPageIsIncognito,
    syncBrowserSiteSettings,
    syncOpenAnswerActions,
    updateBrowserToolbarActions,
    enterCompactBrowserTaskMode,
    exitCompactBrowserTaskMode,
  };
}

/**
 * Follows the document of the page on screen. It can change while the address stays, as when a task takes over the page
 * of the selected tab.
 */
export function followWebsiteDocument(page: PageParts): void {
  let wasWebsite = showsWebsiteDocument(page);
  const stop = page.stores.workspace.subscribe(() => {
    if (showsWebsiteDocument(page) === wasWebsite) return;
    wasWebsite = !wasWebsite;
    page.browser.syncBrowserSiteSettings();
  });
  page.lifetime.add(stop);
}

/**
 * Writes addresses into the address box, but never over what the person is typing there. Whatever leads them to another
 * tab has taken the keyboard from the box before, with `addressFocus.release()`.
 */
function createAddressBox(page: PageParts): (address: string) => void {
  const { browser, view } = page.stores;
  const { typedAddresses } = browser.resources;
  let last = { address: '', tabId: '' };

  return (url) => {
    const address = writtenAddress(url);
    const box = view.browserAddress;
    if (!box) return;
    // A document on its way has a tab of its own: what was typed in the tab that is left stays there.
    const { browserSurface: surface } = page;
    const coming = surface.isPending({ documentKind: 'internal' }) ? surface.transition?.tabId : undefined;
    const tabId = coming ?? shownTabId(page);
    const { pendingAddressEntry } = browser.snapshot();
    const isInUse = box.ownerDocument.activeElement === box;
    const isTyping = isInUse && box.value !== last.address;
    // A new tab has no address of its own: what stands in the box by the time it is there has been typed for it.
    const isEntryPending =
      pendingAddressEntry !== null &&
      ((address === '' && pendingAddressEntry.pageId === tabId) ||
        page.browserSurface.isPending({ tabId: pendingAddressEntry.tabId, mode: 'native' }));
    const isSameTab = tabId === last.tabId;
    const hasMoved = isSameTab && address !== last.address;
    last = { address, tabId };
    // Who has gone on to a page by now has left the box with what stands in it.
    const staysAsTyped = isTyping && (isSameTab || address === '' || document.hasFocus());
    if (staysAsTyped && box.value && !page.browserSurface.isPending()) typedAddresses.set(tabId, box.value);
    if (isEntryPending || staysAsTyped) return;
    if (hasMoved) typedAddresses.delete(tabId);
    const text = typedAddresses.get(tabId) ?? address;
    // Writing the same text again would drop the selection.
    if (box.value === text) return;
    const isSelected = isInUse && box.selectionStart === 0 && box.selectionEnd === box.value.length;
    box.value = text;
    // What is typed next is to replace the address, also when the page has changed it by itself.
    if (isSelected) box.select();
  };
}

/**
 * The id under which an address that is being typed is kept. Home and the tasks, which have no page, go by their
 * address.
 */
export function shownTabId({ stores: { browser } }: PageParts): string {
  const { activeBrowserViewId, currentBrowserUrl } = browser.snapshot();
  return activeBrowserViewId ?? currentBrowserUrl;
}

/** The tab that is typed for: another one while it is on its way. */
export function tabInUse(page: PageParts): string {
  const { browserSurface: surface } = page;
  const coming = surface.isPending() ? surface.transition?.tabId : undefined;
  return coming ?? shownTabId(page);
}

function showsWebsiteDocument({ stores: { workspace } }: PageParts): boolean {
  return workspace.snapshot().browserDocumentOwner !== 'none';
}

function opensOnly(
  { action, permission, continuation, authorizationUrl, command }: MessageAction,
  url: string,
) {
  const doesMore = Boolean(action || permission || continuation || authorizationUrl);
  return !doesMore && sameBrowserDestination(urlFromOpenCommand(command), url);
}

function titleText(title: string | null | undefined): string {
  return title?.trim() || 'Browser';
}
