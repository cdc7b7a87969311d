import type { Page } from 'playwright-core';

import { startTestSite } from '#shell/testing/test-site.ts';
import { complete, scriptAgent } from '../browser/scripted-agent.ts';
import { openShop } from '../browser/shop.ts';
import type { TestApplication } from '../fixture/application.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

const PATIENT = { timeout: 60_000 };

const answerOf = (page: Page) => async () => (await said(page)).at(-1);

async function tabsOf(application: TestApplication, origin: string): Promise<Page[]> {
  const tabs = (await application.browser()).contexts().flatMap((context) => context.pages());
  return tabs.filter((tab) => tab.url().startsWith(origin));
}

test('a task shows its page, the seam is dragged, and Escape closes one layer at a time', async ({
  application,
  service,
}) => {
  await using site = await openShop(service);
  const { promise: isSeenAtWork, resolve: decide } = Promise.withResolvers<void>();
  service.interfere('/ai/operations/browserMCPDecision', { after: isSeenAtWork });
  const page = await (await application.firstWindow()).page();
  await say(page, 'Order the kettle', 'start-command');
  const atWork = page.locator('#browser-execution-status');
  await atWork.waitFor(PATIENT);
  // The conversation beside the page reads the same progress out.
  expect(await atWork.getAttribute('aria-live')).toBe('off');
  decide();
  await atWork.waitFor({ ...PATIENT, state: 'hidden' });

  // What is to be approved can be seen.
  const approve = page.getByRole('button', { name: 'Approve' });
  await approve.waitFor(PATIENT);
  await page.locator('.app.is-browser-task-compact').waitFor();
  await expect.poll(() => page.inputValue('#browser-address')).toBe(`${site.origin}/`);
  await approve.dblclick();
  await expect.poll(answerOf(page), PATIENT).toBe('It has the number 12.');
  const [tab, ...others] = await tabsOf(application, site.origin);
  expect(others).toEqual([]);
  expect(site.requests.filter(({ url }) => url === '/order').map(({ method }) => method)).toEqual(['POST']);

  const room = async () => Math.round((await page.locator('#browser-webview-stack').boundingBox())!.width);
  const pageWidth = () => tab!.evaluate(() => innerWidth);
  const usual = await room();
  await expect.poll(pageWidth, PATIENT).toBe(usual);
  const seam = (await page.getByRole('separator', { name: 'Resize browser' }).boundingBox())!;
  await page.mouse.move(seam.x + 4, seam.y + 200);
  await page.mouse.down();
  await page.mouse.move(seam.x + 124, seam.y + 200, { steps: 4 });
  await page.mouse.up();
  await expect.poll(async () => Math.abs(usual - 120 - (await pageWidth())), PATIENT).toBeLessThanOrEqual(1);
  await page.getByRole('separator', { name: 'Resize browser' }).dblclick();
  await expect.poll(pageWidth, PATIENT).toBe(usual);

  await page.click('#browser-more-actions');
  await page.getByRole('menu').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('menu').waitFor({ state: 'hidden' });
  expect(await page.locator('.task-chat').isVisible()).toBe(true);
  // What is pressed while the web page gets the keyboard back is meant for that.
  await page.locator('body:not([data-gives-keyboard])').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('.task-chat').waitFor({ state: 'hidden' });
  await expect.poll(pageWidth, PATIENT).toBe(await room());
  await page.keyboard.press('Escape');
  await page.locator('.app:not(.is-browser-task-compact) .task-chat').waitFor();

  // The task's tab brings both back.
  await page.getByRole('tab', { name: 'New tab' }).click();
  await page.locator('.app.is-internal-home').waitFor();
  await page.getByRole('tab', { name: 'Thanks' }).click();
  await page.getByRole('button', { name: 'Ask Orvanta about this page' }).click();
  await page.locator('.app.is-browser-task-compact .task-chat').waitFor();
  await expect.poll(answerOf(page), PATIENT).toBe('It has the number 12.');

  // Whoever was in the page is there again, and not in the conversation beside it.
  const isInPage = () =>
    page.evaluate(async () => (await window.orvanBrowser?.getWindowState?.())?.shellFocused === false);
  await page.locator('#command:focus').waitFor();
  // A click by automation would give the keyboard back to whoever had it.
  await page.evaluate(async () => {
    document.getElementById('command')?.blur();
    await window.orvanBrowser?.focusPage?.();
  });
  await expect.poll(isInPage).toBe(true);
  await page.getByRole('tab', { name: 'New tab' }).click();
  await page.locator('#start-command:focus').waitFor();
  await page.getByRole('tab', { name: 'Thanks' }).press('Enter');
  await page.locator('body:not([data-choosing-tab]) .app.is-browser-task-compact .task-chat').waitFor();
  await expect.poll(isInPage).toBe(true);

  // Whoever reads the conversation goes on where they were, whatever page comes beside it.
  await page.addStyleTag({ content: '.task-chat { min-height: 300vh; }' });
  const surface = page.locator('#main-surface');
  await surface.evaluate((element) => element.scrollTo({ top: 200 }));
  await page.fill('#browser-address', `${site.origin}/?another`);
  await page.press('#browser-address', 'Enter');
  await page.getByRole('tab', { name: 'Shop' }).waitFor(PATIENT);
  const place = () => surface.evaluate((element) => element.scrollTop);
  expect(await place()).toBe(200);
  // Also when they come back from Home.
  await page.getByRole('tab', { name: 'New tab' }).click();
  await page.locator('#start-command:focus').waitFor();
  await page.getByRole('tab', { name: 'Shop' }).click();
  await page.locator('.main-surface > .start-screen[hidden]').waitFor({ state: 'attached' });
  await expect.poll(place, PATIENT).toBe(200);
});

