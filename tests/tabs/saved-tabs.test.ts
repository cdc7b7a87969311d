import { globSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Frame, Page } from 'playwright-core';
import { vi } from 'vitest';

import type { PageMethods } from '#shared/contracts/host.ts';
import { createKeyFile } from '#shell/system/secrets/key-file.ts';
import { createSecrets } from '#shell/system/secrets/secrets.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { openAsk } from '../ask/ask-fixture.ts';
import type { TestApplication } from '../fixture/application.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { secondWindow } from './tear-off.ts';

type HostInPage = { readonly orvanBrowser: Required<PageMethods> };

const PATIENTLY = { timeout: 60_000 };

async function listed(application: TestApplication) {
  const window = await application.firstWindow();
  const { pages } = await window.evaluate(() =>
    (globalThis as unknown as HostInPage).orvanBrowser.listPages(),
  );
  return pages.map(({ id, url }) => ({ id, url }));
}

async function openTabs(application: TestApplication, urls: readonly string[], taskOwnerId?: string) {
  const window = await application.firstWindow();
  await window.evaluate(
    async (urls, owner) => {
      for (const url of urls)
        await (globalThis as unknown as HostInPage).orvanBrowser.create({ url, activate: false, ...owner });
    },
    urls,
    taskOwnerId ? { taskOwnerId } : {},
  );
}

/** Into a window of its own. */
async function pullOut(application: TestApplication, tab: { readonly id: string } | undefined) {
  const window = await application.firstWindow();
  await window.evaluate(async (id) => {
    await (globalThis as unknown as HostInPage).orvanBrowser.detachPage(id);
  }, tab?.id ?? '');
}

/** Two windows: one with a conversation, and one with the last of these tabs, a map. */
async function openTwoWindows(application: TestApplication, urls: readonly string[]) {
  await openTabs(application, urls);
  await pullOut(application, (await listed(application)).at(-1));
  const page = await (await application.firstWindow()).page();
  await say(page, 'How deep is the sea?', 'start-command');
  await expect.poll(() => said(page)).toEqual(['How deep is the sea?', 'It is 8,849 m high.']);
  const apart = await (await secondWindow(application)).page();
  await apart.getByRole('tab', { name: 'Map', selected: true }).waitFor();
  return { page, apart };
}

async function askInNewTab(page: Page): Promise<void> {
  await page.locator('#browser-tab-new').click();
  await page.getByRole('tab', { name: 'New tab', selected: true }).waitFor();
  await page.locator('#start-command').click();
  await say(page, 'How high is Everest?', 'start-command');
  await expect.poll(() => said(page)).toEqual(['How high is Everest?', 'It is 8,849 m high.']);
}

/** Once the page has answered: it goes with its window. */
const closeWindow = (page: Page) =>
  page.evaluate(() => void setTimeout(() => window.orvanBrowser?.closeWindow?.()));

test('30 tabs come back in order after a quit, a dead host and a dead engine', async ({
  launch,
  userDataFolder,
}) => {
  await using site = await startTestSite();
  const urls = Array.from({ length: 31 }, (_, index) => `${site.origin}/${index}`);
  const profileFile = (name: string) =>
    globSync(`runtime/**/data/${name}`, { cwd: userDataFolder }).map((file) =>
      readFileSync(join(userDataFolder, file), 'utf8'),
    );

  const first = launch();
  await openTabs(first, urls.slice(0, 30));
  const thirty = await listed(first);
  expect(thirty.map(({ url }) => url)).toEqual(urls.slice(0, 30));
  await first.quit();
  const saved = profileFile('browser-session.json');
  expect(saved).toHaveLength(1);
  expect(JSON.parse(profileFile('resource-diagnostics.jsonl')[0]?.split('\n')[0] ?? '')).toMatchObject({
    event: 'browser_resource_sample',
    processes: expect.arrayContaining([expect.objectContaining({ type: 'engine' })]),
  });

  await launch().terminate();
  expect(profileFile('browser-session.json')).toEqual(saved);

  const second = launch();
  expect(await listed(second)).toEqual(thirty);
  // They were opened in the background: the person was, and is, at Home.
  await (await (await second.firstWindow()).page()).locator('.app.is-internal-home').waitFor();
  await openTabs(second, urls.slice(30));
  const all = await listed(second);
  await second.kill();

  const loads = () => site.requests.filter(({ url }) => url === '/3').length;
  let before = loads();
  const third = launch();
  expect(await listed(third)).toEqual(all);
  await expect.poll(loads, PATIENTLY).toBeGreaterThan(before);
  before = loads();
  const window = await third.firstWindow();
  const [apart, ...others] = all;
  await pullOut(third, apart);
  const torn = await secondWindow(third);
  await third.killEngine();
  await expect
    .poll(async () => (await third.windows()).some(({ id, url }) => id !== window.id && url), PATIENTLY)
    .toBe(true);
  await expect.poll(() => listed(third), PATIENTLY).toEqual(others);
  await vi.waitUntil(async () => (await secondWindow(third)).id !== torn.id, PATIENTLY);
  await (await (await secondWindow(third)).page()).getByRole('tab', { name: '/0', selected: true }).waitFor();
  await expect.poll(loads, PATIENTLY).toBeGreaterThan(before);
});

