import { expect, test } from 'vitest';
import { membersOf, type Unread } from '#shared/checks.ts';
import type { TodoRecord } from '#shared/home/contract.ts';
import type { TaskHistoryResult } from '#shared/turns/history.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { conversationPlan } from '../../../../services/hosted/ai/conversation-plan.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';
import { done, openTestTurn, threadId } from '../testing/open-test-turn.ts';
import { openTestProfile } from './open-test-profile.ts';
import { createTodoTurns } from './todo-turns.ts';
import { createTodos } from './todos.ts';

async function openQueue(standing: Partial<TodoRecord>, isStepWaiting = false) {
  const todos = createTodos((await openTestProfile()).rootDir, async () => ({}));
  const { id } = await todos.addTodo({ title: 'Order badges' });
  await todos.updateTodo(id, { taskHistoryId: threadId, ...standing });
  const turns = createTodoTurns(todos, async () => isStepWaiting);
  const find = async () => (await todos.listTodos())[0];
  return {
    id,
    todos,
    find,
    begin: (message: string, previous?: AgentTurnResult) =>
      turns.begin({
        threadId,
        todoId: '',
        message,
        previous: previous as Unread<TaskHistoryResult> | undefined,
      }),
  };
}

const words = (relationship = 'new_task', refuses_pending = false) => {
  const details = { data: { relationship, refuses_pending } };
  return { ok: true, mode: 'chat', status: 'completed', details } as AgentTurnResult;
};
const saidAtOnce = { ...words(), details: { data: { inline_answer: 'All right.' } } } as AgentTurnResult;
const deed = { ok: true, mode: 'agent_turn', status: 'completed' } as AgentTurnResult;
const refusal = { ...deed, execution: { reason: 'proposal_refused' } } as AgentTurnResult;

test.each([
  ['failed', 'Why not?', words(), 'failed'],
  ['failed', 'Thank you', words(), 'failed'],
  ['failed', 'Order badges', words(), 'done'],
  ['failed', 'Go on', deed, 'done'],
  ['needs_input', 'How much is it?', words('related_request'), 'needs_input'],
  ['needs_input', 'Forget it', words('new_task', true), 'pending'],
  ['needs_input', 'The blue ones', words('continue_pending'), 'done'],
  ['pending', 'Never mind', words(), 'pending'],
  ['pending', 'Order badges', words(), 'done'],
  ['pending', 'Go on', deed, 'done'],
  ['pending', 'Go on', refusal, 'pending'],
] as const)('a to-do that is %s and then hears "%s"', async (status, message, result, expected) => {
  const error = status === 'failed' ? 'The shop is closed.' : null;
  const { begin, find } = await openQueue({ status, error });
  const end = begin(message);
  await expect.poll(find).toMatchObject({ status: 'running' });
  await end(result);
  expect(await find()).toMatchObject({ status: expected, error: expected === 'failed' ? error : null });
});

const asked = (action?: string) => {
  const execution = { reason: 'clarification_required' };
  const pendingTask = action ? { action } : null;
  return { status: 'needs_input', pendingTask, execution } as AgentTurnResult;
};
const beside = { ...deed, details: { data: { relationship: 'new_task' } } } as AgentTurnResult;

test.each([
  ['The blue ones', asked(), words(), 'done'],
  ['The blue ones', asked(), beside, 'done'],
  ['Which are there?', asked(), words(), 'needs_input'],
  ['Forget it', asked(), saidAtOnce, 'needs_input'],
  ['Never mind', asked(), saidAtOnce, 'needs_input'],
  ['No', asked(), words(), 'done'],
  ['Thank you', asked('send_email'), words(), 'needs_input'],
  ['What time is it?', asked('send_email'), beside, 'needs_input'],
  ['Yes', asked('send_email'), deed, 'done'],
] as const)(
  'a to-do that has asked something and then hears "%s"',
  async (message, previous, result, expected) => {
    const { begin, find } = await openQueue({ status: 'needs_input' });
    await begin(message, previous)(result);
    expect(await find()).toMatchObject({ status: expected });
  },
);

test('a to-do of which one of several proposals was refused still waits', async () => {
  const { begin, find } = await openQueue({ status: 'needs_input' }, true);
  await begin('Not the blue ones')(words('new_task', true));
  expect(await find()).toMatchObject({ status: 'needs_input' });
});

test('a to-do whose automation is called off stays as the automation left it', async () => {
  const { id, todos, begin, find } = await openQueue({ status: 'needs_input' });
  const end = begin('Forget it');
  await expect.poll(find).toMatchObject({ status: 'running' });
  await todos.updateTodo(id, { status: 'failed' });
  await end(words('new_task', true));
  expect(await find()).toMatchObject({ status: 'failed' });
});

test.each([
  ['Ada', 'done', done],
  ['nobody', 'failed', { ...done, ok: false, status: 'blocked', assistantMessage: 'Sold out.' } as const],
])('a to-do learns how its turn ended, though no page waits for it: %s', async (_who, status, result) => {
  const { ask, get, post, host } = await openTestTurn(async () => result);
  const { todo } = (await post('/api/todos', { title: 'Do it' })).body;
  const { id } = todo as TodoRecord;
  await ask({ todoId: id });
  expect((await get('/api/todos')).body.todos).toMatchObject([{ id, status, taskHistoryId: threadId }]);
  expect(host.heard).toContainEqual({ type: 'orvan-home:todos-changed' });
});

test('a to-do is done by the step that was approved, though the page that showed it is gone', async () => {
  const { get, post, service } = await openTestRuntime();
  const task = { path: 'list.txt', content: 'Buy milk' };
  const data = conversationPlan({ status: 'ready', action: 'create_workspace_file', task });
  service.reply('planConversationTurn', { result: { ok: true, data } });
  const { id: todoId } = (await post('/api/todos', { title: 'Make a list' })).body.todo as TodoRecord;
  const { body } = await post('/api/agent-turn', { threadId, todoId, message: 'Make a list' });
  const standing = async () => (await get('/api/todos')).body.todos;
  expect(await standing()).toMatchObject([{ status: 'needs_input' }]);
  const { approvalToken } = membersOf(membersOf(body.execution).permission);
  await post('/api/permissions/grant', { approvalToken });
  expect(await standing()).toMatchObject([{ status: 'done', taskHistoryId: threadId }]);
});
