/*
 * Checks that a conversation, a draft or an agent's form remains one thing, however many windows
 * show it and whichever of them changes it. The conversation test keeps a list of the questions
 * asked so far and derives from it what each window has to show, while the service records the
 * facts that the planner receives. The windows take turns, and each step waits for the windows
 * concerned to catch up before the next one acts. The form tests use the same windows to check
 * typed text across a quit, and an answer given in only one place.
 */
import type { Page } from 'playwright-core';

import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { drag, secondWindow } from '../tabs/tear-off.ts';

/**
 * Milliseconds, so up to a minute. A poll ends as soon as its value fits, so the long limit costs
 * time only on failure.
 */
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
  // Builds the expected talk from `questions`: Alpha and Beta give Alpha, `Alpha is answered.`,
  // Beta, `Beta is answered.`. A question therefore has to be pushed before this is called.
  const everybodySees = async (...pages: (typeof one)[]) => {
    const talk = questions.flatMap((text) => [text, `${text} is answered.`]);
    for (const page of pages) await expect.poll(() => said(page), PATIENCE).toEqual(talk);
  };
  await everybodySees(one);

  await drag(one, 'Alpha', { x: 400, y: 400 });
  const two = await (await secondWindow(application)).page();
  await everybodySees(two);
  // The drag took the task to the second window. Opening it here again puts the same conversation
  // in both.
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
  // The request carried an empty `messages` list, so Beta's answer can only have reached the
  // planner from the stored thread.
  expect(told.at(-1)).toContain('Beta is answered.');
  await everybodySees(one, two);

  await one.reload();
  await everybodySees(one);
  await two.locator('#command').focus();
  await say(two, 'Epsilon');
  questions.push('Epsilon');
  await everybodySees(one, two);

  await two.locator('#command').fill('And then');
  // The draft has to show up in `window.name` before the late keys are typed, so that they follow
  // text already kept.
  await expect.poll(() => two.evaluate(() => window.name)).toContain('And then');
  // The last keys are still on their way when the window is to close.
  await two.evaluate(() => {
    const typeLate = (letter: string, place: number) =>
      setTimeout(() => document.execCommand('insertText', false, letter), 40 * place);
    // `forEach` passes the index as `place`: the six characters come at 0, 40 and so on up to 200
    // ms, while the close is requested at once.
    [...' we go'].forEach(typeLate);
    void window.orvanBrowser?.closeWindow?.();
  });
  await expect.poll(() => one.locator('#command').inputValue(), PATIENCE).toBe('And then we go');
});

test("the last letters typed into an agent's form are there after a quit", async ({ launch }) => {
  const application = launch();
  const page = await (await application.firstWindow()).page();
  await openSocialForm(page);
  await page.getByLabel('Article').fill('https://127.0.0.1:9/first');
  // Typed into the field that `fill` has just focused. The quit follows without a wait, so keeping
  // these letters is up to the quit itself.
  await page.keyboard.type('-and-last');
  await application.quit();

  const returned = await (await launch().firstWindow()).page();
  await expect
    .poll(() => returned.getByLabel('Article').inputValue(), PATIENCE)
    .toBe('https://127.0.0.1:9/first-and-last');
});

test("an agent's form that one window answers is gone from the other, where the agent's answer stands, too", async ({
  application,
}) => {
  const one = await (await application.firstWindow()).page();
  await openSocialForm(one);

  // Detaching a blank page gives a second window and leaves the form open in the first.
  await one.evaluate(async () => {
    const page = await window.orvanBrowser?.create?.({ url: 'about:blank' });
    await window.orvanBrowser?.detachPage?.(page?.id ?? '');
  });
  const two = await (await secondWindow(application)).page();
  await two.getByRole('button', { name: 'Recent tasks' }).click();
  await two.locator('.task-switcher-item', { hasText: 'Social media posts' }).click();
  await two.getByLabel('Article').fill('https://127.0.0.1:9/article');
  await two.getByRole('button', { name: 'Continue' }).click();
  for (const page of [two, one]) {
    await expect
      .poll(() => said(page).then((all) => all.at(-1)), PATIENCE)
      .toContain('couldn’t open 127.0.0.1');
    // The form must be gone from the document in both windows, or the one that didn't answer could
    // send it again.
    await page.getByLabel('Article').waitFor({ state: 'detached' });
  }
});

/**
 * Needs a Home whose start field gets the focus by itself, since the text is typed at the keyboard
 * and not filled into a field.
 */
async function openSocialForm(page: Page): Promise<void> {
  await page.locator('#start-command:focus').waitFor();
  await page.keyboard.type('draft posts');
  await page.getByText('Social content · Agent').click();
  await page.keyboard.press('Enter');
  await page.getByLabel('Article').waitFor();
}