test('what was filled in and read is there again after the application was killed, and no secret is kept', async ({
  launch,
  userDataFolder,
}) => {
  const letter = `<title>Letter</title><form><input name="who" value="Sam"><select name="when"><option>Now<option>Later</select>
    <select name="place"><option>Here<option>There</select><input type="date"><input type="checkbox" name="gift"><input name="pass" type="password"><input name="own" autocomplete="off">
    <textarea name="text"></textarea></form>
    <section><ol style="height: 90px; overflow: auto"><li style="height: 3000px"></ol></section><div style="height: 5000px"></div>`;
  await using site = await startTestSite({
    '/letter': letter,
    '/frame': '<title>Frame</title><iframe src="/letter"></iframe>',
    '/order': `<title>Order</title><form method="post" action="/silent"><textarea></textarea></form><div style="height: 5000px"></div>`,
    '/silent': () => {},
  });
  const pageAt = async (application: TestApplication, path: string) => {
    const browser = await application.browser();
    const find = () =>
      browser
        .contexts()[0]
        ?.pages()
        .find((page) => page.url() === `${site.origin}${path}`);
    return vi.waitUntil(find, PATIENTLY);
  };
  const read = (frame: Frame) =>
    frame.evaluate(() => [
      ...[...document.querySelectorAll<HTMLInputElement>('input, select, textarea')].map((field) =>
        field.type === 'checkbox' ? field.checked : field.value,
      ),
      scrollY,
      document.querySelector('ol')?.scrollTop,
    ]);
  /** What is sealed of the pages, opened with the key that lies beside them. */
  async function kept(): Promise<string> {
    const find = (name: string) => globSync(`**/${name}`, { cwd: userDataFolder })[0] ?? name;
    const [pages, key] = ['left-pages.json', 'secrets.key'].map((name) => join(userDataFolder, find(name)));
    const { sealed = '' } = JSON.parse(await readFile(pages ?? '', 'utf8').catch(() => '{}'));
    const secrets = createSecrets([createKeyFile(key ?? '')]);
    const opened = await secrets.decrypt(Buffer.from(sealed, 'base64'));
    return opened.ok ? JSON.stringify(JSON.parse(opened.value.text), null, 2) : '';
  }

  const first = launch();
  await openTabs(first, [`${site.origin}/letter`, `${site.origin}/frame`, `${site.origin}/order`]);
  const strip = await (await first.firstWindow()).page();
  await strip.getByRole('tab', { name: 'Letter' }).click();
  const page = await pageAt(first, '/letter');
  // As somebody who writes there does. A page that is driven like this one tells nobody whether it has the keyboard.
  await page.mouse.click(600, 400);
  for (const [name, text] of Object.entries({
    who: ' and Ada',
    pass: 'hunter2',
    own: 'mine',
    text: 'Dear Sam',
  }))
    await page.locator(`[name=${name}]`).pressSequentially(text);
  await page.locator('[name=when]').press('ArrowDown');
  // As the AI does, whose choices come with no event of a hand's.
  await page.locator('[name=place]').selectOption('There');
  await page.locator('[type=date]').fill('2027-03-15');
  await page.locator('[type=checkbox]').click();
  await page.evaluate(() => {
    scrollTo(0, 1234);
    document.querySelector('ol')?.scrollTo(0, 567);
  });
  await expect.poll(kept).toMatch(/Dear Sam.*1234.*567/s);
  await strip.getByRole('tab', { name: 'Frame' }).click();
  await strip.getByRole('tab', { name: 'Frame', selected: true }).waitFor();
  const framed = await pageAt(first, '/frame');
  const inFrame = framed.frameLocator('iframe').locator('textarea');
  await inFrame.click();
  await inFrame.pressSequentially('In a frame');
  await expect.poll(kept).toContain('In a frame');
  expect(await kept()).not.toMatch(/hunter2|mine/);

  // Sent, but nobody knows whether it got there.
  await strip.getByRole('tab', { name: 'Order' }).click();
  const order = await pageAt(first, '/order');
  await order.locator('textarea').click();
  await order.locator('textarea').pressSequentially('One tin');
  // It would wait for the answer.
  const sending = order.evaluate(() => {
    document.querySelector('form')?.requestSubmit();
    scrollTo(0, 890);
  });
  sending.catch(() => {});
  await expect.poll(() => site.requests.some(({ url }) => url === '/silent')).toBe(true);
  await expect.poll(kept).toMatch(/One tin.*890.*"unanswered": true/s);
  await first.kill();

  const second = launch();
  await second.firstWindow();
  const again = await pageAt(second, '/letter');
  await expect
    .poll(() => read(again.mainFrame()), PATIENTLY)
    .toEqual([' and AdaSam', 'Later', 'There', '2027-03-15', true, '', '', 'Dear Sam', 1234, 567]);
  const framedAgain = await pageAt(second, '/frame');
  await expect
    .poll(() => framedAgain.frameLocator('iframe').locator('textarea').inputValue(), PATIENTLY)
    .toBe('In a frame');
  const orderAgain = await pageAt(second, '/order');
  await expect.poll(() => orderAgain.locator('textarea').inputValue(), PATIENTLY).toBe('One tin');

  // Closed before the end, it can be had back with all that.
  const { id = '' } = (await listed(second)).find(({ url }) => url.endsWith('/letter')) ?? {};
  await (await second.firstWindow()).evaluate(
    (id) => (globalThis as unknown as HostInPage).orvanBrowser.closePage(id),
    id,
  );
  await second.quit();
  const third = launch();
  const stripAgain = await (await third.firstWindow()).page();
  await stripAgain.getByRole('tab', { name: 'Frame' }).waitFor();
  await stripAgain.keyboard.press('Control+Shift+T');
  const reopened = await pageAt(third, '/letter');
  await expect
    .poll(() => read(reopened.mainFrame()), PATIENTLY)
    .toEqual([' and AdaSam', 'Later', 'There', '2027-03-15', true, '', '', 'Dear Sam', 1234, 567]);
  expect(await kept()).not.toMatch(/hunter2|mine/);
});

