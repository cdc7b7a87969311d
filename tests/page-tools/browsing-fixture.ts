import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';
import { test as base } from '../fixture/test.ts';

export const eventually = <Result>(check: () => Result | Promise<Result>) => vi.waitFor(check);

/** The application with a Downloads folder of its own, its window's page `ui`, and ways to its other pages. */
export const test = base.extend('desk', async ({ launch, userDataFolder }) => {
  const home = join(userDataFolder, 'home');
  const folder = join(home, 'Downloads');
  await mkdir(folder, { recursive: true });
  const application = launch({ HOME: home, USERPROFILE: home, XDG_CONFIG_HOME: '' });
  const ui = await (await application.firstWindow()).page();
  await ui.locator('main.app:not([inert])').waitFor();

  /** The page whose address or title contains this. */
  const find = (text: string): Promise<Page> =>
    eventually(async () => {
      for (const page of (await application.browser()).contexts().flatMap((context) => context.pages()))
        if (page !== ui && (page.url().includes(text) || (await page.title()).includes(text))) return page;
      throw new Error(`No page shows ${text}.`);
    });

  const shown = () =>
    eventually(async () => {
      const surface = await ui.evaluate(() => window.orvanBrowser?.getSurfacePresentation?.());
      if (surface?.mode !== 'native') throw new Error(`The tab area shows ${surface?.mode}.`);
    });

  async function visit(address: string, sign = address): Promise<Page> {
    await ui.evaluate(
      (url) =>
        window.orvanBrowser?.internalAction?.({
          type: url.startsWith('http') ? 'open-url' : 'navigate-internal',
          url,
        }),
      address,
    );
    const page = await find(sign);
    await page.waitForLoadState();
    await shown();
    return page;
  }

  /** Waits for news of a download. Its list would close by itself in a few seconds, unless it gets the focus. */
  async function announced(news: string): Promise<void> {
    await ui.locator('.browser-downloads [role=status]', { hasText: news }).waitFor({ state: 'attached' });
    await ui.locator('.browser-downloads-popover').dispatchEvent('focusin');
  }

  return { application, ui, folder, find, visit, shown, announced };
});
