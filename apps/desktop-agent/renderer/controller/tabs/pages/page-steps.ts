// Steps that every road of a page to the screen has in common.
import type { TabState } from '#shared/tabs/pages.ts';
import { taskAddress } from '#shared/tasks/task-address.ts';
import type { OpeningBrowserPage } from '../../../contracts/tabs/pages/browser-page-session.ts';
import type { CommittedPage, SurfaceRequest } from '../../../contracts/tabs/pages/surface.ts';
import { browserViewKey } from '../../../page/workspace/page-addresses.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

/** How a page is to be presented: a task's under the task's address, any other under the name given. */
export function surfaceFor(taskId: string, tabId: string): Required<Omit<SurfaceRequest, 'mode'>> {
  return taskId ? { tabId: taskAddress(taskId), documentKind: 'task' } : { tabId, documentKind: 'web' };
}

/** How a page that exists already is to be presented, whoever owns it. */
export function surfaceOfPage(page: PageParts, state: Pick<TabState, 'id' | 'taskOwnerId'>) {
  const { browser } = page.stores;
  const pages = [...browser.snapshot().openBrowserPageState, state];
  const owner = page.assistant.browserConversationOwner(state.id, pages);
  if (owner.kind === 'task') return surfaceFor(owner.id, state.id);
  return {
    tabId: state.id,
    documentKind: browser.listedPage(state.id)?.internal ? 'internal' : 'web',
  } as const;
}

/** Makes room for a page. Gives whether it will stand beside a task. */
export function enterBrowser(
  page: PageParts,
  options: { readonly taskContext?: boolean; readonly pageComposer?: boolean },
): boolean {
  const { browser } = page;
  const taskContext = browser.prepareBrowserWorkspace(options);
  browser.updateBrowserToolbarActions({ taskContext });
  browser.setBrowserDirectBrowse(!taskContext || browser.taskOwnsBrowserDocument() || !!options.pageComposer);
  feature('browserFallback').clear();
  browser.setBrowserWorkspaceVisible(true);
  return taskContext;
}

/** Makes the page the active one, with the current task's conversation or its own. */
export function activatePage(page: PageParts, pageId: string, isTaskPage: boolean, url?: string): void {
  if (isTaskPage) page.assistant.activateTaskConversationView(pageId);
  else page.assistant.activateBrowserAssistantThread(pageId, { url });
  page.stores.browser.patch({ activeBrowserViewId: pageId });
}

/** Remembers which page serves the sites of these addresses. */
export function rememberPage(page: PageParts, shown: CommittedPage, ...otherUrls: string[]): void {
  if (shown.incognito) return;
  for (const url of [...otherUrls, shown.url])
    if (url) page.stores.browser.resources.browserViewCache.set(browserViewKey(url), shown.id);
}

/** Lets the strip show a page that is being opened. Gives what ends that, unless a newer page has taken its place. */
export function markOpening(
  page: PageParts,
  opening: Omit<OpeningBrowserPage, 'previousPageIds'>,
): () => void {
  const { browser } = page.stores;
  const previousPageIds = new Set(browser.snapshot().openBrowserPageState.map(({ id }) => id));
  const openingBrowserPage = { ...opening, previousPageIds };
  browser.patch({ openingBrowserPage });
  page.browser.renderOpenBrowserPages();
  return () => {
    if (browser.snapshot().openingBrowserPage !== openingBrowserPage) return;
    browser.patch({ openingBrowserPage: null });
    page.browser.renderOpenBrowserPages();
  };
}

/**
 * Counts the keys and clicks that lead to another tab and have yet to bring it on screen. What is typed until then
 * waits in the host for the tab that is there in the end.
 */
export function countChoices(change: 1 | -1): void {
  countSteps('choosingTab', change);
}

/**
 * Gives a web page the keyboard. What is typed until the host has done so comes along, and isn't lost between
 * the two.
 */
export async function whileGivingKeyboard<Result>(give: () => Promise<Result>): Promise<Result> {
  countSteps('givesKeyboard', 1);
  try {
    return await give();
  } finally {
    countSteps('givesKeyboard', -1);
  }
}

/** Marks for the host how many such steps are under way. */
function countSteps(mark: 'choosingTab' | 'givesKeyboard', change: 1 | -1): void {
  const { dataset } = document.body;
  const underWay = Number(dataset[mark] ?? 0) + change;
  if (underWay > 0) dataset[mark] = String(underWay);
  else delete dataset[mark];
}

/** Stops tasks that are still being read, because the user has turned elsewhere: they must not take the screen back. */
export function abandonTaskRestores({ stores: { task, workspace } }: PageParts): void {
  if (workspace.cancelTaskRestores()) task.patch({ taskRestoreEpoch: task.snapshot().taskRestoreEpoch + 1 });
}

/** Returns the keyboard to whoever was writing beside the page, unless they have begun to type an address meanwhile. */
export async function returnToField(page: PageParts, pageId: string, field: HTMLElement): Promise<void> {
  const { browser, view } = page.stores;
  const isInAddress = () => document.activeElement === view.browserAddress;
  if (isInAddress()) return;
  const isOfAsk = field === page.askPanel.field;
  const isThere = isOfAsk ? page.askPanel.isShown() : field.checkVisibility();
  if (!isThere) return void page.keyboard.toWebPage();
  await page.keyboard.toThisPage(pageId);
  if (browser.snapshot().activeBrowserViewId !== pageId || isInAddress()) return;
  if (isOfAsk) page.pageChat.focusComposer();
  else field.focus({ preventScroll: true });
}
