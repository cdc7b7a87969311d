// Brings a task's tab on screen: as it was left when it is still the current task, else from its history.
import { membersOf } from '#shared/checks.ts';
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import type { HostPage, TaskTabRecord } from '../../../contracts/globals/task-tabs.ts';
import type { TabActivationOptions } from '../../../contracts/tabs/pages/operations.ts';
import type { SurfaceTransition } from '../../../contracts/tabs/pages/surface.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { AT_END } from '../../../page/utilities/conversation-place.ts';
import { isFocusLost } from '../../../page/utilities/is-focus-lost.ts';
import { normalizedHttpUrl } from '../../../page/utilities/url-utils.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { hasPendingTurn } from '../../tasks/contract.ts';
import { abandonTaskRestores, returnToField, surfaceFor } from './page-steps.ts';

/** Brings a task's tab on screen. False when it failed, or something newer took its place. */
export async function activateTask(
  page: PageParts,
  taskId: string,
  options: TabActivationOptions,
): Promise<boolean> {
  const { browser, task, taskTabs, workspace } = page.stores;
  const known = taskTabs.get(taskId);
  const tab = known ?? taskTabs.open(taskId, 'Task', { spaceId: workspace.snapshot().activeSpaceId });
  if (!tab) return false;
  Object.assign(tab, { detached: false, minimized: false });
  const isWanted = browser.beginEpoch('workspaceNavigationEpoch');
  // Whoever presses the tab of the task on screen goes on at once, also while it is read anew.
  if (options.focusPage !== false && task.snapshot().currentTaskId === taskId) goOnInTask(page);

  const retained = browser.snapshot().retainedTaskPresentation;
  const isHeld = known !== undefined && !tab.restoreFailed && task.snapshot().currentTaskId === taskId;
  const isRetained =
    retained?.taskId === taskId && retained.snapshot === tab.snapshot && tab.browserContext?.kind !== 'task';
  const isUnsaved = !tab.snapshot && !options.forceHistoryRestore && !options.historyEntry;
  const isShown =
    isHeld && (isRetained || isUnsaved)
      ? await showHeldTask(page, tab, isRetained ? retained.scrollTop : 0)
      : await restoreTask(page, tab, options, isWanted);

  // Another task was chosen before this one was there: its tab would have neither name nor content.
  if (!known && !isWanted() && !taskTabs.get(taskId)?.snapshot) {
    taskTabs.close(taskId);
    page.browser.renderOpenBrowserPages();
  }
  const isOnScreen = isShown && task.snapshot().currentTaskId === taskId;
  // The list of to-dos may have covered this very task, or what tells that it is gone.
  if (isOnScreen || isWanted()) uncover(page, tab);
  if (isOnScreen) {
    if (options.focusPage !== false) goOnInTask(page);
    page.taskLifecycle.drainQueuedFollowUps(taskId);
    void feature('agentDocument').activate(taskId);
  }
  return isShown;
}

function uncover(page: PageParts, tab: TaskTabRecord): void {
  const wasCovered = page.navigation.hasFullPageWorkspaceSurface();
  page.navigation.closeFullPageWorkspaceSurfaces();
  if (wasCovered) takeToPlace(page, tab);
}

/** Scrolls the conversation to where it was left. What was hidden could not be scrolled. */
function takeToPlace(
  { conversation, taskView }: PageParts,
  { viewportScrollTop: place = AT_END }: TaskTabRecord,
): void {
  if (place === AT_END) conversation.settleCompletedConversationViewport(true);
  else taskView.taskViewportScroller()?.scrollTo({ top: place });
}

/**
 * Gives the task's field the keyboard. What people type after they have pressed a task's tab, or came from
 * the list of to-dos, is the next message.
 */
function goOnInTask({ keyboard, taskView }: PageParts): void {
  const isLeft = isFocusLost(document) || document.activeElement?.matches('.browser-tab-open, #todo-queue *');
  if (isLeft && !keyboard.showsWebPage()) taskView.goOnTyping();
}

