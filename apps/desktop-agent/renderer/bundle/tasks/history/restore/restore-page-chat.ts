/*
 * Brings back a saved chat next to its web page: it leaves the workspace task, finds or opens a
 * page at the address, marks the saved entry as a page chat and then shows the chat there. The
 * task store's taskRestoreEpoch ties the steps together. It is compared again after the waits for
 * opening and saving, and a restore that no longer matches it ends with false.
 */
import type {
  TaskHistoryRestore,
  TaskRestorePage,
  TaskRestoreSources,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import { normalizedHttpUrl } from '../../../../page/utilities/url-utils.ts';
import { registry } from '../../../core/registry.ts';

const HAND_OVER_MS = 320;

/** Opens a saved conversation about a website beside that website. */
export function createPageChatRestore(
  page: TaskRestorePage,
  { selectLastWorkspaceTask }: Pick<TaskRestoreSources, 'selectLastWorkspaceTask'>,
): TaskHistoryRestore['restorePageChatHistory'] {
  const { stores, browser, history } = page;
  const { task, taskTabs, workspace } = stores;
  const activePageId = () => stores.browser.snapshot().activeBrowserViewId;

  function leaveWorkspace(): void {
    task.patch({ sessionEpoch: task.snapshot().sessionEpoch + 1 });
    registry.getFeature('agentPreferences')?.clear();
    page.taskLifecycle.clearTaskInteractions();
    page.overlays.closeTaskHistory();
    workspace.setTaskSwitcherCollapsed(true);
    page.taskView.closeHistoryTaskChrome();
  }

  async function openPage(url: string, epoch: number): Promise<boolean> {
    const { currentBrowserUrl: shown, openBrowserPageState: pages } = stores.browser.snapshot();
    const isAtUrl = (address: string) => normalizedHttpUrl(address) === normalizedHttpUrl(url);
    // Beside such a page stands its task.
    const isOfTask = (id: string | null) => taskTabs.ownerOfNative(id) !== '';
    // A page already on screen at this address is kept as it is, unless a task owns it.
    if (activePageId() && isAtUrl(shown) && !isOfTask(activePageId())) return true;
    // One task-owned page at this address is enough to turn reuseExisting off, even if another
    // there is free.
    const isTaken = pages.some((one) => isAtUrl(one.url) && isOfTask(one.id));
    const options = {
      taskContext: false,
      taskRestoreEpoch: epoch,
      reuseExactUrl: true,
      reuseExisting: !isTaken,
    };
    if (!(await browser.openShortcutUrl(url, options)) || task.snapshot().taskRestoreEpoch !== epoch) {
      return false;
    }
    page.taskView.setPrimaryNavigation('');
    stores.browser.patch({ browserPanelVisible: true, directBrowseMode: true });
    return true;
  }

  return async (entry, url, options = {}, epoch) => {
    const isCurrent = () => task.snapshot().taskRestoreEpoch === epoch;
    if (!entry.id || !isCurrent()) return false;
    leaveWorkspace();
    // Noted before openPage, or a page opened just now would count as wasOpen below.
    const { openBrowserPageState: pagesBefore } = stores.browser.snapshot();
    if (!(await openPage(url, epoch))) return false;
    const pageId = activePageId();
    if (!pageId) return false;

    // A context saved earlier is kept, and a private chat is not written here. A failed save
    // doesn't stop the chat from showing.
    if (!entry.browserContext && !entry.privateSession) {
      const browserContext = { kind: 'page_chat', url } as const;
      await history.saveTaskHistory({ ...entry, browserContext }).catch(() => null);
      // During the save another page may have come to the front, and pageId would no longer be the
      // one in view.
      if (!isCurrent() || activePageId() !== pageId) return false;
    }
    const duration = options.instantTabSwitch ? 0 : HAND_OVER_MS;
    const wasOpen = pagesBefore.some(({ id }) => id === pageId);
    page.assistant.showPageChat(pageId, { ...entry, id: entry.id }, { url, duration, wasOpen });
    if (!entry.privateSession) selectLastWorkspaceTask(entry.id);
    return true;
  };
}
