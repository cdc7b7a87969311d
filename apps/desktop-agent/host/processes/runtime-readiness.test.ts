import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import { describeRuntimeStatus, waitForRuntimeReady } from './runtime-readiness.ts';
import { waitForLocalServer } from './wait-for-local-server.ts';

let server: Server;
let url: string;
/** What the server answers to each request in turn, and the last one from then on. */
let answers: { status?: number; headers?: Record<string, string>; body?: string }[];

beforeEach(async () => {
  answers = [{}];
  server = createServer((_, response) => {
    const { status = 200, headers, body } = answers.length > 1 ? answers.shift()! : answers[0]!;
    response.writeHead(status, headers).end(body);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterEach(() => {
  server.close();
  // A request that was given up may still lie there, and would take an answer from the next test.
  server.closeAllConnections();
});

test('only a good answer of the health route counts', async () => {
  answers = [{ status: 503 }, { status: 302, headers: { location: '/elsewhere' } }, { status: 204 }];
  await waitForLocalServer(url, { retryDelayMs: 1 });
  expect(answers).toEqual([{ status: 204 }]);
});

test('a server that is never well fails the wait in time', async () => {
  answers = [{ status: 503 }];
  const wait = waitForLocalServer(url, { timeoutMs: 60, retryDelayMs: 10 });
  await expect(wait).rejects.toThrow('The local server did not start in time.');
});

const starting: RuntimeStartupSnapshot = {
  ok: false,
  state: 'starting',
  stage: 'local_profile',
  retryable: true,
  message: 'Opening the local profile',
};
const ready = { ...starting, ok: true, state: 'ready' } as const;

test('waits through every state and every silence, and tells each change once', async () => {
  const failed = { ...starting, state: 'recoverable_error' } as const;
  const unreadable = new Error('connect ECONNREFUSED');
  const readStatus = vi.fn(async () => ready as RuntimeStartupSnapshot);
  readStatus.mockRejectedValueOnce(unreadable).mockRejectedValueOnce(unreadable);
  for (const status of [starting, starting, failed, failed]) readStatus.mockResolvedValueOnce(status);
  const told: RuntimeStartupSnapshot[] = [];

  const status = await waitForRuntimeReady({
    readStatus,
    wait: async () => {},
    onStatus: (change) => told.push(change),
    signal: new AbortController().signal,
  });
  expect(status).toBe(ready);
  const silent = { state: 'starting', code: 'RUNTIME_STATUS_UNAVAILABLE', message: unreadable.message };
  expect(told).toMatchObject([silent, starting, failed, ready]);
});

test('a page hears how far the start is, whoever can tell', async () => {
  expect(await describeRuntimeStatus(undefined, 'forking')).toEqual({
    ok: false,
    state: 'starting',
    stage: 'forking',
    retryable: true,
    message: 'Starting the local runtime',
  });
  answers = [{ status: 503, body: JSON.stringify(starting) }, { body: 'no JSON' }];
  expect(await describeRuntimeStatus(url, 'forking')).toEqual(starting);
  expect(await describeRuntimeStatus(url, 'forking')).toMatchObject({
    state: 'recoverable_error',
    stage: 'status_probe',
    code: 'RUNTIME_STATUS_UNAVAILABLE',
  });
});
