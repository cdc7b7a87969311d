import { createSequence } from '#shared/sequence.ts';
import { type PageListEntry, spaceOfPage } from '#shared/tabs/pages.ts';
import type {
  BrowserTabView,
  PendingTaskInteraction,
  TabDragHandlers,
  TabStripController,
  TabStripInteractions,
} from '../../../contracts/tabs/chrome/tab-strip.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { countChoices } from '../pages/page-steps.ts';
import { createClosedTabs, returnToSpace } from './closed-tabs.ts';
import { keepHomeTab } from './kept-home-tab.ts';
import { createKeptTaskTabs } from './kept-task-tabs.ts';
import { createMeantTab } from './meant-tab.ts';
import { createMinimizing, focusActiveTab } from './minimize-tab.ts';
import { createSpaceOrders } from './space-orders.ts';
import { createTabListController } from './tab-list.ts';
import { insertTabAt, relativeTab, reorderSubset, successorOf, swapTab, tabAt } from './tab-order.ts';
import { createTabTrail } from './tab-trail.ts';
import { buildTabViews, tabIcons } from './tab-views.ts';

interface ExpectedDrop {
  readonly pageId: string;
  readonly index: number;
  readonly onPlaced: () => void;
}

/** Draws the tab strip from the stores, keeps its order, and answers what the user does with it. */
export function createTabStrip(page: PageParts): TabStripController {
  const { browser, workspace, taskTabs } = page.stores;
  const closedTabs = createClosedTabs(page);
  const tabList = createTabListController(page, closedTabs);
  const minimize = createMinimizing(page);
  const keptTasks = createKeptTaskTabs(page, () => {
    closedTabs.forgetConversations();
    render();
  });
  const orders = createSpaceOrders(page.stores, keptTasks);
  const tabWindow = createEmptyWindowCloser(page, () => render());
  let rendered: readonly BrowserTabView[] = [];
  let drag: TabDragHandlers = {};
  let expectedDrops: readonly ExpectedDrop[] = [];
  /**
   * The tab to which the key leads that was pressed last. The next one counts from there, also when that
   * isn't on screen yet.
   */
  let chosen: { readonly tabId: string } | undefined;
  const closesInTurn = createSequence();
  /** How often a tab was to close and stayed. */
  let timesKept = 0;
  const meantTab = createMeantTab(page, () => rendered);
  const trail = createTabTrail((tabId) => {
    const linkedFrom = browser.listedPage(tabId)?.openerId ?? browser.resources.linkedPageOpeners.get(tabId);
    return linkedFrom ? (taskTabs.forNative(linkedFrom)?.id ?? linkedFrom) : meantTab.leftFor(tabId);
  });
  let held: { pages?: readonly PageListEntry[] | undefined } | undefined;

  const order = () => rendered.map(({ id }) => id);
  const activeTab = () => rendered.find((tab) => tab.isActive);

  async function open(tabId: string, options: { readonly focusPage?: boolean } = {}): Promise<void> {
    if (tabId) await page.browser.openExistingBrowserPage(tabId, options).catch(reportError);
  }

  async function choose(tabId: string): Promise<void> {
    const mine = { tabId };
    chosen = mine;
    await open(tabId);
    if (chosen === mine) chosen = undefined;
  }

  /**
   * Goes to the next tab or the one before. A new tab has no neighbours before it stands in the strip. What
   * is typed meanwhile waits for the one that is chosen.
   */
  async function activateRelativeBrowserTab(offset: number): Promise<void> {
    countChoices(1);
    try {
      const { pendingAddressEntry: comingTab } = browser.snapshot();
      if (comingTab) {
        await comingTab.whenMade;
        await page.browser.refreshOpenBrowserPages();
      }
      await choose(relativeTab(order(), chosen?.tabId ?? activeTab()?.id ?? '', offset));
    } finally {
      countChoices(-1);
    }
  }

  async function close(tabId: string): Promise<void> {
    const tab = rendered.find(({ id }) => id === tabId);
    if (!tab) return;
    const isClosed = (await closedTabs.mayClose([tab])) && (await closedTabs.close(tab).catch(reportError));
    if (isClosed) return;
    timesKept += 1;
    // Whoever was asked about another tab, and keeps it, goes on writing in the page.
    if (page.keyboard.isWithWebPage()) void page.keyboard.toWebPage();
  }

  async function closeShown(): Promise<void> {
    if (rendered.length === 0 && !meantTab.isComing()) return leaveEmptySpace();
    const tab = await meantTab.find();
    if (tab && !tab.isPending && !browser.resources.exitingBrowserTabIds.has(tab.id)) await close(tab.id);
  }

  /** Goes to the tab used last when all are in other Spaces, and Home is there without one. */
  async function leaveEmptySpace(): Promise<void> {
    const pages = browser.snapshot().openBrowserPageState.filter(({ minimized }) => !minimized);
    const [last] = pages.toSorted((one, other) => other.lastActivatedAt - one.lastActivatedAt);
    const task = taskTabs.pages().find(({ detached, minimized }) => !detached && !minimized);
    if (last) await returnToSpace(page, spaceOfPage(last));
    else if (task) await returnToSpace(page, task.spaceId);
  }

  function followShown(): void {
    const shown = activeTab();
    if (!shown || shown.isPending) return;
    meantTab.noteShown(shown.id);
    trail.follow(shown.id, order());
  }

  function successorAfterClose(tabId: string): string {
    const closing = browser.resources.closingBrowserTabIds;
    return trail.sourceOf(tabId, closing) ?? successorOf(order(), tabId, closing);
  }

  const interactions: TabStripInteractions = {
    onOpen: (tabId) => Date.now() >= browser.snapshot().suppressBrowserTabClickUntil && void open(tabId),
    onClose: close,
    onMinimize: (tabId) =>
      void (tabId === HOME_TAB_ID
        ? page.browser.closeOpenBrowserPage(tabId, { minimize: true })
        : minimize(tabId)),
    onKeyDown: navigateBrowserTabsWithKeyboard,
    onDragStart: (event) => (drag.onDragStart ? drag.onDragStart(event) : event.preventDefault()),
    onDragOver: (event) => drag.onDragOver?.(event),
    onDrop: (event) => drag.onDrop?.(event),
    onDragEnd: (event) => drag.onDragEnd?.(event),
  };

  function navigateBrowserTabsWithKeyboard(event: KeyboardEvent): void {
    const from = (event.currentTarget as HTMLElement).dataset.openBrowserPage ?? '';
    const ids = rendered.filter((tab) => !tab.isPending).map(({ id }) => id);
    const reached: Readonly<Record<string, string | undefined>> = {
      ArrowLeft: relativeTab(ids, from, -1),
      ArrowRight: relativeTab(ids, from, 1),
      Home: ids[0],
      End: ids.at(-1),
    };
    const tabId = reached[event.key];
    if (!tabId || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    void walkTo(tabId);
  }

  /**
   * Goes to a tab by an arrow key. The next one goes on from there, also from Home, whose field takes the
   * keyboard.
   */
  async function walkTo(tabId: string): Promise<void> {
    const { startInput } = page.stores.view;
    const written = startInput?.value;
    await open(tabId, { focusPage: false });
    const isInHomeField = startInput !== null && document.activeElement === startInput;
    if (activeTab()?.id === tabId && isInHomeField && startInput.value === written) focusActiveTab();
  }

  function render(given?: readonly PageListEntry[]): void {
    if (held) {
      held.pages = given ?? held.pages;
      return;
    }
    const before = browser.snapshot();
    const pages = given ?? before.openBrowserPageState;
    const drops = expectedDrops.filter(({ pageId }) => pages.some(({ id }) => id === pageId));
    expectedDrops = expectedDrops.filter((drop) => !drops.includes(drop));
    let tabOrder = orders.current(pages);
    for (const { pageId, index } of drops) tabOrder = insertTabAt(tabOrder, pageId, index);
    if (!before.draggingBrowserPageId) tabOrder = besideOpeners(tabOrder, pages, before.openBrowserPageState);
    const unplaced = pages.map(({ id }) => id).filter((id) => !tabOrder.includes(id));
    browser.patch({ openBrowserPageState: pages, browserTabOrder: [...tabOrder, ...unplaced] });

    const known = order();
    rendered = buildTabViews(page.stores, page.chromeSources, { hasHome: !tabWindow.isTabOnly() });
    // A drag that is given up goes back to the order from before it.
    if (!before.dragBrowserPageOrder) browser.patch({ browserTabOrder: order() });
    followShown();
    tabList.update(rendered);
    if (!before.draggingBrowserPageId) keptTasks.remember(rendered);
    feature('browserTabs').render({
      tabs: rendered,
      draggingId: before.draggingBrowserPageId,
      closingIds: [...browser.resources.exitingBrowserTabIds],
      enteringIds: order().filter((id) => !known.includes(id) && !drops.some(({ pageId }) => pageId === id)),
      interactions,
    });
    for (const { onPlaced } of drops) onPlaced();
    if (drops.length > 0) queueMicrotask(pushTabOrder);
    tabWindow.afterRender();
  }

  /** Tells the host the order of tabs. It takes only one of all its pages, those in no strip too. */
  async function pushTabOrder(): Promise<void> {
    const { openBrowserPageState, browserTabOrder } = browser.snapshot();
    const pageIds = reorderSubset(
      openBrowserPageState.map(({ id }) => id),
      browserTabOrder,
    );
    const answer = await window.orvanBrowser?.reorderPages?.(pageIds).catch(() => undefined);
    if (!answer?.ok) await page.browser.refreshOpenBrowserPages();
  }

  let { selectionEpoch } = workspace.snapshot();
  page.lifetime.add(
    workspace.subscribe((now) => {
      if (now.selectionEpoch === selectionEpoch) return;
      selectionEpoch = now.selectionEpoch;
      const record = taskTabs.pages().find(({ id, nativeId }) => [id, nativeId].includes(now.selectedTabId));
      if (record) record.minimized = false;
      render();
    }),
  );
  // The page on screen stands in the strip also when it belongs to another Space, and must leave it with the screen.
  let { activeBrowserViewId: shownId } = browser.snapshot();
  page.lifetime.add(
    browser.subscribe(() => {
      const { activeBrowserViewId } = browser.snapshot();
      if (activeBrowserViewId === shownId) return;
      shownId = activeBrowserViewId;
      queueMicrotask(render);
    }),
  );

  return Object.freeze<TabStripController>({
    renderOpenBrowserPages: render,
    renderedTabs: () => rendered,
    successorAfterClose,
    activateRelativeBrowserTab,
    activateBrowserTabAt: (index, options) => void choose(tabAt(order(), index, options)),
    openMeantTab(open) {
      page.addressFocus.release();
      return meantTab.open(open);
    },
    /**
     * Closes the tab on screen. Pressed three times it closes three, however fast. Whoever keeps one has
     * changed their mind about the rest.
     */
    closeActiveBrowserTab() {
      const before = timesKept;
      return closesInTurn(() => (before === timesKept ? closeShown() : undefined));
    },
    reorderActiveBrowserTab(offset) {
      const before = order();
      const browserTabOrder = swapTab(before, activeTab()?.id ?? '', offset);
      if (browserTabOrder === before) return;
      browser.patch({ browserTabOrder });
      render();
      void pushTabOrder();
    },
    openSpaceTabs: tabList.toggle,
    closeSpaceTabs: tabList.giveWay,
    setDragHandlers(handlers) {
      drag = handlers;
    },
    clearBrowserTabDrag: async () => drag.callOff?.(),
    holdRenders() {
      held ??= {};
      return () => {
        const pages = held?.pages;
        held = undefined;
        render(pages);
      };
    },
    expectDrop(pageId, index, onPlaced) {
      expectedDrops = [
        ...expectedDrops.filter((drop) => drop.pageId !== pageId),
        { pageId, index, onPlaced },
      ];
      if (browser.listedPage(pageId)) render();
    },
    async openAt(place, open) {
      const known = order();
      const result = await open();
      const [id = '', ...others] = order().filter((one) => !known.includes(one));
      if (place === undefined || place < 0 || !id || others.length > 0) return result;
      browser.patch({ browserTabOrder: insertTabAt(order(), id, place) });
      render();
      void pushTabOrder();
      return result;
    },
    pushTabOrder,
    iconsFor: (listed) => tabIcons(page.chromeSources, listed),
    getTaskInteraction: (taskId) => getTaskInteraction(page, taskId),
    async restoreTaskTabs() {
      const keys = await window.orvanBrowser?.getWindowKeys?.().catch(() => undefined);
      if (keys) {
        const own = { ownKey: keys.own, takesAll: !tabWindow.isTabOnly(), otherWindows: keys.others };
        keptTasks.restore(own);
        closedTabs.beginIn(own);
      }
      if (!tabWindow.isTabOnly()) keepHomeTab(page);
      orders.restart();
      render();
    },
    async takeOverWindow(key) {
      // Its pages are here by now, and its conversations stand among them.
      await page.browser.refreshOpenBrowserPages();
      orders.takeOver(keptTasks.takeOver(key));
      render();
    },
    ownTaskFor: keptTasks.ownTaskFor,
    tabLeftOnScreen: () => taskTabs.get(keptTasks.leftTaskId())?.id ?? order()[0] ?? '',
    reopenLastClosed: closedTabs.reopenLast,
    tabReopened(tab) {
      const place = closedTabs.reopened(tab);
      render();
      return place;
    },
    clearRecentlyClosedTabs() {
      closedTabs.clear();
      render();
    },
  });
}

/** The order with new pages beside their openers, as the host lists them. */
function besideOpeners(
  order: readonly string[],
  pages: readonly PageListEntry[],
  known: readonly PageListEntry[],
): readonly string[] {
  let placed = order;
  for (const [index, { id, openerId }] of pages.entries()) {
    if (!openerId || placed.includes(id) || known.some((page) => page.id === id)) continue;
    // The second link of a page is listed after the first.
    const previous = pages[index - 1];
    const follows = previous && (previous.id === openerId || previous.openerId === openerId);
    if (follows && placed.includes(previous.id))
      placed = insertTabAt(placed, id, placed.indexOf(previous.id) + 1);
  }
  return placed;
}

/** A window made for a torn-off tab has no Home tab and closes with its last tab, unless it is the last window. */
function createEmptyWindowCloser({ stores: { browser, taskTabs } }: PageParts, onKept: () => void) {
  let isTabOnly = new URLSearchParams(location.search).get('window') === 'tab-only';
  let hadTabs = false;
  return Object.freeze({
    isTabOnly: () => isTabOnly,
    async afterRender() {
      if (!isTabOnly) return;
      const { openBrowserPageState, openingBrowserPage } = browser.snapshot();
      const hasTabs = openBrowserPageState.length > 0 || taskTabs.pages().some((record) => !record.detached);
      hadTabs ||= hasTabs;
      if (hasTabs || !hadTabs || openingBrowserPage) return;
      const answer = await window.orvanBrowser?.closeEmptyWindow?.().catch(() => undefined);
      if (answer?.reason !== 'last-window') return;
      isTabOnly = false;
      onKept();
    },
  });
}

function getTaskInteraction(page: PageParts, taskId: string): PendingTaskInteraction | undefined {
  const { taskTabs, task } = page.stores;
  const question = feature('taskInput').describe(taskId);
  if (question) return question;
  const approval = taskTabs.session(taskId)?.inlineApproval;
  if (approval)
    return { type: 'approval', approvalId: approval.id, options: structuredClone(approval.options) };
  return taskId === task.snapshot().currentTaskId ? page.chromeSources.getCurrentTaskSetup() : undefined;
}
