import type {
  TaskHistoryRestore,
  TaskRestorePage,
  TaskRestoreSources,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import { createTaskLoader } from './load-task.ts';
import { recoverJobSearch } from './recover-job-search.ts';
import { createPageChatRestore } from './restore-page-chat.ts';
import { createWorkspaceRestore } from './restore-workspace.ts';

/** Brings saved tasks back on screen. Of several that are asked for, the last one is shown. */
export function createTaskHistoryRestore(
  page: TaskRestorePage,
  sources: TaskRestoreSources,
): TaskHistoryRestore {
  const load = createTaskLoader(page, sources);
  const { restoreWorkspace, openResultPage } = createWorkspaceRestore(page, sources);
  const restorePageChatHistory = createPageChatRestore(page, sources);

  return Object.freeze({
    restorePageChatHistory,
    restoreBrowserForTaskResult: openResultPage,
    async restoreTaskHistorySnapshot(taskId, options = {}, epoch) {
      const isCurrent = () => page.stores.task.snapshot().taskRestoreEpoch === epoch;
      const found = await load(taskId, isCurrent);
      const loaded = found && (await recoverJobSearch(page, found));
      if (!loaded || !isCurrent()) return false;
      const { entry, pageContext } = loaded;
      if (pageContext?.kind !== 'page_chat' || options.forceTaskWorkspace) {
        return restoreWorkspace(loaded, options, isCurrent);
      }
      const isRestored = await restorePageChatHistory(entry, pageContext.url, options, epoch);
      if (isRestored) options.onSurfaceRestored?.('page_chat');
      return isRestored;
    },
  } satisfies TaskHistoryRestore);
}
