import type { BrowserTabView } from '../../../contracts/tabs/chrome/tab-strip.ts';
import type { PageParts } from '../../page-parts.ts';

interface Opening {
  /** The tab on screen before it. */
  readonly leftId: string | undefined;
  /** The tabs from before it. */
  readonly knownIds: readonly string[];
  readonly opened: Promise<unknown>;
}

/** Knows which tab the person means by "this one" while a new one is on its way. */
export function createMeantTab(page: PageParts, drawnTabs: () => readonly BrowserTabView[]) {
  let opening: Opening | undefined;
  /** The tabs that were left for new ones, which the person opened without a link. */
  const leftForNew = new Map<string, string>();

  const activeTab = () => drawnTabs().find((tab) => tab.isActive);

  /** The tab that an opening has led to. The person may have gone on to another one by then, which is no part of it. */
  async function tabFrom({ leftId, knownIds, opened }: Opening): Promise<BrowserTabView | undefined> {
    await opened.catch(() => {});
    await page.browser.refreshOpenBrowserPages();
    const made = drawnTabs().filter(({ id, isPending }) => !isPending && !knownIds.includes(id));
    const shown = activeTab();
    if (shown && made.includes(shown)) return shown;
    // A blank tab or a document of ours may have been there already.
    const isReused = made.length === 0 && shown?.id !== leftId && (shown?.isBlank || shown?.internal);
    return isReused ? shown : made.at(-1);
  }

  return Object.freeze({
    /** Runs what opens a tab that the person has asked for. */
    async open<Result>(open: () => Promise<Result>): Promise<Result> {
      const { leftId, knownIds } = opening ?? {
        leftId: activeTab()?.id,
        knownIds: drawnTabs().map(({ id }) => id),
      };
      const opened = open();
      const mine = { leftId, knownIds, opened };
      opening = mine;
      try {
        return await opened;
      } finally {
        if (opening === mine) opening = undefined;
      }
    },
    isComing: () => opening !== undefined,
    /** The one on its way, once it is there; else the one on screen. */
    async find(): Promise<BrowserTabView | undefined> {
      const shown = activeTab();
      const isOnItsWay = opening && (!shown || shown.isPending || shown.id === opening.leftId);
      return opening && isOnItsWay ? tabFrom(opening) : shown;
    },
    noteShown(tabId: string): void {
      if (opening?.leftId && !opening.knownIds.includes(tabId)) leftForNew.set(tabId, opening.leftId);
    },
    /** The tab that was on screen when this one was opened without a link. */
    leftFor: (tabId: string) => leftForNew.get(tabId),
  });
}
