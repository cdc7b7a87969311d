import { expect, onTestFinished, test, vi } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import { createEngineRecovery } from './engine-recovery.ts';

/** An engine whose starts fail as often as the test says. */
function open(options: { answers?: boolean[]; openWindow?: () => Promise<unknown> } = {}) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const { answers = [] } = options;
  const told: string[] = [];
  const state = { failures: 0, failure: new Error('It ended at once.'), question: '' };
  const recover = createEngineRecovery({
    async startEngine() {
      if (state.failures-- > 0) throw state.failure;
    },
    openWindow: options.openWindow ?? (async () => void told.push('window')),
    quitting: () => false,
    async askToRetry(_, message) {
      state.question = message;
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

test('names the full disk on which no engine starts', async () => {
  const { recover, state } = open({ answers: [false] });
  Object.assign(state, { failures: 9, failure: codedError('ENOSPC', 'write') });
  await recover();
  expect(state.question).toContain('no space left');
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
