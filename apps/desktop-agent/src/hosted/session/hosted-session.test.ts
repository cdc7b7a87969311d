import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { getAIBrokerConfig } from '../broker-config.ts';
import { openTestClient, type TestClient } from '../open-test-client.ts';

const refreshes = ({ service }: TestClient) => service.requestsTo('/auth/v1/token').map(({ body }) => body);

test('a device enrols once, however many ask and however often it starts', async () => {
  const opened = await openTestClient();
  const { hostedSession: session, service, env, startProcess } = opened;
  expect(await session.getLocalIdentityHeaders()).toEqual({
    'x-orvanta-installation-id': await session.getOrCreateInstallationId(),
  });
  const [first, second] = await Promise.all([session.restoreBrokerAccess(), session.restoreBrokerAccess()]);
  expect(second).toBe(first);
  const { deviceId } = first as { deviceId: string };
  expect(await session.getLocalIdentityHeaders()).toEqual({ 'x-orvanta-device-id': deviceId });
  expect(env.ORVAN_AI_BROKER_TOKEN).toBeTruthy();
  expect(await session.restoreBrokerAccess()).toEqual({ connected: true, source: 'environment' });

  const restarted = startProcess();
  expect(await restarted.hostedSession.restoreBrokerAccess()).toMatchObject({ connected: true, deviceId });
  expect(service.requestsTo('/auth/v1/enroll')).toMatchObject([
    {
      body: {
        installationId: await session.getOrCreateInstallationId(),
        deviceInfo: { os: expect.any(String) },
      },
    },
  ]);
  expect(refreshes(opened)).toHaveLength(1);
});

test('a refresh whose reply got lost is asked for again as it was, also by the next process', async () => {
  const opened = await openTestClient();
  const { hostedSession: session, service, startProcess } = opened;
  await session.restoreBrokerAccess();
  service.interfere('/auth/v1/token', { lost: true });
  await expect(session.restoreBrokerAccess({ forceRefresh: true })).rejects.toMatchObject({
    authTransportPhase: 'fetch',
  });
  const restarted = startProcess();
  expect(await restarted.hostedSession.restoreBrokerAccess()).toMatchObject({ connected: true });
  const [lost, repeated] = refreshes(opened);
  expect(repeated).toEqual(lost);
  await restarted.hostedSession.restoreBrokerAccess({ forceRefresh: true });
  expect(idOf(refreshes(opened)[2])).not.toBe(idOf(lost));
});

test('an account whose credential could not be stored is stored later, not created again', async () => {
  const { hostedSession: session, service, host, env } = await openTestClient();
  const { answer } = host;
  host.answer = (request) =>
    request.operation === 'set'
      ? { ok: false, code: 'SECURE_STORAGE_FAILED', error: 'Full.', retryable: true }
      : answer(request);
  await expect(session.restoreBrokerAccess()).rejects.toMatchObject({
    code: 'SECURE_STORAGE_FAILED',
    hostedAccessStage: 'enrollment_persistence',
    automaticRetryAllowed: false,
    enrollmentHttpStatus: 200,
  });
  expect(env.ORVAN_AI_BROKER_TOKEN).toBeUndefined();
  host.answer = answer;
  expect(await session.restoreBrokerAccess()).toMatchObject({ connected: true });
  expect(service.requestsTo('/auth/v1/enroll')).toHaveLength(1);
});

test('no account is created when its credential could not be kept anyway', async () => {
  const { startProcess, service, root } = await openTestClient();
  await mkdir(join(root, 'data'));
  await writeFile(join(root, 'data/credentials.local.json'), '{"version":2}');
  const { hostedSession } = startProcess({ ORVAN_SECURE_CREDENTIAL_STORE: '' });
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  await expect(hostedSession.restoreBrokerAccess()).rejects.toMatchObject({
    hostedAccessStage: 'storage_preflight',
  });
  expect(service.requests).toEqual([]);
});

test('a service out of reach takes no access away that still holds', async () => {
  const opened = await openTestClient();
  const { hostedSession: session, service, clock, timers, root } = opened;
  await session.restoreBrokerAccess();
  expect(timers).toMatchObject([{ ms: 2_880_000 }]);
  clock.now += 2_880_000;
  service.interfere('/auth/v1/token', { reply: { status: 503 }, times: 3 });
  const retained = { connected: true, source: 'unexpired_session' };
  const both = await Promise.all([session.restoreBrokerAccess(), session.restoreBrokerAccess()]);
  expect(both).toEqual([retained, retained]);
  expect(timers).toMatchObject([{ ms: 2000 }]);
  expect(await session.restoreBrokerAccess()).toEqual({ connected: true, source: 'environment' });
  expect(refreshes(opened)).toHaveLength(1);

  timers[0]!.run();
  await vi.waitFor(() => expect(timers).toMatchObject([{ ms: 4000 }]));
  clock.now += 720_000;
  await expect(session.restoreBrokerAccess()).rejects.toMatchObject({ status: 503 });
  timers[0]!.run();
  await vi.waitFor(() => expect(timers).toMatchObject([{ ms: 2_880_000 }]));

  const log = await readFile(join(root, 'data/service-diagnostics.jsonl'), 'utf8');
  const lines = log.trimEnd().split('\n');
  expect(lines.map((line) => JSON.parse(line).stage)).toEqual(['proactive_refresh', 'scheduled_refresh']);
});

