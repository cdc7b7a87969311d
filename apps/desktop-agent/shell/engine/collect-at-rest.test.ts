import { afterEach, expect, test, vi } from 'vitest';

import { collectAtRest } from './collect-at-rest.ts';
import type { EngineSession } from './connection.ts';

const MB = 1024 * 1024;

afterEach(() => void vi.useRealTimers());

test('garbage is collected once after much work, and not while the page works', async () => {
  vi.useFakeTimers();
  let used = 8 * MB;
  let collections = 0;
  const page = {
    closed: false,
    send: async (method: string) => {
      if (method !== 'HeapProfiler.collectGarbage') return { usedSize: used };
      collections++;
      used = 5 * MB;
      return {};
    },
  };
  const rest = () => vi.advanceTimersByTimeAsync(60_000);

  collectAtRest(page as Pick<EngineSession, 'send' | 'closed'>);
  for (let step = 0; step < 10; step++) {
    used += MB;
    await vi.advanceTimersByTimeAsync(5_000);
  }
  expect(collections).toBe(0);
  await rest();
  expect(collections).toBe(1);

  used += MB;
  await rest();
  expect(collections).toBe(1);
  used += 8 * MB;
  await rest();
  expect(collections).toBe(2);

  page.closed = true;
  await rest();
  expect(vi.getTimerCount()).toBe(0);
});
