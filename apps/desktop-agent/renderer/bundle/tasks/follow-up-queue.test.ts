import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { TaskTabSession } from '../../contracts/globals/task-tabs.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { createFollowUpQueue } from './follow-up-queue.ts';

// Without other windows.
beforeEach(() => void vi.stubGlobal('navigator', {}));

function openQueue(ran: string[] = []) {
  const sessions = new Map<string, TaskTabSession>([['a', { interactionEpoch: 0 }]]);
  const result: TaskResult = { status: 'completed' };
  const state = {
    currentId: 'a',
    isWorking: true,
    isShown: true,
    isUndecided: false,
    isBeforeGreeting: false,
    result,
  };
  const queue = createFollowUpQueue({
    task: {
      currentId: () => state.currentId,
      isShown: () => state.isShown,
      isWorking: () => state.isWorking,
      isUndecided: () => state.isUndecided,
      isBeforeGreeting: () => state.isBeforeGreeting,
      session: (taskId) => sessions.get(taskId) ?? null,
      result: () => state.result,
    },
    turn: {
      run: async (message, { taskId } = {}) => {
        ran.push(taskId ? `${message} in ${taskId}` : message);
        if (message === 'fails') throw new Error('No answer');
      },
    },
    view: { queued: vi.fn(), running: vi.fn() },
  });
  return { queue, state, ran, sessions };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));

it('runs what waits one after another, also after one that failed', async () => {
  const { queue, state, ran } = openQueue();
  for (const message of ['one', 'fails', 'three']) expect(queue.enqueue('a', message)).toBe(true);
  expect(queue.drain()).toBe(false);
  state.isWorking = false;
  expect([queue.drain(), queue.drain()]).toEqual([true, false]);
  await settled();
  expect(ran).toEqual(['one', 'fails', 'three']);
});

it('asks what was typed in two windows in the order in which it was typed, and holds up nobody for what is gone', async () => {
  vi.unstubAllGlobals();
  const ran: string[] = [];
  const [one, other] = [openQueue(ran), openQueue(ran)];
  one.queue.enqueue('a', 'taken back');
  one.queue.takeBack('a');
  for (const [{ queue }, message] of [
    [one, 'first'],
    [other, 'second'],
    [other, 'third'],
    [one, 'fourth'],
  ] as const)
    queue.enqueue('a', message);
  await settled();
  for (const { queue, state } of [other, one]) {
    state.isWorking = false;
    queue.drain();
  }
  await expect.poll(() => ran).toEqual(['first', 'second', 'third', 'fourth']);
});

it('learns that another window has just asked, and holds up that one while it asks itself', async () => {
  vi.unstubAllGlobals();
  const { queue } = openQueue();
  const asked = { here: Promise.withResolvers<void>(), elsewhere: Promise.withResolvers<void>() };
  const isTaken: boolean[] = [];
  const ask = (isTakenNow: boolean) => {
    isTaken.push(isTakenNow);
    return asked.here.promise;
  };
  const elsewhere = navigator.locks.request('follow-ups of a', () => asked.elsewhere.promise);
  const behind = queue.askAlone('a', ask);
  await expect.poll(() => isTaken).toEqual([true]);
  asked.elsewhere.resolve();
  await elsewhere;

  const first = queue.askAlone('a', ask);
  await expect.poll(() => isTaken).toEqual([true, false]);
  // What runs in the same window is known there.
  const next = queue.askAlone('a', ask);
  expect(isTaken).toEqual([true, false, false]);
  const { held = [] } = await navigator.locks.query();
  expect(held.map(({ name }) => name)).toContain('follow-ups of a');
  asked.here.resolve();
  await Promise.all([behind, first, next]);
});

it.each([
  ['still knows on a full disk that another window asks', true],
  ['asks as if alone when the disk was full from the start: the browser then gives nobody a lock', false],
])('%s', async (_what, hadRoom) => {
  let hasRoom = hadRoom;
  let givesLocks = false;
  const begin = () => {
    givesLocks ||= hasRoom;
  };
  const locks = {
    query: async () => begin(),
    request(name: string, _options: object, run: (lock: object | null) => unknown) {
      begin();
      return run(givesLocks && name !== 'follow-ups of a' ? {} : null);
    },
  };
  vi.stubGlobal('navigator', { locks });
  const { queue } = openQueue();
  hasRoom = false;
  const ask = vi.fn(async () => {});
  await queue.askAlone('a', ask);
  expect(ask).toHaveBeenCalledExactlyOnceWith(hadRoom);
});

it('goes on after a while when the window whose turn it is cannot', async () => {
  vi.unstubAllGlobals();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [one, other] = [openQueue(), openQueue()];
  one.queue.enqueue('a', 'waits for its user');
  other.queue.enqueue('a', 'next');
  other.state.isWorking = false;
  expect(other.queue.drain()).toBe(false);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(other.ran).toEqual(['next']);
  one.queue.takeBack('a');
});

it('sends nothing that was taken back or has been an answer', async () => {
  const { queue, state, ran } = openQueue();
  for (const message of ['one', 'two']) queue.enqueue('a', message);
  expect(queue.takeBack('a').map(({ message }) => message)).toEqual(['one', 'two']);
  for (const message of ['three', 'yes']) queue.enqueue('a', message);
  queue.drop('a', 'yes');
  state.isWorking = false;
  queue.drain();
  await settled();
  expect(ran).toEqual(['three']);
});

