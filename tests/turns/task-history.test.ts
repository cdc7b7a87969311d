import type { Page } from 'playwright-core';

import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

const EVEREST = ['How high is Everest?', 'It is 8,849 m high.'];
const BAIKAL = ['How deep is Lake Baikal?', 'It is 1,642 m deep.'];
const NILE = ['How long is the Nile?', 'It is 6,650 km long.'];

test('tasks and their answers outlive the application, and of two that are opened the last is shown', async ({
  launch,
  service,
}) => {
  const tasks = [EVEREST, BAIKAL, NILE];
  const answers = tasks.map(([, answer = '']) => answer);
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, answers.shift() ?? 'No more.'));
  const application = launch();
  const page = await (await application.firstWindow()).page();
  for (const task of tasks) {
    await say(page, String(task[0]), 'start-command');
    await expect.poll(() => said(page)).toEqual(task);
    await page.locator('#header-new-task').click();
    // What the last task left in the composer is none of the next one's.
    await page.locator('#followup-label', { hasText: 'Continue typing' }).waitFor({ state: 'attached' });
  }
  await application.quit();

  const returned = await (await launch().firstWindow()).page();
  // The keyboard goes with the list, and back.
  const opener = returned.getByRole('button', { name: 'Show recent tasks' });
  await opener.press('Enter');
  await returned.locator('#task-switcher-search:focus').waitFor();
  await expect
    .poll(() => returned.locator('.task-switcher-item > small').allInnerTexts())
    .toEqual(tasks.map(() => expect.stringMatching(/^Completed/)));
  await returned.keyboard.press('Escape');
  await expect.poll(() => opener.evaluate((button) => button.matches(':focus'))).toBe(true);
  await openTasks(returned, EVEREST, BAIKAL);
  await expect.poll(() => said(returned)).toEqual(BAIKAL);
  // It stands beside what is written in a new task, too.
  await returned.keyboard.press('Control+n');
  await returned.locator('#start-command:focus').waitFor();
  await opener.press('Enter');
  await returned.locator('#task-switcher-search:focus').waitFor();
  expect(await returned.locator('#start-command').isVisible()).toBe(true);
  await returned.keyboard.press('Escape');
  for (const task of [EVEREST, NILE]) {
    await openTasks(returned, task);
    await expect.poll(() => said(returned)).toEqual(task);
  }

  // The next start brings the task on screen back, but not one whose tab was closed.
  const lastTask = () =>
    returned.evaluate(() => window.OrvanPreferenceStorage.getUiPreference('lastWorkspaceTaskId'));
  const closed = await lastTask();
  const tab = returned.locator(`[data-browser-page-id$="${closed}"]`);
  await tab.hover();
  await tab.locator('.browser-tab-close').click();
  await tab.waitFor({ state: 'detached' });
  await expect.poll(lastTask).not.toBe(closed);
});

/** Presses the tasks one right after the other, so that each but the last is still being loaded. */
async function openTasks(page: Page, ...tasks: readonly (readonly string[])[]): Promise<void> {
  await page.getByRole('button', { name: 'Show recent tasks' }).click();
  const titles = tasks.map(([title]) => title);
  const rows = page.locator('.task-switcher-item');
  for (const title of titles) await rows.filter({ hasText: title }).waitFor();
  await rows.evaluateAll((buttons, wanted) => {
    for (const title of wanted) {
      const button = buttons.find(({ textContent }) => textContent?.includes(String(title)));
      (button as HTMLElement | undefined)?.click();
    }
  }, titles);
}
