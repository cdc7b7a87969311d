import { EventEmitter } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { localProfileRoot } from '#common/local-profile.ts';
import type { RuntimeRequest } from '#shared/processes/messages.ts';
import { createBootstrap } from './bootstrap.ts';
import { createHostLink, type HostChannel } from './host-link.ts';
import { createHostRequests } from './host-requests.ts';
import { createRuntimeStartupLifecycle } from './startup.ts';

type Activation = RuntimeRequest<'orvan-profile:activate'>;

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
  await vi.waitFor(() => expect(activations).toHaveLength(1));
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
  await vi.waitFor(() => expect(activations).toHaveLength(2));
  answer(activations[0]!, { ok: true });
  answer(activations[1]!, { ok: true });
  expect(await second).toMatchObject({ ok: true, state: 'ready', code: null });
  expect(await startup.ready).toBe(startup.snapshot());

  const { profileId } = activations[1]!;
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
  await vi.waitFor(() => answer(activations[0]!, { ok: true }));
  expect(await first).toMatchObject({ state: 'recoverable_error', stage: 'hosted_services', code: 'ENOSPC' });
  expect(await startup.retry()).toMatchObject({ state: 'ready' });
  expect(activations).toHaveLength(1);
  expect(createHostedServices).toHaveBeenCalledOnce();
});

test('a refusal ends the attempt with the words of the host', async () => {
  const { startup, activations, answer } = createStartup();
  const attempt = startup.start();
  await vi.waitFor(() => answer(activations[0]!, { ok: false, error: 'The profile is in use.' }));
  expect(await attempt).toMatchObject({ state: 'recoverable_error', message: 'The profile is in use.' });
});

function createStartup() {
  const activations: Activation[] = [];
  const channel = Object.assign(new EventEmitter(), {
    connected: true,
    send: (message: Activation) => message.type === 'orvan-profile:activate' && activations.push(message),
  }) as unknown as HostChannel & EventEmitter;
  const host = createHostLink(channel);
  const createHostedServices = vi.fn(async () => ({ ensureAccess: async () => null }));
  const openServices = vi.fn();
  const services = {
    baseRootDir: dataRoot,
    embedded: true,
    host,
    hostRequests: createHostRequests(host, true),
  };
  const startup = createRuntimeStartupLifecycle({
    bootstrap: createBootstrap(services, { createHostedServices, openServices }),
  });
  const answer = ({ requestId, profileId }: Activation, result: object) =>
    channel.emit('message', { type: 'orvan-profile:activate-result', requestId, profileId, ...result });
  return { startup, activations, answer, createHostedServices, openServices };
}
