import { readFile } from 'node:fs/promises';

import { answeredPlan, conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { openShop } from '../browser/shop.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { secondWindow } from '../tabs/tear-off.ts';

const PATIENT = { timeout: 60_000 };

const data = conversationPlan({
  status: 'ready',
  action: 'create_workspace_file',
  task: { path: 'shopping.txt', content: 'Milk' },
  effect: 'state_change',
});

test('a file is written once the person has allowed it, and not before', async ({ application, service }) => {
  const { promise: answered, resolve: answer } = Promise.withResolvers<void>();
  service.reply('planConversationTurn', async ({ facts }) => {
    if ((facts as { message: string }).message !== 'Thanks') return { result: { ok: true, data } };
    await answered;
    return answeredPlan(facts, 'You are welcome.');
  });
  const page = await (await application.firstWindow()).page();
  const lastAnswer = () => page.locator('#messages article').last().getAttribute('data-message-text');
  await say(page, 'Write a shopping list with milk', 'start-command');

  const approve = page.getByRole('button', { name: 'Approve' });
  await approve.waitFor();
  const path = /creating (.+shopping\.txt)/.exec((await lastAnswer()) ?? '')?.[1] ?? '';
  await expect(readFile(path)).rejects.toThrow('ENOENT');

  // What was said meanwhile may change the file, so that is found out first.
  await page.fill('#command', 'Thanks');
  await page.click('#followup-send');
  await page.getByRole('button', { name: 'Stop generating' }).waitFor();
  await approve.click();
  await page.getByText('This waits until I know whether your last message changes it.').waitFor();
  await expect(readFile(path)).rejects.toThrow('ENOENT');
  answer();
  await expect.poll(() => readFile(path, 'utf8').catch(() => '')).toBe('Milk');
  // Below "You are welcome." it says what it belongs to.
  await expect.poll(lastAnswer).toBe(`> Write a shopping list with milk\n\nCreated ${path}.`);
  // An approved request isn't said again.
  await page.getByRole('button', { name: 'Stop generating' }).waitFor({ state: 'hidden' });
  expect([await approve.count(), await page.locator('#messages article').count()]).toEqual([0, 5]);
});

test('a no holds in every tab and after a reload, and the tab of a task that waits says so', async ({
  application,
  service,
}) => {
  service.reply('planConversationTurn', async () => ({ result: { ok: true, data } }));
  const page = await (await application.firstWindow()).page();
  await say(page, 'Write a shopping list with milk', 'start-command');
  const card = page.getByRole('region', { name: 'Action review' });
  await card.getByRole('heading', { name: 'Create shopping.txt' }).waitFor();

  const waiting = page.getByRole('tab', { name: /needs your input/ });
  await page.getByRole('tab', { name: 'New tab' }).click();
  await waiting.click();
  const took = page.locator('#duration', { hasText: 'Took' });
  await took.waitFor();
  await card.getByRole('button', { name: 'Discard' }).click();
  const isRefused = async () => {
    await page.getByText(/^Discarded .*Create shopping\.txt$/).waitFor();
    await page.locator('#messages').getByText('Proposal discarded. No changes were made.').waitFor();
    // No agent worked on that answer.
    await took.waitFor({ state: 'hidden' });
    await expect.poll(() => Promise.all([card.count(), waiting.count()])).toEqual([0, 0]);
  };
  await isRefused();
  await page.getByRole('tab', { name: 'New tab' }).click();
  expect(await waiting.count()).toBe(0);
  await page.getByRole('tab', { name: /shopping list/ }).click();
  await isRefused();
  await page.reload();
  await isRefused();
});

test('what is typed behind a running turn holds back what was approved before', async ({
  application,
  service,
}) => {
  const { promise: planned, resolve: plan } = Promise.withResolvers<void>();
  const { promise: isTold, resolve: answer } = Promise.withResolvers<void>();
  service.reply('planConversationTurn', async ({ facts }) => {
    const { message } = facts as { message: string };
    if (message.startsWith('Write')) return { result: { ok: true, data } };
    await (message === 'Thanks' ? planned : isTold);
    return answeredPlan(facts, 'As you like.');
  });
  const page = await (await application.firstWindow()).page();
  await say(page, 'Write a shopping list with milk', 'start-command');
  const approve = page.getByRole('button', { name: 'Approve' });
  await approve.waitFor();
  const ask = async (message: string) => {
    await page.fill('#command', message);
    await page.click('#followup-send');
  };
  await ask('Thanks');
  await page.getByRole('button', { name: 'Stop generating' }).waitFor();
  await approve.click();
  await page.getByText('This waits until I know whether your last message changes it.').waitFor();
  await ask('Or rather not');
  await page.getByText('Queued: Or rather not').waitFor();
  plan();
  await page.getByText('Queued: Or rather not').waitFor({ state: 'hidden' });
  const notYet = page.getByText('Not approved yet: a message of yours is still to be read');
  await notYet.waitFor();
  answer();
  await notYet.waitFor({ state: 'hidden' });
  await expect.poll(() => approve.isEnabled()).toBe(true);
});

test('a step that was approved in one window is at work in the other, too', async ({
  application,
  service,
}) => {
  await using site = await openShop(service);
  const one = await (await application.firstWindow()).page();
  await say(one, 'Order the kettle', 'start-command');
  const approve = one.getByRole('button', { name: 'Approve' });
  await approve.waitFor(PATIENT);
  await one.evaluate(async () => {
    const page = await window.orvanBrowser?.create?.({ url: 'about:blank' });
    await window.orvanBrowser?.detachPage?.(page?.id ?? '');
  });
  const two = await (await secondWindow(application)).page();
  await two.getByRole('button', { name: 'Recent tasks' }).click();
  await two.locator('.task-switcher-item', { hasText: 'Order the kettle' }).click();
  await two.getByRole('button', { name: 'Approve' }).waitFor(PATIENT);

  const { promise: isBack, resolve: check } = Promise.withResolvers<void>();
  service.interfere('/ai/operations/browserMCPDecision', { after: isBack });
  await approve.click();
  await expect.poll(() => site.requests.map(({ url }) => url), PATIENT).toContain('/order');
  const stop = two.getByRole('button', { name: 'Stop generating' });
  await stop.waitFor(PATIENT);
  await two.locator('#messages').getByText('Working').waitFor(PATIENT);
  check();
  await two.locator('#messages').getByText('It has the number 12.').first().waitFor(PATIENT);
  await stop.waitFor({ state: 'hidden' });
  await two.locator('#messages').getByText('Working').waitFor({ state: 'detached' });

  // What is asked in one window leaves the page of the other as it is: loaded anew, it might order again.
  await one.getByRole('tab', { name: 'Thanks' }).waitFor(PATIENT);
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'Two days.'));
  service.reply('answerAskPageWithAI', { result: { ok: true, data: { answer: 'Two days.' } } });
  await say(two, 'How long does it take?');
  await one.locator('#messages').getByText('Two days.').waitFor(PATIENT);
  await one.getByRole('button', { name: 'Send follow-up' }).waitFor(PATIENT);
  expect(await one.getByRole('tab', { name: /^(Thanks|Shop)$/ }).count()).toBe(1);
  expect(site.requests.filter(({ url }) => url === '/order')).toHaveLength(1);
});

test('what came of an approved step is told, also when the window’s page has died meanwhile', async ({
  application,
  service,
}) => {
  await using site = await openShop(service);
  const window = await application.firstWindow();
  const page = await window.page();
  await say(page, 'Order the kettle', 'start-command');
  const approve = page.getByRole('button', { name: 'Approve' });
  await approve.waitFor(PATIENT);
  const { promise: isBack, resolve: check } = Promise.withResolvers<void>();
  service.interfere('/ai/operations/browserMCPDecision', { after: isBack });
  await approve.click();
  await expect.poll(() => site.requests.map(({ url }) => url), PATIENT).toContain('/order');

  await window.killPage();
  const shown = () =>
    window
      .evaluate(() => document.querySelector('#messages')?.textContent ?? '')
      .catch(() => 'The page is not there yet.');
  await expect.poll(shown, PATIENT).toMatch(/Order the kettle.*Working/s);
  check();
  await expect.poll(shown, PATIENT).toContain('It has the number 12.');
  expect(await shown()).not.toContain('Nothing has been');
});
