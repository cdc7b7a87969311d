import type { PageStores } from '../../contracts/page-stores.ts';
import { conversationPlace } from '../../page/utilities/conversation-place.ts';

/** Where the conversation is scrolled to, and where it was when the user left it. */
export function createViewportPosition({ workspace, tabs, task }: PageStores) {
  const mainSurface = document.querySelector('.main-surface');

  function taskViewportScroller(): Element | null {
    const panel = document.querySelector('.agent-workspace-chat > .workbench > .conversation-panel');
    const scrolls = panel && ['auto', 'scroll'].includes(getComputedStyle(panel).overflowY);
    return scrolls ? panel : mainSurface;
  }

  return Object.freeze({
    taskViewportScroller,
    rememberViewportPosition() {
      const { currentTaskId } = task.snapshot();
      const taskId =
        tabs.taskId(workspace.snapshot().selectedTabId) ||
        (workspace.presentation().taskOwnsBrowserDocument && currentTaskId);
      const tab = taskId && taskId === currentTaskId ? tabs.get(taskId) : undefined;
      const scroller = taskViewportScroller();
      // One that is hidden reports the top, which is not where the user was.
      if (tab && scroller?.clientHeight) tab.viewportScrollTop = conversationPlace(scroller);
    },
    resetViewportPosition() {
      window.scrollTo(0, 0);
      document.documentElement.scrollLeft = 0;
      document.body.scrollLeft = 0;
      for (const scroller of new Set([mainSurface, taskViewportScroller()]))
        if (scroller) scroller.scrollTop = 0;
    },
  });
}
