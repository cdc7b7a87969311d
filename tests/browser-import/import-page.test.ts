import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import { navigation, sessionFile } from '#common/browser-import/testing/session-file.ts';
import {
  writeChromiumProfile,
  writeLocalState,
} from '#common/browser-import/testing/write-chromium-profile.ts';
import type { TestApplication } from '../fixture/application.ts';
import { expect, test } from '../fixture/test.ts';

const GITHUB = 'http://github.localhost/';
const NEWS = 'http://news.localhost/today';

/** The window's own page, and the Preferences document with the import page. */
async function openImportPage(application: TestApplication): Promise<{ shell: Page; page: Page }> {
  const shell = await (await application.firstWindow()).page();
  await shell.locator('main.app:not([inert])').waitFor();
  const address = shell.getByRole('combobox', { name: 'Address' });
  await address.fill('orvanta://preferences/import');
  await address.press('Enter');
  const browser = await application.browser();
  const page = await vi.waitUntil(
    () =>
      browser
        .contexts()
        .flatMap((context) => context.pages())
        .find((one) => one.url().includes('orvanta-document=preferences')),
    60_000,
  );
  return { shell, page };
}

test('another browser’s bookmarks, tabs and favourite sites arrive, and the person is greeted', async ({
  launch,
  userDataFolder,
}) => {
  const config = join(userDataFolder, 'config');
  const root = join(config, 'google-chrome');
  const application = launch({ XDG_CONFIG_HOME: config });
  const { shell, page } = await openImportPage(application);
  await page.getByText('No browsers found').waitFor();

  const profile = await writeChromiumProfile(root, {
    bookmarks: [{ name: 'Code', url: GITHUB }],
    history: [{ url: NEWS, title: 'News', visits: 7 }],
  });
  await writeLocalState(root, {
    Default: { name: 'Work', gaia_name: 'Ada Byron', user_name: 'ada@example.org' },
  });
  await mkdir(join(profile, 'Sessions'));
  const tabs = [
    [0, 1, 10],
    navigation(10, 0, GITHUB, 'Code'),
    [0, 1, 11],
    navigation(11, 0, NEWS, 'News'),
  ] as const;
  await writeFile(join(profile, 'Sessions/Session_1'), sessionFile(tabs));

  await page.getByRole('button', { name: 'Check again' }).click();
  await page.getByRole('radio', { name: 'Google Chrome' }).waitFor();
  await page.getByText('ada@example.org', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Import', exact: true }).click();
  await page.getByText('Import complete').waitFor();
  await page.getByText('Opened 2 tabs from the latest saved session.').waitFor();

  for (const name of ['Code', 'News']) await shell.getByRole('tab', { name }).waitFor();
  // The compact rail only keeps the name ready.
  await shell.locator('#workspace-profile-name', { hasText: 'Ada' }).waitFor({ state: 'attached' });
  // The sites are ranked as soon as the hosted service has said how.
  await shell.evaluate(() => window.OrvanApi.json('/api/suggestions/retry', { method: 'POST' }));
  await shell.getByRole('button', { name: 'Open News' }).waitFor();
  await page.getByRole('button', { name: 'View bookmarks' }).click();
  await page.getByRole('dialog', { name: 'Bookmarks' }).getByText('Code').first().waitFor();
  await page.keyboard.press('Escape');

  await writeFile(join(profile, 'Bookmarks'), '{"roots":');
  await page.getByRole('button', { name: 'Import again' }).click();
  await page
    .getByText(/Google Chrome bookmarks could not be read\. Quit Google Chrome and try again\./)
    .waitFor();
  expect(await page.getByText('previously imported bookmarks are still available').count()).toBe(1);
});
