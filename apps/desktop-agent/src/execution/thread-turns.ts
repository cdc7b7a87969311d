/** Records kept per thread and turn. A thread without a named turn means the turn started last. */
export interface ThreadTurns<Value> {
  get(threadId: string, turnId?: string | null): Value | null;
  /** Makes the turn the thread's latest. */
  start(threadId: string, turnId: string, value: Value): void;
  set(threadId: string, turnId: string, value: Value): void;
  remove(threadId: string, turnId: string): boolean;
}

export function createThreadTurns<Value>(): ThreadTurns<Value> {
  const values = new Map<string, Value>();
  const latest = new Map<string, string>();

  function get(threadId: string, turnId?: string | null): Value | null {
    const wanted = turnId || latest.get(threadId);
    return (wanted && values.get(keyOf(threadId, wanted))) || null;
  }

  function start(threadId: string, turnId: string, value: Value) {
    latest.set(threadId, turnId);
    set(threadId, turnId, value);
  }

  function set(threadId: string, turnId: string, value: Value) {
    values.set(keyOf(threadId, turnId), value);
  }

  function remove(threadId: string, turnId: string): boolean {
    if (latest.get(threadId) === turnId) latest.delete(threadId);
    return values.delete(keyOf(threadId, turnId));
  }

  return Object.freeze({ get, start, set, remove });
}

const keyOf = (threadId: string, turnId: string) => `${threadId}\0${turnId}`;
