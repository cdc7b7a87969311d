import { readdir } from 'node:fs/promises';
import { json } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import { membersOf } from '#shared/checks.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import {
  docxBomb,
  sampleDocx,
  samplePng,
} from '../../apps/desktop-agent/src/documents/testing/sample-files.ts';
import { printHandbook } from '../../apps/desktop-agent/src/documents/testing/sample-pdf.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { drawImage } from '../../services/hosted/ai/model/image-model.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

const timeout = 240_000;
const PATIENT = { timeout: 60_000 };

async function attach(page: Page, files: Record<string, Buffer>): Promise<void> {
  await page.locator('main.app:not([inert])').waitFor();
  // The type that the system reports must not matter.
  const chosen = Object.entries(files).map(([name, buffer]) => ({
    name,
    buffer,
    mimeType: 'application/x-any',
  }));
  await page.locator('#chat-attachment-input').setInputFiles(chosen);
}

const post = (page: Page, turn: { message: string; threadId: string }, privateSession = false) =>
  page.evaluate(
    async (body) => (await window.OrvanApi.request('/api/agent-turn', { method: 'POST', body })).json(),
    { ...turn, privateSession },
  );

test('attached files are answered about, also after a restart; bad ones are refused', {
  timeout,
}, async ({ launch, service }) => {
  const given: unknown[] = [];
  const data = conversationPlan({ status: 'ready', action: 'direct_answer', task: {}, effect: 'read' });
  service.reply('planConversationTurn', () => ({ result: { ok: true, data } }));
  service.reply('answerWithOpenAI', ({ facts }) => {
    given.push(membersOf(facts).attachments);
    return { result: { ok: true, source: 'model', data: { answer: `Answer ${given.length}.` } } };
  });
  const first = launch();
  const page = await (await first.firstWindow()).page();
  const lastSaid = async () => (await said(page)).at(-1);
  await attach(page, {
    'handbook.pdf': await printHandbook(1),
    'letter.docx': sampleDocx(),
    'prices.csv': Buffer.from('tea,3'),
    'photo.png': samplePng(),
  });
  await say(page, 'What do these say?', 'start-command');
  await expect.poll(lastSaid, PATIENT).toBe('Answer 1.');
  expect(given[0]).toMatchObject([
    { text: expect.stringContaining('The crew walks the hall') },
    { text: 'Walking on imported air' },
    { text: 'tea,3' },
    { imageDataUrl: `data:image/png;base64,${samplePng().toString('base64')}` },
  ]);

  const unreadable = { 'broken.pdf': Buffer.from('%PDF-1.7 not much of one'), 'bomb.docx': docxBomb() };
  for (const [index, [name, bytes]] of Object.entries(unreadable).entries()) {
    await attach(page, { [name]: bytes });
    await page.locator('#command').focus();
    await say(page, 'And this?');
    await page.locator('#messages').getByText('The attachment could not be read').nth(index).waitFor(PATIENT);
  }
  await attach(page, { 'setup.exe': Buffer.from('MZ') });
  await page.getByText('“setup.exe” isn’t a supported file.').filter({ visible: true }).waitFor();
  expect(given).toHaveLength(1);

  await first.quit();
  const again = await (await launch().firstWindow()).page();
  await again.locator('main.app:not([inert])').waitFor();
  const { tasks } = await again.evaluate(() => window.OrvanApi.json('/api/task-history'));
  await post(again, { message: 'And the tea?', threadId: String(tasks[0]?.id) });
  expect(given[1]).toEqual(given[0]);
});

test('an image is made by the connected server and shown; a private one is not written', { timeout }, async ({
  application,
  service,
  userDataFolder,
}) => {
  const task = { description: 'A teal square' };
  const data = conversationPlan({ status: 'ready', action: 'generate_image', task, effect: 'read' });
  service.reply('planConversationTurn', () => ({ result: { ok: true, data } }));
  const page = await (await application.firstWindow()).page();
  await say(page, 'Draw a square', 'start-command');
  await page.locator('#messages').getByText('No image model is connected.').waitFor(PATIENT);

  const colours = ['teal', 'red'];
  await using server = await startTestSite({
    '/v1/images/generations': async (request, response) => {
      const isTold = 'response_format' in membersOf(await json(request));
      const answer = isTold
        ? { error: { message: 'Unknown parameter: response_format' } }
        : { data: [{ b64_json: samplePng(colours.shift()).toString('base64') }] };
      response.writeHead(isTold ? 400 : 200).end(JSON.stringify(answer));
    },
  });
  service.reply('generateImageWithAI', (question) =>
    drawImage({ url: `${server.origin}/v1`, name: '' }, question),
  );
  await say(page, 'Try again');
  const picture = page.locator('.generated-image img');
  await expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth), PATIENT)
    .toBe(96);

  const result = await post(page, { message: 'Draw', threadId: 'private-thread' }, true);
  const { assetId } = membersOf(membersOf(membersOf(result).execution).generatedImage);
  const served = await page.evaluate(
    (id) => window.OrvanApi.json(`/api/generated-images/${id}`),
    String(assetId),
  );
  expect(served.imageBase64).toBe(samplePng('red').toString('base64'));
  // The engine removes folders while they are listed.
  const files = await vi.waitFor(() => readdir(userDataFolder, { recursive: true }));
  expect(files.filter((file) => /generated-assets.+\.png$/.test(file))).toHaveLength(1);
});
