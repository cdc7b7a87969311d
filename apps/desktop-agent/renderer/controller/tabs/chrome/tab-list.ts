import { type PageListEntry, spaceOfPage } from '#shared/tabs/pages.ts';
import { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type { CoverClaim } from '../../../contracts/core/page-cover.ts';
import type { ChromeSources, SavedAppItem } from '../../../contracts/tabs/chrome/sources.ts';
import type {
  BrowserTabView,
  RecentlyClosedTab,
  TabListEntry,
} from '../../../contracts/tabs/chrome/tab-strip.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import { shortcutText } from '../../../page/utilities/platform.ts';
import { HOME_ADDRESS, HOME_TAB_ID, tabCount } from '../../../page/workspace/tab-document.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { type ClosedTabs, openInItsSpace } from './closed-tabs.ts';
import { homeTabView, tabIcons, taskTabView } from './tab-views.ts';

type Row = Omit<TabListEntry, 'spaceName' | 'currentSpace'>;

const OPENERS = '#browser-history-menu, #minimized-tabs-button, .browser-tab-more';

/** Fills the list of all tabs, opens and closes it, and does what is chosen in it. */
export function createTabListController(page: PageParts, closedTabs: ClosedTabs) {
  const { browser, workspace } = page.stores;
  const list = feature('minimizedTabs');
  const searchButton = document.getElementById('browser-history-menu');
  let opened:
    | { readonly claim: CoverClaim; readonly opener: HTMLElement | null; isShown: boolean }
    | undefined;
  let entries: readonly TabListEntry[] = [];
  let minimizedKey = '[]';
  let isClosing = false;

  function update(rendered: readonly BrowserTabView[]): void {
    const { activeSpaceId } = workspace.snapshot();
    const inSpaces = (rows: readonly Row[]) => bySpace(rows, page.chromeSources, activeSpaceId);
    entries = inSpaces(buildTabListEntries(page, rendered));
    list.update({ pages: entries, closed: inSpaces(closedTabs.list().map((tab) => closedRow(page, tab))) });

    const { openBrowserPageState } = browser.snapshot();
    const pages = openBrowserPageState.filter((one) => one.minimized && spaceOfPage(one) === activeSpaceId);
    const key = JSON.stringify(pages.map(({ id, url }) => [id, url]));
    if (key === minimizedKey) return;
    minimizedKey = key;
    if (pages.length > 0) page.shellChrome.revealProgressiveFeature('spaces');
    sendPageEvent('minimized-tabs-updated', { pages });
  }

  async function toggle(): Promise<void> {
    if (opened) return opened.isShown ? dismiss() : undefined;
    list.announce('');
    const opener = document.activeElement?.closest<HTMLElement>(OPENERS) ?? null;
    const mine = { claim: feature('pageCover').claim(), opener, isShown: false };
    opened = mine;
    feature('pageCover').dismissPopovers();
    searchButton?.setAttribute('aria-expanded', 'true');
    try {
      // The shortcut may have been pressed in a page, which has the keyboard still.
      await Promise.all([mine.claim.ready, page.keyboard.toThisPage(), closedTabs.catchUp()]);
      // A new tab may have taken its place meanwhile.
      if (opened !== mine) return;
      page.browser.renderOpenBrowserPages();
      mine.isShown = true;
      list.open();
    } catch {
      if (opened !== mine) return;
      dismiss();
      list.announce('Could not show tabs. Please try again.');
    }
  }

  /** Closes the list. Opened by its shortcut or with the pointer, it gives the keyboard back to the page. */
  function dismiss({ returnFocus = true } = {}): void {
    const { claim, opener } = opened ?? {};
    opened = undefined;
    list.close();
    searchButton?.setAttribute('aria-expanded', 'false');
    const hasPage = Boolean(page.browserSurface.committed?.nativePageId);
    const isPages = returnFocus && feature('pageCover').leaveToPage();
    if (returnFocus && !isPages && (opener || !hasPage))
      (opener?.isConnected ? opener : searchButton)?.focus();
    claim?.release();
  }

  /** Closes the list for what takes the keyboard next. */
  function giveWay(): void {
    if (opened) dismiss({ returnFocus: false });
  }

  async function restore(entry: TabListEntry): Promise<void> {
    dismiss({ returnFocus: false });
    try {
      if (entry.state === 'closed') await closedTabs.reopenClosedTab(entry);
      else await openInItsSpace(page, { ...entry, launchContextSpaceId: null });
      await page.browser.refreshOpenBrowserPages();
    } catch {
      list.announce('Could not open this tab. Please try again.');
    }
  }

  /**
   * Closes several tabs. The one on screen goes late and Home last, so that no tab is shown only to be
   * closed. The others go together: drawn anew after each of a hundred tabs, the window would be busy for a
   * minute.
   */
  async function closeMany(wanted: readonly TabListEntry[]): Promise<{ failed: number }> {
    const turn = ({ id, active }: TabListEntry) => (id === HOME_TAB_ID ? 2 : Number(active));
    const closing = entries.filter(({ id, closable }) => closable && wanted.some((entry) => entry.id === id));
    if (isClosing || closing.length === 0) return { failed: 0 };
    isClosing = true;
    list.announce('');
    let failed = 0;
    const close = async (entry: TabListEntry) => {
      if (!(await closedTabs.close(entry).catch(() => false))) failed++;
    };
    try {
      if (!(await closedTabs.mayClose(closing))) return { failed: 0 };
      const { together = [], late = [] } = Object.groupBy(closing, (entry) =>
        turn(entry) === 0 ? 'together' : 'late',
      );
      const resumeRenders = page.tabStrip.holdRenders();
      await Promise.all(together.map(close)).finally(resumeRenders);
      for (const entry of late.sort((a, b) => turn(a) - turn(b))) await close(entry);
      await page.browser.refreshOpenBrowserPages();
    } finally {
      isClosing = false;
    }
    if (failed > 0) list.announce(`Could not close ${tabCount(failed)}. Please try again.`);
    else list.announce(`Closed ${tabCount(closing.length)}.`, { visible: false });
    return { failed };
  }

  list.update({ onOpen: toggle, onDismiss: () => dismiss(), onRestore: restore, onClose: closeMany });
  if (searchButton) {
    searchButton.title = `Search tabs · ${shortcutText('A', { shift: true })}`;
    page.lifetime.listen(searchButton, 'click', toggle);
  }
  page.lifetime.listen(document, 'keydown', (event) => {
    const isShortcut =
      (event.ctrlKey || event.metaKey) && event.shiftKey && shortcutKey(event).toLowerCase() === 'a';
    if (!isShortcut || page.document.isInternal) return;
    event.preventDefault();
    void toggle();
  });

  return Object.freeze({ update, toggle, giveWay });
}

/** Every page of the window, then the tabs without one: Home and tasks. */
function buildTabListEntries(
  { stores, chromeSources: sources }: PageParts,
  rendered: readonly BrowserTabView[],
): Row[] {
  const { openBrowserPageState, homeTabMinimized } = stores.browser.snapshot();
  const isRendered = (id: string) => rendered.some((tab) => tab.id === id);
  const elsewhere = stores.taskTabs.pages().filter(({ id, detached }) => !detached && !isRendered(id));
  const tabs = [
    ...rendered,
    ...elsewhere.map((record) => taskTabView(stores, sources, record)),
    ...(homeTabMinimized ? [homeTabView(stores, sources)] : []),
  ];

  function tabRow(tab: BrowserTabView): Row {
    const isHome = tab.id === HOME_TAB_ID;
    const isMinimized = isHome ? homeTabMinimized : stores.taskTabs.get(tab.taskId)?.minimized;
    return {
      ...tab,
      spaceId: isHome ? stores.workspace.snapshot().activeSpaceId : tab.spaceId,
      searchText: '',
      state: isMinimized ? 'minimized' : 'open',
      closable: !tab.isPending && (isHome || !tab.internal),
      active: tab.isActive,
      incognito: tab.isIncognito,
      audible: tab.isAudible,
    };
  }

  function pageRow(listed: PageListEntry): Row {
    const taskId = listed.taskOwnerId || stores.taskTabs.ownerOfNative(listed.id);
    const tab =
      tabs.find((one) => one.id === listed.id) ?? tabs.find((one) => one.isTask && one.taskId === taskId);
    const app = savedAppOf(sources, listed);
    const icons = tabIcons(sources, listed);
    return {
      id: tab?.id ?? listed.id,
      url: listed.url,
      title: (tab?.isBlank ? tab.title : listed.title) || tab?.title || app?.title || '',
      spaceId: spaceOfPage(listed),
      iconUrl: icons.iconUrl || app?.iconUrl || '',
      fallbackIconUrl: app?.iconUrl || icons.fallbackIconUrl,
      secondaryFallbackIconUrl: app?.fallbackIconUrl || '',
      searchText: app?.title ?? '',
      state: listed.minimized || stores.taskTabs.get(taskId)?.minimized ? 'minimized' : 'open',
      closable: !listed.internal && !tab?.isPending,
      active: listed.active || tab?.isActive === true,
      incognito: listed.incognito,
      internal: listed.internal === true,
      isTask: taskId !== '',
      audible: listed.audible,
    };
  }

  const pageRows = openBrowserPageState.filter(({ url }) => url !== HOME_ADDRESS).map(pageRow);
  const rows = [...pageRows, ...tabs.filter((tab) => !tab.isPending).map(tabRow)];
  return rows.filter(({ id }, index) => rows.findIndex((row) => row.id === id) === index);
}

function savedAppOf(sources: ChromeSources, listed: PageListEntry): SavedAppItem | null | undefined {
  if (listed.incognito || !listed.savedAppLaunch || !listed.savedAppId)
    return sources.savedAppForPage(listed);
  return sources
    .getSavedApps()
    .find(
      (app) =>
        (app.savedAppId ?? app.id) === listed.savedAppId &&
        (!app.savedAppId || app.currentAccountId === listed.savedAppAccountId) &&
        (app.spaceId ?? null) === spaceOfPage(listed),
    );
}

function closedRow({ chromeSources }: PageParts, tab: RecentlyClosedTab): Row {
  return {
    ...tab,
    ...tabIcons(chromeSources, { ...tab, faviconUrl: tab.iconUrl }),
    searchText: '',
    state: 'closed',
    closable: false,
    active: false,
    incognito: false,
    isTask: tab.taskId !== '',
    audible: false,
  };
}

/** The active Space first, then the others in their order. */
function bySpace(rows: readonly Row[], sources: ChromeSources, activeSpaceId: string | null): TabListEntry[] {
  const spaces = sources.getSpaces();
  const order = [activeSpaceId, ...spaces.map(({ id }) => id)];
  const place = ({ spaceId }: Row) => (order.includes(spaceId) ? order.indexOf(spaceId) : order.length);
  return rows
    .toSorted((a, b) => place(a) - place(b))
    .map((row) => ({
      ...row,
      spaceName:
        spaces.find(({ id }) => id === row.spaceId)?.name ?? (row.spaceId ? 'Other Space' : 'General'),
      currentSpace: row.spaceId === activeSpaceId,
    }));
}
