/*
 * Plays a user who keeps sending messages while an earlier turn is unanswered, and checks the
 * queue, the stop button, the reading position and which tab stays on screen. The service's
 * `planConversationTurn` reply waits on promises that the tests resolve, so a turn runs exactly as
 * long as a test needs it to. The reply is registered before the first message is sent, and an
 * answer is released only once the page or the service shows that the awaited state is reached.
 * Answers repeat the message they belong to, so the expected conversation also tells which turn
 * wrote which text.
 */
import type { Locator, Page } from 'playwright-core';

import { startTestSite } from '#shell/testing/test-site.ts';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { HostedService } from '../../services/hosted/start-hosted-service.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { speakTo } from '../voice/microphone.ts';

test('what is typed while the agent works is answered in order, and a stop ends one turn only', async ({
  application,
  service,
}) => {
  const asked: string[] = [];
  // One resolver for each message text. The texts have to differ, because a repeated one would
  // overwrite the resolver of the turn before it.
  const answers = new Map<string, () => void>();
  service.reply('planConversationTurn', async ({ facts }) => {
    const { message } = facts as { message: string };
    // Noted before the wait, so `asked` lists turns in the order they begin, whether or not they
    // are ever answered.
    asked.push(message);
    await new Promise<void>((answer) => answers.set(message, answer));
    return answeredPlan(facts, `Answer to ${message}`);
  });
  // Waits until the message is the latest one asked. By then its resolver is in the map; without
  // the wait the optional call could find nothing, do nothing, and leave the turn hanging.
  const answer = async (message: string) => {
    await expect.poll(() => asked.at(-1)).toBe(message);
    answers.get(message)?.();
  };
  const page = await (await application.firstWindow()).page();
  const composer = page.locator('#command');

  await send(page, 'start', 'first');
  await expect.poll(() => asked).toEqual(['first']);
  await page.getByRole('button', { name: 'Show recent tasks' }).waitFor();
  // One send is finished before the next begins, which fixes the order that the queue is expected
  // to keep.
  for (const message of ['second', 'third', 'fourth']) await send(page, 'followup', message);
  await expect.poll(() => composer.getAttribute('placeholder')).toBe('3 follow-ups queued');
  const waiting = page.getByLabel('Queued follow-ups', { exact: true }).filter({ visible: true });
  expect(await waiting.innerText()).toBe('Queued: second\nQueued: third\nQueued: fourth');

  await answer('first');
  // `second` leaves the queue as it begins, so three waiting messages become two: `third` and
  // `fourth`.
  await expect.poll(() => composer.getAttribute('placeholder')).toBe('2 follow-ups queued');
  // The stop has to meet `second` while it runs. Its promise is never resolved, so only the stop
  // can end that turn.
  await expect.poll(() => asked.at(-1)).toBe('second');
  // Neither the message after it nor voice gets the second press.
  await page.fill('#command', 'draft');
  // Had the second press reached `third`, the conversation below would hold two stopped responses
  // instead of one.
  await page.locator('#followup-stop').dblclick();
  expect([await composer.inputValue(), await page.locator('#voice-mode-panel').isVisible()]).toEqual([
    'draft',
    false,
  ]);
  // Waits for `third` to be asked first, which proves that stopping `second` was enough to let the
  // queue move on.
  await answer('third');
  await answer('fourth');
  await expect
    .poll(() => said(page))
    .toEqual([
      'first',
      'Answer to first',
      'second',
      'Response stopped at your request.',
      'third',
      'Answer to third',
      'fourth',
      'Answer to fourth',
    ]);
  // Four entries and no repeats: the stopped message was not asked again.
  expect(asked).toEqual(['first', 'second', 'third', 'fourth']);
  // The locator is looked up anew here, so zero means that no visible queue is left.
  expect(await waiting.count()).toBe(0);
});

/**
 * The ids of field and button don't pair up by name: `start` fills `#start-command` and clicks
 * `#start-send`, while `followup` fills `#command` and clicks `#followup-send`. It returns after
 * the click, so callers wait for the effect themselves.
 */
async function send(page: Page, composer: 'start' | 'followup', message: string): Promise<void> {
  await page.fill(composer === 'start' ? '#start-command' : '#command', message);
  await page.click(`#${composer}-send`);
}