test('a revoked device stays out until its account is recovered', async () => {
  const { hostedSession: session, service, env, timers } = await openTestClient();
  await session.restoreBrokerAccess();
  service.revokeDevices();
  await expect(session.restoreBrokerAccess({ forceRefresh: true })).rejects.toMatchObject({
    code: 'AUTH_SESSION_REVOKED',
    status: 401,
  });
  expect(session.isRecoveryRequired()).toBe(true);
  expect(env.ORVAN_AI_BROKER_TOKEN).toBeUndefined();
  expect(timers).toEqual([]);

  await session.adoptSession(async () => service.enroll());
  expect(session.isRecoveryRequired()).toBe(false);
  expect(await session.restoreBrokerAccess()).toEqual({ connected: true, source: 'environment' });
});

test.each([false, true])(
  'a reset overtakes a refresh under way (credential deleted: %s)',
  async (deleteCredentials) => {
    const opened = await openTestClient();
    const { hostedSession: session, service, host, env, timers } = opened;
    await session.restoreBrokerAccess();
    const { promise: after, resolve: answer } = Promise.withResolvers<void>();
    service.interfere('/auth/v1/token', { after });
    const refreshing = session.restoreBrokerAccess({ forceRefresh: true });
    await vi.waitFor(() => expect(refreshes(opened)).toHaveLength(1));
    const guard = session.brokerSessionGuard();
    const reset = session.resetBrokerAccess({ deleteCredentials });
    expect(env.ORVAN_AI_BROKER_TOKEN).toBeUndefined();
    expect(guard).toThrow('Session reset in progress.');
    await expect(session.restoreBrokerAccess()).rejects.toMatchObject({ code: 'AUTH_SESSION_CHANGED' });
    answer();
    await expect(refreshing).rejects.toMatchObject({ code: 'AUTH_SESSION_CHANGED' });
    await reset;
    expect(guard).toThrow('Session changed during authentication.');
    expect([env.ORVAN_AI_BROKER_TOKEN, timers]).toEqual([undefined, []]);
    expect(host.secrets.has('orvan_broker')).toBe(!deleteCredentials);

    // A credential that was kept is the one that the interrupted refresh received, not the one it spent.
    expect(await session.restoreBrokerAccess()).toMatchObject({ connected: true });
    expect(service.requestsTo('/auth/v1/enroll')).toHaveLength(deleteCredentials ? 2 : 1);
  },
);

test('a token from elsewhere is used as it is, and without a service there is no access', async () => {
  const { startProcess, service } = await openTestClient();
  const developer = startProcess({ ORVAN_AI_BROKER_TOKEN: 'theirs' });
  expect(await developer.hostedSession.restoreBrokerAccess()).toEqual({
    connected: true,
    source: 'environment',
  });
  const { hostedSession: session } = startProcess({ ORVAN_AI_BROKER_URL: '' });
  expect(await session.restoreBrokerAccess()).toEqual({ connected: false, reason: 'broker_url_missing' });
  expect(service.requests).toEqual([]);
});

test('calls that are refused for their token restore access once and are sent again', async () => {
  const opened = await openTestClient();
  const { hostedSession: session, service, env } = opened;
  await session.restoreBrokerAccess();
  service.endAccess();
  const broker = getAIBrokerConfig(env);
  const url = `${broker.baseURL}/auth/v1/account`;
  const call = () => session.fetchBrokerRequest(broker, url);
  expect((await Promise.all([call(), call()])).map(({ status }) => status)).toEqual([200, 200]);
  expect(refreshes(opened)).toHaveLength(1);
  expect(service.requestsTo('/auth/v1/account')).toHaveLength(4);

  service.interfere('/auth/v1/account', { reply: { status: 401 }, times: 2 });
  expect((await call()).status).toBe(401);
  expect(env.ORVAN_AI_BROKER_TOKEN).toBeUndefined();
  expect(service.requestsTo('/auth/v1/account')).toHaveLength(6);
});

test('a call is not sent again when it may have arrived, when nobody wants it any more or when it is not ours', async () => {
  const { hostedSession: session, service, env } = await openTestClient();
  await session.restoreBrokerAccess();
  const broker = getAIBrokerConfig(env);
  const url = `${broker.baseURL}/auth/v1/account`;
  const calls = () => service.requestsTo('/auth/v1/account').length;

  service.interfere('/auth/v1/account', { lost: true });
  await expect(session.fetchBrokerRequest(broker, url)).rejects.toThrow('fetch failed');
  expect(calls()).toBe(1);

  service.endAccess();
  const { promise: after, resolve: answer } = Promise.withResolvers<void>();
  service.interfere('/auth/v1/token', { after });
  const patience = new AbortController();
  const refused = session.fetchBrokerRequest(broker, url, { signal: patience.signal });
  await vi.waitFor(() => expect(service.requestsTo('/auth/v1/token')).toHaveLength(1));
  patience.abort(new Error('Stopped by user'));
  answer();
  await expect(refused).rejects.toThrow('Stopped by user');
  expect(calls()).toBe(2);

  const elsewhere = { baseURL: 'http://127.0.0.1:1', token: 'old' };
  expect((await session.fetchBrokerRequest(elsewhere, url)).status).toBe(401);
  expect(env.ORVAN_AI_BROKER_TOKEN).toBeTruthy();
  service.endAccess();
  const once = { restoreAccess: false };
  expect((await session.fetchBrokerRequest(getAIBrokerConfig(env), url, {}, once)).status).toBe(401);
  expect(env.ORVAN_AI_BROKER_TOKEN).toBeUndefined();
  expect(calls()).toBe(4);
});

function idOf(body: unknown): string {
  return (body as { refreshRequestId: string }).refreshRequestId;
}