/** Shows a task whose conversation is still drawn, behind the browser. */
async function showHeldTask(page: PageParts, tab: TaskTabRecord, scrollTop: number): Promise<boolean> {
  const { browser, task, workspace } = page.stores;
  const { taskId } = tab;
  abandonTaskRestores(page);
  browser.patch({ retainedTaskPresentation: null });
  void page.browser.closeInAppBrowser({ retainBrowserChrome: true });
  task.resumePresentation(taskId);
  page.taskView.setTaskPresentation(task.presentation(taskId));
  const shown = page.taskView.showHistoryTaskChrome(titleOnScreen(page));
  const brief = membersOf(tab.snapshot?.result?.execution ?? task.snapshot().currentExecution).agentBrief;
  if (brief) feature('agentPreferences').render(brief);
  page.taskLifecycle.renderInlineTaskApproval(taskId);
  resumeInteractions(page, tab);

  await shown;
  if (task.snapshot().currentTaskId !== taskId || workspace.snapshot().selectedTabId !== tab.id) return false;
  page.taskView.taskViewportScroller()?.scrollTo({ top: tab.viewportScrollTop ?? scrollTop });
  return true;
}

/**
 * Shows again what the task asks, offers and waits for. It was taken off the screen when the person turned to
 * a page.
 */
function resumeInteractions(page: PageParts, { taskId, snapshot }: TaskTabRecord): void {
  const questions = feature('taskInput');
  questions.activate(taskId);
  page.taskView.syncTaskInputPresentation(questions.describe(taskId)?.options);
  const { jobSearchState } = page.stores.task.snapshot().currentExecution ?? {};
  if (jobSearchState) page.taskView.renderJobSearchChat(jobSearchState);
  const result = snapshot?.result as TaskResult | null | undefined;
  // A turn that runs here asks for what its automation needs, and goes on with it.
  if (!result || hasPendingTurn(page, taskId)) return;
  void page.taskWorkflowRecovery.restorePendingWorkflowApproval(result, taskId);
  void page.taskWorkflowRecovery.restoreJiraWorkflowRun(result, taskId);
}

async function restoreTask(
  page: PageParts,
  tab: TaskTabRecord,
  options: TabActivationOptions,
  isWanted: () => boolean,
): Promise<boolean> {
  const { keyboard } = page;
  const { browser, task, taskTabs } = page.stores;
  const { taskId } = tab;
  const isLatest = browser.watchEpoch('tabCloseEpoch');
  const ownPage = await findOwnPage(page, tab);
  if (!isWanted() || !isLatest()) return false;

  const leftPageId = browser.snapshot().activeBrowserViewId;
  const transition = ownPage ? await standBeside(page, tab, ownPage) : null;
  if (ownPage && !transition) return false;
  if (!ownPage && options.forceHistoryRestore) {
    task.patch({ currentTaskId: taskId });
    void page.taskView.showHistoryTaskChrome(tab.title);
  }

  try {
    let isPageChat = options.pageChatOnly === true;
    const isRestored = await page.history.restoreTaskHistory(taskId, {
      taskTab: !options.replaceCurrentTask,
      preserveBrowser: ownPage !== undefined,
      compactBrowser: ownPage !== undefined,
      instantTabSwitch: true,
      deferFollowUpsUntilTabReady: true,
      leavesKeyboard:
        options.focusPage === false ||
        keyboard.isInAddress(taskTabs.url(taskId)) ||
        (ownPage && keyboard.fieldBeside(ownPage.id)) !== undefined,
      onSurfaceRestored() {
        isPageChat = true;
      },
    });
    if (!isRestored) {
      const isStranded = transition && page.browserSurface.isCurrent(transition);
      if (isStranded) browser.patch({ activeBrowserViewId: leftPageId });
      return false;
    }
    if (isPageChat) {
      dropTaskTab(page, taskId);
      const { activeBrowserViewId: pageId } = browser.snapshot();
      const { field } = page.askPanel;
      if (options.focusPage !== false && pageId && field) await returnToField(page, pageId, field);
      return true;
    }
    const restored = taskTabs.get(taskId);
    if (!restored) return false;
    restored.restoreFailed = false;
    page.browser.renderOpenBrowserPages();
    // Without a page of its own, the restore has put the task on screen itself.
    if (ownPage && transition) {
      // In a new window nothing is on screen before the page is.
      const wasHidden = !page.taskView.taskViewportScroller()?.clientHeight;
      const isShown = await showOwnPage(page, transition, restored.nativeId ?? ownPage.id, options);
      if (isShown && wasHidden) takeToPlace(page, restored);
      return isShown;
    }
    if (isWanted() && isLatest() && !page.stores.workspace.snapshot().historyTaskChromeOpen)
      await page.taskView.showHistoryTaskChrome(titleOnScreen(page));
    return true;
  } finally {
    if (transition && !transition.settled) await page.browserSurface.cancel(transition);
  }
}

