import { expect, test, vi } from 'vitest';

import type { CastState } from '#shared/casting/contract.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import { type CastOutput, createCastController } from './cast-controller.ts';
import { type CastRecording, createCastRecorder } from './recorder.ts';

const device = { id: 'tv', name: 'Kitchen TV' };
const view = { state: { closed: false } } as PageView;

/** A recorder and a receiver that the test moves by hand. */
function openController() {
  const recordings: (CastRecording & { fail(problem?: string): void })[] = [];
  const connections: PromiseWithResolvers<CastOutput>[] = [];
  const states: CastState[] = [];
  const told: string[] = [];
  const controller = createCastController({
    displayCapture: { sources: async () => [{ id: 'window:1', name: '' }] },
    resolveTab: () => ({ view, title: ' News ' }),
    getWindow: () => ({}) as ShellWindow,
    async openRecording() {
      let hear = (_problem: string | undefined) => {};
      const recording = {
        isClosed: false,
        onChunk: () => () => {},
        onClosed(listener: typeof hear) {
          hear = listener;
        },
        close: vi.fn(),
        fail: (problem?: string) => hear(problem),
      };
      recordings.push(recording);
      return recording;
    },
    connectDevice() {
      const connection = Promise.withResolvers<CastOutput>();
      connections.push(connection);
      return connection.promise;
    },
    onEnded: (reason) => void told.push(reason),
  });
  controller.subscribe((state) => void states.push(state));
  const connected = (count: number) => vi.waitFor(() => expect(connections).toHaveLength(count));
  return { controller, recordings, connections, states, told, connected };
}

test('of two casts only the later one runs, and a stop while it connects is no failure', async () => {
  const { controller, recordings, connections, connected } = openController();
  const first = controller.start({ kind: 'tab', device });
  await connected(1);
  const second = controller.start({ kind: 'window', sourceId: 'window:1', device });
  await connected(2);
  connections[0]?.reject(new Error('Connection to the device was lost.'));
  expect(await first).toMatchObject({ ok: false, cancelled: true });
  expect(recordings[0]?.close).toHaveBeenCalled();
  expect(controller.getState()).toMatchObject({ kind: 'window', label: 'Shared screen', connecting: true });

  controller.stop();
  const stop = vi.fn();
  connections[1]?.resolve({ stop, onEnded() {} });
  expect(await second).toMatchObject({ ok: false, cancelled: true });
  expect(stop).toHaveBeenCalled();
  expect(controller.getState()).toEqual({ casting: false });
  expect(await controller.start({ kind: 'window', sourceId: 'window:2', device })).toEqual({
    ok: false,
    error: 'That screen or window is no longer available.',
  });
});

test('a running cast whose recording breaks ends, and the person hears why', async () => {
  const { controller, recordings, connections, told, states, connected } = openController();
  const started = controller.start({ kind: 'tab', device });
  await connected(1);
  connections[0]?.resolve({ stop() {}, onEnded() {} });
  expect(await started).toMatchObject({ ok: true, state: { label: 'News', device: 'Kitchen TV' } });
  recordings[0]?.fail('Broken.');
  expect(told).toEqual(['Broken.']);
  expect(states.at(-1)).toEqual({ casting: false });
});

test('a recording that loses one slice is over: the receiver could play none of the rest', async () => {
  const page = {
    on: () => () => {},
    load: async () => {},
    call: async () => {},
    evaluate: async () => {},
    guardNavigation: () => () => {},
    close: vi.fn(async () => {}),
  };
  const handlers = new Map<string, (sender: object, chunk: unknown) => unknown>();
  const register = (channel: string, _policy: unknown, handler: never) => void handlers.set(channel, handler);
  const open = createCastRecorder({
    views: { create: async () => page as never },
    displayCapture: { watch: async () => ({ next: () => new Promise(() => {}), end() {} }) },
    ipc: { handle: register, on: register, sync: register },
  });
  const recording = await open(view, {} as ShellWindow);
  const take = (mebibytes: number) =>
    handlers.get('orvan-cast:chunk')?.({ view: page }, new Uint8Array(mebibytes * 1024 * 1024));
  const problems: unknown[] = [];
  recording.onClosed((problem) => void problems.push(problem));
  take(8);
  take(8);
  expect(problems).toEqual([]);
  take(1);
  expect(problems).toEqual([expect.stringContaining('interrupted')]);
  expect(page.close).toHaveBeenCalled();
});
