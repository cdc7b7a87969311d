// Makes the strip's tabs of the host's pages, the open tasks and Home.
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import { type PageListEntry, spaceOfPage } from '#shared/tabs/pages.ts';
import type { TaskTabRecord } from '../../../contracts/globals/task-tabs.ts';
import type { PageStores } from '../../../contracts/page-stores.ts';
import type { ChromeSources } from '../../../contracts/tabs/chrome/sources.ts';
import type { BrowserTabView, TabIcons } from '../../../contracts/tabs/chrome/tab-strip.ts';
import { browserDisplayDomain } from '../../../page/utilities/url-utils.ts';
import { HOME_ADDRESS, HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';

/** What a tab is made from, whichever of the three it is. */
interface TabSource extends Partial<Omit<PageListEntry, 'id' | 'url'>> {
  readonly id: string;
  readonly url: string;
  readonly pending?: boolean;
  /** Only of a task's own tab. */
  readonly taskId?: string;
  readonly nativeId?: string | undefined;
}

type Stores = Pick<PageStores, 'browser' | 'workspace' | 'taskTabs' | 'task'>;
type IconSources = Pick<ChromeSources, 'savedAppIconUrl' | 'needsAnswer'>;

const HOME_TAB: TabSource = { id: HOME_TAB_ID, url: HOME_ADDRESS, title: 'New tab', internal: true };
const OPENING_TAB_ID = '__opening__';
const NO_ICONS: TabIcons = { iconUrl: '', fallbackIconUrl: '', secondaryFallbackIconUrl: '' };
const DRAWABLE_ICON = /^(https?:|data:image\/|blob:|\/)/i;

/** The strip's tabs in their order, as the stores stand. */
export function buildTabViews(
  stores: Stores,
  sources: IconSources,
  { hasHome }: { readonly hasHome: boolean },
) {
  const { browser, workspace, taskTabs } = stores;
  const { homeTabClosed, homeTabMinimized, dragBrowserPageOrder, browserTabOrder } = browser.snapshot();
  const pages = visiblePages(stores);
  const home = hasHome && !homeTabClosed && !homeTabMinimized ? [HOME_TAB] : [];
  const listed = [...home, ...taskSources(stores, pages), ...webSources(stores, pages)];

  const order = dragBrowserPageOrder ?? browserTabOrder;
  function position({ id, nativeId }: TabSource): number {
    const names = [id, nativeId, taskTabs.forNative(id)?.id];
    const index = order.findIndex((placed) => names.includes(placed));
    return index >= 0 || id === HOME_TAB_ID ? index : order.length;
  }
  const positions = new Map(listed.map((tab) => [tab, position(tab)]));
  listed.sort((a, b) => (positions.get(a) ?? 0) - (positions.get(b) ?? 0));

  const { selectedTabId, pendingTabId } = workspace.snapshot();
  const chosenId = listed.some(({ id }) => id === selectedTabId) ? selectedTabId : pendingTabId;
  return listed.map((tab) => {
    const isActive = chosenId ? tab.id === chosenId : seemsActive(stores, tab, listed.length);
    return tabView(stores, sources, tab, isActive);
  });
}

export function homeTabView(stores: Stores, sources: IconSources): BrowserTabView {
  return tabView(stores, sources, HOME_TAB, false);
}

/** The tab of a task that isn't in the strip. */
export function taskTabView(stores: Stores, sources: IconSources, record: TaskTabRecord): BrowserTabView {
  return tabView(stores, sources, taskSource(record), false);
}

export function tabIcons(
  sources: IconSources,
  {
    url,
    faviconUrl = '',
    internal,
    incognito,
  }: Pick<TabSource, 'url' | 'faviconUrl' | 'internal' | 'incognito'>,
): TabIcons {
  if (url === BLANK_URL) return NO_ICONS;
  const iconUrl = DRAWABLE_ICON.test(faviconUrl.trim()) ? faviconUrl.trim() : '';
  // The name of a local file would be asked for as if it were a site's.
  if (internal || incognito || !isWebUrl(url)) return { ...NO_ICONS, iconUrl };
  // Only the site itself is asked: nobody else learns where the person is.
  const fallbackIconUrl = sources.savedAppIconUrl({ domain: browserDisplayDomain(url) });
  return { ...NO_ICONS, iconUrl, fallbackIconUrl };
}

function isHomeSelected({ workspace, browser }: Stores): boolean {
  const isHome = workspace.snapshot().selectedTabDocumentKind === 'home';
  return isHome && browser.snapshot().currentBrowserUrl === HOME_ADDRESS;
}

/** Those of the active Space, the private ones, and the one on screen wherever it belongs. */
function visiblePages(stores: Stores): readonly TabSource[] {
  const {
    openBrowserPageState: pages,
    activeBrowserViewId,
    openingBrowserPage: opening,
  } = stores.browser.snapshot();
  const { activeSpaceId } = stores.workspace.snapshot();
  const { taskOwnsBrowserDocument } = stores.workspace.presentation();
  const shownId = taskOwnsBrowserDocument
    ? (activeBrowserViewId ?? pages.find((page) => page.active)?.id)
    : !isHomeSelected(stores) && activeBrowserViewId;
  const visible = pages.filter(
    (page) =>
      !page.minimized && (page.incognito || page.id === shownId || spaceOfPage(page) === activeSpaceId),
  );
  if (visible.length > 0 || !opening) return visible;
  const title = `Opening ${opening.title || browserDisplayDomain(opening.url)}…`;
  return [
    {
      id: OPENING_TAB_ID,
      url: opening.url,
      title,
      incognito: opening.incognito,
      active: true,
      pending: true,
    },
  ];
}

function taskSource({ id, url, title, incognito, spaceId, taskId, nativeId }: TaskTabRecord): TabSource {
  return { id, url, title, incognito, spaceId, taskId, nativeId };
}

/** A task's tab stands for the task's page too. */
function taskSources(
  { taskTabs, task, workspace, browser }: Stores,
  pages: readonly TabSource[],
): TabSource[] {
  const { currentTaskId } = task.snapshot();
  const { activeSpaceId, selectedTabId, selectedTabDocumentKind: kind } = workspace.snapshot();
  // A task stays the current one behind Home, a web page and a page of ours, which may be of another Space. One that
  // could not be restored shows such a page in its own tab.
  const isBehind =
    kind === 'web' ||
    kind === 'home' ||
    (kind === 'internal' && taskTabs.taskId(selectedTabId) !== currentTaskId);
  const shownTaskId = isBehind ? undefined : currentTaskId;
  const isShown = ({ detached, minimized, spaceId, taskId }: TaskTabRecord) =>
    !detached && !minimized && (spaceId === activeSpaceId || taskId === shownTaskId);
  return taskTabs
    .pages()
    .filter(isShown)
    .map((record) => {
      const page = pages.find(
        ({ id, taskOwnerId }) => id === record.nativeId || taskOwnerId === record.taskId,
      );
      const isOpening = browser.snapshot().openingBrowserPage?.taskOwnerId === record.taskId;
      return {
        ...taskSource(record),
        nativeId: page?.id ?? record.nativeId,
        title: page?.title || record.title,
        faviconUrl: page?.faviconUrl ?? '',
        audible: page?.audible ?? false,
        active: page?.active || isOpening,
        pending: isOpening && !page?.active,
      };
    });
}

function webSources(
  { taskTabs, task, workspace, browser }: Stores,
  pages: readonly TabSource[],
): TabSource[] {
  const { openingBrowserPage: opening, browserLoadFailure: failure } = browser.snapshot();
  // The host may list the page that a task is opening before anyone has said whose it is.
  const openingForTask =
    opening && taskTabs.get(opening.taskOwnerId)
      ? pages.find(
          ({ id, url, active }) => active && (url === opening.url || !opening.previousPageIds.has(id)),
        )
      : undefined;
  const behindTask =
    workspace.snapshot().historyTaskChromeOpen && taskTabs.get(task.snapshot().currentTaskId)?.nativeId;
  const isOwnTab = (page: TabSource) =>
    page !== openingForTask &&
    page.id !== behindTask &&
    page.url !== HOME_ADDRESS &&
    !taskTabs.get(page.taskOwnerId || taskTabs.ownerOfNative(page.id));
  return pages.filter(isOwnTab).map((page) => {
    // What could not open stands in the place of the page, which the host still has.
    if (failure?.kind === 'error' && failure.id === page.id && failure.url && failure.url !== page.url)
      return { ...page, title: browserDisplayDomain(failure.url), faviconUrl: '' };
    const title = browser.resources.browserTabTitleOverrides.get(page.id);
    return title ? { ...page, title } : page;
  });
}

/** Whether a tab counts as the active one when the workspace's selection names none of the strip. */
function seemsActive(stores: Stores, tab: TabSource, tabCount: number): boolean {
  if (tab.id === HOME_TAB_ID) return isHomeSelected(stores) || tabCount === 1;
  const { activeBrowserViewId } = stores.browser.snapshot();
  const { historyTaskChromeOpen } = stores.workspace.snapshot();
  const isOnScreen = activeBrowserViewId
    ? (tab.nativeId ?? tab.id) === activeBrowserViewId
    : tab.active === true;
  const showsPage = isOnScreen && !isHomeSelected(stores);
  if (!tab.taskId) return showsPage && !historyTaskChromeOpen;
  return tab.taskId === stores.task.snapshot().currentTaskId && (historyTaskChromeOpen || showsPage);
}

function tabView(
  { taskTabs }: Stores,
  sources: IconSources,
  tab: TabSource,
  isActive: boolean,
): BrowserTabView {
  const isBlank = tab.url === BLANK_URL;
  const blankTitle = tab.incognito ? 'New incognito tab' : 'New tab';
  const title = isBlank ? blankTitle : tab.title || browserDisplayDomain(tab.url);
  const taskId = tab.taskId || tab.taskOwnerId || taskTabs.ownerOfNative(tab.id);
  return {
    id: tab.id,
    spaceId: tab.spaceId ?? tab.launchContextSpaceId ?? null,
    url: tab.url,
    title,
    visibleTitle: title,
    initial: [...title.trim()][0]?.toUpperCase() ?? 'P',
    ...tabIcons(sources, tab),
    isBlank,
    isActive,
    internal: tab.internal === true,
    isTask: taskId !== '',
    taskId,
    isPending: tab.pending === true,
    isLoading: tab.loading === true,
    isAudible: tab.audible === true,
    // Whoever looks at the tab sees the question itself.
    needsAnswer: !isActive && sources.needsAnswer(taskId, tab.nativeId ?? tab.id),
    isIncognito: tab.incognito === true,
  };
}