it('goes on in the tab of a task that its user left, and drops what waits with the tab', async () => {
  const { queue, state, ran, sessions } = openQueue();
  for (const message of ['one', 'two']) queue.enqueue('a', message);
  Object.assign(state, { isWorking: false, currentId: 'b' });
  expect(queue.drain('a')).toBe(true);
  await settled();
  expect(ran).toEqual(['one in a', 'two in a']);

  Object.assign(state, { currentId: 'a', isShown: false });
  queue.enqueue('a', 'behind a page');
  queue.drain();
  await settled();
  expect(ran.at(-1)).toBe('behind a page in a');

  expect(queue.enqueue('b', 'no tab')).toBe(false);
  queue.enqueue('a', 'three');
  expect(queue.drain()).toBe(true);
  sessions.set('a', { interactionEpoch: 0 });
  await settled();
  expect(ran).toHaveLength(3);
});

it.each([
  ['for what an action lacks', { reason: 'clarification_required', needsUserInput: true }],
  ['on a website', { reason: 'browser_input_required', needsUserInput: true }],
])('what was written before a question (%s) waits until that is answered', async (_, execution) => {
  const { queue, state, ran } = openQueue();
  queue.enqueue('a', 'one');
  Object.assign(state, { isWorking: false, result: { status: 'needs_input', execution } });
  expect([queue.drain(), queue.waitsForAnswer('a')]).toEqual([false, true]);
  state.result = { status: 'completed' };
  expect(queue.drain()).toBe(true);
  await settled();
  expect(ran).toEqual(['one']);
});

it.each([
  ['an automation that lacks something', { reason: 'workflow_input_required' }],
  ['an automation that asks for its details', { action: 'workflow_input' }],
  ['the agent that connects apps', { action: 'mcp_connection_input' }],
])('gives what was first written to an agent that greets in words, and not to %s', async (_, asking) => {
  const { queue, state, ran } = openQueue();
  state.isBeforeGreeting = true;
  for (const message of ['Baker', 'in Rome']) queue.enqueue('a', message);
  Object.assign(state, { isWorking: false, isBeforeGreeting: false });
  state.result = { status: 'needs_input', execution: asking as TaskResult['execution'] };
  expect([queue.drain(), queue.waitsForAnswer('a')]).toEqual([false, true]);
  state.result = { status: 'needs_input', execution: { action: 'cookie_controls' } };
  expect([queue.drain(), queue.waitsForAnswer('a')]).toEqual([true, false]);
  await settled();
  expect(ran).toEqual(['Baker']);
});

it.each([
  ['a personal agent', { action: 'personal_agent' }],
  ['a new chat about a website', { action: 'sandboxed_browser_steps', initialMessageRole: 'assistant' }],
])('gives %s what was asked while it still greeted', async (_, greeting) => {
  const { queue, state, ran } = openQueue();
  queue.enqueue('a', 'What shall we talk about?');
  const execution = { ...greeting, needsUserInput: true };
  Object.assign(state, { isWorking: false, result: { status: 'needs_input', execution } });
  expect(queue.drain()).toBe(true);
  await settled();
  expect(ran).toEqual(['What shall we talk about?']);
});

it('gives the agent what came by one of its own controls, though it has asked meanwhile', async () => {
  const { queue, state, ran } = openQueue();
  queue.enqueue('a', 'Uploaded cv.pdf', { execute: async () => ({}) as TaskResult });
  queue.enqueue('a', 'in Rome');
  Object.assign(state, {
    isWorking: false,
    result: { status: 'needs_input', execution: { jobSearchState: {} } },
  });
  expect(queue.drain()).toBe(true);
  await settled();
  expect(ran).toEqual(['Uploaded cv.pdf']);
});

it.each([
  ['asks for a sign-in', { status: 'needs_input', execution: { needsLogin: true } }],
  [
    'waits for an approval',
    { status: 'blocked', execution: { reason: 'permission_required', permission: { approvalToken: 'a' } } },
  ],
  ['talks to an agent of the page', { status: 'completed', execution: { action: 'writing_assistant' } }],
])('waits until the user is back when the task %s', async (_, result) => {
  const { queue, state, ran } = openQueue();
  queue.enqueue('a', 'one');
  Object.assign(state, { isWorking: false, isShown: false, result });
  expect(queue.drain()).toBe(false);
  state.isShown = true;
  expect(queue.drain()).toBe(true);
  await settled();
  expect(ran).toEqual(['one']);
});

it('holds back only what needs the page of a step that waits for approval, until that is decided', async () => {
  const { queue, state, ran } = openQueue();
  queue.enqueue('a', 'order for Kim', {}, true);
  queue.enqueue('a', 'no');
  Object.assign(state, { isWorking: false, isUndecided: true });
  queue.drain();
  await settled();
  expect([ran, queue.drain()]).toEqual([['no'], false]);
  state.isUndecided = false;
  queue.drain();
  await settled();
  expect(ran).toEqual(['no', 'order for Kim']);
});
