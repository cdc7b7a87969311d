import { type PageListEntry, spaceOfPage } from '#shared/tabs/pages.ts';
import type { PageStores } from '../../../contracts/page-stores.ts';
import type { createKeptTaskTabs } from './kept-task-tabs.ts';

type KeptTaskTabs = ReturnType<typeof createKeptTaskTabs>;

/** The order of the tabs in each Space. That of the one on screen stands in the browser's store, the others here. */
export function createSpaceOrders({ browser, workspace }: PageStores, keptTasks: KeptTaskTabs) {
  const others = new Map<string | null, readonly string[]>();
  let { activeSpaceId: shownSpaceId } = workspace.snapshot();

  const pagesIn = (spaceId: string | null, pages: readonly PageListEntry[]) =>
    pages
      .filter((one) => !one.minimized && (one.incognito || spaceOfPage(one) === spaceId))
      .map(({ id }) => id);

  /** The order of the host, with the tasks from before at their places. */
  const firstOrderOf = (spaceId: string | null, pages: readonly PageListEntry[]) =>
    keptTasks.putAmong(pagesIn(spaceId, pages), spaceId);

  return Object.freeze({
    /** The order of the Space on screen, which may be another one than at the last call. */
    current(pages: readonly PageListEntry[]): readonly string[] {
      const { activeSpaceId: spaceId } = workspace.snapshot();
      const { browserTabOrder } = browser.snapshot();
      if (spaceId === shownSpaceId) return browserTabOrder;
      others.set(shownSpaceId, browserTabOrder);
      shownSpaceId = spaceId;
      return others.get(spaceId) ?? firstOrderOf(spaceId, pages);
    },

    /** Begins anew, once the tasks from before are known. */
    restart(): void {
      others.clear();
      const { openBrowserPageState: pages } = browser.snapshot();
      browser.patch({ browserTabOrder: firstOrderOf(shownSpaceId, pages) });
    },

    /** Adds the tabs of another window, whose pages are listed here already. */
    takeOver(tasks: ReturnType<KeptTaskTabs['takeOver']>): void {
      const { openBrowserPageState: pages, browserTabOrder } = browser.snapshot();
      const withTaken = (order: readonly string[], spaceId: string | null) =>
        keptTasks.putAmong([...new Set([...order, ...pagesIn(spaceId, pages)])], spaceId, tasks);
      for (const [spaceId, order] of others) others.set(spaceId, withTaken(order, spaceId));
      browser.patch({ browserTabOrder: withTaken(browserTabOrder, shownSpaceId) });
    },
  });
}
