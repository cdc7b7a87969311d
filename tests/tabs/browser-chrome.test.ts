import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { test as base, expect } from '../fixture/test.ts';

/** `host` serves a page for every path, titled by it. */
const test = base
  .extend('host', async ({ task: _ }, { onCleanup }) => {
    const site = createServer(({ url = '' }, reply) =>
      reply
        .writeHead(200, { 'content-type': 'text/html' })
        .end(`<title>${url.slice(1)}</title><h1>${url}</h1>`),
    ).listen(0, '127.0.0.1');
    await once(site, 'listening');
    onCleanup(() => site.close().closeAllConnections());
    return `localhost:${(site.address() as AddressInfo).port}`;
  })
  .extend('page', async ({ application }) => {
    const page = await (await application.firstWindow()).page();
    await page.locator('main.app:not([inert])').waitFor();
    return page;
  });

const addressBox = (page: Page) => page.getByRole('combobox', { name: 'Address' });
const titles = (page: Page) => page.locator('.browser-tab-title').allTextContents();
const selected = (page: Page, name: string) => page.getByRole('tab', { name, selected: true }).waitFor();
const surfaceMode = (page: Page) =>
  page.evaluate(async () => (await window.orvanBrowser?.getSurfacePresentation?.())?.mode);

/** The strip marks a tab at once. Its page comes later, and takes the keyboard when it does. */
async function shown(page: Page, name: string): Promise<void> {
  await selected(page, name);
  const titleOnScreen = () =>
    page.evaluate(async () => {
      const surface = await window.orvanBrowser?.getSurfacePresentation?.();
      const { pages = [] } = (await window.orvanBrowser?.listPages?.()) ?? {};
      return (
        surface?.mode === 'native' &&
        !surface.pending &&
        pages.find(({ id }) => id === surface.nativePageId)?.title
      );
    });
  await expect.poll(titleOnScreen).toBe(name);
}

async function openTab(page: Page, host: string, name: string): Promise<void> {
  const count = (await titles(page)).length;
  await page.locator('#browser-tab-new').press('Enter');
  await page.locator('.browser-tab.is-active').and(page.locator('.browser-tab').nth(count)).waitFor();
  // The open tabs would cover what the new one shows.
  await expect.poll(() => page.getByRole('option').count()).toBe(0);
  await addressBox(page).fill(`${host}/${name}`);
  await addressBox(page).press('Enter');
  await shown(page, name);
}

/** Runs in the page. Over a website the longest notice has only the tabs' row to lie in. */
function isFreeUnderNotice(field: Element): boolean {
  const toast = window.OrvanRenderer.getFeature('toast');
  toast?.show('Short words. '.repeat(18));
  const { left, top, width, height } = field.getBoundingClientRect();
  const onTop = document.elementFromPoint(left + width / 2, top + height / 2);
  toast?.dismiss();
  return onTop === field;
}

