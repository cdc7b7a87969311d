import type { Page } from 'playwright-core';
import { vi } from 'vitest';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { TestApplication } from '../fixture/application.ts';
import { expect, test } from '../fixture/test.ts';

async function documentAt(application: TestApplication, route: string): Promise<Page> {
  const pages = (await application.browser()).contexts().flatMap((context) => context.pages());
  const found = pages.find((page) => page.url().includes(`route=${route}`));
  if (!found) throw new Error(`No document shows ${route}.`);
  await found.locator('html[data-orvanta-route-ready] .internal-pages').waitFor();
  return found;
}

test('the product’s own pages open in their tabs, lead to each other, and have no say over tabs', async ({
  application,
}) => {
  const page = await (await application.firstWindow()).page();
  await page.locator('main.app:not([inert])').waitFor();
  const address = page.getByRole('combobox', { name: 'Address' });
  const selected = (name: string) => page.getByRole('tab', { name, selected: true }).waitFor();

  await address.fill('orvanta://history');
  await address.press('Enter');
  await selected('History');
  const history = await vi.waitFor(() => documentAt(application, 'history'));
  // Whoever opens it searches at once.
  await history.locator('input:focus').waitFor();
  const refusal = await history.evaluate(async () => {
    await window.orvanBrowser?.getHistory?.({});
    return window.orvanBrowser?.closePage?.('__orvanta_history__').then(() => 'closed', String);
  });
  expect(refusal).not.toBe('closed');

  const go = (from: Page, url: string) =>
    from.evaluate((url) => window.orvanBrowser?.internalAction?.({ type: 'navigate-internal', url }), url);
  await go(history, 'orvanta://preferences/appearance');
  await selected('Appearance');
  await go(await vi.waitFor(() => documentAt(application, 'appearance')), 'orvanta://preferences');
  await selected('Preferences');
  await expect.poll(() => address.inputValue()).toBe('orvanta://preferences');

  await page.getByRole('tab', { name: 'History' }).click();
  await selected('History');
  await expect.poll(() => address.inputValue()).toBe('orvanta://history');
  await expect
    .poll(() => page.locator('.browser-tab-title').allTextContents())
    .toEqual(['New tab', 'History', 'Preferences']);

  await address.fill('orvanta://preferences?section=account');
  await address.press('Enter');
  const preferences = await vi.waitFor(() => documentAt(application, 'preferences'));
  await preferences.getByRole('heading', { name: 'Account access' }).waitFor();

  await go(preferences, 'orvanta://agents/builder/draft-0');
  await selected('Agent Builder');
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await selected('Account access');
  await expect.poll(() => address.inputValue()).toBe('orvanta://preferences?section=account');
});

test('a document takes neither its former tab from a website nor the address box from whoever types', async ({
  application,
}) => {
  await using site = await startTestSite({ '/letter': '<title>Letter</title><textarea></textarea>' });
  const page = await (await application.firstWindow()).page();
  await page.locator('main.app:not([inert])').waitFor();
  const address = page.getByRole('combobox', { name: 'Address' });
  const titles = () => page.locator('.browser-tab-title').allTextContents();
  const selected = (name: string) => page.getByRole('tab', { name, selected: true }).waitFor();

  await address.fill('orvanta://history');
  await address.press('Enter');
  await selected('History');
  await address.fill(`${site.origin}/letter`);
  await address.press('Enter');
  await selected('Letter');

  // All of it within one turn of the page, so that the document has yet to come.
  await address.fill('orvanta://history');
  await address.evaluate((box: HTMLInputElement) => {
    box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    box.focus();
    box.select();
    document.execCommand('insertText', false, 'what comes next');
  });
  await selected('History');
  await expect.poll(titles).toEqual(['New tab', 'Letter', 'History']);
  expect(await address.inputValue()).toBe('what comes next');
  await page.getByRole('tab', { name: 'Letter' }).click();
  await expect.poll(() => address.inputValue()).toBe(`${site.origin}/letter`);
  await page.getByRole('tab', { name: 'History' }).click();
  await expect.poll(() => address.inputValue()).toBe('what comes next');
});
