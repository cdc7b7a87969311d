import { callsOff } from '#shared/turns/plain-no.ts';

/** An approved step, or all those of a task. */
export interface ApprovedStep {
  isUnderWay(): boolean;
  stop(): void;
  /** The listener is called whenever a step has begun or ended. */
  subscribe(listener: () => void): () => void;
}

/**
 * What is said while an approved step is carried out is asked once this has resolved: before its end nobody could tell
 * what has come of it. A no stops it at once.
 */
export async function endOfStep({ isUnderWay, stop, subscribe }: ApprovedStep, words: string): Promise<void> {
  if (!isUnderWay()) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const leave = subscribe(() => isUnderWay() || resolve());
  if (callsOff(words)) stop();
  await promise;
  leave();
}