test('tabs are opened, found, moved through, closed and brought back by keyboard', async ({ page, host }) => {
  for (const name of ['apples', 'bread', 'cheese']) await openTab(page, host, name);

  const box = addressBox(page);
  expect(await box.evaluate(isFreeUnderNotice)).toBe(true);

  // The rest of a known host is offered as selected text, and stays away once it is deleted.
  await box.fill('');
  await box.pressSequentially('loc');
  await expect.poll(() => box.inputValue()).toBe(host);
  await box.press('Backspace');
  await page.getByRole('option', { name: /Search Google for “loc”/, selected: true }).waitFor();
  expect(await box.inputValue()).toBe('loc');
  await box.press('Escape');
  await expect.poll(() => box.inputValue()).toBe(`http://${host}/cheese`);

  // A tab of another Space is shown among its own.
  await page.getByRole('button', { name: 'Switch to Personal' }).click();
  await expect.poll(() => titles(page)).toEqual(['New tab']);
  await box.fill('appl');
  // Enter would search for the word, though a tab's title begins with it.
  await page.getByRole('option', { name: /Search Google for “appl”/, selected: true }).waitFor();
  expect(await accessibilityFindings(page)).toEqual([]);
  await box.press('ArrowDown');
  await box.press('ArrowDown');
  await page.getByRole('option', { name: /Switch to existing tab.*apples/, selected: true }).waitFor();
  await box.press('Enter');
  await shown(page, 'apples');
  expect(await titles(page)).toEqual(['New tab', 'apples', 'bread', 'cheese']);

  // Home's field doesn't end the way along the strip.
  const apples = page.getByRole('tab', { name: 'apples' });
  // The page that has just come may still take the keyboard from its tab.
  await expect.poll(() => apples.press('ArrowLeft').then(() => box.inputValue())).toBe('orvanta://home');
  await page.locator('.browser-tab-open:focus', { hasText: 'New tab' }).waitFor();
  await page.keyboard.press('ArrowRight');
  await shown(page, 'apples');
  const bread = page.getByRole('tab', { name: 'bread' });
  const isSelected = () => bread.getAttribute('aria-selected');
  await expect.poll(() => apples.press('ArrowRight').then(isSelected)).toBe('true');
  await shown(page, 'bread');
  const minimize = () =>
    page
      .getByRole('button', { name: 'Minimize bread' })
      .press('Enter', { timeout: 2_000 })
      .catch(() => {});
  await expect.poll(() => minimize().then(() => titles(page))).toEqual(['New tab', 'apples', 'cheese']);

  // A tab that is told twice to close is remembered once.
  await page.getByRole('button', { name: 'Close cheese' }).evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await expect.poll(() => titles(page)).toEqual(['New tab', 'apples']);

  const list = page.getByRole('dialog', { name: 'Tabs' });
  /** The page that has just come may take the keyboard from the button before the key is pressed. */
  const openList = () =>
    vi.waitFor(async () => {
      await page.getByRole('button', { name: 'Search tabs' }).press('Enter');
      await list.waitFor({ timeout: 2_000 });
    }, 30_000);
  for (const name of ['cheese', 'bread']) {
    await openList();
    await list.getByLabel('Search tabs').fill(name);
    await expect.poll(() => list.locator('.minimized-tab-restore strong').allTextContents()).toEqual([name]);
    await list.getByLabel('Search tabs').press('Enter');
    await shown(page, name);
  }

  await openList();
  await list.getByLabel('Search tabs').fill(host);
  // Only in a grid does a screen reader leave the arrow keys to the list.
  const rows = list.getByRole('grid', { name: 'Open tabs' }).getByRole('row');
  for (const index of [0, 1]) {
    await page.keyboard.press('ArrowDown');
    await rows.nth(index).locator('.minimized-tab-restore:focus').waitFor();
  }
  await list.getByLabel('Select all tabs').press('Space');
  expect(await accessibilityFindings(page)).toEqual([]);
  await list.getByRole('button', { name: 'Close 3 tabs' }).press('Enter');
  await expect.poll(() => titles(page)).toEqual(['New tab']);
  await expect.poll(() => list.locator('[data-state="closed"]').count()).toBe(3);
});

test('a page is hidden only behind its picture, and comes back when the last overlay is gone', async ({
  page,
  host,
}) => {
  await openTab(page, host, 'apples');
  await expect.poll(() => surfaceMode(page)).toBe('native');
  const changes = await page.evaluateHandle(() => {
    const seen: string[] = [];
    window.orvanBrowser?.onSurfaceState?.(({ mode }) => seen.push(mode));
    return seen;
  });

  const more = page.getByRole('button', { name: 'More browser actions' });
  await more.press('ArrowUp');
  await page.locator('#browser-more-menu:not(.is-pending)').waitFor();
  expect(await surfaceMode(page)).toBe('suspended');
  await page.locator('.browser-overlay-snapshot').waitFor();
  await page.keyboard.press('ArrowRight');
  expect(await accessibilityFindings(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.getByRole('menu').count()).toBe(1);

  await page.getByRole('menuitem', { name: 'Zoom in' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Reset zoom, 110%' }).waitFor();

  // From the menu straight into a dialog: the page must not come back in between.
  await page.keyboard.press('Control+Shift+A');
  await page.getByRole('dialog', { name: 'Tabs' }).waitFor();
  await expect.poll(() => page.getByRole('menu').count()).toBe(0);
  expect(await changes.jsonValue()).toEqual(['suspended']);
  await page.keyboard.press('Escape');
  await expect.poll(() => changes.jsonValue()).toEqual(['suspended', 'native']);
  await page.locator('.browser-overlay-snapshot').waitFor({ state: 'detached' });
});
