import type { Page } from 'playwright-core';
import { vi } from 'vitest';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { TestApplication } from '../fixture/application.ts';
import { expect, test } from '../fixture/test.ts';

const PATIENCE = 30_000;

const tutor = {
  name: 'Tutor',
  description: 'Practises Spanish with you.',
  instructions: 'Correct every mistake.',
  boundaries: 'Never do the homework.',
  starters: ['Hola. What shall we talk about?'],
};

/** The document in a tab whose address has this in it. */
async function documentWith(application: TestApplication, text: string): Promise<Page> {
  const browser = await application.browser();
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  return vi.waitUntil(() => pages().find((page) => page.url().includes(text)), PATIENCE);
}

async function openAgents(application: TestApplication) {
  const shell = await (await application.firstWindow()).page();
  await shell.locator('main.app:not([inert])').waitFor();
  const address = shell.getByRole('combobox', { name: 'Address' });
  await address.fill('orvanta://preferences/agents');
  await address.press('Enter');
  const library = await documentWith(application, 'route=agents');
  await library.getByRole('heading', { name: 'Agents', exact: true }).waitFor();
  return { shell, library };
}

test('an agent is built in conversation, saved, and used', async ({ application, service }) => {
  service.reply('authorPersonalAgentWithAI', {
    result: { status: 'ready', message: 'Here is your tutor.', profile: tutor },
  });
  const { shell, library } = await openAgents(application);
  await library.getByText('Job Search').first().waitFor();
  await library.getByRole('button', { name: 'Create agent' }).click();
  const builder = await documentWith(application, 'orvanta-document=agent-builder');
  const chat = builder.getByPlaceholder('Describe your agent or ask for a change…');
  await chat.fill('A Spanish tutor');
  await chat.press('Enter');
  await builder.getByText('Here is your tutor.').waitFor();
  await builder.getByText('Ready to save').waitFor();
  await builder.getByLabel('Agent name').fill('Spanish tutor');
  await builder.getByRole('button', { name: 'Save agent' }).click();
  await builder.getByText('Agent saved').waitFor();
  await builder.getByRole('button', { name: 'Start chat' }).click();
  await shell.locator('#messages').getByText(tutor.starters[0]!).waitFor();
  const data = conversationPlan({ status: 'ready', action: 'direct_answer', task: {}, effect: 'read' });
  service.reply('planConversationTurn', { result: { ok: true, data } });
  service.reply('answerWithOpenAI', { result: { ok: true, source: 'model', data: { answer: 'Muy bien.' } } });
  await shell.locator('#command').fill('Hola');
  await shell.locator('#command').press('Enter');
  await shell.locator('#messages').getByText('Muy bien.').waitFor();
  const asked = service.requests.findLast(({ body }) =>
    JSON.stringify(body).includes('Correct every mistake.'),
  );
  expect(asked).toBeDefined();
});
