import { AsyncLocalStorage } from 'node:async_hooks';

/** What a call of the hosted AI tells while it runs. An event without a kind is a piece of the answer. */
export interface AIProgressEvent {
  operation: string;
  kind?: 'started' | 'heartbeat' | 'result';
  /** With `started`: how long the call may take. */
  timeoutMs?: number;
}

export type AIProgressHandler = (event: AIProgressEvent) => void;

const ambient = new AsyncLocalStorage<AIProgressHandler | null>();

export function withResponseProgressHandler<Result>(
  handler: AIProgressHandler | null,
  work: () => Result,
): Result {
  return ambient.run(handler, work);
}

export function reportAIProgress(event: AIProgressEvent): void {
  ambient.getStore()?.(event);
}
