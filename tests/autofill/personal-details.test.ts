import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import { findBrowser } from '#shell/find-browser.mjs';
import { startTestSite } from '#shell/testing/test-site.ts';
import { expect, test } from '../fixture/test.ts';

const PATIENCE = 60_000;
const CLICK_AGAIN_MS = 10_000;

const CHECKOUT = `<!doctype html><title>Checkout</title><h1>Checkout</h1>
<form><p><label>Full name <input autocomplete="name"></label><p><label>Card number <input autocomplete="cc-number"></label></form>`;

test('details that are saved with the agent are offered at a checkout, and a card waits for its owner', async ({
  launch,
  userDataFolder,
}) => {
  await using site = await startTestSite({ '/checkout': CHECKOUT }, { secure: true });
  const engine = join(userDataFolder, 'engine.sh');
  await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" --ignore-certificate-errors "$@"\n`, {
    mode: 0o755,
  });
  const application = launch({ ORVAN_BROWSER: engine });
  const shell = await (await application.firstWindow()).page();
  const browser = await application.browser();
  const find = (fits: (page: Page) => boolean | Promise<boolean>, patience = PATIENCE): Promise<Page> =>
    vi.waitUntil(async () => {
      for (const page of browser.contexts().flatMap((context) => context.pages()))
        if (await Promise.resolve(fits(page)).catch(() => false)) return page;
      return undefined;
    }, patience) as Promise<Page>;
  /** The list may be gone before the button is up again. */
  const choose = (list: Page, name: string) =>
    list
      .getByRole('option', { name })
      .click()
      .catch(() => {});
  const isTitled = (title: string) => async (page: Page) => (await page.title()) === title;

  await shell.locator('main.app:not([inert])').waitFor();
  const address = shell.getByRole('combobox', { name: 'Address' });
  async function goTo(url: string): Promise<void> {
    await address.fill(url);
    await address.press('Enter');
  }
  await goTo('orvanta://preferences/agents');
  const library = await find((page) => page.url().includes('route=agents'));
  const agent = library.getByRole('article').filter({ hasText: 'Autofill & Sign-in' });
  await agent.getByRole('button', { name: 'Set up' }).click();
  await shell.getByRole('button', { name: 'Manage personal details' }).click();
  await shell.getByLabel('Full name').fill('Ada Lovelace');
  await shell.getByText('Payments', { exact: true }).click();
  await shell.getByLabel('Card number').fill('4111 1111 1111 1111');
  await shell.getByRole('button', { name: 'Save personal details' }).click();
  await shell.getByText('Personal details saved.').waitFor();

  await goTo(`${site.origin}/checkout`);
  const checkout = await find((page) => page.url().startsWith(site.origin));
  /** Whoever clicks in a page that is only coming into view is offered nothing, and clicks again. */
  async function listAt(label: string): Promise<Page> {
    for (;;) {
      const { x = 0, y = 0, height = 0 } = (await checkout.getByLabel(label).boundingBox()) ?? {};
      await application.clickInTab(checkout.url(), x + 10, y + height / 2);
      const list = await find(isTitled('Autofill'), CLICK_AGAIN_MS).catch(() => undefined);
      if (list) return list;
    }
  }
  const names = await listAt('Full name');
  await choose(names, 'Ada Lovelace');
  await expect.poll(() => checkout.getByLabel('Full name').inputValue()).toBe('Ada Lovelace');

  await vi.waitUntil(() => names.isClosed(), PATIENCE);
  await choose(await listAt('Card number'), '•••• 1111');
  await expect
    .poll(application.readDialog, { timeout: PATIENCE })
    .toContain(`fill saved payment or identity details on ${new URL(site.origin).host}`);
  await application.press('Cancel');
  await expect.poll(application.readDialog).toBe('');
  expect(await checkout.getByLabel('Card number').inputValue()).toBe('');
});