/** The page that the task had. The host's last list may be older than that page. */
async function findOwnPage(page: PageParts, tab: TaskTabRecord): Promise<HostPage | undefined> {
  const { browser, taskTabs } = page.stores;
  const url = contextUrlOf(tab);
  const findIn = (pages: readonly HostPage[]) => {
    const found = taskTabs.restorableNativePage(tab.taskId, pages);
    return found && (found.url === BLANK_URL || isWebUrl(found.url ?? '')) ? found : undefined;
  };
  const listed = findIn(browser.snapshot().openBrowserPageState);
  if (listed || !(url || tab.nativeId)) return listed;
  const fresh = await window.orvanBrowser?.listPages?.().catch(() => null);
  return findIn(fresh?.pages ?? []);
}

/** Lays the window out for the task beside its page, which comes on screen once the task is there. */
async function standBeside(page: PageParts, tab: TaskTabRecord, ownPage: HostPage) {
  const { browser, taskTabs } = page.stores;
  taskTabs.bindBrowserContext(tab.taskId, ownPage.id, normalizedHttpUrl(ownPage.url) || contextUrlOf(tab));
  const transition = await page.browserSurface.begin(surfaceFor(tab.taskId, ownPage.id));
  if (!transition) return null;
  page.browser.clearEmbeddedBrowserError();
  page.navigation.closeFullPageWorkspaceSurfaces();
  page.assistant.activateTaskConversationView(ownPage.id);
  browser.patch({ activeBrowserViewId: ownPage.id });
  page.browser.enterCompactBrowserTaskMode({ instant: true });
  page.browser.setBrowserWorkspaceVisible(true);
  return transition;
}

async function showOwnPage(
  page: PageParts,
  transition: SurfaceTransition,
  pageId: string,
  { focusPage }: TabActivationOptions,
): Promise<boolean> {
  const field = focusPage === false ? undefined : page.keyboard.fieldBeside(pageId);
  const focus = focusPage !== false && !field;
  const shown = await page.browserSurface.commitNative(transition, pageId, { focus });
  if (!shown) return false;
  page.stores.browser.patch({ activeBrowserViewId: shown.id });
  page.browser.showPageInChrome(shown);
  page.browser.setBrowserLoading(shown.loading ?? false);
  page.browser.scheduleBrowserSurfaceSync(0, { replaceDeadline: true });
  page.browser.showPageTrouble(shown);
  if (field) await returnToField(page, pageId, field);
  return true;
}

/** Takes away the tab of a conversation about a website: it goes on beside that page. */
function dropTaskTab(page: PageParts, taskId: string): void {
  page.stores.taskTabs.close(taskId);
  page.stores.task.deletePresentation(taskId);
  page.browser.renderOpenBrowserPages();
  page.assistant.syncBrowserComposerOverlay();
}

function contextUrlOf(tab: TaskTabRecord): string {
  return normalizedHttpUrl((tab.browserContext ?? tab.snapshot?.browserContext)?.url);
}

function titleOnScreen({ stores: { view } }: PageParts): string {
  return view.taskTitle?.textContent || 'Task';
}
