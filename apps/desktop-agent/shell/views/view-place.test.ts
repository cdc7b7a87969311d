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
  const before = waiting.length;
  await vi.advanceTimersByTimeAsync(5_000);
  expect(waiting.length).toBeLessThan(before);
  stop();
});
