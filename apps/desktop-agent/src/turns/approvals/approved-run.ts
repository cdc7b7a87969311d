import { AsyncLocalStorage } from 'node:async_hooks';

const ambient = new AsyncLocalStorage<() => void>();

/** Carries out what the user approved. `onDone` hears at once that it is done, not only when the rest of the run ends. */
export function withApprovedRun<Result>(onDone: () => void, run: () => Result): Result {
  return ambient.run(onDone, run);
}

/** What was approved is done, whether the run then ends well, fails, is stopped or has another question. */
export function approvedStepIsDone(): void {
  ambient.getStore()?.();
}
