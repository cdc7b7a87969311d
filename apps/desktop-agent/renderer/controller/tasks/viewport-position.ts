import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';
import type { PageStores } from '../../contracts/page-stores.ts';
import { conversationPlace, AT_END as END_SEEN } from '../../page/utilities/conversation-place.ts';

const AT_END = 8;

/** Where the conversation is scrolled to, and where it was when the user left it. */
export function createViewportPosition({ workspace, taskTabs, task }: PageStores, lifetime: PageLifetime) {
  const scroller = document.querySelector('.main-surface');
  const composer = document.getElementById('command-form');
  if (scroller && composer) keepEndAbove(composer, scroller, lifetime);

  return Object.freeze({
    taskViewportScroller: () => scroller,
    rememberViewportPosition() {
      const { currentTaskId } = task.snapshot();
      const taskId =
        taskTabs.taskId(workspace.snapshot().selectedTabId) ||
        (workspace.presentation().taskOwnsBrowserDocument && currentTaskId);
      const tab = taskId && taskId === currentTaskId ? taskTabs.get(taskId) : undefined;
      // One that is hidden reports the top, which is not where the user was.
      if (tab && scroller?.clientHeight) tab.viewportScrollTop = conversationPlace(scroller);
    },
    /**
     * Changes something below the conversation, which neither covers its end nor moves who reads further up.
     */
    keepInView(change: () => void) {
      if (!scroller) return change();
      const { scrollTop, scrollHeight, clientHeight } = scroller;
      const isAtEnd = scrollHeight - clientHeight - scrollTop < AT_END;
      change();
      if (isAtEnd) scroller.scrollTop = scroller.scrollHeight;
      // Otherwise the engine holds what is read in its place. To scroll, even to the same place, would stop it.
      else if (scroller.scrollTop < scrollTop) scroller.scrollTop = scrollTop;
    },
    resetViewportPosition() {
      window.scrollTo(0, 0);
      document.documentElement.scrollLeft = 0;
      document.body.scrollLeft = 0;
      if (scroller) scroller.scrollTop = 0;
    },
  });
}

/**
 * Keeps the end of a conversation in sight. A queued message, a file or a further line makes the composer higher.
 * Whoever saw the end still sees it then, and finds it when they come back to the task.
 */
function keepEndAbove(composer: HTMLElement, scroller: Element, lifetime: PageLifetime): void {
  let height = composer.offsetHeight;
  const observer = new ResizeObserver(() => {
    const grown = composer.offsetHeight - height;
    const wasHidden = height === 0;
    height = composer.offsetHeight;
    if (wasHidden || grown <= 0) return;
    const { scrollTop, clientHeight, scrollHeight } = scroller;
    const before = conversationPlace({ scrollTop, clientHeight, scrollHeight: scrollHeight - grown });
    if (before === END_SEEN) scroller.scrollTop = scrollHeight;
  });
  lifetime.observe(observer, composer);
}
