/*
 * Runs whole turns through a test runtime whose planner is scripted, and checks what the routes
 * for turns, streams, executions and history then say. Where a turn has to be caught at work,
 * holdPlanner keeps its answer back: the test waits with asked until the planner has the request,
 * acts on the running turn, and then calls answer. The tests share a thread id, but each starts a
 * runtime of its own.
 */
import { expect, test, vi } from 'vitest';

import { answeredPlan } from '../../../../services/hosted/ai/conversation-plan.ts';
import type { HostedService } from '../../../../services/hosted/start-hosted-service.ts';
import { startTestRuntime } from '../testing/start-test-runtime.ts';

const threadId = 'thread-1';
const ANSWER = 'It is 8,849 m high.';
const asking = (streamTurnId: string) => ({ threadId, streamTurnId, message: 'How high is Everest?' });

test('a question is answered, shown while it is written, and kept', async () => {
  const { service, call } = await startTestRuntime();
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, ANSWER));
  const { status, body, progress } = await call('POST', '/api/agent-turn', asking('turn-0001'));
  expect(status).toBe(200);
  expect(body).toMatchObject({
    ok: true,
    status: 'completed',
    assistantMessage: ANSWER,
    serverState: { threadId, turnId: 'turn-0001', executionState: 'terminal', historyPersisted: true },
  });
  // The scripted answer comes in one piece, so one delta with the whole text is expected.
  expect(progress).toEqual([{ type: 'answer_delta', threadId, streamTurnId: 'turn-0001', text: ANSWER }]);

  const stream = await call('GET', `/api/agent-turn-stream/${threadId}`);
  expect(stream.body).toMatchObject({ ok: true, text: ANSWER, done: true, status: 'completed' });
  const history = await call('GET', `/api/task-history/${threadId}`);
  expect(history.body.task).toMatchObject({
    title: 'How high is Everest?',
    messages: [
      { role: 'user', text: 'How high is Everest?' },
      { role: 'assistant', text: ANSWER },
    ],
  });
});

test('a turn runs once, goes on without its page, and ends when the user stops it', async () => {
  const { service, call } = await startTestRuntime();
  const planner = holdPlanner(service);
  const left = call('POST', '/api/agent-turn', asking('turn-left'));
  // Without this wait the repeated post could arrive before the first turn is under way, and the
  // 409 would depend on timing.
  await planner.asked(1);
  const again = await call('POST', '/api/agent-turn', asking('turn-left'));
  expect(again).toMatchObject({
    status: 409,
    body: { ok: false, error: 'This turn is already running.', execution: { state: 'running' } },
  });
  // Gives up the page's call but not the turn: further down, the same call still resolves with 200
  // and the full answer.
  left.abandon();
  const stopped = call('POST', '/api/agent-turn', asking('turn-stopped'));
  // The count covers both turns: one request from turn-left and one from turn-stopped. The refused
  // repeat must not have added a third.
  await planner.asked(2);
  const stop = await call('POST', `/api/agent-executions/${threadId}/cancel`, { turnId: 'turn-stopped' });
  expect(stop).toMatchObject({ status: 200, body: { cancelled: true } });
  // The planner is still held at this point, so the 499 can only come from the cancel.
  expect(await stopped).toMatchObject({ status: 499, body: { reason: 'request_cancelled' } });
  const { body: stream } = await call('GET', `/api/agent-turn-stream/${threadId}?streamTurnId=turn-stopped`);
  expect(stream).toMatchObject({ done: true, text: 'Response stopped at your request.' });

  planner.answer();
  expect(await left).toMatchObject({ status: 200, body: { assistantMessage: ANSWER } });
  const { body } = await call('GET', `/api/agent-executions/${threadId}?turnId=turn-left`);
  expect(body.execution).toMatchObject({ state: 'terminal', status: 'completed' });
});

test('a turn that died with the runtime is unknown to the next one, and can be sent again', async () => {
  const runtime = await startTestRuntime();
  const planner = holdPlanner(runtime.service);
  const working = { ...asking('turn-0001'), id: threadId, title: 'Everest', result: { status: 'working' } };
  await runtime.call('POST', '/api/task-history', { task: { ...working, lastTurnId: 'turn-0001' } });
  // Left without await because the planner is held: waiting here for the reply would block the
  // test before the restart.
  void runtime.call('POST', '/api/agent-turn', asking('turn-0001'));
  await planner.asked(1);

  const next = await runtime.restart();
  const { body } = await next.call('GET', `/api/agent-executions/${threadId}?turnId=turn-0001`);
  // The execution does not outlive the runtime, while the history entry saved above still says
  // working after the restart.
  expect(body).toEqual({ ok: true, execution: null });
  const { body: history } = await next.call('GET', `/api/task-history/${threadId}`);
  expect(history.task).toMatchObject({ result: { status: 'working' } });
  // Has to come before the resend, which is awaited: a turn that meets the held planner gets no
  // answer until this is called.
  planner.answer();
  const again = await next.call('POST', '/api/agent-turn', asking('turn-0001'));
  expect(again.body).toMatchObject({ status: 'completed', serverState: { historyPersisted: true } });
});

/** A planner that thinks until it is told to answer. */
function holdPlanner(service: HostedService) {
  // One promise gates all requests. Once resolved it stays so, which means that one call of answer
  // frees the waiting turns and lets later ones through at once.
  const { promise: told, resolve: answer } = Promise.withResolvers<void>();
  service.reply('planConversationTurn', async ({ facts }) => {
    await told;
    return answeredPlan(facts, ANSWER);
  });
  // Looks every 5 ms until exactly this many requests have come in. The number is a running total,
  // so a test asks for 1 and then for 2.
  const asked = (times: number) =>
    vi.waitFor(() => expect(service.requestsTo('/ai/operations/planConversationTurn')).toHaveLength(times), {
      interval: 5,
    });
  return { answer, asked };
}