test('after a quit each window has its own tabs again', async ({ launch }) => {
  await using site = await startTestSite({ '/news': '<title>News</title>', '/map': '<title>Map</title>' });
  const first = launch();
  await openTabs(first, [`${site.origin}/news`, `${site.origin}/map`]);
  await pullOut(first, (await listed(first)).at(-1));
  await (await (await secondWindow(first)).page())
    .getByRole('tab', { name: 'Map', selected: true })
    .waitFor();
  await first.quit();

  const again = launch();
  await again.firstWindow();
  const apart = await vi.waitUntil(() => secondWindow(again).catch(() => undefined), PATIENTLY);
  await (await apart.page()).getByRole('tab', { name: 'Map', selected: true }).waitFor();
  const page = await (await again.firstWindow()).page();
  await expect.poll(() => page.getByRole('tab', { name: 'Map' }).count(), PATIENTLY).toBe(0);
  await page.getByRole('tab', { name: 'News' }).waitFor();
});

test('after a quit the first window is in its Space again, with Home on screen and another one elsewhere', async ({
  launch,
}) => {
  await using site = await startTestSite({ '/news': '<title>News</title>', '/map': '<title>Map</title>' });
  const first = launch();
  await openTabs(first, [`${site.origin}/news`, `${site.origin}/map`]);
  await pullOut(first, (await listed(first)).at(-1));
  const apart = await (await secondWindow(first)).page();
  await apart.getByRole('tab', { name: 'Map', selected: true }).waitFor();
  await apart.getByRole('button', { name: 'Switch to Personal' }).click();
  await apart.getByRole('tab', { name: 'Map' }).waitFor({ state: 'hidden' });
  await first.quit();

  const page = await (await launch().firstWindow()).page();
  await page.getByRole('button', { name: 'Switch to Personal' }).waitFor();
  await page.getByRole('tab', { name: 'News' }).waitFor();
});

