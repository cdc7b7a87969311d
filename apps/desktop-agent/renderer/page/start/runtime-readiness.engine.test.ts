import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

type Status = Partial<RuntimeStartupSnapshot>;

/** A page whose host answers the given status. With `stopped` the test turns its clock. */
async function openWith(status: Status, { path = '/', broken = '', stopped = false } = {}): Promise<Page> {
  const page = await pages.open({ path: '/brand-mark.svg' });
  if (stopped) {
    await page.clock.install({ time: 0 });
    await page.clock.pauseAt(1_000);
  }
  await page.addInitScript((first) => {
    const host = { status: first, calls: [] as string[] };
    const call = (name: string, answer: unknown) => async () => {
      host.calls.push(name);
      return answer;
    };
    Object.assign(window, {
      host,
      OrvanStartup: {
        status: async () => host.status,
        retry: call('retry', { ok: true }),
        initialized: call('initialized', { ok: true }),
        navigationReady: call('navigationReady', { ok: true }),
      },
    });
  }, status);
  if (broken)
    await page.route(`**/${broken}`, (route) => route.fulfill({ body: 'throw new Error("broken")' }));
  await page.goto(pages.origin + path);
  return page;
}

const answer = (page: Page, status: Status) =>
  page.evaluate((next) => Object.assign(Reflect.get(window, 'host'), { status: next }), status);
const calls = (page: Page) => page.evaluate(() => Reflect.get(window, 'host').calls);
const shell = (page: Page) => page.locator('main.app');
const banner = (page: Page) => page.locator('#runtime-readiness-banner');
const retry = (page: Page) => page.locator('#runtime-readiness-retry');

async function expectShown(page: Page) {
  await page.locator('main.app:not([inert])').waitFor();
  expect(await banner(page).isVisible()).toBe(false);
}

test.concurrent('a ready runtime shows the first screen and never a banner', async () => {
  const page = await openWith({ state: 'ready' });
  await expectShown(page);
  await page.waitForFunction(
    () => Reflect.get(window, 'host').calls.join() === 'initialized,navigationReady',
  );
  expect(await page.evaluate(() => window.OrvanUrlUtils.directBrowserUrl('example.com'))).toBe(
    'https://example.com',
  );
});

test.concurrent('a slow runtime says so after two and a half seconds, then opens', async () => {
  const page = await openWith({ state: 'starting', stage: 'profile_activation' }, { stopped: true });
  await page.clock.runFor(2_400);
  expect(await banner(page).isVisible()).toBe(false);
  await page.clock.runFor(600);
  expect(await banner(page).innerText()).toBe(
    'Opening your profile…\nWaiting for secure storage. Respond to any system permission prompt to continue.',
  );
  await answer(page, {});
  await page.clock.runFor(500);
  expect(await banner(page).innerText()).toContain('Your browser will be ready shortly.');
  await answer(page, { state: 'ready' });
  await page.clock.resume();
  await expectShown(page);
});

test.concurrent('a failure that can be retried offers it, once at a time', async () => {
  const failed: Status = { state: 'recoverable_error', retryable: true, message: 'The disk is full.' };
  const page = await openWith(failed, { stopped: true });
  await page.clock.runFor(3_000);
  expect(await banner(page).innerText()).toBe('Orvanta needs your attention\nThe disk is full.\nTry again');
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers<void>();
    const startup = window.OrvanStartup as { retry: () => Promise<void> };
    const host = Reflect.get(window, 'host');
    startup.retry = () => {
      host.calls.push('retry');
      host.finishRetry = resolve;
      return promise;
    };
  });
  await retry(page).click();
  expect(await banner(page).innerText()).toContain('Orvanta is reopening the local profile.');
  await retry(page).click({ force: true });
  expect(await calls(page)).toEqual(['retry']);
  await page.evaluate(() => Reflect.get(window, 'host').finishRetry());
  await banner(page).getByText('The disk is full.').waitFor();

  await answer(page, { ...failed, retryable: false });
  await page.clock.runFor(500);
  expect(await retry(page).isVisible()).toBe(false);
});

test.concurrent.each(['scripts/components.js', 'scripts/app.js?v=dev-local'])(
  'a page whose %s throws says that it could not open',
  async (broken) => {
    const page = await openWith({ state: 'ready' }, { broken });
    await banner(page).waitFor();
    expect(await banner(page).innerText()).toBe(
      'Orvanta couldn’t open this profile\nRestart Orvanta and try again.',
    );
  },
);

test.concurrent('a script that cannot be loaded is named', async () => {
  const page = await pages.open({ path: '/brand-mark.svg' });
  await page.route('**/scripts/task-tabs.js', (route) => route.abort());
  await page.goto(pages.origin);
  await banner(page).waitFor();
  expect(await banner(page).innerText()).toContain(`Could not load ${pages.origin}/scripts/task-tabs.js`);
});

test.concurrent('a passive page waits for ever and runs nothing', async () => {
  const page = await openWith({ state: 'ready' }, { path: '/?runtime-passive=1', stopped: true });
  await page.clock.runFor(5_000);
  expect(await shell(page).evaluate((app) => (app as HTMLElement).inert)).toBe(true);
  expect(await banner(page).isVisible()).toBe(false);
  expect(await page.evaluate(() => window.OrvanRenderer)).toBeUndefined();
});

test.concurrent('an internal document asks no runtime, and shows itself when its first route is there', async () => {
  const page = await openWith({ state: 'starting' }, { path: '/?orvanta-document=agent-builder' });
  await expectShown(page);
  expect(await calls(page)).not.toContain('initialized');
  expect(await page.locator('.start-headline').isVisible()).toBe(false);
  await page.evaluate(() => {
    document.documentElement.dataset.orvantaRouteReady = 'true';
  });
  expect(await page.locator('.start-headline').isVisible()).toBe(true);
});

test.concurrent('a torn-off tab’s window is shown once it is complete', async () => {
  const page = await openWith({ state: 'ready' }, { path: '/?window=tab-only', stopped: true });
  expect(await page.locator('.start-headline').isVisible()).toBe(false);
  await page.clock.resume();
  expect(await page.evaluate(() => window.OrvanTabWindowPresentation?.ready)).toBe(true);
  expect(await page.locator('.start-headline').isVisible()).toBe(true);
});
