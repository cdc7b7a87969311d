import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import type { PageStores } from '../../../contracts/page-stores.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { resultHasMeaningfulProof } from '../../../page/results/result-policy.ts';

/** Whether a finished task gives back the page it borrowed: when the page proves nothing of the answer. */
export function shouldReturnCompletedTaskToWorkspace(
  result: TaskResult,
  { browser, workspace, taskTabs, task }: Pick<PageStores, 'browser' | 'workspace' | 'taskTabs' | 'task'>,
  belongsToPage: boolean,
): boolean {
  const isCompleted =
    result.status === 'completed' || (result.ok === true && result.status !== 'needs_input');
  if (isUserStoppedResult(result) || !isCompleted || result.execution?.needsLogin) return false;
  if (!browser.isBrowserPanelVisible() || !workspace.presentation().taskOwnsBrowserDocument) return false;

  const { currentTaskId } = task.snapshot();
  const ownsPage = taskTabs.ownerOfNative(browser.snapshot().activeBrowserViewId) === currentTaskId;
  const isShownByPage = result.execution?.presentation !== 'inline' && resultHasMeaningfulProof(result);
  return belongsToPage && !ownsPage && !isShownByPage;
}