test('a window that was closed comes back whole, also after a quit, and each conversation in its Space', async ({
  launch,
  service,
}) => {
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'It is 8,849 m high.'));
  await using site = await startTestSite({
    '/news': '<title>News</title>',
    '/map': '<title>Map</title>',
    '/tide': '<title>Tide</title>',
    '/river': '<title>River</title>',
  });
  const first = launch();
  const { apart } = await openTwoWindows(first, [`${site.origin}/news`, `${site.origin}/map`]);
  await openAsk(apart);
  await apart.fill('#browser-assistant-command', 'Which way');
  const url = `${site.origin}/tide`;
  await apart.evaluate((url) => window.orvanBrowser?.create?.({ url, activate: false }), url);
  await apart.getByRole('tab', { name: 'Tide' }).waitFor();
  await apart.evaluate(async (url) => {
    const made = await window.orvanBrowser?.create?.({ url, activate: false });
    await window.orvanBrowser?.minimizePage?.(made?.id ?? '');
  }, `${site.origin}/river`);
  await apart.getByRole('button', { name: 'Switch to Personal' }).click();
  await apart.getByRole('tab', { name: 'Tide' }).waitFor({ state: 'detached' });
  // There is nothing to close there, so the window's other tabs are next.
  await apart.keyboard.press('Control+W');
  await apart.getByRole('tab', { name: 'Tide' }).waitFor();
  await apart.getByRole('button', { name: 'Switch to Personal' }).click();
  await apart.getByRole('tab', { name: 'Tide' }).waitFor({ state: 'detached' });
  await askInNewTab(apart);
  await closeWindow(apart);
  await expect.poll(async () => (await first.windows()).length, PATIENTLY).toBe(1);
  await first.quit();

  const again = launch();
  const page = await (await again.firstWindow()).page();
  await page.getByRole('tab', { name: 'How deep is the sea?', selected: true }).waitFor();
  await page.getByRole('tab', { name: 'News' }).waitFor();
  await page.keyboard.press('Control+Shift+T');
  const back = await (await vi.waitUntil(() => secondWindow(again).catch(() => undefined), PATIENTLY)).page();
  await back.getByRole('tab', { name: 'How high is Everest?', selected: true }).waitFor();
  const titles = (of: Page) => of.locator('.browser-tab .browser-tab-title').allTextContents();
  await expect.poll(() => titles(back)).toEqual(['How high is Everest?']);
  await back.getByRole('button', { name: 'Switch to Work' }).click();
  await expect.poll(() => titles(back)).toEqual(['Map', 'Tide']);
  await back.getByRole('tab', { name: 'Map' }).click();
  await expect.poll(() => back.inputValue('#browser-assistant-command'), PATIENTLY).toBe('Which way');
  expect(await titles(page)).toEqual(['New tab', 'News', 'How deep is the sea?']);
});

test('conversations stay with their window: it comes back for them alone, and leaves them to its heir', async ({
  launch,
  service,
}) => {
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'It is 8,849 m high.'));
  await using site = await startTestSite({ '/map': '<title>Map</title>' });
  const application = launch();
  const { page, apart } = await openTwoWindows(application, [`${site.origin}/map`]);
  await askInNewTab(apart);
  await apart.getByRole('tab', { name: 'Map' }).hover();
  await apart.getByRole('button', { name: 'Close Map' }).click();
  await apart.getByRole('tab', { name: 'Map' }).waitFor({ state: 'detached' });
  await closeWindow(apart);
  await expect.poll(async () => (await application.windows()).length, PATIENTLY).toBe(1);

  await page.keyboard.press('Control+Shift+T');
  const back = await (
    await vi.waitUntil(() => secondWindow(application).catch(() => undefined), PATIENTLY)
  ).page();
  await back.getByRole('tab', { name: 'How high is Everest?', selected: true }).waitFor();
  await closeWindow(page);
  await back.getByRole('tab', { name: 'How deep is the sea?' }).click();
  await expect.poll(() => said(back)).toEqual(['How deep is the sea?', 'It is 8,849 m high.']);
});

