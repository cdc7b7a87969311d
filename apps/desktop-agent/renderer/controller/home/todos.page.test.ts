import { expect, onTestFinished, test, vi } from 'vitest';
import type { TodoRecord } from '#shared/home/contract.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import type { PageParts } from '../page-parts.ts';
import { createTodoOperations } from './todos.ts';

function openQueue(standing: Partial<TodoRecord>, stillWaits = false, said: readonly string[] = []) {
  const todo = { id: 'todo', title: 'Order badges', taskHistoryId: 'task', error: null, ...standing };
  const report = vi.fn(async (_id: string, status: string, { error = null }: { error?: string | null }) => {
    Object.assign(todo, { status, error });
  });
  vi.stubGlobal('OrvanRenderer', {
    getFeature: () => ({ configure() {}, report, isWaiting: () => stillWaits }),
  });
  vi.stubGlobal('OrvanApi', { json: async () => ({ todos: [{ ...todo }] }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const messages = said.map((text) => ({ role: 'user', text }));
  const stores = { tabs: { get: () => ({ snapshot: { messages } }) } };
  const page = { stores, documents: { onRoute() {} }, document: { isInternal: true } };
  return { todo, operations: createTodoOperations(page as unknown as PageParts) };
}

const words = (relationship = 'new_task', refuses_pending = false) => {
  const details = { data: { relationship, refuses_pending } };
  return { ok: true, mode: 'chat', status: 'completed', details } as TaskResult;
};
const saidAtOnce = { ...words(), details: { data: { inline_answer: 'All right.' } } } as TaskResult;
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

const asked = (action?: string) => {
  const execution = { reason: 'clarification_required' };
  return { status: 'needs_input', pendingTask: action ? { action } : null, execution } as TaskResult;
};
const beside = { ...deed, details: { data: { relationship: 'new_task' } } } as TaskResult;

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
    const { todo, operations } = openQueue({ status: 'needs_input' });
    await operations.taskBegan('task', { message, previous });
    await operations.taskEnded('task', result);
    expect(todo.status).toBe(expected);
  },
);

test('a to-do still waits when the turn that asked ends after the next one has begun', async () => {
  const { todo, operations } = openQueue({ status: 'needs_input' });
  await operations.taskBegan('task', { message: 'Will he get a mail?' });
  await operations.taskEnded('task', { ...asked(), mode: 'agent_turn' });
  await operations.taskEnded('task', words('related_request'));
  expect(todo.status).toBe('needs_input');
});

test.each([
  [['Order badges'], 'done'],
  [['Order badges', 'Thank you'], 'needs_input'],
])('a page that has not seen the turn begin after %j', async (said, expected) => {
  const { todo, operations } = openQueue({ status: 'running' }, true, said);
  await operations.taskEnded('task', words());
  expect(todo.status).toBe(expected);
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
  ['task', 'needs_input', 'task'],
  ['task', 'failed', 'run'],
  ['deleted', 'needs_input', 'run'],
  [undefined, 'needs_input', 'run'],
  ['task', 'needs_input', 'another task', 'another task'],
  [undefined, 'needs_input', 'another task', 'another task'],
] as const)(
  'the automation of a to-do in the conversation "%s" that is %s is looked at in its %s',
  async (taskHistoryId, status, place, takenUpIn?: string) => {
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
      browser: { openTaskDocument: async (taskId: string) => opened.push(taskId) },
      workflows: { viewWorkflowRun: async () => opened.push('run'), taskOfRun: () => takenUpIn },
    };
    createTodoOperations(page as unknown as PageParts);
    await view?.({ workflowRunId: 'run', taskHistoryId, status } as TodoRecord);
    expect(opened).toEqual([place]);
  },
);
