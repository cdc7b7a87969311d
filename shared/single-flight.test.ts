/*
 * Takes one loader through a failed run, a shared run and a run of its own, to show when callers
 * share work.
 */
import { expect, test } from 'vitest';

import { createSingleFlight } from './single-flight.ts';

test('callers share work under way, and a failure does not stick', async () => {
  let started = 0;
  const load = createSingleFlight(async () => {
    if (++started === 1) throw new Error('offline');
    return started;
  });
  const outcomes = await Promise.allSettled([load(), load()]);
  // One run rejected both callers, so the next pair gets 2.
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(await Promise.all([load(), load()])).toEqual([2, 2]);
  expect(await load()).toBe(3);
});
