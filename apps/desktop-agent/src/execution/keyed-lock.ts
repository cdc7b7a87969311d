import { browserLockCancellationError } from './lock-cancellation.ts';

export interface KeyedLock {
  /** Waits for everyone who asked before. The returned release works once. */
  acquire(key?: string, signal?: AbortSignal | null): Promise<() => void>;
  /** The number of keys that somebody holds or waits for. */
  size(): number;
}

/** Lets one at a time work on a resource, in the order of asking. */
export function createKeyedLock(): KeyedLock {
  const tails = new Map<string, Promise<void>>();

  async function acquire(key?: string, signal?: AbortSignal | null): Promise<() => void> {
    const name = key || 'default';
    const before = tails.get(name) ?? Promise.resolve();
    const { promise: released, resolve: free } = Promise.withResolvers<void>();
    const tail = before.then(() => released);
    tails.set(name, tail);

    function release() {
      free();
      if (tails.get(name) === tail) tails.delete(name);
    }

    try {
      await waitFor(before, signal);
    } catch (error) {
      // The place in line passes on, but those behind still wait for the present holder.
      before.then(release);
      throw error;
    }
    return release;
  }

  return Object.freeze({ acquire, size: () => tails.size });
}

async function waitFor(turn: Promise<void>, signal: AbortSignal | null | undefined): Promise<void> {
  if (!signal) return turn;
  if (signal.aborted) throw browserLockCancellationError(signal);
  const { promise: abandoned, reject } = Promise.withResolvers<never>();
  const onAbort = () => reject(browserLockCancellationError(signal));
  signal.addEventListener('abort', onAbort);
  try {
    await Promise.race([turn, abandoned]);
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}
