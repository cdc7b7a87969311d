import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { PageChat } from '../../../../contracts/tabs/beside-tasks/operations.ts';
import type {
  TaskHistoryRestore,
  TaskRestorePage,
  TaskRestoreSources,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { normalizedHttpUrl } from '../../../../page/utilities/url-utils.ts';
import { registry } from '../../../core/registry.ts';
import { resultOf } from '../saving/history-copy.ts';
import { normalizeRestoredConversationHistory } from './restored-conversation.ts';

const HAND_OVER_MS = 320;

/** Opens a saved conversation about a website beside that website. */
export function createPageChatRestore(
  page: TaskRestorePage,
  { selectLastWorkspaceTask }: Pick<TaskRestoreSources, 'selectLastWorkspaceTask'>,
): TaskHistoryRestore['restorePageChatHistory'] {
  const { stores, browser, conversation, history, streaming } = page;
  const { task, workspace } = stores;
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
    const shown = stores.browser.snapshot().currentBrowserUrl;
    if (activePageId() && normalizedHttpUrl(shown) === normalizedHttpUrl(url)) return true;
    const options = { taskContext: false, taskRestoreEpoch: epoch, reuseExactUrl: true };
    if (!(await browser.openShortcutUrl(url, options)) || task.snapshot().taskRestoreEpoch !== epoch) {
      return false;
    }
    page.taskView.setPrimaryNavigation('');
    stores.browser.patch({ browserPanelVisible: true, directBrowseMode: true });
    return true;
  }

  function chatOf(entry: TaskTabSnapshot, taskId: string, url: string): PageChat {
    const saved = resultOf(entry);
    const result = saved ? page.resultFormat.normalizeUserFacingResult(saved) : {};
    const command = entry.command ?? '';
    const context = { kind: 'page_chat', url } as const;
    return {
      taskId,
      revision: Number(entry.revision) || 0,
      lastTurnId: entry.lastTurnId ?? '',
      command,
      result,
      status: statusOf(result),
      startedAt: entry.startedAt ?? '',
      privateSession: entry.privateSession === true,
      messages: normalizeRestoredConversationHistory(entry.messages, command, result, context, conversation),
    };
  }

  return async (entry, url, options = {}, epoch, execution) => {
    const isCurrent = () => task.snapshot().taskRestoreEpoch === epoch;
    if (!entry.id || !isCurrent()) return false;
    leaveWorkspace();
    if (!(await openPage(url, epoch))) return false;
    const pageId = activePageId();
    if (!pageId) return false;

    if (!entry.browserContext && !entry.privateSession) {
      const browserContext = { kind: 'page_chat', url } as const;
      await history.saveTaskHistory({ ...entry, browserContext }).catch(() => null);
      if (!isCurrent() || activePageId() !== pageId) return false;
    }
    const duration = options.instantTabSwitch ? 0 : HAND_OVER_MS;
    page.assistant.showPageChat(pageId, chatOf(entry, entry.id, url), { url, duration });
    if (!entry.privateSession) selectLastWorkspaceTask(entry.id);
    if (execution?.state === 'running') {
      const surface = { surface: 'page_chat', viewId: pageId, url } as const;
      streaming.resumeServiceExecution({ ...entry, id: entry.id }, execution, surface);
    }
    return true;
  };
}

function statusOf({ status, ok }: TaskResult): PageChat['status'] {
  if (status === 'needs_input') return 'needs_input';
  return ok ? 'completed' : 'blocked';
}
