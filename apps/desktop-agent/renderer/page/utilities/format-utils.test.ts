import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { formatMs, formatTodoDueDate, localDateKey, relativeTime } from './format-utils.ts';

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 2, 9, 15, 0) });
});
afterEach(() => {
  vi.useRealTimers();
});

test('date keys are local and compare as text', () => {
  expect(localDateKey()).toBe('2026-03-09');
  expect(localDateKey(new Date(2026, 10, 1, 23, 59))).toBe('2026-11-01');
});

test.each([
  ['2026-03-09', 'Today'],
  ['2026-03-10', 'Tomorrow'],
  ['2026-03-08', 'Yesterday'],
  ['2026-04-02', 'Apr 2'],
  ['2027-04-02', 'Apr 2, 2027'],
  ['', ''],
])('a to-do due %j is due %j', (key, label) => expect(formatTodoDueDate(key)).toBe(label));

test.each([
  [20_000, 'Just now'],
  [5 * 60_000, '5 min ago'],
  [3 * 3_600_000, '3 h ago'],
  [26 * 3_600_000, 'Yesterday'],
  [3 * 86_400_000, '3 days ago'],
])('%d ms ago reads %j', (ago, text) => expect(relativeTime(Date.now() - ago)).toBe(text));

test.each([
  [12.4, '12 ms'],
  [2_340, '2.3 s'],
  [125_000, '2 min 5 s'],
])('%d ms of work read %j', (ms, text) => expect(formatMs(ms)).toBe(text));
