import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';

/** Gives what tells whether the person has turned to another tab since. A task that begins leaves them there. */
export function watchTabOnScreen({
  browserSessionState: browser,
  workspaceState: workspace,
}: Pick<TaskExecutionCollaborators, 'browserSessionState' | 'workspaceState'>): () => boolean {
  const before = browser.snapshot();
  const { pendingTabId, selectedTabId } = workspace.snapshot();
  return () => {
    // A tab that was chosen takes a while to be shown.
    const { pendingTabId: nextTabId } = workspace.snapshot();
    if (!['', pendingTabId, selectedTabId].includes(nextTabId)) return true;
    const { activeBrowserViewId: pageId, pendingAddressEntry: newTab } = browser.snapshot();
    if (newTab) return newTab !== before.pendingAddressEntry;
    // The tab from which the task was sent may have got its page only now.
    return (
      pageId !== null && ![before.activeBrowserViewId, before.pendingAddressEntry?.pageId].includes(pageId)
    );
  };
}
