import type { Frame, Page } from 'playwright-core';
import {
  getRequestCancellationSignal,
  raceRequestCancellation,
} from '../../execution/request-cancellation.ts';

export interface BoundedRead<Fallback> {
  readonly timeoutMs?: number;
  readonly fallback?: Fallback;
  /** Null reads on after the request was cancelled. */
  readonly signal?: AbortSignal | null;
}

/** A read of a page that may have stopped answering: gives the fallback when the time is up, and drops a late result. */
export async function readBrowserContext<Value, Fallback = null>(
  read: () => Value | Promise<Value>,
  { timeoutMs = 1000, fallback, signal = getRequestCancellationSignal() }: BoundedRead<Fallback> = {},
): Promise<Value | Fallback> {
  const { promise: late, resolve } = Promise.withResolvers<Fallback>();
  const timer = setTimeout(resolve, timeoutMs, fallback ?? null);
  try {
    return await Promise.race([raceRequestCancellation(signal, read), late]);
  } finally {
    clearTimeout(timer);
  }
}

/** Asks every frame of a page. Null from those that fail. One that has loaded nothing yet would not answer. */
export const inFrames = <Value>(
  page: Page,
  ask: (frame: Frame) => Promise<Value>,
): Promise<(Value | null)[]> =>
  Promise.all(
    page
      .frames()
      .filter((frame) => frame.url())
      .map((frame) => readBrowserContext(() => ask(frame).catch(() => null), { signal: null })),
  );

/** Waits, and fails with the signal's reason as soon as it aborts. */
export async function pauseUnlessCancelled(
  ms: number,
  signal: AbortSignal | null | undefined,
): Promise<void> {
  await readBrowserContext(() => new Promise(() => {}), { timeoutMs: ms, signal: signal ?? null });
}
