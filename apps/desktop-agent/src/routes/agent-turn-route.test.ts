import { expect, test } from 'vitest';

import { answeredPlan } from '../../../../services/hosted/ai/conversation-plan.ts';
import { startTestRuntime } from '../testing/start-test-runtime.ts';

const turn = { threadId: 'thread-1', streamTurnId: 'turn-0001', message: 'How high is Everest?' };

test('a question is answered, shown while it is written, and kept', async () => {
  const runtime = await startTestRuntime();
  runtime.service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'It is 8,849 m high.'));
  const { status, body, progress } = await runtime.call('POST', '/api/agent-turn', turn);
  expect([status, body]).toEqual([200, expect.objectContaining({ status: 'completed' })]);
  expect(body).toMatchObject({ assistantMessage: 'It is 8,849 m high.', mode: 'chat' });
  expect(progress).toEqual([
    { type: 'answer_delta', threadId: 'thread-1', streamTurnId: 'turn-0001', text: 'It is 8,849 m high.' },
  ]);
  const stream = await runtime.call('GET', '/api/agent-turn-stream/thread-1');
  expect(stream.body).toMatchObject({ ok: true, done: true, text: 'It is 8,849 m high.' });
});
