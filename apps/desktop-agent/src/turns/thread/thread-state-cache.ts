import type { ThreadState } from './thread-state.ts';

export interface ThreadStateCache {
  /** The thread's living state, loaded when it isn't at hand. */
  read(threadId: string): Promise<ThreadState>;
  /** Drops a thread's state. A load under way still answers those who wait for it, but nobody after them. */
  forget(threadId: string): void;
  clear(): void;
}

export interface ThreadStateCacheOptions {
  load: (threadId: string) => Promise<ThreadState>;
  maximumEntries: number;
  ttlMs: number;
  now: () => number;
}

/** Keeps the states of the threads that were used last, for as long as they are used. */
export function createThreadStateCache(options: ThreadStateCacheOptions): ThreadStateCache {
  const { load, maximumEntries, ttlMs, now } = options;
  // The thread that wasn't used for longest stands first.
  const states = new Map<string, { value: ThreadState; lastAccessedAt: number }>();
  const loads = new Map<string, Promise<ThreadState>>();

  async function read(threadId: string): Promise<ThreadState> {
    dropExpired();
    const known = states.get(threadId);
    if (!known) return loads.get(threadId) ?? startLoad(threadId);
    keep(threadId, known.value);
    return known.value;
  }

  function startLoad(threadId: string): Promise<ThreadState> {
    const loading = load(threadId).then(
      (value) => {
        if (endLoad()) keep(threadId, value);
        return value;
      },
      (error) => {
        endLoad();
        throw error;
      },
    );
    loads.set(threadId, loading);
    return loading;

    /** Whether nobody has forgotten the thread meanwhile. */
    function endLoad(): boolean {
      return loads.get(threadId) === loading && loads.delete(threadId);
    }
  }

  function keep(threadId: string, value: ThreadState) {
    states.delete(threadId);
    dropOldest(states, maximumEntries - 1);
    states.set(threadId, { value, lastAccessedAt: now() });
  }

  function dropExpired() {
    const deadline = now() - ttlMs;
    for (const [threadId, { lastAccessedAt }] of states) {
      if (lastAccessedAt <= deadline) states.delete(threadId);
    }
  }

  function forget(threadId: string) {
    states.delete(threadId);
    loads.delete(threadId);
  }

  function clear() {
    states.clear();
    loads.clear();
  }

  return Object.freeze({ read, forget, clear });
}

/** Removes entries from the front of a map until no more than `most` are left. */
export function dropOldest(entries: Map<string, unknown>, most: number): void {
  for (const key of entries.keys()) {
    if (entries.size <= most) return;
    entries.delete(key);
  }
}
