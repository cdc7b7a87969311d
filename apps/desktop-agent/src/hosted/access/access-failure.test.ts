import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import { createEnrollmentDiagnostics } from './enrollment-diagnostics.ts';
import { hostedAccessFailure } from './hosted-access-failure.ts';
import { resolveHostedCacheIdentity } from './hosted-cache-identity.ts';
import { createAccessFailureRecorder } from './record-access-failure.ts';

const failed = (fields: object) => Object.assign(new Error('secret words'), fields);

test.each([
  [failed({ statusCode: '401' }), 'AUTH_SESSION_REVOKED', 401, false],
  [failed({ status: 403 }), 'AUTH_ACCESS_DENIED', 403, false],
  [failed({ status: 404 }), 'AUTH_NETWORK_UNAVAILABLE', 404, true],
  [failed({ status: 429, automaticRetryAllowed: false }), 'AUTH_RATE_LIMITED', 429, false],
  [failed({ status: 502 }), 'AUTH_SERVICE_UNAVAILABLE', 502, true],
  [failed({ status: 500, code: 'AUTH_RECOVERY_INVALID' }), 'AUTH_RECOVERY_INVALID', 500, false],
  [failed({ cause: { code: 'UND_ERR_HEADERS_TIMEOUT' } }), 'AUTH_TIMEOUT', 0, true],
  [new DOMException('late', 'TimeoutError'), 'AUTH_TIMEOUT', 0, true],
  [failed({ code: 'SECURE_STORAGE_TIMEOUT' }), 'SECURE_STORAGE_UNAVAILABLE', 0, false],
  [failed({ code: 'SECURE_STORAGE_STARTING' }), 'SECURE_STORAGE_UNAVAILABLE', 0, false],
  [failed({ code: 'toString' }), 'AUTH_NETWORK_UNAVAILABLE', 0, true],
  [undefined, 'AUTH_NETWORK_UNAVAILABLE', 0, true],
])('%s is told as %s', (error, code, status, retryable) => {
  const failure = hostedAccessFailure(error);
  expect(failure).toMatchObject({ code, status, retryable, authRequired: code === 'AUTH_SESSION_REVOKED' });
  expect(failure.message).toMatch(/^[^.]+\..* Support reference: [\w-]{36}$/);
  expect(failure.message).not.toContain('secret words');
});

test('a disk that refuses is told in the words of the host', () => {
  const full = 'There is no space left on the disk. Free some, then try again.';
  const failure = hostedAccessFailure(codedError('SECURE_STORAGE_DISK', full));
  expect(failure).toMatchObject({ retryable: true, message: expect.stringMatching(`^${full} Support`) });
});

test('a recorded failure keeps its reference and leaves one line without its words', async () => {
  const { root, record, readLog } = await openDiagnostics({});
  const error = failed({ requestId: 'x'.repeat(101), hostedAccessStage: 'storage_preflight' });
  const { reference } = await record(root, error, { stage: 'restore', attempt: 2 });
  expect(hostedAccessFailure(error).reference).toBe(reference);
  const named = { requestId: 'r-1', secureStorageRecoveryAction: 'retry' };
  expect(await record(root, failed(named))).toMatchObject({
    reference: 'r-1',
    secureStorageRecoveryAction: 'retry',
  });
  expect(await readLog()).toEqual([
    {
      timestamp: expect.any(String),
      event: 'hosted_access_failed',
      code: 'AUTH_NETWORK_UNAVAILABLE',
      status: 0,
      retryable: true,
      reference,
      stage: 'storage_preflight',
      attempt: 2,
    },
    expect.objectContaining({ reference: 'r-1', stage: 'hosted_access', attempt: 1 }),
  ]);
  expect(await record('/dev/null', 'no error at all')).toMatchObject({ code: 'AUTH_NETWORK_UNAVAILABLE' });
});

test('a release that asks for it gets one full report of each failure, and keeps the first', async () => {
  const print = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => print.mockRestore());
  const { root, record, diagnostics, readLog } = await openDiagnostics({ ORVAN_ENROLLMENT_DEBUG: '1' });
  const first = codedError('AUTH_TIMEOUT', 'Bearer abcdef at https://a.example/x?code=1');
  await record(root, first, { stage: 'restore' });
  await record(root, first, { stage: 'restore' });
  await record(root, failed({}));
  const report = diagnostics.firstEnrollmentDebug();
  expect(report).toMatchObject({
    stage: 'restore',
    error: { message: 'Bearer [redacted] at https://a.example/x' },
  });
  expect(JSON.parse(await readFile(join(root, 'data/enrollment-debug-first.json'), 'utf8'))).toEqual(report);
  expect((await readLog()).filter(({ event }) => event === 'enrollment_debug')).toHaveLength(2);
  expect(print).toHaveBeenCalledTimes(2);
});

test('what is kept for one account is not found by another', async () => {
  const identity = (headers: Record<string, string>, token = 't') =>
    resolveHostedCacheIdentity({ getLocalIdentityHeaders: async () => headers }, 'https://a.example', token);
  const device = { 'x-orvanta-device-id': 'd' };
  const { binding, headers } = await identity(device);
  expect([binding, headers]).toEqual([expect.stringMatching(/^[\da-f]{64}$/), device]);
  const others = [await identity(device, 'u'), await identity({ 'x-orvanta-installation-id': 'd' })];
  expect(new Set([binding, ...others.map((other) => other.binding)]).size).toBe(3);
  expect(await identity(device, '')).toEqual({ binding: null, headers: {} });
});

async function openDiagnostics(env: NodeJS.ProcessEnv) {
  const root = await mkdtemp(join(tmpdir(), 'access-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const diagnostics = createEnrollmentDiagnostics(root, env);
  const readLog = async () => {
    const text = await readFile(join(root, 'data/service-diagnostics.jsonl'), 'utf8');
    return text
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line));
  };
  return { root, diagnostics, record: createAccessFailureRecorder(diagnostics), readLog };
}
