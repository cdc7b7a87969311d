import type { Observable, ObservableStore } from '../../contracts/observable.ts';
import { shallowEqual } from './shallow-equal.ts';
import { useSubscription } from './use-subscription.ts';

export interface ObservableStoreOptions<State> {
  /** Fields whose values are copied and frozen all the way down. */
  readonly immutableKeys?: readonly (keyof State)[];
}

export function createObservableStore<State extends object>(
  initial: State,
  { immutableKeys = [] }: ObservableStoreOptions<State> = {},
): ObservableStore<State> {
  const deepKeys = Object.freeze([...immutableKeys]);
  const listeners = new Set<() => void>();
  let current = frozen(initial);

  function frozen(state: State, previous?: Readonly<State>): Readonly<State> {
    const next = { ...state };
    for (const key of deepKeys) {
      if (!Object.hasOwn(next, key) || (previous && next[key] === previous[key])) continue;
      next[key] = deepFreeze(next[key]);
    }
    return Object.freeze(next);
  }

  function replace(state: State): Readonly<State> {
    const next = frozen(state, current);
    if (shallowEqual({ ...current }, { ...next })) return current;
    current = next;
    for (const listener of [...listeners]) listener();
    return current;
  }

  return Object.freeze({
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    snapshot: () => current,
    patch: (fields: Partial<State> = {}) => replace({ ...current, ...fields }),
    replace,
  });
}

/** A frozen copy of lists and plain records, through and through; anything else as it is. */
export function deepFreeze<Value>(value: Value): Value {
  if (Array.isArray(value)) return Object.freeze(value.map(deepFreeze)) as Value;
  if (!isPlainRecord(value)) return value;
  const entries = Object.entries(value).map(([key, member]) => [key, deepFreeze(member)]);
  return Object.freeze(Object.fromEntries(entries)) as Value;
}

export function useObservableStore<State>(store: Observable<State>): State {
  return useSubscription(store.subscribe, store.snapshot, [store]);
}

function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
