import { createKeyedLock } from '../../execution/keyed-lock.ts';
import { validateThreadId } from './thread-id.ts';
import { loadThreadState, type ThreadState, type ThreadStateSources } from './thread-state.ts';
import { createThreadStateCache, dropOldest } from './thread-state-cache.ts';

/** A turn's access to its thread. Only the turn begun last may write. */
export interface TurnHandle {
  isCurrent(): boolean;
  /** A copy of the thread's state: of a turn that began here as it was then, else as it is now. */
  snapshot(): Promise<ThreadState>;
  /**
   * Puts the given fields in place of the present ones and has them written by `persist`. False when a newer turn
   * has begun or the thread was reset: then nothing changes.
   */
  commit(patch: Partial<ThreadState>, persist?: Persist): Promise<boolean>;
}

type Persist = (patch: Partial<ThreadState>) => unknown;

export interface ThreadStateStore {
  /** The living record, not a copy. */
  get(threadId: string): Promise<ThreadState>;
  /** Begins a turn. From here on earlier ones of the thread write nothing. */
  beginTurn(threadId: string, turnId: string): TurnHandle;
  /** Takes up a turn that began earlier. */
  captureTurn(threadId: string, turnId: string, initialState?: Promise<ThreadState>): TurnHandle;
  /** Changes the living record whichever turn is the last: for what ends beside the turns. Null changes nothing. */
  change(threadId: string, update: (state: ThreadState) => Partial<ThreadState> | null): Promise<void>;
  /** Forgets every thread; `reset` forgets one. */
  clear(): void;
  reset(threadId: string): void;
}

export interface ThreadStateStoreOptions extends ThreadStateSources {
  maximumEntries?: number;
  ttlMs?: number;
  now?: () => number;
}

/** Holds between turns what the next one must know, and sees to it that an overtaken turn changes nothing. */
export function createThreadStateStore(options: ThreadStateStoreOptions = {}): ThreadStateStore {
  const { maximumEntries = 200, ttlMs = 30 * 60_000, now = Date.now } = options;
  const load = (threadId: string) => loadThreadState(threadId, options);
  const states = createThreadStateCache({ load, maximumEntries, ttlMs, now });
  // Each beginning makes a record of its own, so that a turn begun twice is told apart as well.
  const owners = new Map<string, { readonly turnId: string }>();
  const commits = createKeyedLock();

  async function get(threadId: string): Promise<ThreadState> {
    return states.read(validateThreadId(threadId));
  }

  function beginTurn(thread: string, turn: string): TurnHandle {
    const threadId = validateThreadId(thread);
    const turnId = validateThreadId(turn);
    owners.delete(threadId);
    dropOldest(owners, maximumEntries - 1);
    owners.set(threadId, { turnId });

    const initialState = states.read(threadId).then((state) => structuredClone(state));
    // A failure is told to whoever asks for the state.
    initialState.catch(() => {});
    return captureTurn(threadId, turnId, initialState);
  }

  function captureTurn(thread: string, turnId: string, initialState?: Promise<ThreadState>): TurnHandle {
    const threadId = validateThreadId(thread);
    const owner = owners.get(threadId);
    const isCurrent = () => owner?.turnId === turnId && owners.get(threadId) === owner;

    async function snapshot() {
      return structuredClone(await (initialState ?? states.read(threadId)));
    }

    async function commit(patch: Partial<ThreadState>, persist?: Persist): Promise<boolean> {
      const changes = structuredClone(patch);
      const release = await commits.acquire(threadId);
      try {
        if (!isCurrent()) return false;
        const state = await states.read(threadId);
        if (!isCurrent()) return false;
        Object.assign(state, changes);
        await persist?.(structuredClone(changes));
        return true;
      } finally {
        release();
      }
    }

    return Object.freeze({ isCurrent, snapshot, commit });
  }

  async function change(threadId: string, update: (state: ThreadState) => Partial<ThreadState> | null) {
    const release = await commits.acquire(validateThreadId(threadId));
    try {
      const state = await get(threadId);
      Object.assign(state, structuredClone(update(state)));
    } finally {
      release();
    }
  }

  function clear() {
    states.clear();
    owners.clear();
  }

  function reset(thread: string) {
    const threadId = validateThreadId(thread);
    states.forget(threadId);
    owners.delete(threadId);
  }

  return Object.freeze({ get, beginTurn, captureTurn, change, clear, reset });
}
