/*
 * Takes one conversation through a row of failures: a busy service, a lost connection, a history
 * that can't be saved, a killed runtime and a damaged file. After each the person has to see a
 * message, and a later question has to be answered as usual. The steps share one page and one task
 * history, so their order matters: each failure has to be over, or cleared away, before the next
 * is set up. Two helpers at the end run inside the page, to measure an answer's position and to
 * ask whether a task is still unsaved.
 */
import { glob, mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { vi } from 'vitest';

import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

const PLANNER = '/ai/operations/planConversationTurn';

test('whatever fails, the person reads what happened, and the next question is answered', async ({
  application,
  service,
  userDataFolder,
}) => {
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'All is well.'));
  const window = await application.firstWindow();
  const page = await window.page();
  const answers = page.locator('#messages article.assistant');
  const lastAnswer = () => answers.last().getAttribute('data-message-text');
  const toast = page.locator('.app-toast');
  const ask = async (question: string, composer?: 'start-command') => {
    await say(page, question, composer);
    await page.locator('#messages article.user', { hasText: question }).waitFor();
  };
  // The profile's folder name isn't known here, so a pattern finds the file, and the first match
  // is taken. Call it only once a task is saved: without a match the path is the data folder
  // itself.
  const historyFile = async () => {
    const files = glob('runtime/profiles/*/data/task-history/*.json', { cwd: userDataFolder });
    return join(userDataFolder, (await files.next()).value ?? '');
  };

  await ask('Are you there?', 'start-command');
  await expect.poll(lastAnswer).toBe('All is well.');

  service.interfere(PLANNER, { reply: { status: 503, body: { error: { message: 'Too busy.' } } } });
  await ask('Is the service up?');
  await expect.poll(lastAnswer).toContain('AI planner is temporarily unavailable.');
  // The person reads a general sentence, while the service's own words go to the application's
  // output.
  await expect.poll(() => application.output).toMatch(/capability request failed \{.*Too busy.*\}\n/);

  service.interfere(PLANNER, { lost: true });
  await ask('Is there a network?');
  await expect.poll(lastAnswer).toContain('Check your internet connection, then try again.');

  // Nothing can be written where a folder is in the way. The task may just be saved once more.
  const file = await historyFile();
  // A save between the two calls would put the file back and make `mkdir` fail. `waitFor` then
  // repeats both until the folder stands.
  await vi.waitFor(async () => {
    await rm(file, { recursive: true, force: true });
    await mkdir(join(file, 'in-the-way'), { recursive: true });
  });
  await ask('Can you save this?');
  await toast.getByText('This task isn’t saved.').waitFor();
  await expect.poll(lastAnswer).toBe('All is well.');
  // Clears the way again, so that the later steps have a history that can be written.
  await rm(file, { recursive: true });

  // A promise that never settles keeps the planner's reply back, so the runtime is sure to be
  // killed in the middle of a turn.
  const { promise: never } = Promise.withResolvers<void>();
  service.interfere(PLANNER, { after: never });
  const plans = () => service.requests.filter(({ path }) => path.includes(PLANNER)).length;
  // Earlier questions have reached the planner too, so only a rise above this count shows that the
  // new one is under way.
  const earlierPlans = plans();
  await ask('Will you live?');
  await expect.poll(plans).toBeGreaterThan(earlierPlans);
  await page.locator('#command').focus();
  await page.keyboard.type('And');
  await application.killRuntime();
  // The page stays: not a letter is lost.
  await page.keyboard.type(' then, what', { delay: 100 });
  await toast.getByText('was started again').waitFor();
  // Reading the answer may fail while the page recovers. The empty string turns that into one more
  // try instead of a failed test.
  await expect.poll(() => lastAnswer().catch(() => '')).toContain('was interrupted');
  await expect.poll(() => answers.last().evaluate(isInView)).toBe(true);
  await expect.poll(() => page.locator('#command').inputValue()).toBe('And then, what');
  await ask(' now?');
  await expect.poll(lastAnswer).toBe('All is well.');

  await page.locator('#duration', { hasText: 'Took' }).waitFor();
  // A save that is still to come would write over the damage made below, so the task has to be at
  // rest first.
  await expect.poll(() => window.evaluate(holdsUnsavedTask)).toBe(false);
  // The turn ends with a look at the list of tasks, which would find the damage before the next page does.
  await expect
    .poll(() =>
      page.evaluate(() => globalThis.window.OrvanRenderer.surfaceState('task-result').get('details').hidden),
    )
    .toBe(false);
  const damaged = await historyFile();
  // The copy beside it would stand in for the file alone.
  for (const name of [damaged, `${damaged}.copy`]) await writeFile(name, '{"half a fi');
  await page.reload();
  await toast.getByText('couldn’t read part of your task history').waitFor();
  await ask('Are you still there?', 'start-command');
  await expect.poll(lastAnswer).toBe('All is well.');
  // Exit code 0 shows that none of the failures keeps the application from ending normally.
  expect(await application.quit()).toBe(0);
});

/**
 * Sent to the page as source text, so it can use nothing from this module. A message from 120 to
 * 300 counts when the composer starts at 640; without a composer the limit is 0.
 */
function isInView(message: Element): boolean {
  const { top, bottom } = message.getBoundingClientRect();
  const composer = document.getElementById('command-form')?.getBoundingClientRect();
  return top >= 0 && bottom <= (composer?.top ?? 0);
}

/** Runs in the page, which saves a task once more after it has shown the answer. */
function holdsUnsavedTask(): boolean | undefined {
  const taskId = window.OrvanPreferenceStorage.getUiPreference('lastWorkspaceTaskId') ?? '';
  // Without the menu feature this gives `undefined`, which isn't the `false` that the poll waits
  // for, so it keeps waiting.
  return window.OrvanRenderer.getFeature('taskHistoryMenu')?.taskHistoryUnsaved(taskId);
}
