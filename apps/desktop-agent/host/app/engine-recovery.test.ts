import { expect, test, vi } from 'vitest';

import { createEngineRecovery } from './engine-recovery.ts';

test('starts the engine again once, and gives up on one that goes on dying', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const told: string[] = [];
  let time = 0;
  let quitting = false;
  const recover = createEngineRecovery({
    startEngine: async () => void told.push('engine'),
    openWindow: async () => void told.push('window'),
    quitting: () => quitting,
    giveUp: async (title) => void told.push(title),
    now: () => time,
  });
  await recover();
  time += 61_000;
  await recover();
  expect(told.splice(0)).toEqual(['engine', 'window', 'engine', 'window']);
  time += 1_000;
  await recover();
  expect(told.splice(0)).toEqual(['Orvanta could not recover']);
  quitting = true;
  await recover();
  expect(told).toEqual([]);
  vi.restoreAllMocks();
});
