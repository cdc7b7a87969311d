import type { Page } from 'playwright-core';

import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

test('a question becomes a task, goes on there, and is found again from Home and after a restart, all by keyboard', async ({
  launch,
  service,
}) => {
  const application = launch();
  const answers = ['It is **8,849 m** high.', 'Nepal and China.'];
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, answers.shift() ?? 'No more.'));
  const page = await (await application.firstWindow()).page();
  const focused = () => page.evaluate(() => document.activeElement?.id);
  const shown = () => said(page);
  await expect.poll(focused).toBe('start-command');
  const spoken = await hearNews(page);

  await say(page, 'How high is Everest?', 'start-command');
  await expect.poll(shown).toEqual(['How high is Everest?', 'It is 8,849 m high.']);
  await say(page, 'Where does it stand?');
  const whole = ['How high is Everest?', 'It is 8,849 m high.', 'Where does it stand?', 'Nepal and China.'];
  await expect.poll(shown).toEqual(whole);
  expect(service.requests.filter(({ path }) => path.endsWith('planConversationTurn'))).toHaveLength(2);

  await press(page, 'Shift+Tab', '#header-new-task');
  await expect.poll(focused).toBe('start-command');
  expect(await shown()).toEqual([]);
  await press(page, 'Tab', 'button:has-text("Recent tasks")');
  await press(page, 'Tab', '.task-switcher-list button');
  await expect.poll(shown).toEqual(whole);
  await press(page, 'Tab', '#command');
  await say(page, 'And how old is it?');
  await expect.poll(shown).toHaveLength(6);
  await expect.poll(async () => (await shown()).at(-1)).toBe('No more.');
  // Each once, although the whole conversation was shown again.
  const news = ['It is 8,849 m high.', 'Nepal and China.', 'No more.'];
  await expect.poll(() => spoken.jsonValue()).toEqual(news);

  await application.quit();
  const returned = await (await launch().firstWindow()).page();
  const lastAnswer = returned.locator('#messages article').last();
  await expect.poll(() => lastAnswer.getAttribute('data-message-text')).toBe('No more.');
  await lastAnswer.getByLabel('Copy response').click();
  await expect.poll(() => lastAnswer.getByTitle('Copied').count()).toBe(1);
});

test('an address that is being typed stays when the answer comes', async ({ application, service }) => {
  const { promise: mayAnswer, resolve: answer } = Promise.withResolvers<void>();
  service.reply('planConversationTurn', async ({ facts }) => {
    await mayAnswer;
    return answeredPlan(facts, 'Leek soup.');
  });
  const page = await (await application.firstWindow()).page();
  await say(page, 'Which soup?', 'start-command');
  await page.getByRole('button', { name: 'Stop' }).first().waitFor();
  await page.locator('#browser-address').click();
  await page.keyboard.press('Control+A');
  await page.keyboard.type('recipes.example/le');
  answer();
  await expect.poll(() => said(page)).toEqual(['Which soup?', 'Leek soup.']);
  await page.keyboard.type('ek');
  expect(await page.inputValue('#browser-address')).toBe('recipes.example/leek');
});

/** What a screen reader says by itself, but for how the work stands. */
function hearNews(page: Page) {
  return page.evaluateHandle(() => {
    const LIVE = '[role="log"], [role="alert"], [aria-live]:not([aria-live="off"], [role="status"])';
    const spoken: string[] = [];
    const hear = (changes: readonly MutationRecord[]) => {
      for (const { target, addedNodes } of changes) {
        const texts = [...addedNodes].map(({ textContent }) => textContent ?? '').filter(Boolean);
        if (target instanceof Element && target.closest(LIVE)) spoken.push(...texts);
      }
    };
    new MutationObserver(hear).observe(document, { subtree: true, childList: true });
    return spoken;
  });
}

/** Walks to a control with the given key, and presses it. */
async function press(page: Page, step: 'Tab' | 'Shift+Tab', control: string): Promise<void> {
  await page.locator(control).first().waitFor();
  const found = page.locator(`${control}:focus`);
  for (let steps = 0; steps < 30 && (await found.count()) === 0; steps++) await page.keyboard.press(step);
  expect(await found.count(), control).toBe(1);
  await page.keyboard.press('Enter');
}
