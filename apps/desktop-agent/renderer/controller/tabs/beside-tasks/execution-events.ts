// The host tells which page an agent works on. That page is the task's own, and stands beside its conversation.
import type { BrowserExecutionMessage } from '#shared/browser/contract.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createSequence } from '#shared/sequence.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { CommittedPage } from '../../../contracts/tabs/pages/surface.ts';
import type { PageParts } from '../../page-parts.ts';
import { activatePage, enterBrowser, surfaceFor } from '../pages/page-steps.ts';

const UNTITLED = 'Browser execution';

export function listenForExecutions(page: PageParts): void {
  // One after the other: a step that follows at once must find the page that the first has brought.
  const inTurn = createSequence();
  const stop = window.orvanBrowser?.onExecution?.((event) => {
    if (!isOfLatestTurn(page, event)) return;
    if (event.progress && isOnScreen(page, event)) page.streaming.renderLiveExecutionProgress(event.progress);
    if (isWebUrl(event.url)) inTurn(() => followExecution(page, event)).catch(reportError);
  });
  if (stop) page.lifetime.add(stop);
}

/** Whether the event is of the latest turn of a task that this window has. */
function isOfLatestTurn({ stores }: PageParts, { id, taskId, turnId }: BrowserExecutionMessage): boolean {
  const tab = stores.taskTabs.get(taskId);
  return Boolean(id && turnId) && tab?.detached !== true && tab?.snapshot?.lastTurnId === turnId;
}

/** Whether the user looks at the task, and isn't just leaving. */
function isOnScreen(page: PageParts, { taskId }: BrowserExecutionMessage): boolean {
  if (taskId !== page.stores.task.snapshot().currentTaskId) return false;
  return page.browser.selectedTaskStays() && !page.navigation.hasFullPageWorkspaceSurface();
}

async function followExecution(page: PageParts, event: BrowserExecutionMessage): Promise<void> {
  const { browser, taskTabs } = page.stores;
  if (!isOfLatestTurn(page, event)) return;
  // A tab of the person's stays theirs while they look elsewhere, or at that very tab.
  if (!isOnScreen(page, event) && browser.listedPage(event.id)) return;
  makeWayForExecution(page, event);
  // A page that the agent has made was made in the Space on screen, which the person may have changed since they asked.
  const spaceId = browser.listedPage(event.id) ? undefined : taskTabs.get(event.taskId)?.spaceId;
  const { state } = await taskTabs.resolveExecutionPage(event.taskId, event, {
    promote: async (request) =>
      window.orvanBrowser
        ?.open?.({ ...request, spaceId, activate: false, bounds: page.browser.browserContentBounds() })
        .catch(() => null),
  });
  if (!state || !isWebUrl(state.url)) return;
  if (!isOnScreen(page, event)) return void taskTabs.bindBrowserContext(event.taskId, state.id, state.url);
  // The page on screen tells of its address and title itself, and a card in its place stays.
  const isShown = browser.isPageShown(state.id) && page.browser.taskOwnsBrowserDocument();
  if (!isShown) await showBesideTask(page, event, state);
}

/**
 * Has a task show the page in which it works, where nothing is left of its own. A task keeps the page that it
 * has, even while it works in another. After a restart there may be only the offer to load a form's answer
 * without the form: then the page in which the task works is worth more.
 */
function makeWayForExecution(
  { stores: { browser, taskTabs } }: PageParts,
  event: BrowserExecutionMessage,
): void {
  const own = taskTabs.nativeIdFor(event.taskId);
  if (own && own !== event.id && browser.listedPage(own)?.loadState?.phase === 'form-answer')
    taskTabs.unbindNative(own);
}

async function showBesideTask(
  page: PageParts,
  event: BrowserExecutionMessage,
  state: CommittedPage & { readonly url: string },
): Promise<void> {
  const { browserSurface: surface } = page;
  const transition = await surface.begin(surfaceFor(event.taskId, state.id));
  if (!transition) return;
  if (!isOnScreen(page, event)) return void (await surface.cancel(transition));

  page.browser.clearEmbeddedBrowserError();
  enterBrowser(page, { taskContext: true });
  page.overlays.closeToolbarPopovers();
  activatePage(page, state.id, true);
  page.stores.taskTabs.bindBrowserContext(event.taskId, state.id, state.url);
  page.browser.showPageInChrome(state, { title: UNTITLED });
  page.assistant.updateAssistantDockVisibility();

  try {
    // Whoever is typing a follow-up goes on typing.
    const shown = await surface.commitNative(transition, state.id, { focus: false });
    if (!shown) return;
    page.browser.showPageInChrome(shown, { url: state.url, title: UNTITLED });
    page.browser.setBrowserLoading(shown.loading ?? false);
    page.browser.scheduleBrowserSurfaceSync();
    void page.browser.refreshOpenBrowserPages();
  } catch (failure) {
    await surface.cancel(transition);
    if (page.browserPresentation.isCurrent(transition.epoch))
      page.browser.showEmbeddedBrowserError(state.url, errorMessage(failure));
  }
}
