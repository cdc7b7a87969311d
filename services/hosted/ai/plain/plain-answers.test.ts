import { expect, test } from 'vitest';
import type { AIOperation } from '#shared/ai/operations.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { answerPlainly } from './plain-answers.ts';

async function ask(operation: AIOperation, facts: JsonRecord): Promise<JsonRecord> {
  const reply = await answerPlainly({ operation, facts, signal: AbortSignal.abort() });
  return 'result' in reply ? membersOf(reply.result) : { ...reply };
}

test.each([
  ['open example.com', 'https://example.com/'],
  ['Please go to http://localhost.test:8080/a?b=1.', 'http://localhost.test:8080/a?b=1'],
  ['münchen.de', 'https://xn--mnchen-3ya.de/'],
  ['search the web for red & blue shoes', 'https://www.google.com/search?q=red+%26+blue+shoes'],
])('plans to open what "%s" names', async (message, url) => {
  expect(await ask('planConversationTurn', { message })).toMatchObject({
    ok: true,
    data: {
      status: 'ready',
      action: 'open_url',
      task: { action: 'open_url', url_or_query: url },
      goal: { effect: 'navigate' },
    },
  });
});

test.each(['what is 2+2', 'write to ada@example.com', 'open the report for me', 'version 1.2'])(
  'says of "%s" that it takes a model, and how to connect one',
  async (message) => {
    expect(await ask('planConversationTurn', { message })).toMatchObject({
      data: {
        status: 'unsupported',
        assistant_message: expect.stringMatching(/^No language model is connected.*Home shows how/),
      },
    });
  },
);

test('quotes the page that was asked about, and nothing when it does not say', async () => {
  const pageEvidence = {
    url: 'https://museum.example/visit',
    title: 'Visit',
    visibleText:
      'Welcome to the museum.\nThe museum opens at nine. Tickets cost 12 euros.\nThe garden is free.\nThe museum has a shop.',
  };
  const about = async (message: string) =>
    membersOf((await ask('answerAskPageWithAI', { message, pageEvidence })).data);

  expect(await about('How much do the tickets cost?')).toMatchObject({
    answer: '> Tickets cost 12 euros.',
    sources: [{ title: 'Visit', url: 'https://museum.example/visit' }],
  });
  expect(await about('Who painted this?')).toMatchObject({
    answer: expect.stringMatching(/^No language model/),
    sources: [],
  });
});

test('refuses what only a model could judge', async () => {
  expect(await ask('verifyTaskEvidenceWithAI', { answer: 'Yes' })).toMatchObject({ status: 503 });
});
