import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import { findBrowser } from '#shell/find-browser.mjs';
import { expect, test } from '../fixture/test.ts';
import { serveWordpress, wordpress } from '../peers/wordpress.ts';

test.skipIf(!wordpress)(
  'WordPress: a login and its changed password are saved, and stand readable in no file',
  async ({ launch, userDataFolder }) => {
    await using blog = await serveWordpress({ secure: true });
    const engine = join(userDataFolder, 'engine.sh');
    await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" --ignore-certificate-errors "$@"\n`, {
      mode: 0o755,
    });
    const application = launch({ ORVAN_BROWSER: engine }, [`${blog.origin}/wp-login.php`]);
    const ui = await (await application.firstWindow()).page();
    const browser = await application.browser();
    const pages = () => browser.contexts().flatMap((context) => context.pages());

    async function find(fits: (page: Page) => boolean | Promise<boolean>): Promise<Page> {
      for (;;) {
        for (const page of pages()) if (await Promise.resolve(fits(page)).catch(() => false)) return page;
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
    }
    const isCard = async (page: Page) => (await page.title()) === 'Orvanta Passwords';
    async function press(name: string): Promise<void> {
      const buttonOf = (page: Page) => page.getByRole('button', { name, exact: true });
      // The card before it may still be there, and this one may be gone before its button is up again.
      const card = await find(async (page) => (await isCard(page)) && buttonOf(page).isVisible());
      await buttonOf(card)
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
    // This page has sign-in fields again, so nobody can tell whether it worked: the person asks by themselves.
    await tab.getByText('Profile updated.').waitFor();
    await ui.getByRole('button', { name: 'Save password?' }).click();
    // The form names the account only by its address.
    await (await find(isCard)).getByLabel('Username or email').fill(blog.admin.name);
    await press('Save');
    await press('Replace');

    await expect
      .poll(() => ui.evaluate(() => window.orvanBrowser?.getPasswordManagerStatus?.()))
      .toMatchObject({ savedCount: 1, savedPasswords: [{ username: blog.admin.name }] });

    // Neither of them lies about anywhere.
    const secrets = [blog.admin.password, changed];
    const isReadable = (text: string | Buffer) => secrets.some((secret) => text.includes(secret));
    expect(isReadable(application.output)).toBe(false);
    // The engine removes folders while they are listed.
    const files = await vi.waitFor(() => readdir(userDataFolder, { recursive: true, withFileTypes: true }));
    for (const file of files) {
      const path = join(file.parentPath, file.name);
      if (file.isFile()) expect(isReadable(await readFile(path).catch(() => '')), path).toBe(false);
    }
  },
  180_000,
);