test('a task waits while the person signs in, and goes on by itself, once', async ({
  application,
  service,
}) => {
  await using site = await startTestSite({
    '/account'(request, response) {
      if (!request.headers.cookie) return void response.writeHead(302, { location: '/login' }).end();
      response.setHeader('content-type', 'text/html').end('<title>Account</title><p>Balance 70 euros</p>');
    },
    '/login': `<title>Sign in</title><h1>Sign in</h1><form method="post" action="/enter">
      <label>Email <input type="email" name="email"></label>
      <label>Password <input type="password" name="password"></label><button>Sign in</button></form>`,
    '/enter': (_, response) =>
      void response.writeHead(303, { location: '/account', 'set-cookie': 'in=1' }).end(),
  });
  let readings = 0;
  scriptAgent(service, {
    url: `${site.origin}/account`,
    effect: 'read',
    moves: [
      (seen) => {
        readings++;
        return complete('You have 70 euros.', /^Balance/)(seen);
      },
    ],
  });
  const page = await (await application.firstWindow()).page();
  await say(page, 'What is my balance?', 'start-command');
  await page.locator('.app.is-awaiting-login.is-browser-task-compact').waitFor(PATIENT);

  const [tab, ...others] = await tabsOf(application, site.origin);
  expect(others).toEqual([]);
  await tab!.getByLabel('Password').fill('secret');
  await tab!.getByRole('button').click();
  await expect.poll(answerOf(page), PATIENT).toBe('You have 70 euros.');
  expect((await said(page)).filter((text) => text === 'You have 70 euros.')).toHaveLength(1);
  expect(readings).toBe(1);
});

test('a task that the application left in the middle stands beside its page again', async ({
  launch,
  service,
}) => {
  await using site = await startTestSite({ '/': '<title>Shop</title><h1>Kettles</h1>' });
  scriptAgent(service, { url: site.origin, effect: 'read', moves: [complete('Kettles.', /^Kettles/)] });
  const { promise: isLeft, resolve: goOn } = Promise.withResolvers<void>();
  service.interfere('/ai/operations/browserMCPDecision', { after: isLeft });
  const first = launch();
  const page = await (await first.firstWindow()).page();
  await say(page, 'What is there?', 'start-command');
  await page.locator('#browser-execution-status').waitFor(PATIENT);
  await first.quit();
  goOn();

  const again = await (await launch().firstWindow()).page();
  await again.locator('.app.is-browser-task-compact').waitFor(PATIENT);
  await expect.poll(() => again.inputValue('#browser-address')).toBe(`${site.origin}/`);
  await expect.poll(answerOf(again), PATIENT).toContain('This task was interrupted');
});
