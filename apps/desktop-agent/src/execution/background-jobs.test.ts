/*
 * Checks that the queue defers its jobs, keeps failures apart and can be drained with a time
 * limit.
 */
import { expect, test } from 'vitest';

import { createBackgroundJobQueue } from './background-jobs.ts';

test('jobs start after the present work, each on its own, and a failure reaches nobody', async () => {
  const queue = createBackgroundJobQueue();
  const done: string[] = [];
  const failing = () => {
    throw new Error('no');
  };
  // The 5 is dropped as it is no function, which leaves three outcomes. The size counts batches,
  // not jobs.
  const batch = queue.enqueue([() => done.push('first'), 5, failing, () => done.push('last')]);
  expect([done, queue.size]).toEqual([[], 1]);

  const outcomes = await batch!;
  expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  // The queue's own clean-up was attached to the batch before this await, so it has already run.
  expect([done, queue.size]).toEqual([['first', 'last'], 0]);
  expect(queue.enqueue([])).toBeNull();
});

test('draining waits for what is pending, but only so long', async () => {
  const queue = createBackgroundJobQueue();
  expect(await queue.drain()).toEqual({ completed: true, pending: 0 });

  const { promise: endless, resolve: end } = Promise.withResolvers<void>();
  queue.enqueue(() => endless);
  // A drain that times out leaves the batch pending, and a later one can still wait for it.
  expect(await queue.drain({ timeoutMs: 5 })).toEqual({ completed: false, pending: 1 });
  end();
  expect(await queue.drain()).toEqual({ completed: true, pending: 0 });
});