test('after a quit the same tabs stand there, the one on screen too, and none of a task that was closed', async ({
  launch,
  service,
}) => {
  await using site = await startTestSite({ '/news': '<title>News</title>' });
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'It is 8,849 m high.'));
  const first = launch();
  await openTabs(first, [`${site.origin}/map`]);
  await openTabs(first, [`${site.origin}/order`], 'ordering');
  await openTabs(first, [`${site.origin}/news`]);
  const page = await (await first.firstWindow()).page();
  await say(page, 'How high is Everest?', 'start-command');
  await expect.poll(() => said(page)).toEqual(['How high is Everest?', 'It is 8,849 m high.']);

  // It takes the place of the empty tab that it was asked in.
  await page.locator('#browser-tab-new').click();
  await page.getByRole('tab', { name: 'New tab', selected: true }).waitFor();
  await page.locator('#start-command').click();
  await say(page, 'How deep is the sea?', 'start-command');
  await expect.poll(() => said(page)).toEqual(['How deep is the sea?', 'It is 8,849 m high.']);
  await openTabs(first, [`${site.origin}/last`]);

  await page.getByRole('tab', { name: 'News' }).click();
  await page.getByRole('tab', { name: 'News', selected: true }).waitFor();
  await page.getByRole('tab', { name: 'How high is Everest?' }).hover();
  await page.getByRole('button', { name: 'Close How high is Everest?' }).click();
  await page.getByRole('tab', { name: 'How high is Everest?' }).waitFor({ state: 'detached' });
  const left = await strip(page);
  expect(left).toHaveLength(6);
  await page.getByRole('button', { name: 'Switch to Personal' }).click();
  await page.getByRole('tab', { name: 'News' }).waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Switch to Work' }).click();
  await page.getByRole('tab', { name: 'News', selected: true }).waitFor();
  expect(await strip(page)).toEqual(left);
  await first.quit();

  const returned = await (await launch().firstWindow()).page();
  await returned.getByRole('tab', { name: 'News', selected: true }).waitFor();
  expect(await strip(returned)).toEqual(left);
  await returned.getByRole('tab', { name: 'How deep is the sea?' }).click();
  await expect.poll(() => said(returned)).toEqual(['How deep is the sea?', 'It is 8,849 m high.']);
});

const strip = (page: Page) =>
  page
    .locator('[data-browser-page-id]')
    .evaluateAll((tabs) => tabs.map((tab) => (tab as HTMLElement).dataset.browserPageId));

test('a form that is half-written in two windows comes back in each, and cancelled in one it stays in the other', async ({
  launch,
}) => {
  await using site = await startTestSite({ '/map': '<title>Map</title>' });
  const keep = (page: Page, fields: Record<string, string>) =>
    page.evaluate((fields) => window.orvanBrowser?.keepUnsentFields?.('builder', fields), fields);
  const read = (page: Page) =>
    page.evaluate(async () => (await window.orvanBrowser?.readUnsentFields?.('builder'))?.fields);
  const first = launch();
  await openTabs(first, [`${site.origin}/map`]);
  await pullOut(first, (await listed(first)).at(-1));
  const typedApart = await (await secondWindow(first)).page();
  await typedApart.getByRole('tab', { name: 'Map', selected: true }).waitFor();
  await keep(typedApart, { name: 'Weekly' });
  await keep(await (await first.firstWindow()).page(), { name: 'Digest' });
  await first.quit();

  const again = launch();
  const apart = await (
    await vi.waitUntil(() => secondWindow(again).catch(() => undefined), PATIENTLY)
  ).page();
  await apart.getByRole('tab', { name: 'Map', selected: true }).waitFor();
  expect(await read(apart)).toEqual({ name: 'Weekly' });
  await keep(apart, {});
  expect(await read(apart)).toEqual({});
  expect(await read(await (await again.firstWindow()).page())).toEqual({ name: 'Digest' });
});
