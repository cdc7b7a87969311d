import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';

import { codedError, errorCode } from '#shared/coded-error.ts';
import { fetchExecutionResponse } from './execution-fetch.ts';
import { type ExternalOperationOptions, runExternalOperation } from './external-operation.ts';
import { externalOperationKey } from './operation-key.ts';
import { reconcileExternalOperation } from './operation-record.ts';
import { currentExecution } from './scope.ts';
import { withExecutionWatchdog } from './watchdog.ts';

let rootDir: string;

beforeEach(async () => {
  rootDir = await mkdtemp(join(tmpdir(), 'journal-'));
});

afterEach(() => rm(rootDir, { recursive: true, force: true }));

const execute = <Result>(operation: () => Promise<Result>, privateSession = false) =>
  withExecutionWatchdog({ id: 'turn', rootDir, privateSession }, operation);

const write = (operation: () => unknown, options: ExternalOperationOptions<unknown> = {}) =>
  runExternalOperation({ effect: 'write', key: { to: 'a', text: 'b' }, ...options }, operation);

const codeOf = (outcome: Promise<unknown>) => outcome.then(() => 'ok', errorCode);
const UNKNOWN = 'EXECUTION_OUTCOME_UNKNOWN';

async function recordedStates() {
  const folder = join(rootDir, 'data', 'execution-outcomes');
  const names = await readdir(folder).catch(() => []);
  const texts = await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')));
  return texts.map((text) => JSON.parse(text).state);
}

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

describe('a write', () => {
  test('is sent once in an execution, however it is asked for again', async () => {
    let sent = 0;
    const send = async () => ++sent;
    await execute(async () => {
      const together = await Promise.all([codeOf(write(send)), codeOf(write(send))]);
      expect(together.sort()).toEqual([UNKNOWN, 'ok']);
      expect(await codeOf(write(send, { key: { text: 'b', to: 'a' } }))).toBe(UNKNOWN);
      expect(await codeOf(write(send, { key: 'another' }))).toBe('ok');
    });
    expect(sent).toBe(2);
    expect(await recordedStates()).toEqual(['acknowledged', 'acknowledged']);
  });

  test('whose reply is lost has an unknown outcome and is not sent again', async () => {
    const received: string[] = [];
    const url = await serve((request) => {
      received.push(request.method!);
      request.socket.destroy();
    });
    const post = () => fetchExecutionResponse(url, { method: 'POST', body: '{}' });
    await execute(async () => {
      await expect(post()).rejects.toMatchObject({ code: UNKNOWN, operationId: /^[0-9a-f]{64}$/ });
      expect(await codeOf(post())).toBe(UNKNOWN);
    });
    expect(received).toEqual(['POST']);
    expect(await recordedStates()).toEqual(['unknown']);
  });

  test('that was certainly refused may be tried again, and nobody is warned of it', async () => {
    let signedIn = false;
    const url = await serve((_, response) => response.writeHead(signedIn ? 201 : 401).end('answer'));
    const post = () => fetchExecutionResponse(url, { method: 'POST', body: '{}' });
    const refuse = () => Promise.reject(codedError('FORBIDDEN', 'no'));
    const confirmedRejection = (error: unknown) => errorCode(error) === 'FORBIDDEN';

    await execute(async () => {
      expect(await codeOf(write(refuse, { confirmedRejection }))).toBe('FORBIDDEN');
      expect((await post()).response.status).toBe(401);
      expect(currentExecution()!.mutationAttempted).toBe(false);
      expect(await recordedStates()).toEqual([]);

      signedIn = true;
      expect(await post()).toMatchObject({ response: { status: 201 }, text: 'answer' });
      expect(await codeOf(write(refuse, { confirmedRejection }))).toBe('FORBIDDEN');
      expect(currentExecution()!.mutationAttempted).toBe(true);
    });
    expect(await recordedStates()).toEqual(['acknowledged']);
  });

  test.each([
    ['manual', 'certainly did nothing', '', []],
    // It may have been done at the address that led there.
    ['follow', 'is uncertain if redirects were followed', UNKNOWN, ['unknown']],
  ] as const)('with no connection (%s) %s', async (redirect, _what, code, states) => {
    // Nobody listens there.
    const post = () =>
      fetchExecutionResponse('http://127.0.0.1:2/', { method: 'POST', body: '{}', redirect });
    expect(await codeOf(execute(post))).toBe(code);
    expect(await recordedStates()).toEqual(states);
  });

  test('stopped before it was sent leaves no trace', async () => {
    const stop = new AbortController();
    const stopped = codedError('REQUEST_CANCELLED', 'stop');
    await execute(async () => {
      const outcome = codeOf(write(() => expect.unreachable(), { signal: stop.signal }));
      stop.abort(stopped);
      expect(await outcome).toBe('REQUEST_CANCELLED');
      expect(await codeOf(write(() => expect.unreachable(), { signal: stop.signal }))).toBe(
        'REQUEST_CANCELLED',
      );
      expect(currentExecution()!.mutationAttempted).toBe(false);
      expect(await codeOf(write(() => 'sent'))).toBe('ok');
    });
  });

  test('of a private window is watched but not written down', async () => {
    const lost = () => Promise.reject(new Error('lost'));
    await expect(execute(() => write(lost), true)).rejects.toMatchObject({ code: UNKNOWN });
    expect(await recordedStates()).toEqual([]);
  });

  test('can be marked as found again, but only from inside an execution', async () => {
    const operationId = externalOperationKey(['turn', 'key']);
    await reconcileExternalOperation(rootDir, operationId);
    expect(await recordedStates()).toEqual([]);
    await execute(async () => {
      await write(() => 'sent', { key: 'key' });
      await reconcileExternalOperation(rootDir, operationId.slice(1));
      await reconcileExternalOperation(rootDir, operationId);
      expect(await codeOf(write(() => expect.unreachable(), { key: 'key' }))).toBe(UNKNOWN);
    });
    expect(await recordedStates()).toEqual(['reconciled']);
  });
});

test('time runs out only without progress, and later reports do no harm', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const rest = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const patient = runExternalOperation({ timeoutMs: 40 }, async (_, progress) => {
    for (let step = 0; step < 5; step++) {
      await rest(15);
      progress();
    }
    return 'done';
  });
  await vi.advanceTimersByTimeAsync(100);
  expect(await patient).toBe('done');

  const { promise: reportedLate, resolve } = Promise.withResolvers<boolean>();
  const outcome = runExternalOperation({ timeoutMs: 5 }, async (signal, progress) => {
    await rest(15);
    progress();
    resolve(signal.aborted);
  });
  const refused = expect(outcome).rejects.toMatchObject({ code: 'EXTERNAL_OPERATION_TIMEOUT' });
  await vi.advanceTimersByTimeAsync(20);
  await refused;
  expect(await reportedLate).toBe(true);
});

test('a body above the limit is refused while it is still arriving', async () => {
  const url = await serve((_, response) => {
    response.write('é'.repeat(600));
    setImmediate(() => response.end('é'.repeat(424)));
  });
  const read = (maxBytes: number) => fetchExecutionResponse(url, {}, { maxBytes });
  expect((await read(2048)).text).toBe('é'.repeat(1024));
  await expect(read(2047)).rejects.toThrow('The external response is too large.');
});
