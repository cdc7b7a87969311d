import { expect, it, vi } from 'vitest';
import type { TaskTabSession } from '../../contracts/globals/task-tabs.ts';
import { createFollowUpQueue } from './follow-up-queue.ts';

function openQueue() {
  const sessions = new Map<string, TaskTabSession>([['a', { interactionEpoch: 0 }]]);
  const state = { currentId: 'a', isWorking: true, isShown: true };
  const ran: string[] = [];
  const queue = createFollowUpQueue({
    task: {
      currentId: () => state.currentId,
      isShown: () => state.isShown,
      isWorking: () => state.isWorking,
      session: (taskId) => sessions.get(taskId) ?? null,
    },
    turn: {
      run: async (message) => {
        ran.push(message);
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

it('sends nothing that was taken back', async () => {
  const { queue, state, ran } = openQueue();
  for (const message of ['one', 'two']) queue.enqueue('a', message);
  expect(queue.takeBack('a').map(({ message }) => message)).toEqual(['one', 'two']);
  queue.enqueue('a', 'three');
  state.isWorking = false;
  queue.drain();
  await settled();
  expect(ran).toEqual(['three']);
});

it('keeps what waits for a task until the user is back, and drops it with the tab', async () => {
  const { queue, state, ran, sessions } = openQueue();
  queue.enqueue('a', 'one');
  state.isWorking = false;
  queue.drain();
  state.currentId = 'b';
  await settled();
  expect([queue.drain('a'), ran]).toEqual([false, []]);
  expect(queue.enqueue('b', 'no tab')).toBe(false);

  Object.assign(state, { currentId: 'a', isShown: false });
  expect(queue.drain()).toBe(false);
  state.isShown = true;
  expect(queue.drain()).toBe(true);
  sessions.set('a', { interactionEpoch: 0 });
  await settled();
  expect(ran).toEqual([]);
});
