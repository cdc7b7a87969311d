import { vi } from 'vitest';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { expect, test } from '../fixture/test.ts';
import { secondWindow } from '../tabs/tear-off.ts';
import { documentWith, openAddress, openAgents } from './agents-page.ts';

const tutor = {
  name: 'Tutor',
  description: 'Practises Spanish with you.',
  instructions: 'Correct every mistake.',
  boundaries: 'Never do the homework.',
  starters: ['Hola. What shall we talk about?'],
};

test('an agent is built in conversation, saved, and used', async ({ application, service }) => {
  service.reply('authorPersonalAgentWithAI', {
    result: { status: 'ready', message: 'Here is your tutor.', profile: tutor },
  });
  const { shell, library } = await openAgents(application);
  await library.getByText('Job Search').first().waitFor();
  await library.getByRole('button', { name: 'Create agent' }).click();
  const builder = await documentWith(application, 'orvanta-document=agent-builder');
  const chat = builder.getByPlaceholder('Describe your agent…');
  // Whoever has pressed the button types on.
  await expect.poll(() => chat.evaluate((field) => field === document.activeElement)).toBe(true);
  await builder.keyboard.type('A Spanish tutor');
  await builder.reload();
  await expect.poll(() => chat.inputValue()).toBe('A Spanish tutor');
  await chat.focus();
  await builder.keyboard.press('Enter');
  await builder.getByRole('region', { name: 'Conversation' }).getByText('Here is your tutor.').waitFor();
  await builder.getByText('Ready to save').waitFor();
  // A wish that is told holds beside what is typed into the same field meanwhile.
  const answered = Promise.withResolvers<void>();
  const author = '/ai/operations/authorPersonalAgentWithAI';
  service.interfere(author, { after: answered.promise });
  const profile = { instructions: `${tutor.instructions} Never use slang.` };
  service.reply('authorPersonalAgentWithAI', { result: { status: 'ready', message: 'No slang.', profile } });
  await chat.fill('No slang');
  await builder.keyboard.press('Enter');
  await vi.waitUntil(() => service.requestsTo(author).length === 2, 60_000);
  const instructions = builder.getByLabel('Working instructions');
  await instructions.fill(`${tutor.instructions} Be kind.`);
  answered.resolve();
  await builder.getByText('Changed elsewhere, too.').waitFor();
  await builder.keyboard.press('Tab');
  await expect.poll(() => instructions.inputValue()).toBe(`${tutor.instructions} Be kind. Never use slang.`);
  // What is typed is kept before the field is left.
  await builder.getByLabel('Agent name').fill('Spanish tutor');
  const drafts = () =>
    library.evaluate(async () => (await window.OrvanApi.json('/api/personal-agents')).drafts);
  await expect.poll(drafts).toMatchObject([{ profile: { name: 'Spanish tutor' } }]);

  const data = conversationPlan({ status: 'ready', action: 'direct_answer', task: {}, effect: 'read' });
  const planned = { result: { ok: true, data } };
  service.reply('planConversationTurn', planned, planned);
  const answer = (text: string) => ({ result: { ok: true, source: 'model', data: { answer: text } } });
  service.reply('answerWithOpenAI', answer('Hola.'), answer('Muy bien.'));
  await builder.getByRole('button', { name: 'Preview' }).click();
  await shell.locator('#messages').getByText('Hola.', { exact: true }).waitFor();
  await shell.getByRole('button', { name: 'Back to editing' }).click();
  await shell.getByRole('tab', { name: 'Build Spanish tutor', selected: true }).waitFor();
  await builder.getByRole('button', { name: 'Save agent' }).click();
  await builder.getByText('Agent saved').waitFor();
  await builder.getByRole('button', { name: 'Start chat' }).click();
  await shell.locator('#messages').getByText(tutor.description).waitFor();
  await shell.locator('#messages').getByRole('button', { name: tutor.starters[0]! }).click();
  await shell.locator('#messages').getByText('Muy bien.').waitFor();
  const asked = service.requests.findLast(({ body }) =>
    JSON.stringify(body).includes('Correct every mistake.'),
  );
  expect(asked).toBeDefined();
});

