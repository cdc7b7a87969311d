import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';

import { Ajv } from 'ajv';
import { expect, onTestFinished, test, vi } from 'vitest';

import { AI_OPERATION_FIELDS, type AIOperation } from '#shared/ai/operations.ts';
import { validPlannedAnswer } from '#shared/ai/planned-answer.ts';
import { type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import { startHostedService } from '../../start-hosted-service.ts';
import { call, eventsIn } from '../../test-client.ts';
import { guideFor } from '../guides/guides.ts';

/** A model server that says these texts, one after the other, and a service that asks it. */
async function startWithModel(...texts: readonly string[]) {
  const asked: JsonRecord[] = [];
  const model = createServer(async (request, response) => {
    asked.push({ path: request.url, key: request.headers.authorization, ...membersOf(await json(request)) });
    const content = texts[asked.length - 1];
    response.statusCode = content === undefined ? 500 : 200;
    response.end(
      JSON.stringify({
        choices: [{ message: { role: 'assistant', content } }],
        usage: { prompt_tokens: 7, completion_tokens: 3 },
      }),
    );
  });
  await new Promise<void>((resolve) => model.listen(0, '127.0.0.1', resolve));
  const { port } = model.address() as AddressInfo;
  const service = await startHostedService({
    model: { url: `http://127.0.0.1:${port}/v1/`, name: 'small', key: 'secret' },
  });
  onTestFinished(async () => {
    await service.close();
    model.close();
    model.closeAllConnections();
  });
  const { accessToken: token } = service.enroll();
  const ask = async (operation: AIOperation, facts: unknown) => {
    const reply = await call(service, `POST /ai/operations/${operation}`, {
      token,
      body: { schemaVersion: 1, facts },
    });
    return { ...reply, event: membersOf(reply.status === 200 ? eventsIn(reply.text).at(-1) : reply.body) };
  };
  return { asked, ask };
}

const toldTo = (request: JsonRecord | undefined) => JSON.stringify(listOf(request?.messages));

test('answers a typed question with what the model says, together with the plan', async () => {
  const { asked, ask } = await startWithModel(
    '<think>{hm}</think>```json\n{"status":"ready","action":"direct_answer","effect":"none","inline_answer":"Paris.","note":1}\n```',
  );
  const message = 'What is the capital of France?';
  const conversationMessages = [{ role: 'assistant', text: 'Hello' }];
  const { event } = await ask('planConversationTurn', {
    message,
    conversationMessages,
    actionCatalog: [{ contractVersion: 1, action: 'open_url' }],
  });

  const { data, inlineResult } = membersOf(event.result);
  expect(validPlannedAnswer(inlineResult, message, conversationMessages)).toBe(true);
  expect(data).toMatchObject({ status: 'ready', action: 'direct_answer', inline_answer: 'Paris.' });
  expect(event).toMatchObject({ events: [{ text: 'Paris.' }], usage: { input_tokens: 7, output_tokens: 3 } });
  expect(asked).toMatchObject([{ path: '/v1/chat/completions', model: 'small', key: 'Bearer secret' }]);
  expect(toldTo(asked[0])).toContain('open_url: Only open a page');
  expect(toldTo(asked[0])).not.toContain('transfer_mercury_money');
});

test('plans several steps where they fit together, else the main one alone', async () => {
  const step = { approvalRequired: false, verification: 'There is a text.' };
  const read = { ...step, id: 'read', capability: 'read_page_content', input: {}, dependsOn: [] };
  const write = {
    ...step,
    id: 'write',
    capability: 'direct_answer',
    input: { description: '$steps.read.output' },
  };
  const plan = { status: 'ready', action: 'direct_answer', effect: 'read', outcome: 'A summary' };
  const { ask } = await startWithModel(
    JSON.stringify({ ...plan, steps: [read, { ...write, dependsOn: ['read'] }] }),
    JSON.stringify({ ...plan, steps: [read, { ...write, dependsOn: ['look'] }] }),
  );
  const facts = { message: 'Sum this up', actionCatalog: [{ action: 'read_page_content' }] };
  const planned = async () => membersOf((await ask('planConversationTurn', facts)).event.result).data;

  const compound = await planned();
  expect(compound).toMatchObject({
    action: 'task_plan',
    task_plan: { goal: 'A summary', steps: [read, {}] },
  });
  expect(await planned()).toMatchObject({ action: 'direct_answer' });
});

test('lets the model mend an answer of the wrong form, once', async () => {
  const wrong = '{"decision":"maybe","confidence":1}';
  const facts = { message: 'Go ahead', proposal: 'Send the email' };

  const { asked, ask } = await startWithModel(wrong, '{"decision":"approve","confidence":0.99}', wrong, 'no');
  expect((await ask('interpretVoiceApproval', facts)).event.result).toEqual({
    decision: 'approve',
    confidence: 0.99,
  });
  expect(toldTo(asked[1])).toContain('decision must be equal to one of the allowed values');
  const refused = await ask('interpretVoiceApproval', facts);
  expect(refused).toMatchObject({ status: 502, event: { error: { code: 'AI_RESPONSE_INVALID' } } });
  expect(asked).toHaveLength(4);
});

test('shows the model pictures as pictures', async () => {
  const { asked, ask } = await startWithModel('{"answer":"A cat."}');
  const attachments = [{ filename: 'cat.png', imageDataUrl: 'data:image/png;base64,AAAA' }];
  await ask('answerWithOpenAI', { message: 'What is this?', attachments });

  const [, { content }] = listOf(asked[0]?.messages) as [unknown, { content: unknown[] }];
  expect(content).toMatchObject([
    { text: expect.stringContaining('"imageDataUrl":"picture 1"') },
    { image_url: { url: 'data:image/png;base64,AAAA' } },
  ]);
});

test('says why there is no answer when the model server fails', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  const { ask } = await startWithModel();
  expect(await ask('interpretDictationCommand', 'send it')).toMatchObject({
    status: 503,
    event: { error: { message: expect.stringContaining('status 500'), code: 'AI_SERVICE_UNAVAILABLE' } },
  });
  expect(warn).toHaveBeenCalledOnce();
  // A turn goes no further than its plan, so that one tells the person.
  expect((await ask('planConversationTurn', { message: 'Hello' })).event.result).toMatchObject({
    data: { status: 'unsupported', assistant_message: expect.stringContaining('refused with status 500') },
  });
});

test('has a form for every operation that a model answers', () => {
  const settled = [
    'imageOptions',
    'generateImageWithAI',
    'normalizeCalendarQuery',
    'normalizeCalendarInvite',
  ];
  const operations = Object.keys(AI_OPERATION_FIELDS) as AIOperation[];
  for (const operation of operations.filter((name) => !settled.includes(name))) {
    const guide = guideFor({ operation, facts: {}, signal: AbortSignal.abort() });
    expect(() => new Ajv({ strict: true }).compile(guide?.form ?? false), operation).not.toThrow();
    expect(guide?.purpose, operation).toMatch(/\w/);
  }
});
