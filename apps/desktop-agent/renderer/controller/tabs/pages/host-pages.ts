// What the host is asked for a page: each of these leaves the screen as it is.
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { TabState } from '#shared/tabs/pages.ts';
import type { OpenPageOptions } from '#shared/tabs/requests.ts';
import type { BrowserOpenOptions } from '../../../contracts/tabs/pages/operations.ts';
import { browserViewKey } from '../../../page/workspace/page-addresses.ts';
import type { PageParts } from '../../page-parts.ts';
import { rememberPage } from './page-steps.ts';

const NO_BROWSER = 'The embedded browser is unavailable in this app build.';

/** Which page the host is to take for an address, and whose it is then. */
export function hostRequest(
  page: PageParts,
  url: string,
  title: string,
  options: BrowserOpenOptions,
): OpenPageOptions {
  const { browser, workspace } = page.stores;
  const {
    incognito = false,
    taskContext,
    universalApp,
    savedAppLaunch,
    savedAppId,
    savedAppAccountId,
  } = options;
  const key = browserViewKey(url);
  const mayReuse = options.reuseExisting !== false;
  const activeId =
    (mayReuse && options.reuseActivePage && browser.snapshot().activeBrowserViewId) || undefined;
  const mayFind = mayReuse && !options.reuseActivePage && !incognito;
  // An app is opened wherever it stands. An address is not open just because its site is.
  const isApp = !options.reuseExactUrl && (options.preserveExistingPage ?? savedAppLaunch) === true;
  const bySite = mayFind && isApp && !taskContext;
  const byAddress = mayFind && !bySite && (options.reuseExactUrl === true || !taskContext);
  const cachedId = browser.listedPage(browser.resources.browserViewCache.get(key))?.id;

  const spaceId = options.spaceId === undefined ? workspace.snapshot().activeSpaceId : options.spaceId;
  const retention = taskContext ? 'task' : page.sidebar.backgroundRetentionFor(url);
  return {
    id: bySite ? cachedId : activeId,
    key,
    url,
    title,
    reuseExisting: activeId !== undefined || bySite || byAddress,
    reuseExactUrl: byAddress,
    preserveExistingPage: bySite || byAddress,
    refreshExistingPage: byAddress && options.refreshExistingPage === true,
    incognito,
    spaceId: universalApp ? null : spaceId,
    launchContextSpaceId: universalApp ? (options.launchContextSpaceId ?? null) : spaceId,
    backgroundRetention: options.backgroundRetention ?? retention,
    // A task that is yet to begin must not take the page of another.
    taskOwnerId: options.taskOwnerId || (taskContext && byAddress ? null : undefined),
    savedAppLaunch,
    savedAppId,
    savedAppAccountId,
    schemeIsGuessed: options.schemeIsGuessed,
  };
}

/** Has the host open a page, which doesn't come on the screen by that. */
export async function openAtHost(page: PageParts, url: string, request: OpenPageOptions): Promise<TabState> {
  const open = window.orvanBrowser?.open;
  if (!open) throw new Error(NO_BROWSER);
  const resumeOverlay = !page.browser.hasBrowserBlockingOverlay();
  const bounds = page.browser.browserContentBounds();
  const opened = await open({ ...request, activate: false, resumeOverlay, bounds });
  rememberPage(page, opened, url);
  return opened;
}

/** Opens a page of a task that the user has left, where nobody sees it. */
export async function openBehindTask(
  page: PageParts,
  taskId: string,
  url: string,
  title: string,
): Promise<boolean> {
  const { taskTabs } = page.stores;
  const tab = taskTabs.get(taskId);
  const { open, closePage } = window.orvanBrowser ?? {};
  if (!tab || !open) return false;
  const { nativeId: id, incognito, spaceId } = tab;
  const belonging = { taskOwnerId: taskId, incognito, spaceId, backgroundRetention: 'task' } as const;
  const opened = await open({ id, url, title, reuseExisting: false, activate: false, ...belonging });
  if (!taskTabs.bindBrowserContext(taskId, opened.id, url)) {
    await closePage?.(opened.id).catch(() => null);
    return false;
  }
  await page.browser.refreshOpenBrowserPages();
  return true;
}

/** Has the window open an address, for an internal document has no tabs of its own. */
export async function askWindowToOpen(
  url: string,
  title: string,
  given: BrowserOpenOptions,
): Promise<boolean> {
  if (!isWebUrl(url)) return false;
  const options = {
    reuseExactUrl: given.reuseExactUrl === true,
    refreshExistingPage: given.refreshExistingPage === true,
  };
  const request = { type: 'open-url', url, title: title || 'Browser', options } as const;
  const answer = await window.orvanBrowser?.internalAction?.(request).catch(() => null);
  return answer?.ok === true;
}

/** Counts a website that the person has opened. */
export async function recordBrowserOpen(): Promise<void> {
  const request = { method: 'POST', headers: { 'content-type': 'application/json' }, body: {} } as const;
  await window.OrvanApi.request('/api/usage/browser-open', request).catch(() => null);
}
