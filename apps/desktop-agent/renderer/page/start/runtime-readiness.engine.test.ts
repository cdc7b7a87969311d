import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

/** A host whose runtime is ready, and which notes what it is told. */
function readyHost(): void {
  const told: string[] = [];
  const note = (name: string) => async () => void told.push(name);
  const OrvanStartup = {
    status: async () => ({ state: 'ready' }),
    initialized: note('initialized'),
    navigationReady: note('navigationReady'),
  };
  Object.assign(window, { told, OrvanStartup });
}

const open = (path = '/') => pages.open({ path, before: readyHost });
const headline = (page: Page) => page.locator('.start-headline');
const banner = (page: Page) => page.locator('#runtime-readiness-banner');
const shellReady = (page: Page) => page.locator('main.app:not([inert])').waitFor({ state: 'attached' });

test('a ready runtime shows the first screen, and the host learns of it', async () => {
  const page = await open();
  await shellReady(page);
  expect([await headline(page).isVisible(), await banner(page).isVisible()]).toEqual([true, false]);
  await page.waitForFunction(() => Reflect.get(window, 'told').join() === 'initialized,navigationReady');
  expect(await page.evaluate(() => window.OrvanUrlUtils.directBrowserUrl('a.example'))).toBe(
    'https://a.example',
  );
});

test.each(['Control+t', 'Control+l'])(
  'what is typed before the first screen is there stands in its composer, and after %s in the address box',
  async (key) => {
    const page = await pages.open({ path: '/brand-mark.svg', before: readyHost });
    await page.addInitScript(() => {
      Object.assign(window, { orvanBrowser: { create: () => new Promise(() => {}) } });
    });
    const loaded = Promise.withResolvers<void>();
    await page.route('**/scripts/app.js*', async (route) => {
      await loaded.promise;
      await route.continue();
    });
    await page.goto(pages.origin, { waitUntil: 'commit' });
    await page.locator('html.is-runtime-pending').waitFor();
    await page.keyboard.type('Find  a hotell');
    await page.keyboard.press('Backspace');
    await page.keyboard.press(key);
    await page.keyboard.type('a.example');
    loaded.resolve();
    await shellReady(page);
    await page.locator('#browser-address:focus').waitFor();
    expect(await page.inputValue('#browser-address')).toBe('a.example');
    expect(await page.inputValue('#start-command')).toBe('Find  a hotel');
  },
);

/** A page that keeps what is typed until `writeTyped()`. */
async function openEarly(content: string) {
  const page = await pages.open({ path: '/missing' });
  await page.setContent(content);
  await pages.run(
    page,
    `import { keepEarlyTyping } from './page/start/early-typing.ts';
     window.writeTyped = keepEarlyTyping(window);`,
  );
  return page;
}

test('with a task on the first screen, what was typed before stands in the message field of the task', async () => {
  const page = await openEarly(
    '<textarea id="start-command" hidden></textarea><textarea id="command">Draft</textarea>',
  );
  await page.keyboard.type('and more');
  await page.evaluate('writeTyped()');
  expect(await page.inputValue('#command')).toBe('Draft and more');
});

test('what is typed in a new window before its tab has come is the next message of that task', async () => {
  const page = await openEarly(`<html data-orvanta-tab-window="ready"><main class="app">
    <textarea id="start-command"></textarea><textarea id="command" hidden></textarea></main>`);
  await page.keyboard.type('And ');
  await page.evaluate('writeTyped()');
  await page.keyboard.type('more');
  await page.evaluate(() => {
    const [home, field] = document.querySelectorAll('textarea');
    document.querySelector('main')!.dataset.tabDocument = 'task';
    home!.hidden = true;
    field!.hidden = false;
  });
  await page.keyboard.type(' of it');
  await page.focus('#command');
  expect(await page.inputValue('#command')).toBe('And more of it');
});

test('what is typed into a page that only waits goes on where the page before it was left', async () => {
  const page = await pages.open({ path: '/?runtime-passive=1', before: readyHost });
  await page.evaluate(() => {
    window.name = JSON.stringify([{ taskId: null, text: 'Find a ho' }]);
  });
  await page.reload();
  await page.keyboard.type('tel by');
  await page.goto(pages.origin);
  await shellReady(page);
  await page.waitForFunction(
    () => document.querySelector<HTMLTextAreaElement>('#start-command')?.value === 'Find a hotel by',
  );
});

test.each([
  ['components.js', 'throw new Error("broken")', 'Restart Orvanta and try again.'],
  ['app.js', 'queueMicrotask(() => { throw new Error("broken") })', 'Restart Orvanta and try again.'],
  ['task-tabs.js', null, 'Could not load http'],
])('when %s answers %j the page says that it could not open', async (script, body, detail) => {
  const page = await pages.open({ path: '/brand-mark.svg', before: readyHost });
  await page.route(`**/scripts/${script}*`, (route) => (body ? route.fulfill({ body }) : route.abort()));
  await page.goto(pages.origin);
  await banner(page).waitFor();
  expect(await banner(page).innerText()).toContain(`Orvanta couldn’t open this profile\n${detail}`);
});

test('an internal document waits for no runtime, and shows itself when its first route is there', async () => {
  const page = await open('/?orvanta-document=preferences&route=insights');
  await shellReady(page);
  await page.locator('.internal-pages').waitFor();
  expect(await headline(page).isVisible()).toBe(false);
  expect(await page.evaluate(() => Reflect.get(window, 'told'))).not.toContain('initialized');
});

test('the window of a torn-off tab shows nothing until it is complete', async () => {
  const page = await pages.open({ path: '/?window=tab-only&runtime-passive=1', before: readyHost });
  expect(await page.locator('#browser-tabs-bar').isVisible()).toBe(false);
  expect(
    await page.evaluate(async () => {
      await window.OrvanShellPresentation.finish();
      return window.OrvanTabWindowPresentation?.ready;
    }),
  ).toBe(true);
  expect(await page.locator('#browser-tabs-bar').isVisible()).toBe(true);
});
