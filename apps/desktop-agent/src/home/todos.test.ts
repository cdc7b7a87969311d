import { expect, onTestFinished, test, vi } from 'vitest';

import { keepSecretsOf, type ToldSecrets } from '#common/storage/told-secrets.ts';
import type { JsonRecord } from '#shared/checks.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';
import { testStep } from '../turns/approvals/testing/test-step.ts';
import { openTestProfile } from './open-test-profile.ts';
import { createTodos } from './todos.ts';

test.each([
  [{ title: ' \t' }, 'Task title is required.'],
  [{ title: 'Call', dueDate: '2025-2-3' }, 'Due date must use YYYY-MM-DD format.'],
  [{ title: 'Call', dueDate: '2025-02-30' }, 'Due date is invalid.'],
  [{ title: 'Call', dueDate: '2025-13-01' }, 'Due date is invalid.'],
])('refuses %j', async (input, message) => {
  const todos = createTodos((await openTestProfile()).rootDir, async () => ({}));
  await expect(todos.addTodo(input)).rejects.toMatchObject({ message, status: 400 });
});

test('a password in a to-do stays there, but is not in the file', async () => {
  const { rootDir, read } = await openTestProfile();
  let kept: ToldSecrets = {};
  const keeper = {
    read: async () => kept,
    update: async (_file: string, change: (before: ToldSecrets) => ToldSecrets) => {
      kept = change(kept);
    },
  };
  onTestFinished(keepSecretsOf(rootDir, keeper));
  const todos = createTodos(rootDir, async () => ({}));
  const title = 'Call the plumber, the wifi password is Lilac44';
  await todos.addTodo({ title });
  expect(await todos.listTodos()).toMatchObject([{ title }]);
  expect(JSON.stringify(await read('todos'))).not.toContain('Lilac44');
});

test('of the to-dos that ran when the runtime ended, those without a workflow run are open again', async () => {
  const todos = createTodos((await openTestProfile()).rootDir, async () => ({}));
  const [task, run] = [await todos.addTodo({ title: 'Task' }), await todos.addTodo({ title: 'Run' })];
  await todos.updateTodo(task.id, { status: 'running', taskHistoryId: 'task-1' });
  await todos.updateTodo(run.id, { status: 'running', workflowRunId: 'run-1' });
  await todos.reopenInterruptedTodos();
  const statuses = (await todos.listTodos()).map(({ title, status }) => `${title} ${status}`);
  expect(statuses.sort()).toEqual(['Run running', 'Task pending']);
  await todos.updateTodo(run.id, { status: 'pending' });
  const told = (await todos.listDailyTodoLog()).slice(0, 2).map(({ title, type }) => `${title} ${type}`);
  expect(told).toEqual(['Run stopped', 'Task interrupted']);
});

test('a to-do that the page itself works on runs no longer than that page', async () => {
  const { get, post, services } = await openTestRuntime();
  const { id } = (await post('/api/todos', { title: 'Order tulips' })).body.todo as { id: string };
  const turn = ['thread-1', 'turn-0001'] as const;
  services.agentTurnExecutions.expect(...turn);
  await post('/api/todos/status', { id, status: 'running', taskHistoryId: turn[0] });
  const later = Date.now() + 60_000;
  const clock = vi.spyOn(Date, 'now').mockReturnValue(later);
  onTestFinished(() => clock.mockRestore());
  expect((await get('/api/todos')).body.todos).toMatchObject([{ status: 'running' }]);
  services.agentTurnExecutions.expectNoMore(...turn);
  expect((await get('/api/todos')).body.todos).toMatchObject([{ status: 'pending' }]);
});

test('a to-do whose step was refused no longer waits for the user', async () => {
  const { get, post, services } = await openTestRuntime();
  const threadId = 'thread-1';
  const { body } = await post('/api/todos', { title: 'Order tulips' });
  await post('/api/todos/status', {
    ...(body.todo as object),
    status: 'needs_input',
    taskHistoryId: threadId,
  });
  const { standing } = await services.proposals.propose(testStep('Order tulips', { threadId }));
  const { approvalToken } = standing;
  const entry = {
    id: threadId,
    title: 'Tulips',
    command: 'Order tulips',
    startedAt: '',
    updatedAt: '',
    messages: [],
    browserContext: null,
    lastTurnId: 'turn-1',
    result: { ok: false, status: 'needs_input', execution: { permission: { approvalToken } } } as never,
  };
  await services.taskHistory.saveFinishedTurn(entry, () => true);
  await services.proposals.withdraw(approvalToken, 'refused');
  expect((await get('/api/todos')).body.todos).toMatchObject([
    { status: 'pending', taskHistoryId: threadId },
  ]);
});

test('the agent stops working on a to-do that is deleted', async () => {
  const { post, services } = await openTestRuntime();
  const { todo } = (await post('/api/todos', { title: 'Order tulips' })).body;
  const { id } = todo as { id: string };
  const turn = (threadId: string) => services.agentTurnExecutions.start(threadId, 'turn-0001').entry;
  const [work, other] = [turn('thread-1'), turn('thread-2')];
  await post('/api/todos/status', { id, status: 'running', taskHistoryId: 'thread-1' });
  await post('/api/todos/delete', { id });
  expect([work, other].map(({ controller }) => controller.signal.aborted)).toEqual([true, false]);
});

test('a to-do is prepared, keeps its conversation when ticked off, and its day is logged', async () => {
  const { get, post, service, services } = await openTestRuntime();
  await services.hostedServices.ensureAccess();
  service.reply('prepareTodoGroundworkWithAI', {
    result: { ok: true, source: 'model', data: { steps: ['Photo'] } },
  });
  const { body } = await post('/api/todos', { title: ' Renew   passport ', autoPrepare: true });
  expect(body.todo).toMatchObject({
    title: 'Renew passport',
    status: 'ready',
    groundwork: { steps: ['Photo'] },
  });

  const { id } = body.todo as { id: string };
  const report = async (status: string, more = {}) =>
    (await post('/api/todos/status', { id, status, ...more })).body;
  expect((await report('blocked')).error).toBe('Todo id and valid status are required.');
  await report('running', { taskHistoryId: 'task-1' });
  expect((await report('failed')).todo).toMatchObject({ error: 'Task could not be completed.' });
  await report('done');
  expect((await report('done')).todo).toMatchObject({ taskHistoryId: 'task-1', error: null });
  expect((await report('pending')).todo).toMatchObject({ taskHistoryId: 'task-1', completedAt: null });
  await post('/api/todos/delete', { id });

  const { todos, activity } = (await get('/api/todos')).body as {
    todos: unknown[];
    activity: { type: string }[];
  };
  expect(todos).toEqual([]);
  expect(activity.map(({ type }) => type).join(' ')).toBe(
    'deleted reopened completed blocked started prepared preparing added',
  );
});

test('groundwork that fails says why, and leaves alone what the user finished meanwhile', async () => {
  let meanwhile = async (): Promise<unknown> => undefined;
  const todos = createTodos((await openTestProfile()).rootDir, async (): Promise<JsonRecord> => {
    await meanwhile();
    throw new Error('No service.');
  });
  const { id } = await todos.addTodo({ title: 'Call' });
  expect(await todos.prepareTodoById(id)).toMatchObject({ status: 'failed', error: 'No service.' });
  meanwhile = () => todos.updateTodo(id, { status: 'done' });
  expect(await todos.prepareTodoById(id)).toMatchObject({ status: 'done', error: null });
});
