import type { Page } from 'playwright-core';
import { vi } from 'vitest';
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
});
