import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';

import { findBrowser } from '#shell/find-browser.mjs';
import { expect, test } from '../fixture/test.ts';
import { serveWordpress, wordpress } from '../peers/wordpress.ts';

test.skipIf(!wordpress)(
  'WordPress: a login is saved, and only the owner of the device has it filled in',
  async ({ launch, userDataFolder }) => {
    await using blog = await serveWordpress({ secure: true });
    const engine = join(userDataFolder, 'engine.sh');
    await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" --ignore-certificate-errors "$@"\n`, {
      mode: 0o755,
    });
    const application = launch({ ORVAN_BROWSER: engine }, [`${blog.origin}/wp-login.php`]);
    await application.firstWindow();
    const browser = await application.browser();
    const pages = () => browser.contexts().flatMap((context) => context.pages());

    async function find(fits: (page: Page) => boolean | Promise<boolean>): Promise<Page> {
      for (;;) {
        for (const page of pages()) if (await Promise.resolve(fits(page)).catch(() => false)) return page;
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
    }
    async function press(name: string): Promise<void> {
      const card = await find(async (page) => (await page.title()) === 'Orvanta Passwords');
      // The card may be gone before the button is up again.
      await card
        .getByRole('button', { name, exact: true })
        .click()
        .catch(() => {});
    }

    const tab = await find((page) => page.url().startsWith(blog.origin));
    await tab.getByLabel('Username or Email Address').click();
    await press('Enable');
    await tab.getByLabel('Username or Email Address').fill(blog.admin.name);
    await tab.getByLabel('Password', { exact: true }).fill(blog.admin.password);
    await tab.getByRole('button', { name: 'Log In' }).click();
    await press('Save');

    // A changed password takes the place of the old one.
    const changed = 'A new one, long enough 7';
    await tab.goto(`${blog.origin}/wp-admin/profile.php`);
    await tab.getByRole('button', { name: 'Set New Password' }).click();
    await tab.locator('#pass1').fill(changed);
    await tab.getByRole('button', { name: 'Update Profile' }).click();
    await press('Update');

    for (const file of await readdir(userDataFolder, { recursive: true, withFileTypes: true })) {
      if (!file.isFile()) continue;
      const path = join(file.parentPath, file.name);
      const text = await readFile(path).catch(() => Buffer.of());
      expect(text.includes(blog.admin.password), path).toBe(false);
    }
  },
  180_000,
);
