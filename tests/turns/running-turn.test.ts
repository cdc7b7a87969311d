/*
 * Checks that a running turn belongs to the application and not to the page that shows it: it
 * survives a reload, and a stop survives one too. Answers come in two steps, a visible beginning
 * and a rest that waits for the test. Each test first waits for the beginning, then acts on the
 * half-written answer, and releases the rest by calling `finish`.
 */
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { HostedService } from '../../services/hosted/start-hosted-service.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

const BEGINNING = 'It is 8,849 m';
/**
 * Contains the beginning, so a search for `BEGINNING` also matches the full text, while a search
 * for `ANSWER` proves that the turn was completed.
 */
const ANSWER = `${BEGINNING} high.`;

test('a turn goes on when its page is loaded again, and stays stopped once it was stopped', async ({
  application,
  service,
}) => {
  const finish = writeHalfAnswers(service);
  const page = await (await application.firstWindow()).page();
  const answers = page.locator('#messages article.assistant');
  const stop = page.getByRole('button', { name: 'Stop generating' });
  await say(page, 'How high is Everest?', 'start-command');
  await answers.getByText(BEGINNING).waitFor();
  await stop.waitFor();

  await page.reload();
  await answers.getByText(BEGINNING).waitFor();
  await stop.waitFor();
  await page.locator('#command').focus();
  await say(page, 'Really?');
  await page.getByPlaceholder('Follow-up queued').waitFor();
  // One answer only: the follow-up is waiting in the queue and has no answer of its own yet.
  expect(await answers.count()).toBe(1);
  finish();
  await answers.first().getByText(ANSWER).waitFor();
  await answers.nth(1).getByText(BEGINNING).waitFor();
  await page.reload();
  await stop.click();
  const stopped = answers.nth(1).getByText('Response stopped at your request.');
  await stopped.waitFor();
  // Lets the reply of the stopped turn arrive late. The reload after it shows that the stop still
  // stands and no text has replaced it.
  finish();
  await page.reload();
  await stopped.waitFor();
  await stop.waitFor({ state: 'hidden' });
  expect(await answers.count()).toBe(2);
});

test('who sends with the pointer goes on writing, and stops nothing by it', async ({
  application,
  service,
}) => {
  const finish = writeHalfAnswers(service);
  const page = await (await application.firstWindow()).page();
  const answers = page.locator('#messages article.assistant');
  await say(page, 'How high is Everest?', 'start-command');
  await answers.getByText(BEGINNING).waitFor();
  finish();
  await answers.getByText(ANSWER).waitFor();

  await page.locator('#command').fill('Really?');
  // The second press comes when the message may already be sent. A full answer further down shows
  // that it didn't stop the new turn.
  await page.locator('#followup-send').dblclick();
  await answers.nth(1).getByText(BEGINNING).waitFor();
  // Typed without clicking the field again, so the letters arrive only if sending gave the focus
  // back.
  await page.keyboard.type('and in feet');
  expect(await page.locator('#command').inputValue()).toBe('and in feet');
  finish();
  await answers.nth(1).getByText(ANSWER).waitFor();
});

/** Shows how each answer begins. The rest of the one that waits is ready when the test says so. */
function writeHalfAnswers(service: HostedService): () => void {
  let finish = () => {};
  const plan = conversationPlan({ status: 'ready', action: 'direct_answer' });
  service.reply('planConversationTurn', { result: { ok: true, data: plan }, snapshots: [BEGINNING] });
  service.reply('answerWithOpenAI', async () => {
    await new Promise<void>((resolve) => {
      finish = resolve;
    });
    return { result: { ok: true, source: 'model', data: { answer: ANSWER } }, snapshots: [ANSWER] };
  });
  // Each request puts its own resolver into `finish`. The wrapper reads the variable when it is
  // called; returning `finish` directly would hand out the initial empty function.
  return () => finish();
}
