import { conversationPlan } from '../services/hosted/ai/conversation-plan.ts';
import type { HostedService } from '../services/hosted/start-hosted-service.ts';
import { expect, test } from './fixture/test.ts';

const BEGINNING = 'It is 8,849 m';
const ANSWER = `${BEGINNING} high.`;

test('an answer shows while it is written, and a page that is loaded again goes on with it', async ({
  application,
  service,
}) => {
  const finish = holdHalfWritten(service);
  const page = await (await application.firstWindow()).page();
  const answers = page.locator('#messages article.assistant');
  const stop = page.getByRole('button', { name: 'Stop generating' });
  await page.locator('#start-command:focus').waitFor();
  await page.keyboard.type('How high is Everest?');
  await page.keyboard.press('Enter');
  await answers.getByText(BEGINNING).waitFor();
  expect(await stop.isVisible()).toBe(true);

  await page.reload();
  await answers.getByText(BEGINNING).waitFor();
  expect(await stop.isVisible()).toBe(true);
  finish();
  await answers.getByText(ANSWER).waitFor();
  await stop.waitFor({ state: 'hidden' });
  expect(await answers.count()).toBe(1);
});

/** Shows how the answer begins, and has the rest ready when the test says so. */
function holdHalfWritten(service: HostedService): () => void {
  const { promise: finished, resolve: finish } = Promise.withResolvers<void>();
  const plan = conversationPlan({ status: 'ready', action: 'direct_answer' });
  service.reply('planConversationTurn', { result: { ok: true, data: plan }, snapshots: [BEGINNING] });
  service.reply('answerWithOpenAI', async () => {
    await finished;
    return { result: { ok: true, source: 'model', data: { answer: ANSWER } }, snapshots: [ANSWER] };
  });
  return finish;
}
