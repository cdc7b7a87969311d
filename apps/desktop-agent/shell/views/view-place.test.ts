/*
 * Checks on fake timers when a view is asked to paint and what place it is given. Both tests drive
 * createPlace alone with plain objects for the live view and the window's link, then look at what
 * was sent: the first counts the questions still waiting, the second reads the last place that was
 * told.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { LiveView } from './live-view.ts';
import { createPlace } from './view-place.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a hidden window goes on painting after the engine was too busy to answer', async () => {
  const waiting: (() => void)[] = [];
  const busyUntil = performance.now() + 30_000;
  /** Only the next question gets the one before it answered. */
  const send = () => {
    // splice(0) empties the list before the new question joins it, so no question answers itself.
    if (performance.now() > busyUntil) for (const answer of waiting.splice(0)) answer();
    return new Promise<void>((answer) => waiting.push(answer));
  };
  const live = {
    ready: true,
    session: { send },
    own: { window: { state: { visible: false } }, link: { session: { send }, command: async () => {} } },
    state: { current: { visible: true, closed: false } },
  };
  const stop = await createPlace(() => live as unknown as LiveView, true).keepRendering();
  await vi.advanceTimersByTimeAsync(30_000);
  // By now 20 rounds went out 200 ms apart and 26 more a second apart, each with two questions, so
  // 92 wait.
  const before = waiting.length;
  await vi.advanceTimersByTimeAsync(5_000);
  expect(waiting.length).toBeLessThan(before);
  stop();
});

test('a PDF that is left, looked at and left again within seconds lies before no other tab', async () => {
  const shown: string[] = [];
  const current = { visible: true, closed: false };
  const live = {
    frames: { all: [{ url: 'chrome-extension://viewer' }] },
    own: {
      window: { state: { visible: true } },
      link: {
        command: async (_: string, __: string, place: { show: string }) => void shown.push(place.show),
      },
    },
    state: { current, change: (next: object) => Object.assign(current, next) },
  };
  const place = createPlace(() => live as unknown as LiveView, false);
  for (const visible of [false, true, false]) await place.setVisible(visible);
  // The second hiding joins the first one's hold, which still runs.
  expect(shown.at(-1)).toBe('unseen');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown.at(-1)).toBe('hidden');
});