test('one draft is edited in two windows without loss, the agent comes back by its link, and is removed', async ({
  launch,
  service,
}) => {
  const application = launch();
  const { shell, library } = await openAgents(application);
  const draft = await library.evaluate(async (profile) => {
    const post = { method: 'POST' } as const;
    const { draft } = await window.OrvanApi.json('/api/personal-agents/draft', { ...post, body: {} });
    const body = { draftId: draft.id, profile };
    await window.OrvanApi.json('/api/personal-agents/draft/update', { ...post, body });
    return draft.id;
  }, tutor);
  const address = `orvanta://agents/builder/${draft}`;
  await openAddress(shell, address);
  const first = await documentWith(application, draft);
  await first.getByText('Ready to save').waitFor();

  await shell.evaluate(async () => {
    const page = await window.orvanBrowser?.create?.({ url: 'about:blank' });
    await window.orvanBrowser?.detachPage?.(page?.id ?? '');
  });
  const other = await (await secondWindow(application)).page();
  await other.locator('main.app:not([inert])').waitFor();
  await openAddress(other, address);
  const second = await documentWith(application, draft, 2);
  await second.getByLabel('Boundaries').fill('Never swear.');
  await second.getByRole('button', { name: 'Save agent' }).click();
  await second.getByText('Agent saved').waitFor();
  await first.getByLabel('One-line promise').fill('Speaks Spanish with you.');
  await first.getByRole('button', { name: 'Save agent' }).click();
  await first.getByText('Agent saved').waitFor();
  const saved = await first.evaluate(async () => {
    const { agents, drafts } = await window.OrvanApi.json('/api/personal-agents');
    return { id: agents[0]?.id ?? '', profile: agents[0]?.revisions.at(-1)?.profile, drafts };
  });
  expect(saved).toMatchObject({
    profile: { description: 'Speaks Spanish with you.', boundaries: 'Never swear.' },
    drafts: [],
  });

  const submission = await first.evaluate(async (agentId) => {
    const body = { agentId, publishConsent: true } as const;
    return (await window.OrvanApi.json('/api/personal-agents/submit', { method: 'POST', body })).submission;
  }, saved.id);
  service.areas.skills.reviewAgent(String(submission.id), 'approved');
  const published = () =>
    first.evaluate(async () => (await window.OrvanApi.json('/api/personal-agents')).community.length);
  await expect.poll(published).toBe(1);
  expect(await launch({}, [`orvanta://agents/community.${submission.id}`]).ended()).toBe(0);
  const asked = await vi.waitUntil(async () => {
    for (const window of [shell, other])
      if (await window.getByRole('button', { name: 'Add and open' }).isVisible()) return window;
    return undefined;
  });
  await asked.getByRole('button', { name: 'Add and open' }).click();
  await asked.locator('#messages').getByText('Speaks Spanish with you.').waitFor();

  await openAddress(shell, 'orvanta://preferences/agents');
  const agents = await documentWith(application, 'route=agents');
  const cards = agents.getByRole('article', { name: tutor.name });
  const own = cards.filter({ hasText: 'Submitted' });
  await own.getByRole('button', { name: 'Delete' }).click();
  await agents.getByRole('button', { name: 'Delete agent' }).click();
  await own.waitFor({ state: 'detached' });
});

test('an agent that is pressed twice is opened once', async ({ application }) => {
  const { shell, library } = await openAgents(application);
  const find = library.getByRole('button', { name: 'Find jobs', exact: true });
  await find.evaluate((button: HTMLButtonElement) => [1, 2].map(() => button.click()));
  await shell.getByText('What kind of role would you like').first().waitFor();
  expect(await shell.getByRole('tab', { name: /Find jobs|Job search/ }).count()).toBe(1);
});
