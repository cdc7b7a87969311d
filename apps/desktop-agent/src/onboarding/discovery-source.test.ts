import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { atomicWriteJson } from '#common/storage/atomic-write.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';
import { createDiscoverySource, createDiscoverySourceDelivery } from './discovery-source.ts';

const DELIVERY = '/auth/v1/analytics/discovery-source';

test('an answer is kept, and the hosted service hears of it once', async () => {
  const { get, post, services, service } = await openTestRuntime();
  await services.hostedServices.ensureAccess();
  const route = '/api/onboarding/discovery-source';
  expect((await get(route)).body).toEqual({ ok: true, source: null });
  expect(await post(route, { source: 'twitter' })).toMatchObject({
    status: 400,
    body: { error: 'Choose a supported discovery source.' },
  });
  expect((await post(route, { source: 'x'.repeat(600) })).status).toBe(503);

  expect((await post(route, { source: 'linkedin' })).body).toEqual({ ok: true, source: 'linkedin' });
  await vi.waitFor(() => expect(service.requestsTo(DELIVERY)).toHaveLength(1));
  expect(service.requestsTo(DELIVERY)[0]).toMatchObject({ body: { source: 'linkedin' } });
  const answer = createDiscoverySource(services.rootDir);
  await vi.waitFor(async () => expect(await answer.read()).toMatchObject({ synced: true }));

  const { revision } = await answer.read();
  await post(route, { source: 'linkedin' });
  await services.backgroundJobs.drain({ timeoutMs: 45_000 });
  expect(await answer.read()).toMatchObject({ revision, synced: true });
  expect(service.requestsTo(DELIVERY)).toHaveLength(1);
});

test('an answer that is changed while the last one is on its way is delivered, too', async () => {
  const rootDir = await mkdtemp(join(tmpdir(), 'orvan-discovery-'));
  await atomicWriteJson(join(rootDir, 'data/onboarding-discovery-source.local.json'), {
    version: 1,
    source: 'google',
    selectedAt: 'yesterday',
  });
  const answer = createDiscoverySource(rootDir);
  expect(await answer.read()).toMatchObject({ revision: 'legacy:google', selectedAt: null, synced: false });

  const told: string[] = [];
  const delivery = createDiscoverySourceDelivery({
    answer,
    retryDelayMs: 1,
    async recordSource({ source }) {
      told.push(source);
      if (told.length === 1) await answer.save('other');
      if (told.length === 2) throw new Error('The service is away.');
      return { synced: true };
    },
  });
  expect(await delivery.sync()).toEqual({ synced: true });
  await vi.waitFor(async () => expect(await answer.read()).toMatchObject({ source: 'other', synced: true }));
  expect(told).toEqual(['google', 'other', 'other']);
  // The last delivery may be about to end, and then this is its result.
  await delivery.sync();
  expect(await delivery.sync()).toEqual({ synced: false, reason: 'already_synced' });
  delivery.dispose();
  expect(await delivery.sync()).toEqual({ synced: false, reason: 'disposed' });
});

test('the steps of the guided tour are counted, and nothing else', async () => {
  const { post, services, service } = await openTestRuntime();
  await services.hostedServices.ensureAccess();
  const events = () =>
    service
      .requestsTo('/auth/v1/analytics/desktop-event')
      .map(({ body }) => body)
      .filter((body) => JSON.stringify(body).includes('onboarding_tour_'));
  await post('/api/analytics/onboarding-tour', { event: 'started', step: 'welcome', source: 'manual' });
  await post('/api/analytics/onboarding-tour', { event: 'skipped', step: 'music', source: 'manual' });
  await vi.waitFor(() =>
    expect(events()).toEqual([
      expect.objectContaining({
        event: 'onboarding_tour_skipped',
        properties: expect.objectContaining({ step: 'music', source: 'manual' }),
      }),
    ]),
  );
});
