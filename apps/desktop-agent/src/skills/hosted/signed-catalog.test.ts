/*
 * Runs the agents loader of the catalog factory against a test client and service, checking which
 * source each load names and which errors come out. The helper opens a client, hands over a clock
 * that tests can push ahead, counts the requests for the catalog path and can upset the service
 * before a forced refresh. The tests cover ageing and outages, altered replies, and loads of
 * different sessions that overlap.
 */
import { expect, test, vi } from 'vitest';

import { membersOf } from '#shared/checks.ts';
import type { Interference } from '../../../../../services/hosted/interference.ts';
import { openTestClient } from '../../hosted/open-test-client.ts';
import { createSignedCatalogs } from './signed-catalog.ts';

const PATH = '/agents/v1/catalog';
const MINUTE = 60_000;

async function openCatalogs() {
  const { env, hostedSession, root, service } = await openTestClient();
  await hostedSession.restoreBrokerAccess();
  env.ORVAN_CONFIG_SIGNING_PUBLIC_KEY = service.signingPublicKey;
  // Added to the real time on every reading, so a test ages the stored copy without waiting.
  const clock = { ahead: 0 };
  const { agents } = createSignedCatalogs({
    rootDir: root,
    env,
    hostedSession,
    now: () => Date.now() + clock.ahead,
  });
  return {
    env,
    service,
    clock,
    load: agents,
    asked: () => service.requestsTo(PATH).length,
    // The trouble meets the forced request alone: a plain load after it gets an ordinary answer
    // again.
    refreshWith(trouble: Interference) {
      service.interfere(PATH, trouble);
      return agents({ forceRefresh: true });
    },
  };
}

test('a stored catalog serves while it is fresh or the service is out of reach, and never once it has expired', async () => {
  const { load, refreshWith, clock, asked } = await openCatalogs();
  // Two loads at once share one request, which is why the count is still 1 after the cached load
  // below.
  expect((await Promise.all([load(), load()])).map(({ source }) => source)).toEqual(['backend', 'backend']);
  clock.ahead = 4 * MINUTE;
  expect(await load()).toMatchObject({ source: 'cache' });
  expect(asked()).toBe(1);
  // Six minutes is past the five that a copy stays fresh, so the service is asked again.
  clock.ahead = 6 * MINUTE;
  expect(await load()).toMatchObject({ source: 'backend' });

  // Redirects make the fetch itself fail, so this counts as an unreachable service and not as a
  // refusal.
  const redirect = { status: 302, headers: { location: '/elsewhere' } };
  for (const trouble of [
    { lost: true },
    { reply: { status: 503 } },
    { reply: { status: 429 } },
    { reply: redirect },
  ]) {
    expect(await refreshWith(trouble)).toMatchObject({ source: 'offline_cache' });
  }
  await expect(refreshWith({ reply: { status: 404 } })).rejects.toThrow('Catalog access failed.');
  // At 25 hours no catalog can still be valid, as its lifetime may be 24 at most. The stored copy
  // no longer helps offline, and a newly fetched one fails the same check.
  clock.ahead = 25 * 60 * MINUTE;
  await expect(refreshWith({ lost: true })).rejects.toThrow('Connect to the internet');
  await expect(load()).rejects.toThrow('has expired');
});

test('what the service did not sign is refused, and the stored copy stays', async () => {
  const { load, refreshWith } = await openCatalogs();
  await load();
  const changed = (from: string | RegExp, to: string): Interference => ({
    reply: (reply) => ({ ...reply, body: JSON.parse(JSON.stringify(reply.body).replace(from, to)) }),
  });
  const cases: [Interference, string][] = [
    [changed('Movie night', 'Movie light'), 'Invalid agent catalog signature.'],
    [changed('=="', 'A="'), 'Invalid agent catalog signature.'],
    [changed('"ok":true', '"ok":false'), 'Invalid agent catalog response.'],
    [changed('Movie night', 'm'.repeat(1024 * 1024)), 'exceeds the size limit'],
  ];
  for (const [trouble, message] of cases) await expect(refreshWith(trouble)).rejects.toThrow(message);
  expect((await load()).agents.map(({ name }) => name)).toContain('Movie night');

  // A 403 wipes the stored copy, so the outage that follows finds nothing to fall back on.
  await expect(refreshWith({ reply: { status: 403 } })).rejects.toThrow('Catalog access failed.');
  await expect(refreshWith({ lost: true })).rejects.toThrow('Connect to the internet');
});

test('only a load of another session supersedes one that is under way', async () => {
  const { env, service, load, refreshWith, asked } = await openCatalogs();
  await load();
  const first = Promise.withResolvers<void>();
  // The reply is held back until the promise resolves, which keeps this refresh running while the
  // three listings join it.
  const slow = refreshWith({ after: first.promise });
  const listings = await Promise.all([1, 2, 3].map(() => load({ staleWhileRevalidate: true })));
  expect(listings.map(({ source }) => source)).toEqual(['cache', 'cache', 'cache']);
  first.resolve();
  expect(await slow).toMatchObject({ source: 'backend' });

  const second = Promise.withResolvers<void>();
  const outdated = refreshWith({ after: second.promise }).catch((error) => membersOf(error).message);
  // Waits until the third request is out under the old token. Changing the token earlier could let
  // that load start as the new session.
  await vi.waitFor(() => expect(asked()).toBe(3));
  env.ORVAN_AI_BROKER_TOKEN = service.enroll().accessToken;
  await expect(refreshWith({ lost: true })).rejects.toThrow('Connect to the internet');
  second.resolve();
  expect(await outdated).toBe('Catalog request was superseded by a newer session.');

  env.ORVAN_ENV = 'production';
  expect(await load()).toMatchObject({ source: 'backend' });
  // In production even a loopback address over plain HTTP is refused, unless it is the host's own
  // service.
  for (const untrusted of ['http://127.0.0.1:1', 'http://service.example/run-1']) {
    env.ORVAN_AI_BROKER_URL = untrusted;
    await expect(load()).rejects.toThrow('requires a trusted HTTPS backend');
  }
});
