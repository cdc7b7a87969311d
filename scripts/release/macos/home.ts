// The UI page of a running build, as a page-automation library reaches it.
import { type Browser, chromium, type Page } from 'playwright-core';

import type { RemoteConfigSource } from '#shared/app/contract.ts';
import type { HostBridge } from '../../../apps/desktop-agent/renderer/contracts/globals/host.ts';
import { type HostModule, type RunningHost, untilReady } from '../harness/host.ts';
import { wait } from '../harness/wait.ts';

/**
 * Limits a single attempt. `wait` cuts none short, so one that hangs would otherwise use up the
 * patience and more.
 */
const CONNECT_MS = 10_000;
/**
 * Short, so that a page that goes away while Home loads is soon looked up anew.
 */
const ATTACH_MS = 2_000;
const SIGNED_SOURCES: readonly RemoteConfigSource[] = ['backend', 'validated_cache', 'cache'];

/** All of the build's pages. */
export async function connectPages(host: RunningHost, patience: number): Promise<Browser> {
  // While the first pages come and go, a connection may hang.
  await wait(() => untilReady(host), 'Packaged application', patience);
  // Each attempt has the host open the automation again, with a new secret, and connects to the
  // address that it gives.
  const connect = async () =>
    chromium.connectOverCDP(await host.run(openAutomation), { timeout: CONNECT_MS });
  return wait(connect, 'Page automation', patience);
}

/** In the host: offers every page, the application's own among them. */
async function openAutomation({ shell }: HostModule): Promise<string> {
  const secret = process.getBuiltinModule('node:crypto').randomUUID();
  return (await shell.automation.open({ port: 0, secret, offers: () => true })).url;
}

/**
 * Without a browser there are no pages, which ends in the same error as no match. Of several
 * matches the first one counts.
 */
export function findPage(browser: Browser | null, isWanted: (url: string) => boolean): Page {
  const pages = (browser?.contexts() ?? []).flatMap((context) => context.pages());
  const found = pages.find((page) => isWanted(page.url()));
  if (!found) throw new Error('There is no such page.');
  return found;
}

/** Waits for the page that shows the UI, and ends its welcome. */
export async function openHome(browser: Browser, patience: number): Promise<Page> {
  const findHome = async () => {
    // Home is the bare root on some port: a path of `/` matches, the `/retained` of the fixture
    // page on the same host doesn't.
    const found = findPage(browser, (url) => /^http:\/\/127\.0\.0\.1:\d+\/$/.test(url));
    // Being attached is enough, whether the button can be seen yet or not.
    await found.locator('#profile-menu-button').waitFor({ state: 'attached', timeout: ATTACH_MS });
    return found;
  };
  const page = await wait(findHome, 'Packaged Home', patience);
  // From here on it also holds for later actions of the caller on this page, and for the wait for
  // the welcome to go.
  page.setDefaultTimeout(patience);
  const welcome = page.locator('#onboarding-welcome');
  if (await welcome.isVisible()) {
    const detail = { skipGuidedTour: true };
    await welcome.dispatchEvent('capability-carousel:finish', { bubbles: true, detail });
    await welcome.waitFor({ state: 'hidden' });
  }
  return page;
}

/** Settles when Home follows what the hosted service has signed. */
export async function loadSignedHome(page: Page, patience: number) {
  // Only starts the retry. What came of it is read from the status below, so the answer isn't
  // looked at.
  await page.evaluate(async () => {
    await window.OrvanApi.request('/api/suggestions/retry', { method: 'POST' });
  });
  const readSigned = async () => {
    const { remoteConfig } = await page.evaluate(() => window.OrvanApi.json('/api/status'));
    const { source, error = '' } = remoteConfig;
    // An unsigned source is thrown so that `wait` asks again. If the time runs out, its message
    // names the last source and error.
    if (!SIGNED_SOURCES.includes(source)) throw new Error(`its source is ${source} ${error}`);
    return remoteConfig;
  };
  return wait(readSigned, 'Backend-signed production Home', patience);
}

/** In a tab of its own, whose id it gives. */
export function openTab(home: Page, address: string): Promise<string> {
  return home.evaluate(async (url) => {
    const { open, listPages } = window.orvanBrowser as Required<HostBridge>;
    // Without reuse, so that a tab that has the address already is not taken for the new one.
    const { id } = await open({ url, reuseExisting: false });
    const { pages } = await listPages();
    const listed = pages.find((page) => page.url === url);
    if (!id || !listed) throw new Error('The fixture has no tab.');
    // The id comes from the list, since `readRetained` searches the same list for it later. If
    // several tabs had this address, it would be the first one's.
    return listed.id;
  }, address);
}

/**
 * Counts all of them: a link that was opened twice gives 2, where a search would stop at the
 * first.
 */
export function countTabs(home: Page, address: string): Promise<number> {
  return home.evaluate(async (url) => {
    const { pages } = await (window.orvanBrowser as Required<HostBridge>).listPages();
    return pages.filter((page) => page.url === url).length;
  }, address);
}

export async function deleteAccount(home: Page): Promise<void> {
  const { deleted } = await home.evaluate(() =>
    window.OrvanApi.json('/api/release/access', { method: 'DELETE' }),
  );
  // An answer without the flag counts as a failure, too. The message names what was expected.
  if (deleted !== true) throw new Error('Synthetic production account deleted');
}
