import { setTimeout as sleep } from 'node:timers/promises';

import { errorMessage } from '#shared/coded-error.ts';

const PAUSE_MS = 250;

/**
 * Runs an operation until it succeeds and gives its result. An attempt is never cut short, so one that could hang needs
 * a limit of its own. When the time is over it fails with the label and what the last attempt said.
 */
export async function wait<Result>(
  operation: () => Result,
  label: string,
  timeoutMs: number,
): Promise<Awaited<Result>> {
  const deadline = performance.now() + timeoutMs;
  let reason: unknown;
  do {
    try {
      return await operation();
    } catch (error) {
      reason = error;
    }
    await sleep(PAUSE_MS);
  } while (performance.now() < deadline);
  throw new Error(`${label}: ${errorMessage(reason)}`);
}
