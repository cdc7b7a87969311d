import type { BrowserWorkspace } from '../../../contracts/tabs/beside-tasks/operations.ts';
import { feature } from '../../feature.ts';
import { PAGE_CLASSES } from '../../navigation/home-screen.ts';
import type { PageParts } from '../../page-parts.ts';

const FINISHED = ['completed', 'needs_input', 'blocked', 'failed', 'cancelled', 'canceled'];

/** Moves the window between a task, a task beside its page, and a page of the user's own. */
export function createBrowserWorkspace(page: PageParts): BrowserWorkspace {
  const { browser, task, taskTabs, workspace, view } = page.stores;

  function prepareBrowserWorkspace({ taskContext = isTaskInView() } = {}): boolean {
    page.taskView.rememberViewportPosition();
    browser.beginEpoch('workspaceNavigationEpoch');
    if (!taskContext) leaveTaskPresentationForDirectBrowsing();
    page.navigation.closeFullPageWorkspaceSurfaces();
    view.app?.classList.remove('is-internal-home', ...PAGE_CLASSES);
    page.overlays.closeProfileMenu();
    page.taskView.setPrimaryNavigation('');
    if (taskContext) page.browser.enterCompactBrowserTaskMode();
    return taskContext;
  }

  function isTaskInView(): boolean {
    const isShown = page.browser.selectedTaskOwnsSurface();
    if (browser.isBrowserPanelVisible()) return isShown || page.browser.taskOwnsBrowserDocument();
    return isShown && !page.navigation.hasFullPageWorkspaceSurface();
  }

  function leaveTaskPresentationForDirectBrowsing(): void {
    const { currentTaskId: taskId } = task.snapshot();
    if (taskId) {
      task.suspendPresentation(taskId);
      if (page.browser.selectedTaskOwnsSurface()) retainIfFinished(taskId);
    }
    view.app?.classList.remove('is-task-transitioning', ...feature('taskExecution').presentationClasses);
    page.browser.exitCompactBrowserTaskMode();
  }

  function retainIfFinished(taskId: string): void {
    const snapshot = taskTabs.get(taskId)?.snapshot;
    if (!FINISHED.includes(String(snapshot?.result?.status))) return;
    const scrollTop = page.taskView.taskViewportScroller()?.scrollTop ?? 0;
    const presentation = task.presentation(taskId);
    browser.patch({ retainedTaskPresentation: { taskId, snapshot, scrollTop, presentation } });
  }

  async function closeBrowserToWorkspace(): Promise<boolean> {
    const isOfTask = workspace.snapshot().browserReturnSurface === 'task';
    if (!isOfTask || !page.browser.selectedTaskOwnsSurface()) return page.navigation.handleHomeNavigation();
    if (!(await page.browser.closeInAppBrowser({ retainBrowserChrome: true }))) return false;
    page.taskView.resetViewportPosition();
    return (await page.taskView.showHistoryTaskChrome(view.taskTitle?.textContent || 'Task')) ?? false;
  }

  function setBrowserTaskContext(enabled: boolean): void {
    const { selectedTabId, selectedTabDocumentKind: kind } = workspace.snapshot();
    // A switch that is under way must not take its page from the tab that is still on screen.
    if (!enabled && kind !== 'web') return;
    workspace.setBrowserDocumentOwner(enabled ? 'task' : 'direct', {
      returnSurface: enabled ? 'task' : 'home',
      tabId: selectedTabId || browser.snapshot().activeBrowserViewId || '',
    });
    if (enabled) page.browser.setBrowserDirectBrowse(true);
  }

  return {
    prepareBrowserWorkspace,
    leaveTaskPresentationForDirectBrowsing,
    closeBrowserToWorkspace,
    setBrowserTaskContext,
    canSwitchDirectBrowserTabInPlace() {
      const { selectedTabDocumentKind: kind, browserDocumentOwner: owner } = workspace.snapshot();
      return browser.isBrowserPanelVisible() && kind === 'web' && owner === 'direct';
    },
  };
}
