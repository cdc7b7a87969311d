/*
 * Takes the offer to become the default browser from the popup to the thanks for it, using the
 * desktop's real settings tool, and is skipped where that tool isn't installed. The popup's state
 * and the account are prepared through the page before it is told to look again.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from '../fixture/test.ts';

/** The whole way takes the desktop's own tool, which is slow. */
const PATIENCE = 90_000;

const popup = (page: Page) => page.locator('.home-default-browser-popup');

test.runIf(existsSync('/usr/bin/xdg-settings'))(
  'Home offers to make the application the default browser, and tells what it has brought',
  async ({ launch, userDataFolder }) => {
    // The folders keep the tool's settings inside this test's own data, and X-Generic makes it
    // take its general way instead of that of a particular desktop.
    const application = launch({
      XDG_CONFIG_HOME: join(userDataFolder, 'config'),
      XDG_DATA_HOME: join(userDataFolder, 'data'),
      XDG_CURRENT_DESKTOP: 'X-Generic',
      BROWSER: '',
    });
    const page = await (await application.firstWindow()).page();
    await page.locator('main.app:not([inert])').waitFor();
    // Somebody who wants to be reminded again, and who has an account by now.
    await page.evaluate(async () => {
      // Both must be in place before the 'online' event, which is what makes the page look at
      // them.
      window.orvanBrowser?.setUiPreference?.('defaultBrowserPromptState', '');
      await window.OrvanApi.json('/api/account/request-email-verification', {
        method: 'POST',
        body: { email: 'me@example.test' },
      });
      // The page looks again.
      window.dispatchEvent(new Event('online'));
    });
    await popup(page).getByText('Get 50 extra AI credits/month').waitFor({ timeout: PATIENCE });
    await popup(page).getByRole('button', { name: 'Make Orvanta default' }).click();
    await popup(page).getByText('You now get 150 free AI credits each month.').waitFor({ timeout: PATIENCE });

    await popup(page).getByRole('button', { name: 'Dismiss' }).focus();
    await page.keyboard.press('Enter');
    await popup(page).waitFor({ state: 'detached' });
    // The popup held the focus, so on closing it has to hand it on to the command field.
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('start-command');
  },
  2 * PATIENCE,
);