/** Every message is answered at once, but the given ones only when the test says so. */
function holdAnswers(service: HostedService, ...messages: string[]): (message: string) => void {
  // The promises exist before any request does, so an answer may be released before its message is
  // asked. A message that isn't listed finds no promise, and awaiting `undefined` lets it pass at
  // once.
  const held = new Map(messages.map((message) => [message, Promise.withResolvers<void>()]));
  service.reply('planConversationTurn', async ({ facts }) => {
    const { message } = facts as { message: string };
    await held.get(message)?.promise;
    return answeredPlan(facts, `${message} is answered.`);
  });
  // A name that wasn't held is ignored silently, so a misspelt one shows only as a later timeout.
  return (message) => held.get(message)?.resolve();
}

test('a queued message that begins leaves alone who reads further up and speaks', async ({
  application,
  service,
}) => {
  const answer = holdAnswers(service, 'First');
  const page = await (await application.firstWindow()).page();
  // Has to come before the voice button is pressed, since it replaces the page's `getUserMedia`,
  // which is where the recording gets its sound.
  const speaker = await speakTo(page);
  const scroller = page.locator('.main-surface');
  const place = () => scroller.evaluate(({ scrollTop }) => Math.round(scrollTop));
  // Sixty paragraphs give the page enough height to scroll away from its end. This message isn't
  // held, so its answer comes at once.
  await send(page, 'start', 'A long line.\n\n'.repeat(60));
  await page.locator('#messages').getByText('is answered.').waitFor();
  await say(page, 'First');
  await say(page, 'Second');
  await page.getByText('Queued: Second').waitFor();

  await scroller.evaluate((element) => element.scrollTo(0, 300));
  // What is read stays where it is, also when something above it gets another height and the engine scrolls for that.
  const line = await page.evaluateHandle(() => document.elementFromPoint(innerWidth / 2, innerHeight / 2));
  // The handle stays with one element, so its top edge tells whether the text moved under the
  // reader's eyes. `scrollTop` may rightly change when something above gets taller.
  const height = () => line.evaluate((element) => Math.round(element?.getBoundingClientRect().top ?? -1));
  const before = await height();
  // `click()` scrolls when something lies over the button for a moment, and takes the line along.
  await page.locator('#followup-voice').evaluate((button: HTMLElement) => button.click());
  await expect.poll(speaker.isHeard).toBe(true);
  await speaker.speakWhile(async () => {
    // Releasing `First` also starts `Second`, which isn't held, so both turns end while the person
    // is still speaking.
    answer('First');
    await expect.poll(() => said(page).then((texts) => texts.at(-1))).toBe('Second is answered.');
    // The list has to be done drawing before the line is measured, or a late shift would go
    // unnoticed.
    await page.locator('#messages:not([aria-busy])').waitFor();
    // Checked inside the callback, because the speaker falls silent right after it and the pause
    // may close the microphone.
    expect([await speaker.isHeard(), await height()]).toEqual([true, before]);
  });
  await page.getByText('Further down: Second').waitFor();

  // Home is another place, and the way back leads to where one was.
  const left = await place();
  await page.locator('.task-header').getByRole('button', { name: 'Home' }).click();
  await page.locator('#start-command:focus').waitFor();
  await page.getByRole('tab', { name: 'A long line.' }).click();
  // Polled, because the position may be restored a moment after the tab is shown.
  await expect.poll(place).toBe(left);
});

/** After a long answer `First` is worked on, and `Second` waits for it. */
async function queueTwo(page: Page): Promise<void> {
  // Callers must hold `First` beforehand. Otherwise it would be answered at once, and `Second`
  // might leave the queue before anyone sees it there.
  await send(page, 'start', 'A long line.\n\n'.repeat(60));
  await page.locator('#messages').getByText('is answered.').waitFor();
  await say(page, 'First');
  await say(page, 'Second');
  await page.getByText('Queued: Second').waitFor();
}

test('a queued message that is answered out of sight can be gone to, also before the answer is there', async ({
  application,
  service,
}) => {
  const answer = holdAnswers(service, 'First', 'Second');
  const page = await (await application.firstWindow()).page();
  await queueTwo(page);
  // From the top, the turn that begins next is out of sight, which is what brings up the notice.
  await page.locator('.main-surface').evaluate((element) => element.scrollTo(0, 0));
  answer('First');
  const notice = page.getByText('Further down: Second');
  await notice.waitFor();
  await page.getByRole('button', { name: 'Show the answer' }).click();
  await notice.waitFor({ state: 'hidden' });
  // Released only after the button was used: at that point there was a question to go to, but no
  // answer yet.
  answer('Second');
  const second = page.locator('#messages').getByText('Second is answered.');
  await second.waitFor();
  // The page goes down to it once it is drawn.
  await expect
    .poll(() => second.evaluate((element) => element.getBoundingClientRect().bottom < innerHeight))
    .toBe(true);
});

