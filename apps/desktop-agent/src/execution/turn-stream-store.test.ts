import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { createAgentTurnStreamStore } from './turn-stream-store.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the text of a turn can be read while it grows and for a minute after', () => {
  const streams = createAgentTurnStreamStore();
  streams.start('thread', 'turn', { updatedAt: 1 });
  expect(streams.get('thread')).toEqual({ streamTurnId: 'turn', text: '', done: false, updatedAt: 1 });

  streams.update('thread', 'turn', { text: 'Hello', done: false, updatedAt: 2 });
  streams.complete('thread', 'turn', { text: 'Hello there', updatedAt: 3, status: 'completed' });
  vi.advanceTimersByTime(59_999);
  expect(streams.get('thread', 'turn')).toEqual({
    streamTurnId: 'turn',
    text: 'Hello there',
    done: true,
    updatedAt: 3,
    status: 'completed',
  });
  vi.advanceTimersByTime(1);
  expect(streams.get('thread')).toBeNull();
});

test('a turn begun anew outlives the end of the old one, and can be discarded', () => {
  const streams = createAgentTurnStreamStore();
  streams.complete('thread', 'turn', { text: 'old' });
  streams.start('thread', 'turn');
  vi.advanceTimersByTime(60_000);
  expect(streams.get('thread')?.done).toBe(false);
  expect([streams.discard('thread', 'turn'), streams.discard('thread', 'turn')]).toEqual([true, false]);
  expect(streams.get('thread')).toBeNull();
});
