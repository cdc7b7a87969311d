import type { PageOwnership } from '../../../contracts/tabs/beside-tasks/operations.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

/** Which task a page belongs to: that task comes on screen with the page, and leaves with it. */
export function createPageOwnership(page: PageParts): PageOwnership {
  const { task, taskTabs, browser, workspace } = page.stores;
  const restores = new Map<string, Promise<boolean>>();

  const browserConversationOwner: PageOwnership['browserConversationOwner'] = (
    pageId,
    pages = browser.snapshot().openBrowserPageState,
  ) => {
    const taskId =
      taskTabs.resolveTaskId(pageId) || pages.find(({ id }) => id === pageId)?.taskOwnerId?.trim();
    return taskId ? { kind: 'task', id: taskId } : { kind: 'page', id: pageId };
  };

  function isOfCurrentTask(pageId: string | null): boolean {
    const owner = pageId ? browserConversationOwner(pageId) : null;
    return owner?.kind === 'task' && owner.id === task.snapshot().currentTaskId;
  }

  /** The conversation on screen is this task's, and has not been left since. */
  const isDrawn = (taskId: string) =>
    task.snapshot().currentTaskId === taskId && !task.isPresentationSuspended(taskId);

  const detachWorkspaceTaskForBrowserSwitch: PageOwnership['detachWorkspaceTaskForBrowserSwitch'] = (
    _leftPageId,
    enteredPageId,
    options = {},
  ) => {
    const { currentTaskId: taskId, sessionEpoch, taskRestoreEpoch } = task.snapshot();
    if (!taskId || !page.browser.selectedTaskOwnsSurface() || isOfCurrentTask(enteredPageId)) return;
    const isOwnRestore = options.taskRestoreEpoch === taskRestoreEpoch;
    task.patch({
      sessionEpoch: sessionEpoch + 1,
      taskRestoreEpoch: taskRestoreEpoch + (isOwnRestore ? 0 : 1),
    });
    feature('taskInput').deactivate(taskId);
    page.taskLifecycle.deactivateTaskInteractionSurface(taskId);
    page.taskLifecycle.clearTaskInteractions({ taskId, preserveTaskInteractions: true });
    page.browser.leaveTaskPresentationForDirectBrowsing();
  };

  async function restoreWorkspaceTaskForBrowserView(pageId: string): Promise<boolean> {
    const { kind, id: taskId } = browserConversationOwner(pageId);
    if (kind !== 'task' || isDrawn(taskId)) return false;
    const restore =
      restores.get(taskId) ??
      page.history
        .restoreTaskHistory(taskId, { preserveBrowser: true, compactBrowser: true, taskTab: true })
        .finally(() => restores.delete(taskId));
    restores.set(taskId, restore);
    return restore;
  }

  function isDefaultHomeSurface(): boolean {
    const { primaryNavigation, selectedTabDocumentKind: kind } = workspace.snapshot();
    const isHome = kind === 'home' || (!kind && !task.snapshot().currentTaskId);
    return primaryNavigation === 'home' && isHome && !page.navigation.hasFullPageWorkspaceSurface();
  }

  return {
    browserConversationOwner,
    detachWorkspaceTaskForBrowserSwitch,
    restoreWorkspaceTaskForBrowserView,
    isDefaultHomeSurface,
    taskConversationIsProjected: (taskId, pageId) => isDrawn(taskId) && browser.isPageShown(pageId),
    currentTaskBelongsToBrowserView: () => isOfCurrentTask(browser.snapshot().activeBrowserViewId),
    isNewTaskComposerSurface: () => isDefaultHomeSurface() || task.snapshot().draftOpen,
    hasDirtySessionForHomeReturn: () => Boolean(task.snapshot().currentTaskId) || task.snapshot().draftOpen,
  };
}
