import { beforeEach, expect, test, vi } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import type { LocalRuntime } from './local-runtime.ts';
import { createRuntimeRestart, type RuntimeRestart } from './restart-local-server.ts';

const window = { state: { closed: false } } as ShellWindow;
let done: string[];
let crash: () => void;
let restart: RuntimeRestart;
let quitting: boolean;
/** Stands for whatever happens while the step of that name is under way. */
let during: Record<string, () => unknown>;

beforeEach(() => {
  done = [];
  quitting = false;
  during = {};
  const step = (name: string) => async () => {
    done.push(name);
    await during[name]?.();
  };
  const runtime: Partial<LocalRuntime> = {
    startLocalServer: async () => `${await step('start')()}`,
    waitUntilReady: step('ready'),
    onCrash: (listener) => {
      crash = listener;
    },
  };
  restart = createRuntimeRestart({
    runtime: runtime as LocalRuntime,
    fill: (_, { passive = false } = {}) => step(passive ? 'passive UI' : 'UI')(),
    currentWindow: () => window,
    showError: async (title, message) => void done.push(`${title}: ${message}`),
    quitting: () => quitting,
  });
});

const whole = ['passive UI', 'start', 'ready', 'UI'];

test('the UI waits, inert, for another runtime', async () => {
  crash();
  await vi.waitFor(() => expect(done).toEqual(whole));
});

test('a runtime that dies while the UI is loaded onto it is replaced in turn', async () => {
  during.UI = () => {
    if (done.length === whole.length) crash();
  };
  crash();
  await vi.waitFor(() => expect(done).toEqual([...whole, ...whole]));
});

test('a page that dies while it is loaded is loaded again, and is no failure of the runtime', async () => {
  const die = () => Promise.reject(new Error('ERR_ABORTED'));
  during['passive UI'] = die;
  during.UI = () => (done.length === whole.length ? die() : undefined);
  crash();
  await vi.waitFor(() => expect(done).toEqual([...whole, 'UI']));
  expect(restart.failure).toBeUndefined();

  await new Promise(setImmediate);
  done = [];
  during.UI = die;
  crash();
  await vi.waitFor(() => expect(done).toEqual([...whole, 'UI', 'Orvanta could not recover: ERR_ABORTED']));
  expect(restart.failure).toBeUndefined();
});

test('a failure is told, and the next runtime that dies is replaced again', async () => {
  during.ready = () => Promise.reject(new Error('No port.'));
  crash();
  await vi.waitFor(() => expect(done.at(-1)).toBe('Orvanta could not recover: No port.'));
  expect(restart.failure).toBe('No port.');
  during = {};
  done = [];
  crash();
  await vi.waitFor(() => expect(done).toEqual(whole));
  expect(restart.failure).toBeUndefined();
});

test('one that goes on dying is left to the person, who may try again', async () => {
  for (let death = 0; death < 3; death++) {
    done = [];
    crash();
    await vi.waitFor(() => expect(done).toEqual(whole));
    await new Promise(setImmediate);
  }
  done = [];
  crash();
  await vi.waitFor(() => expect(restart.failure).toContain('again and again'));
  expect(done).toEqual(['passive UI', expect.stringContaining('could not recover')]);
  done = [];
  await restart.restartLocalServer();
  expect(done).toEqual(whole);
});

test('whoever quits meanwhile is told nothing', async () => {
  const ended = Promise.withResolvers<void>();
  during.ready = () => {
    quitting = true;
    setImmediate(ended.resolve);
    throw new Error('The local runtime was stopped.');
  };
  crash();
  await ended.promise;
  crash();
  expect(done).toEqual(['passive UI', 'start', 'ready']);
});
