import { expect, test, vi } from 'vitest';
import type { ApiResponse } from '../../../../contracts/globals/api.ts';
import { createGrantPermissionAndRetry } from './approve-in-conversation.ts';
import { proposals } from './proposals.ts';

function createConversation(status: number, reply: object | null) {
  const answer = Promise.withResolvers<void>();
  const apiRequest = vi.fn(async () => {
    await answer.promise;
    if (!reply) throw new Error('The runtime is gone.');
    return { ok: status < 300, status, json: async () => reply } as ApiResponse;
  });
  const task = {
    isAlive: () => true,
    isVisible: () => true,
    tell: vi.fn(),
    retireActions: vi.fn(),
    settle: vi.fn(() => false),
    commit: vi.fn(),
    beginStep: () => () => undefined,
  };
  const runAgentTurn = vi.fn(async () => undefined);
  const approve = createGrantPermissionAndRetry({
    apiRequest,
    runAgentTurn,
    captureTask: () => task,
    outputCommandFromDetails: () => '',
  });
  const approvalToken = `${status} ${JSON.stringify(reply)}`;
  const permission = encodeURIComponent(JSON.stringify({ approvalToken }));
  const press = (dataset: Record<string, string> = { permission, command: 'write it' }) => {
    const button = { dataset, disabled: false, textContent: 'Approve' as string | null };
    return { button, done: approve(button) };
  };
  return { press, answer: answer.resolve, apiRequest, task, runAgentTurn, approvalToken };
}

test('an approved step is asked for once, and told as it ended', async () => {
  const execution = { ok: true, message: 'Written.' };
  const serverState = { turnId: 'turn', signIns: ['turn'] };
  const conversation = createConversation(200, { ok: true, execution, revision: 3, serverState });
  const [first, second] = [conversation.press(), conversation.press()];
  await second.done;
  expect([first.button.disabled, second.button.disabled]).toEqual([true, false]);
  conversation.answer();
  await first.done;
  expect(conversation.apiRequest).toHaveBeenCalledOnce();
  expect(conversation.task.commit).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ ok: true, status: 'completed', assistantMessage: 'Written.', serverState }),
    3,
  );
});

test.each([
  ['done', 1],
  ['unknown', 1],
  // Its card says it, and the task that it ends.
  ['refused', 0],
  // Pressed in two windows at once: it would stand below the result for good.
  ['runs', 0],
])('a step that is %s already is told so once, and never planned anew', async (state, count) => {
  const note = 'This was decided elsewhere.';
  const reply = { ok: false, reason: 'approval_expired', error: 'Expired.', proposal: { state, note } };
  const { press, answer, runAgentTurn, task } = createConversation(400, reply);
  answer();
  await press().done;
  expect(task.settle).toHaveBeenCalledExactlyOnceWith(reply.proposal);
  expect(task.tell.mock.calls).toEqual(Array(count).fill([note]));
  expect(runAgentTurn).not.toHaveBeenCalled();
});

test('an expired approval has its task planned anew', async () => {
  const error = 'Approval request is invalid or expired.';
  const { press, answer, runAgentTurn } = createConversation(400, { ok: false, error });
  answer();
  await press().done;
  expect(runAgentTurn).toHaveBeenCalledExactlyOnceWith('write it', { suppressInitialUserMessage: true });
});

test.each([
  [502, { ok: false, reason: 'provider_failed', error: 'secret detail' }],
  [200, { ok: true, execution: 'done' }],
  [0, null],
])('nobody is told that a step was done or refused when that is unknown (%s, %j)', async (status, reply) => {
  const { press, answer, task, approvalToken } = createConversation(status, reply);
  const step = { threadId: 'thread', turnId: 'turn', privateSession: false, note: null };
  proposals.hear({ ...step, approvalToken, state: 'runs' });
  answer();
  const { button, done } = press();
  await done;
  expect(proposals.get(approvalToken)?.state).toBe('unknown');
  expect(task.commit.mock.calls[0]?.[0]).toMatchObject({
    status: 'blocked',
    execution: { reason: 'approval_result_unavailable' },
  });
  expect(button).toMatchObject({ disabled: true, textContent: 'Result unconfirmed' });
});

test.each([
  ['done', 'Done: Create rain.txt.', [['Done: Create rain.txt.']]],
  ['unknown', 'It may have completed.', [['It may have completed.']]],
  ['waits', null, []],
])('when the runtime ends over a step, the next one tells that it is %s', async (state, note, told) => {
  const step = { approvalToken: state, threadId: 'thread', turnId: 'turn', privateSession: false };
  proposals.hear({ ...step, state: 'runs', note: null });
  const { press, answer, task, apiRequest } = createConversation(200, {
    proposals: [{ ...step, state, note }],
  });
  apiRequest.mockResolvedValueOnce({
    ok: false,
    status: 0,
    json: async () => ({ ok: false }),
  } as ApiResponse);
  answer();
  const permission = encodeURIComponent(JSON.stringify({ approvalToken: state }));
  const { button, done } = press({ permission, command: 'write it' });
  await done;
  expect(task.tell.mock.calls).toEqual(told);
  expect(task.commit).not.toHaveBeenCalled();
  expect(button.disabled).toBe(state !== 'waits');
});

test('a button that cannot be read asks for nothing', async () => {
  const { press, task, apiRequest } = createConversation(200, { ok: true });
  await press({ permission: '%7Bbroken', command: 'write it' }).done;
  await press({}).done;
  expect(task.tell).toHaveBeenCalledTimes(2);
  expect(apiRequest).not.toHaveBeenCalled();
});
