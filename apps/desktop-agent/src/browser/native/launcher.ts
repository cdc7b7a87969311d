import type { BrowserContext, Page } from 'playwright-core';

import { parseWebUrl } from '#shared/web/web-url.ts';
import type { BrowserLauncher, BrowserRuntime, RuntimeContext } from '../../runtime/browser-runtimes.ts';
import { withoutFragment } from '../locks/target-binding.ts';
import { pauseUnlessCancelled } from '../safety/bounded-read.ts';
import { offerSurroundings } from '../session/surroundings.ts';
import { type HostTransport, noteAttachment } from './attached-pages.ts';
import { readPageTarget } from './page-targets.ts';

/** How long the launch waits for tabs that are open already. Slower ones join when they answer. */
const OPEN_TABS_TIMEOUT_MS = 2000;
const NEW_PAGE_TIMEOUT_MS = 15_000;
const LOOK_AGAIN_MS = 10;

/** The private runtime's context for each connection. */
const privateContexts = new WeakMap<BrowserRuntime['browser'], RuntimeContext>();

/** What gives the runtime the host's tabs as its browser. Null when the host has no endpoint for that. */
export function createBrowserLauncher(
  endpoint: string | undefined,
  host: HostTransport,
): BrowserLauncher | null {
  if (!endpoint || !host.present) return null;
  return Object.freeze({
    launch: () => launchBrowser(endpoint, host),
    createPage: createRuntimePage,
    createPrivate: createPrivateRuntime,
    closePrivate: closePrivateRuntime,
  });
}

/** Attaches to the host's tabs, and changes nothing about them: the user goes on working there. */
export async function launchBrowser(endpoint: string, host: HostTransport): Promise<BrowserRuntime> {
  const [{ chromium, selectors }, { createNativeBrowserTransport }] = await Promise.all([
    import('playwright-core'),
    import('./transport.ts'),
  ]);
  await offerSurroundings(selectors);
  const transport = await createNativeBrowserTransport(endpoint);
  const browser = await chromium.connectOverCDP(transport, { noDefaults: true }).catch((error) => {
    transport.close();
    throw error;
  });
  const [tabs] = browser.contexts() as [BrowserContext];
  // Without a listener the library would dismiss every dialog in every tab before the user has read it.
  tabs.on('dialog', () => {});

  const homes = new WeakMap<Page, RuntimeContext>();
  const shared = createRuntimeContext(tabs, homes, () => openTab(tabs, host, false));
  const privately = createRuntimeContext(tabs, homes, () => openTab(tabs, host, true));
  privateContexts.set(browser, privately);
  noteAttachment(tabs, { host, contextOf: (page) => homes.get(page) });
  tabs.on('page', async (page) => {
    const target = await readPageTarget(page, { timeoutMs: NEW_PAGE_TIMEOUT_MS, signal: null }).catch(
      () => null,
    );
    if (target) homes.set(page, target.partition?.startsWith('persist:') ? shared : privately);
  });

  const openTabs = transport.announcePages();
  await lookUntil(() => shared.pages().length + privately.pages().length >= openTabs, OPEN_TABS_TIMEOUT_MS);
  return {
    context: shared,
    browser,
    host,
    ownsContext: false,
    sessionMode: 'native_cdp',
    privateSession: false,
  };
}

export function createRuntimePage(browserRuntime: BrowserRuntime): Promise<Page> {
  return browserRuntime.context.newPage();
}

/** The shared browser, seen through its private tabs alone. */
export async function createPrivateRuntime(shared: BrowserRuntime): Promise<BrowserRuntime> {
  const context = privateContexts.get(shared.browser);
  if (!context) throw new Error('This browser has no private tabs.');
  return { ...shared, context, privateSession: true };
}

export async function closePrivateRuntime(browserRuntime: BrowserRuntime | null): Promise<void> {
  await browserRuntime?.context.close();
}

/**
 * Of the open pages the one to work in for an address: the newest that shows it, fragments aside. A page of the same
 * site is not enough, as the task would take the user away from what they have there.
 */
export function selectActiveRuntimePage(pages: readonly Page[], url: string): Page | null {
  const wanted = parseWebUrl(url);
  if (!wanted) return null;
  const shows = (page: Page) => withoutFragment(page.url()) === withoutFragment(wanted.href);
  return pages.findLast((page) => !page.isClosed() && shows(page)) ?? null;
}

/** The tabs of one kind, private or not. Closing ends only those that the runtime opened. */
function createRuntimeContext(
  tabs: BrowserContext,
  homes: WeakMap<Page, RuntimeContext>,
  open: () => Promise<Page>,
): RuntimeContext {
  const opened = new WeakSet<Page>();
  const context: RuntimeContext = Object.freeze({
    pages: () => tabs.pages().filter((page) => homes.get(page) === context),
    async newPage() {
      const page = await open();
      opened.add(page);
      homes.set(page, context);
      return page;
    },
    async close() {
      const own = tabs.pages().filter((page) => opened.has(page));
      await Promise.allSettled(own.map((page) => page.close()));
    },
  });
  return context;
}

/** The host opens a hidden tab at an address of its own, by which it is found here. */
async function openTab(tabs: BrowserContext, host: HostTransport, incognito: boolean): Promise<Page> {
  const answer = await host.request('orvan-browser:create-page', { incognito }, NEW_PAGE_TIMEOUT_MS);
  if (answer?.error) throw new Error(answer.error);
  const find = () => tabs.pages().find((page) => page.url() === answer?.marker);
  const page = answer && (await lookUntil(find, NEW_PAGE_TIMEOUT_MS));
  if (!page) throw new Error('The browser did not open a page for this task in time. Please try again.');
  return page;
}

async function lookUntil<Found>(look: () => Found, timeoutMs: number): Promise<Found> {
  const deadline = Date.now() + timeoutMs;
  while (!look() && Date.now() < deadline) await pauseUnlessCancelled(LOOK_AGAIN_MS, null);
  return look();
}
