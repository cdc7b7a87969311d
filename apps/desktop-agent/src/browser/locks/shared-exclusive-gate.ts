import { browserLockCancellationError } from '../../execution/lock-cancellation.ts';

/** Ends a turn at a lock. Calling it again does nothing. */
export type Release = () => void;

export interface SharedExclusiveGate {
  acquireShared(signal?: AbortSignal | null): Promise<Release>;
  acquireExclusive(signal?: AbortSignal | null): Promise<Release>;
}

interface Waiter {
  readonly exclusive: boolean;
  readonly grant: () => void;
}

/** A lock that many may share or one may have alone, strictly in the order of asking. */
export function createSharedExclusiveGate(): SharedExclusiveGate {
  const queue: Waiter[] = [];
  const holders = new Set<Waiter>();

  async function acquire(exclusive: boolean, signal?: AbortSignal | null): Promise<Release> {
    if (signal?.aborted) throw browserLockCancellationError(signal);
    const { promise, resolve, reject } = Promise.withResolvers<Release>();
    const waiter: Waiter = {
      exclusive,
      grant() {
        signal?.removeEventListener('abort', abandon);
        resolve(() => {
          if (holders.delete(waiter)) drain();
        });
      },
    };
    function abandon() {
      queue.splice(queue.indexOf(waiter), 1);
      reject(browserLockCancellationError(signal!));
      drain();
    }
    signal?.addEventListener('abort', abandon, { once: true });
    queue.push(waiter);
    drain();
    return promise;
  }

  function drain(): void {
    for (let next = queue[0]; next && admits(next); next = queue[0]) {
      queue.shift();
      holders.add(next);
      next.grant();
    }
  }

  function admits(waiter: Waiter): boolean {
    const [holder] = holders;
    return !holder || !(holder.exclusive || waiter.exclusive);
  }

  return Object.freeze({
    acquireShared: (signal) => acquire(false, signal),
    acquireExclusive: (signal) => acquire(true, signal),
  } satisfies SharedExclusiveGate);
}
