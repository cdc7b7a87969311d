import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { createAgentExecutionRegistry } from './execution-registry.ts';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

test('a running turn is started once, told to whoever asks, and forgotten five minutes after its end', () => {
  const registry = createAgentExecutionRegistry();
  const { entry, created } = registry.start('thread', 'first');
  expect(created).toBe(true);
  expect(registry.start('thread', 'first')).toEqual({ entry, created: false });
  registry.progress(entry);

  vi.advanceTimersByTime(1000);
  expect(
    registry.complete(entry, { status: 'completed', historyPersisted: true, result: { ok: true } }),
  ).toBe(true);
  expect(registry.complete(entry, { status: 'blocked' })).toBe(false);
  expect(registry.progress(entry)).toBe(false);
  expect(registry.snapshot('thread')).toEqual({
    threadId: 'thread',
    turnId: 'first',
    surfaceId: 'task_workspace',
    state: 'terminal',
    status: 'completed',
    sequence: 2,
    startedAt: '1970-01-01T00:00:00.000Z',
    updatedAt: '1970-01-01T00:00:01.000Z',
    historyPersisted: true,
    result: { ok: true },
  });

  vi.advanceTimersByTime(300_000);
  expect(registry.snapshot('thread')).toBeNull();
  expect(registry.snapshot('thread', 'first')).toBeNull();
});

test('a turn that a page is about to ask for counts as running until it is here or does not come', () => {
  const registry = createAgentExecutionRegistry();
  registry.expect('thread', 'turn');
  expect(registry.snapshot('thread', 'turn')?.state).toBe('running');
  const { entry, created } = registry.start('thread', 'turn');
  expect(created).toBe(true);
  registry.complete(entry, { status: 'completed' });
  registry.expect('thread', 'turn');
  expect(registry.snapshot('thread', 'turn')?.status).toBe('completed');

  registry.expect('thread', 'ended');
  registry.expectNoMore('thread', 'ended');
  expect(registry.snapshot('thread', 'ended')).toBeNull();

  registry.expect('thread', 'lost');
  vi.advanceTimersByTime(9000);
  registry.expect('thread', 'lost');
  vi.advanceTimersByTime(9000);
  expect(registry.snapshot('thread', 'lost')?.state).toBe('running');
  vi.advanceTimersByTime(1000);
  expect(registry.snapshot('thread', 'lost')).toBeNull();
});

test('the latest turn speaks for its thread, and a restarted one is not forgotten with the old', () => {
  const registry = createAgentExecutionRegistry();
  const old = registry.start('thread', 'turn').entry;
  registry.complete(old, {});
  const { entry, created } = registry.start('thread', 'turn', 'approval');
  expect([created, entry.sequence]).toEqual([true, 0]);
  expect(registry.fail(old, new Error('late'))).toBe(false);
  registry.complete(registry.start('thread', 'other').entry, {});
  expect(registry.current('thread')?.turnId).toBe('other');

  vi.advanceTimersByTime(300_000);
  expect(registry.current('thread', 'turn')).toBe(entry);
});

test('a cancelled turn runs until its owner ends it', () => {
  const registry = createAgentExecutionRegistry();
  const { entry } = registry.start('thread', 'turn');
  expect(registry.cancel('thread')).toBe(true);
  expect(entry.controller.signal.reason.message).toBe('Stopped by user');
  expect(registry.snapshot('thread')?.state).toBe('running');

  registry.fail(entry, new Error('x'.repeat(300)));
  expect(entry).toMatchObject({ status: 'cancelled', error: 'x'.repeat(240) });
  expect(registry.cancel('thread')).toBe(false);
  expect(registry.cancel('elsewhere')).toBe(false);
});

test('the result kept for a reloaded page is bounded and holds no pictures', () => {
  const registry = createAgentExecutionRegistry();
  const keep = (result: unknown) => {
    const { entry } = registry.start('thread', crypto.randomUUID());
    registry.complete(entry, { result });
    return registry.snapshot('thread')?.result;
  };
  expect(
    keep({ ok: true, execution: { steps: [{ dataUrl: 'data:', label: 'a' }] }, retryRequest: {} }),
  ).toEqual({
    ok: true,
    execution: { steps: [{ label: 'a' }] },
  });

  const execution = { ok: true, action: 'read_page', message: 'Read it.', pages: 'x'.repeat(524_288) };
  expect(keep({ ok: true, status: 'completed', mode: 'agent_turn', execution })).toEqual({
    ok: true,
    status: 'completed',
    mode: 'agent_turn',
    assistantMessage: 'Read it.',
    execution: { ok: true, action: 'read_page', message: 'Read it.' },
  });
  expect(keep('text')).toBeUndefined();
});
