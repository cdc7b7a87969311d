import { expect, test, vi } from 'vitest';
import { createObservableStore } from './observable-store.ts';

test('a change is a new snapshot, and the same values are no change', () => {
  const store = createObservableStore<{ count: number; list: readonly number[]; note?: string }>({
    count: Number.NaN,
    list: [],
  });
  const listener = vi.fn();
  const stop = store.subscribe(listener);
  store.subscribe(listener);
  const first = store.snapshot();

  expect(store.patch()).toBe(first);
  expect(store.patch({ count: Number.NaN, list: first.list })).toBe(first);
  expect(listener).not.toHaveBeenCalled();

  store.patch({ list: [] });
  expect(listener).toHaveBeenCalledTimes(1);
  expect(store.snapshot()).toSatisfy(Object.isFrozen);
  store.patch({ note: 'x' });
  store.replace({ count: 0, list: store.snapshot().list });
  expect(store.snapshot()).not.toHaveProperty('note');

  stop();
  store.patch({ count: 1 });
  expect(listener).toHaveBeenCalledTimes(3);
});

test('an immutable value is a frozen copy that later changes of the given one do not reach', () => {
  const when = new Date(0);
  const given = { rows: [{ title: 'a' }], when };
  const store = createObservableStore({ data: given, other: given }, { immutableKeys: ['data'] });
  given.rows[0]!.title = 'changed';
  const { data, other } = store.snapshot();
  expect(data.rows).toEqual([{ title: 'a' }]);
  expect(data.rows[0]).toSatisfy(Object.isFrozen);
  expect(data.when).toBe(when);
  expect(other).toBe(given);

  // Carried over, it is the same value; given anew, it is another one.
  expect(store.patch({ data })).toMatchObject({ data });
  expect(store.patch({ data: given }).data).not.toBe(data);
});