test('whoever saw the end of a task when they left it finds there what it has begun since', async ({
  application,
  service,
}) => {
  const answer = holdAnswers(service, 'First', 'Second');
  const page = await (await application.firstWindow()).page();
  const composer = page.locator('#command-form');
  // In view means above the composer, not just inside the window. A message at y 500 with height
  // 40 ends at 540 and counts when the composer starts at 560. A box is null while its element
  // isn't visible, and that counts as out of view.
  const isInView = async (message: Locator) => {
    const [shown, field] = await Promise.all([message.boundingBox(), composer.boundingBox()]);
    return shown !== null && field !== null && shown.y + shown.height < field.y;
  };
  await queueTwo(page);
  await expect.poll(() => isInView(page.locator('#messages article').last())).toBe(true);
  await page.locator('.task-header').getByRole('button', { name: 'Home' }).click();
  await page.locator('#start-command:focus').waitFor();
  answer('First');
  // The three requests are the long message, `First` and `Second`. The third shows that `Second`
  // has begun while Home is on screen.
  await expect.poll(() => service.requestsTo('/ai/operations/planConversationTurn')).toHaveLength(3);

  await page.getByRole('tab', { name: 'A long line.' }).click();
  // `Second` is still held, so its answer can't match this text as well and make the locator
  // ambiguous.
  const second = page.locator('#messages').getByText('Second');
  await second.waitFor();
  await expect.poll(() => isInView(second)).toBe(true);
});

test("a message from a new tab's Home is a task of its own, and the one that runs goes on", async ({
  application,
  service,
}) => {
  const answer = holdAnswers(service, 'First');
  const page = await (await application.firstWindow()).page();
  await say(page, 'First', 'start-command');
  // The first task has to be running at the service before another tab is opened, or the test
  // would not show two turns side by side.
  await expect.poll(() => service.requestsTo('/ai/operations/planConversationTurn')).toHaveLength(1);

  await page.click('#browser-tab-new');
  await page.locator('#browser-address:focus').waitFor();
  await page.fill('#start-command', 'Second');
  await page.press('#start-command', 'Enter');
  await expect.poll(() => said(page)).toContain('Second is answered.');
  // The poll above only waits for the answer; this exact comparison shows that nothing of `First`
  // has slipped into the new task.
  expect(await said(page)).toEqual(['Second', 'Second is answered.']);

  answer('First');
  await page.getByRole('tab', { name: 'First' }).click();
  await expect.poll(() => said(page)).toEqual(['First', 'First is answered.']);
});

test('a task that its user left for a website goes on with the follow-up, and leaves the website on screen', async ({
  application,
  service,
}) => {
  // `await using` shuts the site down when the test's scope ends, also when an assertion throws.
  await using site = await startTestSite({ '/news': '<title>News</title>' });
  const answer = holdAnswers(service, 'First');
  const page = await (await application.firstWindow()).page();
  await say(page, 'First', 'start-command');
  await say(page, 'Second');
  await page.getByPlaceholder('Follow-up queued').waitFor();

  await page.click('#browser-tab-new');
  await page.locator('#browser-address:focus').waitFor();
  await page.keyboard.type(`${site.origin}/news`);
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'News', selected: true }).waitFor();
  // The tab that the person had before: the task is the current one again, behind the website.
  await page.getByRole('tab', { name: 'First' }).click();
  await page.locator('#command').waitFor();
  await page.getByRole('tab', { name: 'News' }).click();
  await page.getByRole('tab', { name: 'News', selected: true }).waitFor();

  // Released while the website is selected, so the end of `First` and all of `Second` happen
  // behind it.
  answer('First');
  const all = ['First', 'First is answered.', 'Second', 'Second is answered.'];
  // The conversation isn't on screen now, so progress is read from the saved task. Only when both
  // answers are there does the check of the selected tab mean anything.
  await expect.poll(() => savedMessages(page)).toEqual(all);
  expect(await page.getByRole('tab', { name: 'News', selected: true }).count()).toBe(1);
  await page.getByRole('tab', { name: 'First' }).click();
  await expect.poll(() => said(page)).toEqual(all);
});

/** Of the task that was used last, as it is on the disk. */
function savedMessages(page: Page): Promise<string[]> {
  // Runs in the page, where `OrvanApi` lives. A reply without a task or messages gives an empty
  // list, which a poll simply compares again.
  return page.evaluate(async () => {
    const { tasks = [] } = await window.OrvanApi.json('/api/task-history');
    const { task } = await window.OrvanApi.json(`/api/task-history/${tasks[0]?.id}`);
    return (task?.messages ?? []).map(({ text }) => text);
  });
}
