import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { onTestFinished, vi } from 'vitest';

import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { drag, secondWindow } from './tear-off.ts';

const PATIENCE = { timeout: 60_000 };
const titles = (page: Page) => page.locator('.browser-tab .browser-tab-title').allTextContents();

test('a tab is dragged along its strip, into a window of its own once that is allowed, and back', async ({
  application,
}) => {
  const site = createServer(({ url = '' }, reply) =>
    reply
      .writeHead(200, { 'content-type': 'text/html' })
      .end(`<title>${url.slice(1)}</title><div contenteditable>Buy: </div>`),
  ).listen(0, '127.0.0.1');
  await once(site, 'listening');
  onTestFinished(() => site.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  const page = await (await application.firstWindow()).page();
  await page.locator('main.app:not([inert])').waitFor();
  for (const name of ['apples', 'bread']) {
    await page.evaluate((url) => window.orvanBrowser?.create?.({ url }), `${origin}/${name}`);
    await page.getByRole('tab', { name, selected: true }).waitFor();
  }

  const strip = await page.locator('#browser-tabs-list').boundingBox();
  await drag(page, 'bread', { x: strip?.x ?? 0, y: 20 });
  await expect.poll(() => titles(page)).toEqual(['bread', 'New tab', 'apples']);

  const browser = await application.browser();
  const findBread = () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((website) => website.url() === `${origin}/bread`);
  const list = (await vi.waitUntil(findBread)).locator('div');
  await list.pressSequentially('Rye, and two rolls');
  await drag(page, 'bread', { x: 400, y: 400 });
  await application.press('Keep it here');
  await expect.poll(async () => (await application.windows()).length, PATIENCE).toBe(1);
  await page.locator('.is-tearing-off').waitFor({ state: 'detached' });
  await expect.poll(() => titles(page)).toContain('bread');

  await page.getByRole('tab', { name: 'apples' }).click();
  await drag(page, 'apples', { x: 400, y: 400 });
  const torn = await (await secondWindow(application)).page();
  await torn.getByRole('tab', { name: 'apples', selected: true }).waitFor();
  await expect.poll(() => titles(torn), PATIENCE).toEqual(['apples']);
  await expect.poll(() => titles(page), PATIENCE).toEqual(['bread', 'New tab']);

  // The first window's left edge is not covered by the new one.
  const corner = (of: Page) => of.evaluate(() => ({ x: screenX, y: screenY }));
  const [first, second] = await Promise.all([corner(page), corner(torn)]);
  await drag(torn, 'apples', { x: first.x - second.x + 5, y: first.y - second.y + 200 });
  await page.getByRole('tab', { name: 'apples', selected: true }).waitFor();
  await expect.poll(() => titles(page), PATIENCE).toEqual(['apples', 'bread', 'New tab']);
  await expect.poll(async () => (await application.windows()).length, PATIENCE).toBe(1);
});

test.for([
  { kind: 'task', key: 'Control+n' },
  { kind: 'private task', key: 'Control+Shift+P' },
])(
  'a $kind that waits for approval moves into a window of its own, and is answered there',
  async ({ key }, { application, service }) => {
    const task = { path: 'shopping.txt', content: 'Milk' };
    const data = conversationPlan({
      status: 'ready',
      action: 'create_workspace_file',
      task,
      effect: 'state_change',
    });
    service.reply('planConversationTurn', async () => ({ result: { ok: true, data } }));
    const page = await (await application.firstWindow()).page();
    await page.locator('#start-command:focus').waitFor();
    await page.keyboard.press(key);
    await page.locator('.is-task-draft').waitFor();
    await say(page, 'Write a shopping list with milk', 'start-command');
    await page.getByRole('button', { name: 'Approve' }).waitFor();

    await drag(page, /shopping/i, { x: 400, y: 400 });
    const moved = await (await secondWindow(application)).page();
    const lastAnswer = () => moved.locator('#messages article').last().getAttribute('data-message-text');
    await page.getByRole('tab', { name: /shopping/i }).waitFor({ state: 'detached' });
    await moved.getByRole('button', { name: 'Approve' }).click();
    await expect.poll(lastAnswer, PATIENCE).toMatch(/^Created .+shopping\.txt\.$/);
    expect(await readFile((await lastAnswer())?.slice('Created '.length, -1) ?? '', 'utf8')).toBe('Milk');
    for (const window of [page, moved])
      await expect.poll(() => window.getByRole('button', { name: 'Approve' }).count()).toBe(0);
    expect(await moved.getByText('Private · not saved').isVisible()).toBe(key !== 'Control+n');
  },
);
