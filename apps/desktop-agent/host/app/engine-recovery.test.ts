import { expect, onTestFinished, test, vi } from 'vitest';

import { createEngineRecovery } from './engine-recovery.ts';

/** An engine whose starts fail as often as the test says. */
function open(options: { answers?: boolean[]; openWindow?: () => Promise<unknown> } = {}) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const { answers = [] } = options;
  const told: string[] = [];
  const state = { failures: 0 };
  const recover = createEngineRecovery({
    async startEngine() {
      if (state.failures-- > 0) throw new Error('It ended at once.');
    },
    openWindow: options.openWindow ?? (async () => void told.push('window')),
    quitting: () => false,
    async askToRetry() {
      told.push('asked');
      return answers.shift() ?? expect.unreachable();
    },
    giveUp: async () => void told.push('end'),
    now: () => 0,
  });
  return { recover, told, state };
}

test('brings the window back, and asks the person when the engine goes on dying or does not start', async () => {
  const { recover, told, state } = open({ answers: [true, false] });
  for (let death = 0; death < 4; death++) await recover();
  expect(told.splice(0)).toEqual(['window', 'window', 'window', 'asked', 'window']);
  state.failures = 9;
  await recover();
  expect([told, state.failures]).toEqual([['asked', 'end'], 6]);
});

test('an engine that dies while its window opens is replaced, too', async () => {
  let windows = 0;
  const { recover, told } = open({
    async openWindow() {
      windows += 1;
      if (windows === 1) await recover();
    },
  });
  await recover();
  expect([windows, told]).toEqual([2, []]);
});
