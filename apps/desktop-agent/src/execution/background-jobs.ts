import { scheduleQuietly } from '#common/schedule.ts';

export type BackgroundJob = () => unknown;

export interface BackgroundJobQueue {
  /** Starts the jobs once the present work of the event loop is done. The promise never fails. */
  enqueue(jobs: BackgroundJob | readonly unknown[]): Promise<PromiseSettledResult<unknown>[]> | null;
  /** Waits for the jobs that are pending now, but no longer than the time given. */
  drain(options?: { timeoutMs?: number }): Promise<{ completed: boolean; pending: number }>;
  readonly size: number;
}

/** Runs what must not hold an answer up: saving history, counting usage, settling bills. */
export function createBackgroundJobQueue(): BackgroundJobQueue {
  const batches = new Set<Promise<unknown>>();

  function enqueue(jobs: BackgroundJob | readonly unknown[]) {
    const runnable = [jobs].flat().filter((job) => typeof job === 'function');
    if (!runnable.length) return null;
    const batch = nextTurn().then(() => Promise.allSettled(runnable.map(async (job) => job())));
    batches.add(batch);
    batch.then(() => batches.delete(batch));
    return batch;
  }

  async function drain({ timeoutMs = 1000 } = {}) {
    if (!batches.size) return { completed: true, pending: 0 };
    const { promise: late, resolve } = Promise.withResolvers<boolean>();
    const disarm = scheduleQuietly(() => resolve(false), Math.max(0, Number(timeoutMs) || 0));
    const completed = await Promise.race([Promise.all(batches).then(() => true), late]);
    disarm();
    return { completed, pending: batches.size };
  }

  return Object.freeze({
    enqueue,
    drain,
    get size() {
      return batches.size;
    },
  });
}

const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve));
