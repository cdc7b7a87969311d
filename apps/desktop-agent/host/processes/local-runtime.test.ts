import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { test as base, beforeAll, expect, vi } from 'vitest';

import { createRuntimeCalls, type RuntimeAnswer } from '../bridge/runtime-calls.ts';
import { createLocalRuntime, type RuntimeStart } from './local-runtime.ts';

beforeAll(() => {
  for (const method of ['debug', 'log', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockReturnValue();
});

/**
 * Creates a runtime that has yet to be started. The fates say what becomes of each child, in order; the last one is
 * that of all that follow.
 */
const test = base.extend('createRuntime', async ({ task: _ }, { onCleanup }) => {
  const dataFolder = await mkdtemp(join(tmpdir(), 'runtime-'));
  const stops: (() => Promise<void>)[] = [];
  onCleanup(async () => {
    await Promise.all(stops.map((stop) => stop()));
    await rm(dataFolder, { recursive: true, force: true });
  });

  return (fates: readonly string[], startupTimeoutMs = 60_000) => {
    const starts: RuntimeStart[] = [];
    const reported: string[] = [];
    const runtime = createLocalRuntime({
      entry: fileURLToPath(new URL('./fixtures/stub-runtime.ts', import.meta.url)),
      folder: dataFolder,
      dataFolder: join(dataFolder, 'runtime'),
      environment(start) {
        starts.push(start);
        const STUB = fates[Math.min(starts.length, fates.length) - 1];
        return { ...process.env, ORVAN_PORT: String(start.port), STUB };
      },
      startupTimeoutMs,
      quitting: () => false,
      diagnostics: {
        captureStartupFailure(error, phase, details) {
          reported.push(`${phase} ${details?.startupStage} ${details?.childExitCode}`);
          return error as Error;
        },
        captureLocalRuntimeFailure({ code, signal }) {
          reported.push(`exit ${code ?? signal}`);
          return { level: 'error', event: '' };
        },
      },
    });
    stops.push(runtime.stopServer);
    return { runtime, starts, reported, call: createCaller(runtime.link) };
  };
});

/** Calls a route of the runtime as the bridge does. */
function createCaller(link: ReturnType<typeof createLocalRuntime>['link']) {
  const calls = createRuntimeCalls(link);
  link.onMessage((message) => void calls.receive(message));
  link.onLost(calls.runtimeExited);
  let count = 0;
  return (url: string) =>
    new Promise<RuntimeAnswer | 'nobody there'>((settled) => {
      const call = { requestId: `${++count}`, method: 'GET', url, headers: {}, settled };
      if (!calls.start(call)) settled('nobody there');
    });
}

test.concurrent('a runtime that finds its port taken twice fails the start and says why', async ({
  createRuntime,
}) => {
  const { runtime, starts, reported } = createRuntime(['port taken']);
  await expect(runtime.startLocalServer()).rejects.toThrow(
    "Orvanta's local runtime exited during startup at forking (exit code 1). " +
      'The selected local port was already in use.',
  );
  expect(starts).toHaveLength(2);
  expect(reported).toEqual(['local_runtime forking 1']);
});

test.concurrent('a port taken once is no failure: the next start has another port and token', async ({
  createRuntime,
}) => {
  const { runtime, starts, reported } = createRuntime(['port taken', 'lives']);
  expect(await runtime.startLocalServer()).toBe(`http://127.0.0.1:${starts[1]!.port}`);
  await runtime.waitUntilReady();
  expect(runtime.localRuntimeStartupStage).toBe('local_profile');
  expect(starts[0]!.sessionToken).toMatch(/^[\w-]{43}$/);
  expect(starts[0]!.sessionToken).not.toBe(starts[1]!.sessionToken);
  expect(reported).toEqual([]);
});

test.concurrent('when a ready runtime dies, its open calls fail and the next ones reach its successor', async ({
  createRuntime,
}) => {
  const { runtime, starts, reported, call } = createRuntime(['lives']);
  expect(await call('/early')).toBe('nobody there');
  const crashed = new Promise<void>((resolve) => runtime.onCrash(resolve));
  await runtime.startLocalServer();
  await runtime.waitUntilReady();
  expect(await call('/hello')).toMatchObject({ status: 200, body: { bytes: new Uint8Array([1, 2]) } });

  const restarted = { error: 'The local runtime restarted before this request finished.' };
  expect(await Promise.all([call('/never'), call('/never'), call('/crash')])).toEqual(
    Array(3).fill(restarted),
  );
  expect(await call('/between')).toBe('nobody there');
  await crashed;
  expect(reported).toEqual(['exit SIGKILL']);

  expect(await runtime.startLocalServer()).not.toBe(`http://127.0.0.1:${starts[0]!.port}`);
  expect(await call('/hello')).toMatchObject({ status: 200 });
});

test.concurrent('a runtime that dies between listening and being ready is replaced once', async ({
  createRuntime,
}) => {
  const { runtime, reported } = createRuntime(['dies before ready', 'lives']);
  const first = await runtime.startLocalServer();
  await runtime.waitUntilReady();
  expect(runtime.appUrl).not.toBe(first);
  expect(reported).toEqual(['exit 7']);
});

test.concurrent('a runtime that dies before it is ready again and again ends the wait', async ({
  createRuntime,
}) => {
  const { runtime, starts } = createRuntime(['dies before ready']);
  await runtime.startLocalServer();
  await expect(runtime.waitUntilReady()).rejects.toThrow(
    'exited during startup at local_profile (exit code 7)',
  );
  expect(starts).toHaveLength(2);
});

test.concurrent('a runtime that ends in good order is not replaced', async ({ createRuntime }) => {
  const { runtime, starts, reported } = createRuntime(['ends before ready']);
  await runtime.startLocalServer();
  await expect(runtime.waitUntilReady()).rejects.toThrow('(exit code 0)');
  expect(starts).toHaveLength(1);
  expect(reported).toEqual([]);
});

test.concurrent('a runtime that never answers fails the start in time and is stopped with the host', async ({
  createRuntime,
}) => {
  const { runtime, starts } = createRuntime(['silent'], 100);
  await expect(runtime.startLocalServer()).rejects.toThrow("Orvanta's local runtime did not start in time.");
  expect(starts).toHaveLength(1);
  expect(runtime.link.connected).toBe(true);
  await runtime.stopServer();
  expect(runtime.link.connected).toBe(false);
});

test.concurrent('stopping ends every wait at once, and nothing is started after it', async ({
  createRuntime,
}) => {
  const { runtime, starts, reported } = createRuntime(['lives']);
  const lost = new Promise((resolve) => runtime.link.onLost(resolve));
  const url = await runtime.startLocalServer();
  const waiting = Promise.allSettled([runtime.waitUntilReady(), runtime.startLocalServer()]);
  await runtime.stopServer();
  expect(await waiting).toMatchObject(
    Array(2).fill({ reason: { message: 'The local runtime was stopped.' } }),
  );
  await lost;
  await expect(fetch(url)).rejects.toThrow();
  expect(starts).toHaveLength(1);
  expect(reported).toEqual([]);
});
