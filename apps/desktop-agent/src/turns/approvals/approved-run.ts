import { AsyncLocalStorage } from 'node:async_hooks';

import type { PendingTask } from '#shared/turns/execution.ts';

/**
 * Hears that the approved step is done, what then waits of its task, and by what the step's work is found again. Without
 * `rest` that stays as it was.
 */
export type OnStepDone = (rest?: PendingTask | null, given?: string) => void;

const ambient = new AsyncLocalStorage<OnStepDone>();

/** Carries out what the user approved. `onDone` hears at once that it is done, not only when the rest of the run ends. */
export function withApprovedRun<Result>(onDone: OnStepDone, run: () => Result): Result {
  return ambient.run(onDone, run);
}

/** Tells that the approved step is done, whether the run then ends well, fails, is stopped or has another question. */
export function approvedStepIsDone(rest?: PendingTask, given?: string): void {
  ambient.getStore()?.(rest, given);
}
