import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import type { HostedAccess } from '../session/account-session.ts';
import { ensureHostedAccess, runHostedCapabilityWithAccessRecovery } from './ensure-hosted-access.ts';
import { hostedAccessFailure } from './hosted-access-failure.ts';
import { type HostedServicesParts, initializeHostedServices } from './hosted-services.ts';
import type { StepTimings } from './step-timings.ts';

const ACCESS: HostedAccess = { connected: true, source: 'environment' };
const NO_NETWORK = () => Promise.reject(new TypeError('fetch failed'));

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

test('whoever comes at once shares one attempt, step by step', async () => {
  const { services, steps } = await open({ autoRestore: true });
  const timings: StepTimings = [];
  const answers = [services.accessRestore, services.ensureAccess({ timings }), services.currentAccess()];
  expect(await Promise.all(answers)).toEqual([ACCESS, ACCESS, ACCESS]);
  expect(steps).toEqual(['consent', 'restore', 'configuration']);
  expect(timings).toEqual([{ name: 'Shared access wait', durationMs: expect.any(Number) }]);
  expect(await services.connected).toBe(ACCESS);
  await services.ensureAccess({ timings });
  expect(timings.slice(1).map(({ name }) => name)).toEqual([
    'Secure storage status',
    'Session restoration',
    'Configuration readiness',
  ]);
});

test('a network that fails is tried four times, longer and longer apart', async () => {
  const { services, attempts } = await open({ restoreAccess: NO_NETWORK });
  const access = services.ensureAccess();
  const attemptsAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return attempts.length;
  };
  expect([await attemptsAfter(999), await attemptsAfter(1)]).toEqual([1, 2]);
  expect([await attemptsAfter(2999), await attemptsAfter(1)]).toEqual([2, 3]);
  expect([await attemptsAfter(6999), await attemptsAfter(1)]).toEqual([3, 4]);
  expect(await access).toBeNull();
  expect(attempts).toEqual([1, 2, 3, 4]);
  await expect(ensureHostedAccess(services, { existingOnly: true })).rejects.toThrow('fetch failed');
});

test.each([
  ['too many attempts', { status: 429 }],
  ['a refusal', { status: 403 }],
  ['an enrolment', { status: 503, automaticRetryAllowed: false }],
])('%s is not repeated', async (_, fields) => {
  const error = Object.assign(new Error('No.'), fields);
  const { services, attempts } = await open({ restoreAccess: () => Promise.reject(error) });
  expect(await services.ensureAccess()).toBeNull();
  expect(attempts).toEqual([1]);
});

test('what only the user can mend waits for the user', async () => {
  const error = codedError('SECURE_STORAGE_DENIED', 'Denied.', { automaticRetryAllowed: false });
  const restoreAccess = vi.fn(async () => ACCESS).mockRejectedValueOnce(error);
  const { services, problems } = await open({ restoreAccess });
  await expect(ensureHostedAccess(services)).rejects.toBe(error);
  await expect(ensureHostedAccess(services)).rejects.toBe(error);
  expect(restoreAccess).toHaveBeenCalledOnce();
  expect(problems).toEqual([['hosted_access', error]]);
  expect(await ensureHostedAccess(services, { interactive: true })).toBe(ACCESS);
  expect(await ensureHostedAccess(services)).toBe(ACCESS);
});

test('consent given while an attempt fails for want of it starts another', async () => {
  let consent = false;
  const { promise: asked, resolve: answer } = Promise.withResolvers<void>();
  const accessAllowed = vi.fn(async () => {
    const given = consent;
    await asked;
    return given;
  });
  const prepareInteractiveAccess = async () => {
    consent = true;
    answer();
  };
  const { services, problems } = await open({ accessAllowed, prepareInteractiveAccess });
  const passive = services.ensureAccess();
  expect(await ensureHostedAccess(services, { interactive: true })).toBe(ACCESS);
  expect(await passive).toBeNull();
  expect(accessAllowed).toHaveBeenCalledTimes(2);
  expect(problems).toEqual([]);
});

test('access is of no use without a product policy, whether or not it could be refreshed', async () => {
  let policy = false;
  const { services, problems } = await open({ refreshConfig: NO_NETWORK, policyReady: () => policy });
  await expect(ensureHostedAccess(services)).rejects.toMatchObject({ code: 'PRODUCT_POLICY_UNAVAILABLE' });
  expect(problems.map(([problem]) => problem)).toEqual(['remote_configuration', 'hosted_access']);
  policy = true;
  expect(await ensureHostedAccess(services)).toBe(ACCESS);
});

test('without access the reason is told', async () => {
  const none: HostedAccess = { connected: false, reason: 'broker_url_missing' };
  const { services } = await open({ restoreAccess: async () => none });
  await expect(ensureHostedAccess(services, { existingOnly: true })).rejects.toMatchObject({
    code: 'ACCOUNT_ACCESS_PENDING',
    status: 409,
  });
  await expect(ensureHostedAccess(services)).rejects.toThrow(/'s hosted AI service is unavailable\.$/);
  expect(await services.currentAccess()).toBe(none);
});

test('a configuration that cannot be read holds nothing up', async () => {
  const { problems } = await open({ initializeConfig: NO_NETWORK });
  expect(problems).toMatchObject([['remote_configuration', { message: 'fetch failed' }]]);
});

test('a task is never begun again', async () => {
  const run = vi.fn().mockRejectedValue(Object.assign(new Error('Refused.'), { status: 401 }));
  await expect(runHostedCapabilityWithAccessRecovery(run, async () => ACCESS)).rejects.toThrow('Refused.');
  expect(run).toHaveBeenCalledOnce();
});

async function open(parts: Partial<HostedServicesParts> = {}) {
  const steps: string[] = [];
  const attempts: number[] = [];
  const problems: [string, unknown][] = [];
  const step =
    <Result>(name: string, result: Result) =>
    async () => {
      steps.push(name);
      return result;
    };
  const services = await initializeHostedServices({
    accessAllowed: step('consent', true),
    restoreAccess: step('restore', ACCESS),
    refreshConfig: step('configuration', null),
    async recordFailure(error, attempt) {
      attempts.push(attempt);
      return hostedAccessFailure(error);
    },
    onError: (...problem) => problems.push(problem),
    autoRestore: false,
    ...parts,
  });
  return { services, steps, attempts, problems };
}
