/*
 * Polls a local server's health route until it answers with a 2xx status, and throws once the time
 * budget is spent. A round is one probe and one pause, both cut to what is left of the budget. The
 * caller's signal can end either of them, and its reason is what the caller then gets.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { askChild } from './ask-child.ts';

export interface ServerWait {
  readonly timeoutMs?: number;
  readonly probeTimeoutMs?: number;
  readonly retryDelayMs?: number;
  readonly errorMessage?: string;
  /** Ends the wait with its reason. */
  readonly signal?: AbortSignal;
  /** For whoever hears sooner that another look is worth while. */
  readonly wait?: typeof pause;
}

/** Waits until the server's health route answers well. */
export async function waitForLocalServer(baseUrl: string, options: ServerWait = {}): Promise<void> {
  const { timeoutMs = 20_000, probeTimeoutMs = 1000, retryDelayMs = 200, signal, wait = pause } = options;
  const { errorMessage = 'The local server did not start in time.' } = options;
  const deadline = performance.now() + timeoutMs;
  for (let left = timeoutMs; left > 0; left = deadline - performance.now()) {
    if (await isHealthy(baseUrl, Math.min(probeTimeoutMs, left), signal)) return;
    // A probe ended by the caller's signal also comes back as false, so the signal is looked at
    // before the next pause.
    signal?.throwIfAborted();
    await wait(Math.min(retryDelayMs, deadline - performance.now()), signal);
  }
  throw new Error(errorMessage);
}

async function isHealthy(baseUrl: string, timeoutMs: number, signal?: AbortSignal): Promise<boolean> {
  // Whole milliseconds only: a remainder of 0.4 becomes 1.
  const limit = AbortSignal.timeout(Math.max(1, Math.ceil(timeoutMs)));
  try {
    const ended = signal ? AbortSignal.any([signal, limit]) : limit;
    const { status } = await askChild(new URL('/api/health', baseUrl), ended);
    return status >= 200 && status < 300;
  } catch {
    return false;
  }
}

/** Fails with the signal's own reason. */
export async function pause(ms: number, signal?: AbortSignal): Promise<void> {
  if (ms > 0) await sleep(ms, undefined, { signal }).catch(() => {});
  signal?.throwIfAborted();
}
