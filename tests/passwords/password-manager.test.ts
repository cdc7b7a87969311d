/*
 * Opens the password manager through the window's bridge and watches both ends: the status that
 * the bridge reports, and the new page in the browser. With the page open, the status must go from
 * waiting for storage to ready with nothing saved.
 */
import { expect, test } from '../fixture/test.ts';

test('the Password Manager opens in a tab without the bridge of other pages, and leads back to them', async ({
  application,
}) => {
  const ui = await (await application.firstWindow()).page();
  await ui.locator('main.app:not([inert])').waitFor();
  const status = () => ui.evaluate(() => window.orvanBrowser?.getPasswordManagerStatus?.());
  // Nothing was stored yet, which says nothing against the storage.
  expect(await status()).toMatchObject({ available: true, passwordImportState: 'waiting_for_storage' });
  await ui.evaluate(() => window.orvanBrowser?.openPasswordManager?.());
  const browser = await application.browser();
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  const isManager = (url: string) => url.endsWith('/password-manager.html');
  await expect.poll(() => pages().some((page) => isManager(page.url()))).toBe(true);
  // The poll hands back no page, so it is looked up again; it could have closed in between.
  const manager = pages().find((page) => isManager(page.url()));
  if (!manager) throw new Error('The page is gone.');

  await manager.getByRole('heading', { name: 'Your saved sign-ins, together' }).waitFor();
  await expect.poll(status).toMatchObject({ passwordImportState: 'ready', savedCount: 0 });
  // `in` finds the name even if its value were undefined, so the bridge must be missing
  // altogether.
  expect(await manager.evaluate(() => 'orvanBrowser' in window)).toBe(false);
  await manager.getByRole('button', { name: /^Appearance/ }).click();
  await expect.poll(() => pages().some((page) => page.url().includes('route=appearance'))).toBe(true);
});
