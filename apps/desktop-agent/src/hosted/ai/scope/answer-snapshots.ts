import { AsyncLocalStorage } from 'node:async_hooks';

/** Gets the whole text of an answer so far, each time from its beginning. */
export type AnswerSnapshotHandler = (text: string) => void;

const ambient = new AsyncLocalStorage<AnswerSnapshotHandler | null>();

/** Without a handler the work shows nothing of its answers, whoever listens further out. */
export function withResponseDeltaHandler<Result>(
  handler: AnswerSnapshotHandler | null | undefined,
  work: () => Result,
): Result {
  return ambient.run(handler ?? null, work);
}

export function showAnswerSnapshot(text: string): void {
  ambient.getStore()?.(text);
}
