import { AsyncLocalStorage } from 'node:async_hooks';

/** Gets the whole text of an answer so far, each time from its beginning. */
export type AnswerSnapshotHandler = (text: string) => void;

const ambient = new AsyncLocalStorage<AnswerSnapshotHandler | null>();

/**
 * Runs work and hears of its answers while they are written. Without a handler it shows nothing of them, whoever
 * listens further out.
 */
export function withResponseDeltaHandler<Result>(
  handler: AnswerSnapshotHandler | null | undefined,
  work: () => Result,
): Result {
  return ambient.run(handler ?? null, work);
}

export function showAnswerSnapshot(text: string): void {
  ambient.getStore()?.(text);
}
