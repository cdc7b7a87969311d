/*
 * Plays out deaths and recoveries of the local runtime with stubs that write their step names to
 * `done`, so the tests can compare whole sequences. After noting its name, a step runs the hook of
 * that name in `during`, which may wait, fail or crash the runtime again. The stubs read `open`,
 * `quitting` and `during` when called, so a test can change them midway. `beforeEach` builds a new
 * restart, so no count of deaths carries over.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { LocalRuntime } from './local-runtime.ts';
import { createRuntimeRestart, type RuntimeRestart } from './restart-local-server.ts';
import type { RuntimeLink } from './runtime-link.ts';

const [front, behind] = [{ state: { closed: false } }, { state: { closed: false } }] as ShellWindow[];
let done: string[];
let crash: () => void;
let restart: RuntimeRestart;
let open: readonly ShellWindow[];
let quitting: boolean;
/** Stands for whatever happens while the step of that name is under way. */
let during: Record<string, () => unknown>;

beforeEach(() => {
  done = [];
  quitting = false;
  open = [front!];
  during = {};
  // The name is pushed before the hook runs, so a hook that looks at `done` finds its own step
  // there.
  const step = (name: string) => async () => {
    done.push(name);
    await during[name]?.();
  };
  const runtime: Partial<LocalRuntime> = {
    startLocalServer: async () => `${await step('start')()}`,
    waitUntilReady: step('ready'),
    // Keeps the listener, so that calling `crash()` stands for the death of the runtime.
    onCrash: (listener) => {
      crash = listener;
    },
    link: {
      // Messages share the log with the other steps: those ending in `renderer-ready` appear as
      // `welcome`, the rest under their own type. The hook is not awaited, as `send` answers at
      // once.
      send({ type }) {
        void step(type.endsWith('renderer-ready') ? 'welcome' : type)();
        return true;
      },
    } as RuntimeLink,
  };
  restart = createRuntimeRestart({
    runtime: runtime as LocalRuntime,
    fill: (_, { passive = false } = {}) => step(passive ? 'passive UI' : 'UI')(),
    windows: () => open,
    onBack: () => void done.push('back'),
    readStatus: async () =>
      ({ state: 'recoverable_error', message: 'The disk is full.' }) as RuntimeStartupSnapshot,
    // `push` returns the new length, so this is true and the notice counts as shown.
    tellPerson: (notice) => done.push(notice) > 0,
    showError: async (title, message) => void done.push(`${title}: ${message}`),
    quitting: () => quitting,
  });
});

/**
 * Holds no `UI` step: after a recovery without a failure the page is not loaded again.
 */
const whole = ['start', 'ready', 'welcome', 'back'];
const tryAgain = 'passive UI';

test('another runtime takes the place of one that died, and the UI stays', async () => {
  crash();
  // The promise is there as soon as the crash is reported, without waiting a turn.
  expect(restart.absence).toBeInstanceOf(Promise);
  await restart.absence;
  expect(done).toEqual(whole);
  expect(restart.absence).toBeUndefined();
});

test('a runtime that dies as soon as it is ready is replaced in turn', async () => {
  // Two steps in `done` mean the first `ready`; the second comes at four, so the runtime dies just
  // once more.
  during.ready = () => {
    if (done.length === 2) crash();
  };
  crash();
  await restart.absence;
  // Two deaths, but one `welcome` and one `back`: the first replacement was never announced.
  expect(done).toEqual(['start', 'ready', ...whole]);
});

test('a runtime that a full disk keeps from its work tries again until there is room, and the person knows', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const retry = 'orvan-runtime:retry';
  const room = Promise.withResolvers<void>();
  during.ready = () => room.promise;
  // The second retry finds two entries, its own included, and makes room, which releases the
  // pending `ready`.
  during[retry] = () => done.filter((step) => step === retry).length === 2 && room.resolve();
  crash();
  await vi.advanceTimersByTimeAsync(60_000);
  const told = expect.stringContaining('The disk is full.');
  // The person is told once, though the retry is sent twice.
  expect(done).toEqual(['start', 'ready', told, retry, retry, 'welcome', 'back']);
});

test('a failure is told, and who tries again gets the UI back', async () => {
  during.ready = () => Promise.reject(new Error('No port.'));
  // The passive page fails to load as well, yet `failure` must still name the first cause, `No
  // port.`
  during[tryAgain] = () => Promise.reject(new Error('ERR_ABORTED'));
  crash();
  await restart.absence;
  expect(done).toEqual(['start', 'ready', 'Orvanta could not recover: No port.', tryAgain]);
  expect(restart.failure).toBe('No port.');

  during = {};
  done = [];
  await restart.restartLocalServer();
  // The passive page has taken the place of the UI, so this time the UI is loaded, before the
  // `welcome`.
  expect(done).toEqual(['start', 'ready', 'UI', 'welcome', 'back']);
  expect(restart.failure).toBeUndefined();

  done = [];
  crash();
  await restart.absence;
  // After a recovery by hand, the next death is again handled without the person.
  expect(done).toEqual(whole);
});

test('one that goes on dying is left to the person, who may try again in any window and gets all of them back', async () => {
  open = [front!, behind!];
  // Three deaths are each followed by a full recovery; the fourth, below, starts nothing.
  for (let death = 0; death < 3; death++) {
    done = [];
    crash();
    await restart.absence;
    expect(done).toEqual(whole);
  }
  done = [];
  crash();
  await restart.absence;
  expect(restart.failure).toContain('again and again');
  // `tryAgain` appears twice because two windows are open.
  expect(done).toEqual([expect.stringContaining('could not recover'), tryAgain, tryAgain]);
  done = [];
  await restart.restartLocalServer();
  expect(done).toEqual(['start', 'ready', 'UI', 'UI', 'welcome', 'back']);
});

test('whoever quits meanwhile is told nothing', async () => {
  during.ready = () => {
    // Set before the error is thrown, so the failure is met while already quitting and no message
    // or passive page follows.
    quitting = true;
    throw new Error('The local runtime was stopped.');
  };
  crash();
  await restart.absence;
  // A further crash while quitting must not add a step either.
  crash();
  expect(done).toEqual(['start', 'ready']);
});
