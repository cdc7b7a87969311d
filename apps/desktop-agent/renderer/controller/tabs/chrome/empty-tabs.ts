import type { PageParts } from '../../page-parts.ts';
import { insertTabAt } from './tab-order.ts';

/** What a person begins in an empty tab, such as a task or Preferences, takes its place: the empty one closes. */
export function replaceEmptyTabs({ stores, browser, browserEvents, askSession, lifetime }: PageParts): void {
  const { workspace, taskTabs, browser: pages } = stores;
  let emptyId = '';
  /** The tabs that stood beside it when it was chosen. Whoever turns to one of them wants to come back. */
  let others: readonly string[] = [];

  const isEmpty = (id: string) => {
    const listed = pages.listedPage(id);
    const isFree = !listed?.taskOwnerId && !taskTabs.ownerOfNative(id);
    // What is still being written in its address box, or beside it, would be lost with it.
    const isUsed = pages.resources.typedAddresses.has(id) || askSession.isWrittenBeside(id);
    return pages.isBlank(id) && !listed?.openerId && isFree && !isUsed;
  };

  function follow(): void {
    const { selectedTabId, pendingTabId } = workspace.snapshot();
    if (!selectedTabId || selectedTabId === emptyId || pendingTabId) return;
    if (isEmpty(selectedTabId)) {
      emptyId = selectedTabId;
      others = pages.snapshot().browserTabOrder;
      return;
    }
    // The page of the empty tab may still be the one that the window counts on.
    if (!emptyId || pages.snapshot().activeBrowserViewId === emptyId) return;
    const leftId = emptyId;
    emptyId = '';
    if (!others.includes(selectedTabId) && isEmpty(leftId)) void replace(leftId, selectedTabId);
  }

  async function replace(leftId: string, tabId: string): Promise<void> {
    const { browserTabOrder: order } = pages.snapshot();
    if (order.includes(leftId))
      pages.patch({ browserTabOrder: insertTabAt(order, tabId, order.indexOf(leftId)) });
    await close(leftId);
  }

  async function close(leftId: string): Promise<void> {
    // Until the host answers it is still listed, and would serve as the next new tab.
    const { closingBrowserTabIds: closing } = pages.resources;
    closing.add(leftId);
    const answer = await window.orvanBrowser?.closePage?.(leftId).catch(() => undefined);
    closing.delete(leftId);
    if (!answer?.ok) return;
    pages.forgetPage(leftId);
    workspace.forgetTab(leftId);
    browser.renderOpenBrowserPages(answer.pages);
  }

  lifetime.add(workspace.subscribe(follow));
  lifetime.add(pages.subscribe(follow));
  // A document that was open already stays where it stands.
  browserEvents.on('documentOpened', (leftId) => void (isEmpty(leftId) && close(leftId)));
}
