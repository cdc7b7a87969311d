import { expect, onTestFinished, test, vi } from 'vitest';
import type { TodoRecord } from '#shared/home/contract.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import type { PageParts } from '../page-parts.ts';
import { createTodoOperations } from './todos.ts';

function openQueue(standing: Partial<TodoRecord>, stillWaits = false) {
  const todo = { id: 'todo', title: 'Order badges', taskHistoryId: 'task', error: null, ...standing };
  const report = vi.fn(async (_id: string, status: string, { error = null }: { error?: string | null }) => {
    Object.assign(todo, { status, error });
  });
  vi.stubGlobal('OrvanRenderer', {
    getFeature: () => ({ configure() {}, report, isWaiting: () => stillWaits }),
  });
  vi.stubGlobal('OrvanApi', { json: async () => ({ todos: [{ ...todo }] }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const page = { stores: {}, documents: { onRoute() {} }, document: { isInternal: true } };
  return { todo, operations: createTodoOperations(page as unknown as PageParts) };
}

const words = (relationship = 'new_task', refuses_pending = false) => {
  const details = { data: { relationship, refuses_pending } };
  return { ok: true, mode: 'chat', status: 'completed', details } as TaskResult;
};
const deed: TaskResult = { ok: true, mode: 'agent_turn', status: 'completed' };
const refusal = { ...deed, execution: { reason: 'proposal_refused' } } as TaskResult;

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
  const { todo, operations } = openQueue({ status, error });
  await operations.taskBegan('task', { message });
  expect(todo.status).toBe('running');
  await operations.taskEnded('task', result);
  expect(todo).toMatchObject({ status: expected, error: expected === 'failed' ? error : null });
});

test('a to-do of which one of several proposals was refused still waits', async () => {
  const { todo, operations } = openQueue({ status: 'needs_input' }, true);
  await operations.taskBegan('task', { message: 'Not the blue ones' });
  await operations.taskEnded('task', words('new_task', true));
  expect(todo.status).toBe('needs_input');
});

test('a to-do whose automation is called off stays as the automation left it', async () => {
  const { todo, operations } = openQueue({ status: 'needs_input' });
  await operations.taskBegan('task', { message: 'Forget it' });
  todo.status = 'failed';
  await operations.taskEnded('task', words('new_task', true));
  expect(todo.status).toBe('failed');
});

test.each([
  ['task', 'needs_input', 'conversation'],
  ['task', 'failed', 'run'],
  ['deleted', 'needs_input', 'run'],
  [undefined, 'needs_input', 'run'],
] as const)(
  'the automation of a to-do in the conversation "%s" that is %s is looked at in its %s',
  async (taskHistoryId, status, place) => {
    let view: ((todo: TodoRecord) => Promise<unknown>) | undefined;
    vi.stubGlobal('OrvanRenderer', {
      getFeature: () => ({ configure: (given: { view?: typeof view }) => (view ??= given.view) }),
    });
    onTestFinished(() => void vi.unstubAllGlobals());
    vi.stubGlobal('OrvanApi', {
      json: async (path: string) => (path.endsWith('/task') ? {} : Promise.reject(new Error('gone'))),
    });
    const opened: string[] = [];
    const page = {
      stores: { workspace: { update() {} }, tabs: { get() {} } },
      documents: { onRoute() {} },
      document: { isInternal: true },
      browser: { openTaskDocument: async () => opened.push('conversation') },
      workflows: { viewWorkflowRun: async () => opened.push('run') },
    };
    createTodoOperations(page as unknown as PageParts);
    await view?.({ workflowRunId: 'run', taskHistoryId, status } as TodoRecord);
    expect(opened).toEqual([place]);
  },
);
