/*
 * Follows one to-do from the Tasks list into its conversation and back, in the running
 * application. The service's planning replies are queued at the start and used up in turn, so the
 * run, the repeated question and the last question must come in just this order. Statuses are read
 * from the runtime's API, while counts, order, focus and scroll position are taken from the page,
 * because the list and the conversation must agree with what is stored. The later steps leave the
 * conversation in several ways and check where one lands on return.
 */
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { TodoRecord } from '../../shared/home/contract.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { askRuntime } from './home-fixture.ts';

test('a to-do is added, run, stopped, finished in its task, prepared and ticked off, and the Activity log leads back', {
  timeout: 240_000,
}, async ({ application, service }) => {
  // These two fix the order of events: planned tells that the service has received the turn, and
  // stopped holds its answer back until the to-do has been stopped.
  const stopped = Promise.withResolvers<void>();
  const planned = Promise.withResolvers<void>();
  // One reply for each turn. The first comes after the stop and must never be shown, the second
  // finishes the to-do, and the third writes the numbers 0 to 39 as separate paragraphs, long
  // enough to scroll.
  service.reply(
    'planConversationTurn',
    async ({ facts }) => {
      planned.resolve();
      await stopped.promise;
      return answeredPlan(facts, 'Too late.');
    },
    ({ facts }) => answeredPlan(facts, 'It is 8,849 m high.'),
    ({ facts }) => answeredPlan(facts, [...Array(40).keys()].join('\n\n')),
  );
  service.reply('prepareTodoGroundworkWithAI', { result: { ok: true, data: { steps: ['Take a photo'] } } });
  const page = await (await application.firstWindow()).page();
  const card = (title: string) => page.locator('.todo-card', { hasText: title });
  await page.locator('#start-command:focus').waitFor();

  await page.getByRole('button', { name: 'Tasks', exact: true }).click();
  await page.locator('#todo-input:focus').waitFor();
  // The line break at the end is typed as Enter and submits the field, which must be empty again
  // afterwards.
  await page.keyboard.type('How high is Everest?\n');
  await page.getByText('1 open · 0 done').waitFor();
  expect(await page.getByLabel('Task title').inputValue()).toBe('');
  await card('Everest').getByRole('button', { name: 'Run', exact: true }).click();
  await planned.promise;
  await page.getByRole('button', { name: 'Stop generating' }).click();
  const statuses = async () =>
    (await askRuntime<{ todos: TodoRecord[] }>(page, 'GET', '/api/todos')).todos.map(({ status }) => status);
  // A stopped run puts the to-do back to pending, so it can still be finished.
  await expect.poll(statuses).toEqual(['pending']);
  // Only now does the late answer arrive. The list of messages below has no 'Too late.' in it.
  stopped.resolve();
  // The question is asked again in the to-do's own conversation, not with Run, and its answer must
  // still mark the to-do as done.
  await say(page, 'How high is Everest?');
  await expect
    .poll(() => said(page))
    .toEqual([
      'How high is Everest?',
      'Response stopped at your request.',
      'How high is Everest?',
      'It is 8,849 m high.',
    ]);
  await expect.poll(statuses).toEqual(['done']);

  // Long overdue and set to prepare itself: the groundwork appears without anybody pressing Run.
  await askRuntime(page, 'POST', '/api/todos', {
    title: 'Renew passport',
    dueDate: '2020-01-01',
    autoPrepare: true,
  });
  await page.locator('#sidebar-tasks').click();
  await page.getByText('Groundwork prepared.').waitFor();
  await page.getByText('1 open · 1 done').waitFor();
  expect(await accessibilityFindings(page, '#todo-queue')).toEqual([]);
  await card('passport').getByRole('button', { name: 'Mark task as done' }).click();
  await page.getByText('0 open · 2 done').waitFor();
  await card('Everest').getByRole('button', { name: 'Mark task as active' }).click();
  await page.getByText('1 open · 1 done').waitFor();
  // The next press is aimed at where a row was, so none moves while the pointer is on the list.
  const titles = () => page.locator('.todo-card strong').allTextContents();
  // Everest is active again and belongs above the finished passport, but the pointer still rests
  // on the list, so the old order holds. Moving it to the corner lets the list sort itself.
  expect(await titles()).toEqual(['Renew passport', 'How high is Everest?']);
  await page.mouse.move(0, 0);
  await expect.poll(titles).toEqual(['How high is Everest?', 'Renew passport']);
  await card('Everest').getByRole('button', { name: 'Mark task as done' }).click();
  await card('Everest').getByRole('button', { name: 'View result' }).click();
  await page.locator('#messages').getByText('It is 8,849 m high.').waitFor();

  // Where it was left.
  await say(page, 'What else is there to see?');
  // The last paragraph is awaited, since scrolling before the answer is complete would leave too
  // little page beneath.
  await page.locator('#messages').getByText('39', { exact: true }).waitFor();
  const place = () => page.locator('#main-surface').evaluate(({ scrollTop }) => scrollTop);
  await page.locator('#main-surface').evaluate((surface) => surface.scrollTo(0, 500));
  await page.locator('#sidebar-tasks').click();
  await card('Everest').getByRole('button', { name: 'View result' }).click();
  await page.locator('#command:focus').waitFor();
  // Polled, because the focus may come before the scroll position is restored.
  await expect.poll(place).toBe(500);

  // Whoever had seen the end is not taken to the beginning.
  await page.locator('#main-surface').evaluate((surface) => surface.scrollTo(0, surface.scrollHeight));
  await page.getByRole('button', { name: 'Go to Home tab' }).click();
  await page.locator('#start-command:focus').waitFor();
  await page.locator('#sidebar-tasks').click();
  await page.locator('#todo-input:focus').waitFor();
  await page.getByRole('tab', { name: 'How high is Everest?' }).click();
  await page.locator('#command:focus').waitFor();
  // No exact place is asked for, only that it is well away from the top.
  await expect.poll(place).toBeGreaterThan(100);

  // The tab of the conversation beneath the list leads back to its composer.
  await page.locator('#sidebar-tasks').click();
  await page.locator('#todo-input:focus').waitFor();
  await page.getByRole('tab', { name: 'How high is Everest?' }).click();
  await page.locator('#command:focus').waitFor();

  // The list on Home leads to the field in which the next task is written.
  await page.getByRole('button', { name: 'Go to Home tab' }).click();
  await page.getByRole('button', { name: 'Start a task' }).click();
  await page.locator('#start-command:focus').waitFor();
  await page.keyboard.type('Next');
  expect(await page.locator('#start-command').inputValue()).toBe('Next');

  await page.getByRole('button', { name: 'Open profile and Control Center' }).click();
  await page.getByRole('menuitem', { name: 'Activity log' }).click();
  const browser = await application.browser();
  // Looks through the pages of all contexts anew on each poll, as the log opens in a page that may
  // not exist at the first look.
  const findLog = () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((one) => one.url().includes('=activity'));
  await expect.poll(findLog).toBeDefined();
  // The entry's name joins the title and the outcome. Following it must show the answer in the
  // application's own window.
  await findLog()!
    .getByRole('link', { name: /How high is Everest\? Completed/ })
    .click();
  await page.locator('#messages').getByText('It is 8,849 m high.').waitFor();
});
