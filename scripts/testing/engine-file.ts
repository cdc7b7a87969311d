// Runs before each test file that starts browsers. No time limit runs yet, so waiting for a turn fails nothing.
import { availableParallelism } from 'node:os';
import { afterAll, inject } from 'vitest';

import { takeTurn } from './browser-turns.ts';

/** Each further worker of a run lets others pass for this long, so that a single test need not wait for a whole run. */
const YIELD_MS = 30_000;

// A file that failed to load, or whose tests were all skipped, ran no hook and still has its turn.
const worker = globalThis as { endBrowserTurn?: () => void };
worker.endBrowserTurn?.();

worker.endBrowserTurn = await takeTurn({
  folder: inject('turnsFolder'),
  slots: Math.max(2, Math.round(availableParallelism() * 0.6)),
  yieldMs: (Number(process.env.VITEST_POOL_ID) - 1) * YIELD_MS,
});
afterAll(worker.endBrowserTurn);
