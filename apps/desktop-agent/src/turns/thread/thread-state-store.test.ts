import { setImmediate as nextRound } from 'node:timers/promises';
import { expect, test } from 'vitest';

import type { TaskHistoryEntry, TaskHistoryResult } from '#shared/turns/history.ts';
import { createThreadStateStore, type ThreadStateStoreOptions } from './thread-state-store.ts';

const FIRST = 'turn-one';
const SECOND = 'turn-two';
const pendingTask = { action: 'send_email' as const };

/** A store whose threads have nothing on disk, unless the test says so. */
function openStore(options: Partial<ThreadStateStoreOptions> = {}) {
  const loaded: string[] = [];
  const store = createThreadStateStore({
    loadHistory: async (threadId) => {
      loaded.push(threadId);
      return null;
    },
    ...options,
  });
  return { ...store, loaded };
}

const historyWith = (result: TaskHistoryResult) => async () => ({ result }) as TaskHistoryEntry;

test('only the turn begun last writes, and each sees the thread as it began', async () => {
  const store = openStore();
  const first = store.beginTurn('thread-1', FIRST);
  const overtaken = first.commit({ pendingTask });
  const second = store.beginTurn(' thread-1 ', SECOND);
  expect([await overtaken, first.isCurrent(), second.isCurrent()]).toEqual([false, false, true]);

  const written: unknown[] = [];
  expect(await second.commit({ pendingTask }, (patch) => written.push(patch))).toBe(true);
  expect(written).toEqual([{ pendingTask }]);
  expect(await second.snapshot()).toMatchObject({ pendingTask: null });

  const captured = store.captureTurn('thread-1', SECOND);
  expect(await captured.snapshot()).toMatchObject({ pendingTask });
  expect([captured.isCurrent(), store.captureTurn('thread-1', FIRST).isCurrent()]).toEqual([true, false]);
  store.beginTurn('thread-1', SECOND);
  expect([second.isCurrent(), captured.isCurrent()]).toEqual([false, false]);
});

test('a turn overtaken while its thread is read again writes nothing', async () => {
  const { promise: read, resolve: endRead } = Promise.withResolvers<null>();
  const store = openStore({ loadEvidence: () => read });
  const overtaken = store.beginTurn('thread-1', FIRST).commit({ pendingTask });
  await nextRound();
  const second = store.beginTurn('thread-1', SECOND);
  endRead(null);
  expect(await overtaken).toBe(false);
  expect(await second.snapshot()).toMatchObject({ pendingTask: null });
});

test('the writes of a thread run one after another, also after one that failed', async () => {
  const turn = openStore().beginTurn('thread-1', FIRST);
  const order: string[] = [];
  const { promise: disk, reject } = Promise.withResolvers<void>();
  const failing = turn.commit({ pendingTask }, () => disk);
  const next = turn.commit({ evidenceCache: { title: 'Page' } }, () => order.push('next'));
  await nextRound();
  expect(order).toEqual([]);
  reject(new Error('disk is full'));
  await expect(failing).rejects.toThrow('disk is full');
  expect([await next, order]).toEqual([true, ['next']]);
});

test.each([
  ['needs_input', pendingTask, pendingTask],
  ['blocked', undefined, null],
  ['completed', pendingTask, null],
] as const)('a thread whose last turn ended as %s goes on with its task', async (status, task, expected) => {
  const result = {
    ok: true,
    status,
    pendingTask: task,
    execution: { ok: true, evidenceCache: { title: 'Old' } },
  };
  const store = openStore({ loadHistory: historyWith(result) });
  expect(await store.get('thread-1')).toEqual({
    attachments: [],
    pendingTask: expected,
    taskAttachments: [],
    signIns: [],
    deeds: [],
    evidenceCache: { title: 'Old' },
    typedMessages: [],
  });
  const withEvidence = openStore({
    loadHistory: historyWith(result),
    loadEvidence: async () => ({ title: 'New' }),
  });
  expect(await withEvidence.get('thread-1')).toMatchObject({ evidenceCache: { title: 'New' } });
});

test('a state is forgotten when idle for long enough or when others were used since', async () => {
  let now = 0;
  const store = openStore({ now: () => now, ttlMs: 100, maximumEntries: 2 });
  await Promise.all([store.get('thread-1'), store.get('thread-1')]);
  await store.get('thread-2');
  await store.get('thread-1');
  await store.get('thread-3');
  await store.get('thread-1');
  expect(store.loaded).toEqual(['thread-1', 'thread-2', 'thread-3']);
  now = 100;
  await store.get('thread-1');
  expect(store.loaded).toHaveLength(4);
});

test('the turn of a thread that others pushed out can no longer write', async () => {
  const store = openStore({ maximumEntries: 1 });
  const turn = store.beginTurn('thread-1', FIRST);
  store.beginTurn('thread-2', FIRST);
  expect(await turn.commit({ pendingTask })).toBe(false);
});

test.each(['clear', 'reset'] as const)('%s forgets a thread even while it loads', async (forget) => {
  const store = openStore();
  const turn = store.beginTurn('thread-1', FIRST);
  const committing = turn.commit({ pendingTask });
  store[forget]('thread-1');
  expect(await committing).toBe(false);
  expect(await turn.snapshot()).toMatchObject({ pendingTask: null });
  await store.get('thread-1');
  expect(store.loaded).toHaveLength(2);
});

test('a load that failed is told to those who waited and tried again', async () => {
  let attempts = 0;
  const loadEvidence = async () => {
    attempts += 1;
    if (attempts === 1) throw new Error('unreadable');
    return null;
  };
  const store = openStore({ loadEvidence });
  const turn = store.beginTurn('thread-1', FIRST);
  await expect(turn.snapshot()).rejects.toThrow('unreadable');
  expect(await turn.commit({ pendingTask })).toBe(true);
});

test.each(['thread1', 'x'.repeat(101), 'thread_1', '../thread-1', null])('%j names no thread', (id) => {
  const store = openStore();
  expect(() => store.beginTurn(id as string, FIRST)).toThrow('A valid thread id is required.');
  expect(() => store.beginTurn('thread-1', id as string)).toThrow('A valid thread id is required.');
});
