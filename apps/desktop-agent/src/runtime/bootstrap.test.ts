import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { localProfileRoot } from '#common/local-profile.ts';
import { createFakeHostedServices } from '../hosted/access/fake-hosted-services.ts';
import { createBootstrap } from './bootstrap.ts';
import { createFakeHost } from './fake-host.ts';
import { createHostLink } from './host-link.ts';
import { createHostRequests } from './host-requests.ts';
import { createRuntimeStartupLifecycle } from './startup.ts';

let dataRoot: string;

beforeEach(async () => {
  // Files and the event loop go on as they are; only the waits for the host are cut short.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  dataRoot = await mkdtemp(join(tmpdir(), 'bootstrap-'));
});

afterEach(async () => {
  vi.useRealTimers();
  await rm(dataRoot, { recursive: true });
});

test('a host that never answers leaves a start that can be tried again', async () => {
  const { startup, activations, answer, openServices } = createStartup();
  const first = startup.start();
  await vi.waitFor(() => expect(activations()).toHaveLength(1));
  expect(startup.snapshot()).toMatchObject({ state: 'starting', stage: 'profile_activation' });
  vi.advanceTimersByTime(10_000);
  expect(await first).toMatchObject({
    state: 'recoverable_error',
    stage: 'profile_activation',
    retryable: true,
    code: 'RUNTIME_BOOTSTRAP_FAILED',
    message: 'The desktop account profile did not activate in time.',
  });

  const second = startup.retry();
  expect(startup.snapshot().message).toBe('Retrying secure startup');
  await vi.waitFor(() => expect(activations()).toHaveLength(2));
  answer(0);
  answer(1);
  expect(await second).toMatchObject({ ok: true, state: 'ready', code: null });
  expect(await startup.ready).toBe(startup.snapshot());

  const { profileId } = activations()[1]!;
  expect(openServices).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ profileId, rootDir: localProfileRoot(dataRoot, profileId) }),
  );
});

test('another attempt goes on with the step that failed', async () => {
  const { startup, activations, answer, createHostedServices, openServices } = createStartup();
  openServices.mockImplementationOnce(() => {
    throw Object.assign(new Error('Disk full.'), { code: 'ENOSPC' });
  });
  const first = startup.start();
  await vi.waitFor(() => answer(0));
  expect(await first).toMatchObject({ state: 'recoverable_error', stage: 'hosted_services', code: 'ENOSPC' });
  expect(await startup.retry()).toMatchObject({ state: 'ready' });
  expect(activations()).toHaveLength(1);
  expect(createHostedServices).toHaveBeenCalledOnce();
});

test('a refusal ends the attempt with the words of the host', async () => {
  const { startup, answer } = createStartup();
  const attempt = startup.start();
  await vi.waitFor(() => answer(0, 'The profile is in use.'));
  expect(await attempt).toMatchObject({ state: 'recoverable_error', message: 'The profile is in use.' });
});

function createStartup() {
  const fake = createFakeHost();
  const host = createHostLink(fake.channel);
  const createHostedServices = vi.fn(async () => createFakeHostedServices());
  const openServices = vi.fn();
  const startup = createRuntimeStartupLifecycle({
    bootstrap: createBootstrap(
      { baseRootDir: dataRoot, embedded: true, host, hostRequests: createHostRequests(host, true) },
      { createHostedServices, openServices },
    ),
  });
  const activations = () => fake.of('orvan-profile:activate');
  const answer = (index: number, error?: string) => {
    const { requestId, profileId } = activations()[index]!;
    const result = error ? ({ ok: false, error } as const) : ({ ok: true, profileId } as const);
    fake.say({ type: 'orvan-profile:activate-result', requestId, ...result });
  };
  return { startup, activations, answer, createHostedServices, openServices };
}
