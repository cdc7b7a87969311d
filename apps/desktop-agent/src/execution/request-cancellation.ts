import { AsyncLocalStorage } from 'node:async_hooks';

import { codedError, errorCode } from '#shared/coded-error.ts';

const ambient = new AsyncLocalStorage<AbortSignal | null>();

/** The error of whatever ends because the person, or what asked for it, no longer wants it. */
export function requestCancelledError(cause?: unknown): Error {
  return codedError('REQUEST_CANCELLED', 'The request was cancelled.', { cause });
}

/**
 * Runs work that can be cancelled by this signal. Everything it calls can see that, so that stopping a request stops
 * all it started.
 */
export function withRequestCancellation<Result>(
  signal: AbortSignal | null | undefined,
  work: () => Result,
): Result {
  return ambient.run(signal ?? null, work);
}

export function getRequestCancellationSignal(): AbortSignal | null {
  return ambient.getStore() ?? null;
}

/** Ends the wait as soon as the signal aborts. The operation itself learns of it only from the signal. */
export async function raceRequestCancellation<Result>(
  signal: AbortSignal | null | undefined,
  operation: () => Result | Promise<Result>,
): Promise<Result> {
  if (!signal) return Promise.resolve().then(operation);
  if (signal.aborted) throw cancellationReason(signal);

  const { promise: cancelled, reject } = Promise.withResolvers<never>();
  const onAbort = () => reject(cancellationReason(signal));
  signal.addEventListener('abort', onAbort);
  const outcome = Promise.resolve().then(() => {
    if (signal.aborted) throw cancellationReason(signal);
    return operation();
  });
  try {
    return await Promise.race([outcome, cancelled]);
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}

export function throwIfRequestCancelled(signal = getRequestCancellationSignal()): void {
  if (!signal?.aborted) return;
  const { reason } = signal;
  if (errorCode(reason) === 'REQUEST_CANCELLED') throw reason;
  throw requestCancelledError(reason);
}

export function cancellationReason(signal: AbortSignal): unknown {
  return signal.reason ?? requestCancelledError();
}

/** Aborts the controller with the signal's reason, at once when it has already fired. Returns what ends the link. */
export function linkCancellation(
  signal: AbortSignal | null | undefined,
  controller: AbortController,
): () => void {
  if (!signal || signal === controller.signal) return () => {};
  const onAbort = () => controller.abort(cancellationReason(signal));
  if (signal.aborted) onAbort();
  else signal.addEventListener('abort', onAbort);
  return () => signal.removeEventListener('abort', onAbort);
}
