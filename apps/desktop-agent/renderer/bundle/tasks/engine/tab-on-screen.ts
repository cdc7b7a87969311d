import type { BrowserPageSessionState } from '../../../contracts/tabs/pages/browser-page-session.ts';

/** Gives what tells whether the person has turned to another tab since. A task that begins leaves them there. */
export function watchTabOnScreen(browser: BrowserPageSessionState): () => boolean {
  const before = browser.snapshot();
  return () => {
    const { activeBrowserViewId: pageId, pendingAddressEntry: newTab } = browser.snapshot();
    if (newTab) return newTab !== before.pendingAddressEntry;
    // The tab from which the task was sent may have got its page only now.
    return (
      pageId !== null && ![before.activeBrowserViewId, before.pendingAddressEntry?.pageId].includes(pageId)
    );
  };
}
