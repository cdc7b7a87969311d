/*
 * Queues a late rejection, a direct throw and a success at once, then checks their outcomes and
 * the log they share.
 */
import { expect, test } from 'vitest';

import { createSequence } from './sequence.ts';

test('work takes turns in the order of the calls, and a failure refuses none of what follows', async () => {
  const inTurn = createSequence();
  const told: string[] = [];
  const slow = inTurn(async () => {
    told.push('slow begins');
    // During this pause, work that did not wait its turn would log "second" before "slow ends".
    await new Promise((resolve) => setTimeout(resolve, 5));
    told.push('slow ends');
    throw new Error('rejected');
  });
  // Not async: its throw becomes a rejection because `then` calls it.
  const thrown = inTurn(() => {
    told.push('second');
    throw new Error('thrown');
  });
  const last = inTurn(() => told.push('third'));
  const outcomes = await Promise.allSettled([slow, thrown, last]);
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled']);
  expect(told).toEqual(['slow begins', 'slow ends', 'second', 'third']);
});
