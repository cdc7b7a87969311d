import { readFile } from 'node:fs/promises';

import type { PageMethods } from '#shared/contracts/host.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

type HostInPage = { readonly orvanBrowser: Required<PageMethods> };

test('the agent for local files saves a note and a picture of a tab, each once it is allowed, and offers to show it', async ({
  application,
  service,
}) => {
  await using site = await startTestSite();
  const url = `${site.origin}/cart`;
  const task = { description: 'Keep a record of my cart', cwd: '.' };
  const data = conversationPlan({ status: 'ready', action: 'workspace_agent', task, effect: 'state_change' });
  service.reply('planConversationTurn', { result: { ok: true, data } });
  const replies = [
    { status: 'tool_call', tool: 'write_file', arguments: { path: 'cart.txt', content: 'Milk' } },
    { status: 'tool_call', tool: 'save_screenshot', arguments: { url } },
    { status: 'completed', assistant_message: 'Your cart is on record.' },
  ];
  service.reply(
    'planWorkspaceToolStepWithAI',
    ...replies.map((reply) => ({ result: { ok: true, ...reply } })),
  );
  const page = await (await application.firstWindow()).page();
  await page.evaluate(
    (url) => (globalThis as unknown as HostInPage).orvanBrowser.create({ url, activate: false }),
    url,
  );
  await expect.poll(() => site.requests.length).toBeGreaterThan(0);
  const lastAnswer = async () =>
    (await page.locator('#messages article').last().getAttribute('data-message-text')) ?? '';
  const approve = page.getByRole('button', { name: 'Approve' });

  await say(page, task.description, 'start-command');
  await expect.poll(lastAnswer).toMatch(/creating .+cart\.txt/);
  await approve.click();
  await expect.poll(lastAnswer).toContain('screenshot to');
  const picture = /screenshot to (.+\.png)/.exec(await lastAnswer())?.[1] ?? '';
  await approve.click();
  await expect.poll(lastAnswer).toBe('Your cart is on record.');
  expect((await readFile(picture)).subarray(1, 4).toString()).toBe('PNG');
  await page.getByRole('button', { name: 'Show in folder' }).waitFor();
});
