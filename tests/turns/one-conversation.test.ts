import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { drag, secondWindow } from '../tabs/tear-off.ts';

const PATIENCE = { timeout: 60_000 };

test('two windows and the shortcut add to one conversation in turn, and everybody sees all of it', async ({
  application,
  service,
}) => {
  const told: string[] = [];
  service.reply('planConversationTurn', ({ facts }) => {
    const { message } = facts as { message: string };
    told.push(JSON.stringify(facts));
    return answeredPlan(facts, `${message} is answered.`);
  });
  const questions = ['Alpha'];
  const one = await (await application.firstWindow()).page();
  await say(one, 'Alpha', 'start-command');
  const everybodySees = async (...pages: (typeof one)[]) => {
    const talk = questions.flatMap((text) => [text, `${text} is answered.`]);
    for (const page of pages) await expect.poll(() => said(page), PATIENCE).toEqual(talk);
  };
  await everybodySees(one);

  await drag(one, 'Alpha', { x: 400, y: 400 });
  const two = await (await secondWindow(application)).page();
  await everybodySees(two);
  await one.getByRole('button', { name: 'Show recent tasks' }).click();
  await one.locator('.task-switcher-item', { hasText: 'Alpha' }).click();
  await everybodySees(one, two);

  for (const [page, question] of [
    [two, 'Beta'],
    [one, 'Gamma'],
  ] as const) {
    await page.locator('#command').focus();
    await say(page, question);
    questions.push(question);
    await everybodySees(one, two);
  }

  // As the shortcut asks, which knows only what was said to itself.
  await one.evaluate(async () => {
    const { tasks } = await window.OrvanApi.json('/api/task-history');
    const threadId = tasks[0]?.id ?? '';
    const headers = { 'content-type': 'application/json' };
    const turn = {
      threadId,
      message: 'Delta',
      messages: [],
      privateSession: false,
      responseMode: 'voice' as const,
    };
    await window.OrvanApi.request('/api/agent-turn', { method: 'POST', headers, body: turn });
  });
  questions.push('Delta');
  expect(told.at(-1)).toContain('Beta is answered.');
  await everybodySees(one, two);

  await one.reload();
  await everybodySees(one);
  await two.locator('#command').focus();
  await say(two, 'Epsilon');
  questions.push('Epsilon');
  await everybodySees(one, two);

  await two.locator('#command').fill('And then');
  await expect.poll(() => two.evaluate(() => window.name)).toContain('And then');
  await two.evaluate(() => void window.orvanBrowser?.closeWindow?.());
  await expect.poll(() => one.locator('#command').inputValue(), PATIENCE).toBe('And then');
});
