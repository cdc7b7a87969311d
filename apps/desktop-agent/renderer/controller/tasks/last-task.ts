import { LAST_WORKSPACE_TASK_KEY } from '../../page/preferences/preference-storage.ts';
import type { PageParts } from '../page-parts.ts';

export type LastTask = ReturnType<typeof createLastTask>;

/** The task that the next start opens: the one on screen, only for as long as its tab is selected. */
export function createLastTask({ stores: { taskTabs, workspace }, lifetime }: PageParts) {
  const { getUiPreference, setUiPreference } = window.OrvanPreferenceStorage;
  let shownTabId = workspace.snapshot().selectedTabId;
  /** What this window has stored. Another one may have replaced it since. */
  let selected = '';

  const read = () => getUiPreference(LAST_WORKSPACE_TASK_KEY)?.trim() ?? '';

  function select(taskId: string): void {
    selected = taskId;
    setUiPreference(LAST_WORKSPACE_TASK_KEY, taskId);
  }

  function forget(taskId: string): void {
    if (taskId && read() === taskId) setUiPreference(LAST_WORKSPACE_TASK_KEY, '');
  }

  function follow(tabId: string): void {
    if (!tabId || tabId === shownTabId) return;
    shownTabId = tabId;
    const tab = taskTabs.get(taskTabs.taskId(tabId));
    // One without a snapshot was never saved. A private one leaves no trace.
    if (tab?.snapshot && !tab.incognito) {
      select(tab.taskId);
      return;
    }
    forget(selected);
    selected = '';
  }

  const isShown = (taskId: string) => taskTabs.taskId(workspace.snapshot().selectedTabId) === taskId;

  lifetime.add(workspace.subscribe(({ selectedTabId }) => follow(selectedTabId)));

  return Object.freeze({
    read,
    select,
    forget,
    isShown,
    /**
     * Notes the task on screen as the last one. Others go on being saved when the person has turned to
     * another tab, or has closed their own.
     */
    selectIfShown(taskId: string): void {
      if (isShown(taskId)) select(taskId);
    },
  });
}
