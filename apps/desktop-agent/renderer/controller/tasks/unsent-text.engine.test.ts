import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';
import { readyHost } from '../../testing/ready-host.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

test('what was typed outlives its page, until it is made private or its task is deleted', async () => {
  const policy = { count: 4, totalBytes: 1_000, textChars: 100 };
  const limits = { ok: true, policy, expiresAt: Date.now() + 3_600_000 };
  const answers = { '/api/config/chat-attachments': limits, '/api/task-history/past': {} };
  const page = await pages.open({ before: readyHost(answers) });
  const field = page.locator('#start-command:focus');
  await field.waitFor();
  const file = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('notes') };
  await page.locator('#chat-attachment-input').setInputFiles(file);
  await page.keyboard.type('half a');
  await expect.poll(() => page.evaluate(() => window.name)).toContain('notes.txt');
  await page.goto(`${pages.origin}/?runtime-passive=1`);
  await page.goto(pages.origin);
  await field.waitFor();
  await page.keyboard.type(' thought');
  expect(await field.inputValue()).toBe('half a\n\n(Attach again: notes.txt) thought');

  await page.getByRole('button', { name: 'Add to prompt' }).click();
  await page.getByRole('menuitem', { name: 'Private task' }).click();
  await page.evaluate(() => {
    window.name = JSON.stringify([{ taskId: 'past', text: 'And then' }]);
  });
  await page.reload();
  await field.waitFor();
  expect(await field.inputValue()).toBe('');
  const kept = () => page.evaluate(() => window.name);
  expect(await kept()).toContain('And then');
  await page.evaluate(() => new BroadcastChannel('orvan-activity-cleared').postMessage(null));
  await expect.poll(kept).toBe('[]');
});

test('what was sent from Home is kept until its task has it', async () => {
  const watchName = () => {
    const names = [window.name];
    const name = { get: () => names.at(-1), set: (next: string) => names.push(next) };
    Object.defineProperty(window, 'name', name);
    Object.assign(window, { names });
  };
  const page = await pages.open({ before: `${readyHost()}; (${watchName})()` });
  await page.locator('#start-command:focus').waitFor();
  await page.keyboard.type('Where to?');
  await page.keyboard.press('Enter');
  await page.locator('#messages article.user').getByText('Where to?').waitFor();
  const names = await page.evaluate(() => Reflect.get(window, 'names') as string[]);
  const isThere = names.map((name) => name.includes('Where to?'));
  expect(isThere.lastIndexOf(false)).toBeLessThan(isThere.indexOf(true));
});

test('Home stays private over a look at another tab, and not beyond what was asked there', async () => {
  const page = await pages.open({ before: readyHost() });
  const ask = async (text: string) => {
    await page.locator('#start-command').fill(text);
    await page.locator('#start-command').press('Enter');
    await page.locator('#messages article.user').getByText(text).waitFor();
  };
  const home = page.getByRole('tab', { name: 'New tab' });
  await ask('Where to?');
  await home.click();
  await page.getByRole('button', { name: 'Add to prompt' }).click();
  await page.getByRole('menuitem', { name: 'Private task' }).click();
  await page.getByRole('tab', { name: 'Where to?' }).click();
  await page.locator('#messages article.user').getByText('Where to?').waitFor();
  await home.click();
  await page.getByPlaceholder('Ask privately…').waitFor();
  await ask('And with whom?');
  await home.click();
  await page.getByPlaceholder('Open a website or describe a task…').waitFor();
});

test('what was written in a task that the runtime never had stands on Home, after its question', async () => {
  const page = await pages.open({ before: readyHost() });
  const field = page.locator('#start-command:focus');
  await field.waitFor();
  await page.evaluate(() => {
    const texts = [
      { taskId: null, text: 'Where to?' },
      { taskId: 'lost', text: 'And when?' },
    ];
    window.name = JSON.stringify(texts);
  });
  await page.reload();
  await expect.poll(() => field.inputValue()).toBe('Where to?\n\nAnd when?');
  expect(await page.evaluate(() => window.name)).not.toContain('lost');
});

test('a to-do that is being written outlives its page', async () => {
  const page = await pages.open({ before: readyHost() });
  const tasks = page.getByRole('button', { name: 'Tasks' }).first();
  const field = page.locator('#todo-input:focus');
  await tasks.click();
  await field.waitFor();
  await page.keyboard.type('Book the hotel');
  await page.reload();
  await tasks.click();
  await field.waitFor();
  expect(await field.inputValue()).toBe('Book the hotel');
});

test('to-dos that were being saved are in the field of the next page, without those that the list has', async () => {
  const milk = { id: 'a', title: 'Milk', status: 'pending', createdAt: '2099-01-02T08:00:00.000Z' };
  const page = await pages.open({ before: readyHost({ '/api/todos': { todos: [milk], activity: [] } }) });
  const tasks = page.getByRole('button', { name: 'Tasks' }).first();
  const field = page.locator('#todo-input:focus');
  await tasks.click();
  await field.waitFor();
  await page.evaluate(() => {
    Object.assign(window.__orvanApiBridge!, { call: () => new Promise(() => {}) });
  });
  for (const title of ['Milk', 'Eggs', 'Flour']) {
    await page.keyboard.type(title);
    await page.keyboard.press('Enter');
  }
  await page.getByText('Saving').nth(2).waitFor();
  await page.reload();
  await tasks.click();
  await field.waitFor();
  await expect.poll(() => field.inputValue()).toBe('Eggs, Flour');
});

test('a question that was saved and not asked before its page died stands in its task, to be tried again', async () => {
  const task = {
    id: 'had',
    title: 'Where to?',
    lastTurnId: 'first',
    messages: [{ role: 'user', text: 'Where to?' }],
    result: { ok: true, status: 'working', assistantMessage: 'Working…' },
  };
  const page = await pages.open({
    before: readyHost({
      '/api/task-history/had': { task },
      '/api/agent-executions/had?turnId=first': { ok: true, execution: null },
    }),
  });
  const field = page.locator('#start-command');
  await page.locator('#start-command:focus').waitFor();
  await page.evaluate(() => {
    const texts = [
      { taskId: null, text: 'Where to?', sentAs: { taskId: 'had', turnId: 'first' } },
      { taskId: null, text: 'And when?', sentAs: { taskId: 'never-had', turnId: 'first' } },
    ];
    window.name = JSON.stringify(texts);
  });
  await page.reload();
  await page.locator('#messages article.user').getByText('Where to?').waitFor();
  await page.locator('#messages').getByRole('button', { name: 'Retry' }).waitFor();
  expect(await field.inputValue()).toBe('And when?');
  expect(await page.evaluate(() => window.name)).not.toContain('Where to?');
});
