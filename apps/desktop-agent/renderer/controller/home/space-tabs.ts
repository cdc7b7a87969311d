import { GENERAL_SPACE_KEY } from '#shared/home/contract.ts';
import { spaceOfPage } from '#shared/tabs/pages.ts';
import { HOME_TAB_ID } from '../../page/workspace/tab-document.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** This window's tabs by Space: the host's pages, and the tasks that have none. Private ones belong to no Space. */
export function createSpaceTabs(page: PageParts) {
  const { browser, taskTabs, workspace } = page.stores;

  function all() {
    const pages = browser.snapshot().openBrowserPageState;
    const tasks = taskTabs
      .pages()
      .filter(({ detached, nativeId }) => !detached && !browser.listedPage(nativeId));
    return [...pages.map((listed) => ({ ...listed, spaceId: spaceOfPage(listed) })), ...tasks].filter(
      ({ incognito }) => !incognito,
    );
  }

  async function move(tabId: string, spaceId: string | null): Promise<boolean> {
    const task = taskTabs.pages().find(({ id }) => id === tabId);
    if (task) task.spaceId = spaceId;
    const answer = task
      ? { ok: true }
      : await window.orvanBrowser?.setPageSpace?.(tabId, spaceId).catch(() => null);
    return answer?.ok === true;
  }

  /** Notes the tab on screen as the one to come back to in this Space, and gives its id. */
  function rememberShown(): string {
    const { activeSpaceId, selectedTabId } = workspace.snapshot();
    const isShown = page.tabStrip.renderedTabs().some(({ id, isActive }) => isActive && id === selectedTabId);
    if (!isShown) return '';
    workspace.selectTab(selectedTabId, activeSpaceId ?? GENERAL_SPACE_KEY, { clearPending: false });
    return selectedTabId;
  }

  /** The tab to show on coming into a Space: a preferred one that is still there, else its first. An app's comes last. */
  function firstIn(spaceId: string | null, preferredIds: readonly (string | null)[]): string | undefined {
    const isApp = (id: string) => browser.listedPage(id)?.savedAppLaunch === true;
    const tasks = taskTabs.pages().filter(({ detached, incognito }) => !detached && !incognito);
    const ids = [...all(), ...tasks]
      .filter((tab) => tab.spaceId === spaceId && !tab.minimized)
      .map(({ id }) => taskTabs.pages().find(({ nativeId }) => nativeId === id)?.id ?? id);
    const preferred = preferredIds.find((id) => id === HOME_TAB_ID || (id && ids.includes(id)));
    return preferred || (ids.find((id) => !isApp(id)) ?? ids[0]);
  }

  /**
   * The dragged tab, and whether it can change its Space. A private one, a task's and an app's stay where
   * they are.
   */
  function dragged() {
    const id = browser.snapshot().draggingBrowserPageId;
    const listed = browser.listedPage(id);
    const canMove = !!listed && !listed.incognito && !feature('savedApps').savedAppOwnsPage(listed);
    return id ? { id, canMove } : null;
  }

  return Object.freeze({
    idsIn: (spaceId: string) => all().flatMap((tab) => (tab.spaceId === spaceId ? tab.id : [])),
    spaceIds: () => all().map(({ spaceId }) => spaceId),
    move,
    rememberShown,
    firstIn,
    dragged,
  });
}
