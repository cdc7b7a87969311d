/*
 * Runs the remote configuration against a test service, with a clock and timers that the tests
 * control. Each test starts from openConfigured, which leaves one request sent, a policy in force
 * and one refresh scheduled. The tests then move the clock, publish other content or interfere
 * with answers, and read the outcome from the status, the policy, the request count and the timer
 * delays. Request counts therefore include that first request.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { openTestClient } from '../open-test-client.ts';
import { createConfigurationServices } from './configuration-services.ts';

const PATH = '/config/v2/desktop';
const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

/** With access, and with the configuration in force. */
async function openConfigured() {
  // Thirty days of access outlast the seven days and an hour by which a test moves the clock.
  const opened = await openTestClient({ accessSeconds: 30 * 86_400 });
  await opened.hostedSession.restoreBrokerAccess();
  // The session's own refresh is none of our business here.
  opened.timers.length = 0;
  expect(await opened.remoteConfig.refreshRemoteDesktopConfig()).toMatchObject({ source: 'backend' });
  // A function, because the list of timers changes with each refresh and must be read at the
  // moment of the check.
  return { ...opened, delays: () => opened.timers.map(({ ms }) => ms) };
}

test('the service is asked for the configuration, and later whether it still holds', async () => {
  const { service, clock, remoteConfig, productPolicy, releasePolicy, delays } = await openConfigured();
  expect(productPolicy.getDesktopProductPolicy()).toHaveProperty('routing');
  // The next refresh is due when the configuration expires, here an hour after it came.
  expect(delays()).toEqual([HOUR_MS]);
  const [first] = service.requestsTo(PATH);
  expect(first!.headers).toMatchObject({
    'x-orvanta-product-policy-contract': '2',
    'x-orvan-config-version': 'bundled',
    'x-orvanta-device-id': expect.any(String),
  });
  // With nothing cached there is no etag to send, and the version sent is the word "bundled".
  expect(first!.headers).not.toHaveProperty('if-none-match');

  const { version, fetchedAt } = remoteConfig.remoteDesktopConfigStatus();
  // Still fresh and for the same identity, so the status is returned without a second request.
  await remoteConfig.refreshRemoteDesktopConfig({ reuseFresh: true });
  expect(service.requestsTo(PATH)).toHaveLength(1);

  // Exactly at the expiry the time left is 0, which no longer counts as fresh, so the service is
  // asked again.
  clock.now += HOUR_MS;
  const confirmed = await remoteConfig.refreshRemoteDesktopConfig({ reuseFresh: true });
  // The service confirms the cached bundle: the version stays, while the time of fetching moves on
  // by the hour.
  expect(confirmed).toMatchObject({ source: 'validated_cache', version });
  expect(Date.parse(confirmed.fetchedAt!)).toBe(Date.parse(fetchedAt!) + HOUR_MS);
  expect(service.requestsTo(PATH)[1]!.headers).toMatchObject({
    'x-orvan-config-version': version,
    'if-none-match': `"${version}"`,
  });

  // Thirteen default actions are one more than the manifest keeps. The padded name must be trimmed
  // to "open_url" and the empty one dropped.
  service.publish({
    policy: { homeCards: [] },
    manifest: { defaultActions: Array(13).fill({}), disabledCapabilities: [' open_url ', ''] },
  });
  // Without reuseFresh the service is asked although the cached configuration is still fresh.
  await remoteConfig.refreshRemoteDesktopConfig();
  expect(productPolicy.getDesktopProductPolicy()?.homeCards).toEqual([]);
  expect(releasePolicy.isActionEnabledForRelease('open_url')).toBe(false);
  expect(remoteConfig.remoteOverrides().defaultActions).toHaveLength(12);
});

test('a slow service is waited for while there is no configuration, and holds nobody up later', async () => {
  // Taken before the spy replaces it, so that the longer limits can still use the real function.
  const { timeout } = AbortSignal;
  // A limit of 5000 ms or less has already run out when the request starts. The first refresh has
  // no policy to go on with and gets the longer session limit, so it succeeds; the second has one,
  // gets 5000 and fails.
  const limits = vi
    .spyOn(AbortSignal, 'timeout')
    .mockImplementation((ms) => (ms > 5000 ? timeout(ms) : AbortSignal.abort(new Error('Too slow.'))));
  onTestFinished(() => limits.mockRestore());
  const { remoteConfig, productPolicy } = await openConfigured();
  expect(await remoteConfig.refreshRemoteDesktopConfig()).toMatchObject({
    source: 'backend',
    error: 'Too slow.',
  });
  expect(productPolicy.getDesktopProductPolicy()).not.toBeNull();
});

test('without the network the configuration serves until its date, also in the next process', async () => {
  const { service, clock, root, env, startProcess, remoteConfig, productPolicy, delays } =
    await openConfigured();
  service.interfere(PATH, { lost: true });
  expect(await remoteConfig.refreshRemoteDesktopConfig()).toMatchObject({
    source: 'backend',
    error: 'fetch failed',
  });
  // A failed refresh is tried again after 900,000 ms, a quarter of an hour, instead of at the
  // expiry.
  expect(delays()).toEqual([HOUR_MS / 4]);
  expect(productPolicy.getDesktopProductPolicy()).not.toBeNull();

  const token = env.ORVAN_AI_BROKER_TOKEN;
  // Starts another process and reports what it takes from the cache. The first timer tells when
  // its first refresh is due, and 0 means at once.
  const restart = async (ORVAN_AI_BROKER_TOKEN = token) => {
    const next = startProcess({ ORVAN_AI_BROKER_TOKEN });
    const { source } = await next.remoteConfig.initializeRemoteDesktopConfig();
    const delay = next.timers[0]!.ms;
    return { source, delay, hasPolicy: next.productPolicy.getDesktopProductPolicy() !== null };
  };
  const asked = service.requestsTo(PATH).length;
  // The clock has not moved since the fetch, so the whole hour is left.
  expect(await restart()).toEqual({ source: 'cache', delay: HOUR_MS, hasPolicy: true });
  // The cache is kept for one identity, and another token does not get what was stored for the
  // first.
  expect(await restart('another')).toEqual({ source: 'bundled', delay: 0, hasPolicy: false });
  // In the local environment the cached configuration is not served, even while it is fresh.
  const developer = createConfigurationServices({
    ...startProcess({ ORVAN_AI_BROKER_TOKEN: token }),
    settings: { baseRootDir: root, environment: 'local', runtimeVersion: '' },
  });
  expect(await developer.remoteConfig.initializeRemoteDesktopConfig({ deferRefresh: true })).toMatchObject({
    source: 'bundled',
  });
  // Now expired but within the stale period: it still serves, and a refresh is due at once.
  clock.now += HOUR_MS;
  expect(await restart()).toEqual({ source: 'stale_cache', delay: 0, hasPolicy: true });
  clock.now += 7 * DAY_MS;
  expect(await restart()).toEqual({ source: 'bundled', delay: 0, hasPolicy: false });
  // No refresh ran in the first process after the clock moved, so its policy ends by date alone.
  expect(productPolicy.getDesktopProductPolicy()).toBeNull();
  // Initializing reads the cache and only schedules a refresh, so the restarts sent nothing.
  expect(service.requestsTo(PATH)).toHaveLength(asked);
});

const FRESHNESS = 'Desktop configuration freshness metadata is missing or invalid.';
const TTL = 'x-orvan-cache-ttl-seconds';
const manifestOf = (body: JsonRecord) => body.manifest as { productPolicy: { policy: JsonRecord } };

// Each row gives what is wrong, how the answer is altered and the error expected. The value 299 is
// one below the lowest lifetime of 300, and "+400" is not made a number because only plain digits
// are converted.
test.each<
  [
    string,
    { headers?: Record<string, string>; status?: number; change?: (body: JsonRecord) => unknown },
    string,
  ]
>([
  [
    'a policy that was altered',
    { change: (body) => Object.assign(manifestOf(body).productPolicy.policy, { homeCards: [] }) },
    'Invalid desktop product policy signature.',
  ],
  ['no time to live', { headers: { [TTL]: '' } }, FRESHNESS],
  ['too short a time to live', { headers: { [TTL]: '299' } }, FRESHNESS],
  ['a time to live with a sign', { headers: { [TTL]: '+400' } }, FRESHNESS],
  [
    'prompts',
    { change: (body) => Object.assign(body, { prompts: null }) },
    'Runtime configuration must not include prompts.',
  ],
  ['no manifest', { change: (body) => delete body.manifest }, 'Desktop configuration bundle is incomplete.'],
  [
    'half a manifest',
    { change: (body) => Object.assign(manifestOf(body), { siteUrls: null }) },
    'Desktop manifest is invalid.',
  ],
  [
    'an unsigned recipe',
    { change: (body) => Object.assign(manifestOf(body), { providerRecipes: [{}] }) },
    'Provider recipe signature is invalid.',
  ],
  [
    'too much',
    { change: (body) => Object.assign(body, { extra: 'x'.repeat(1024 * 1024) }) },
    'Desktop configuration response is too large.',
  ],
  [
    'a failure',
    { status: 500, change: (body) => Object.assign(body, { ok: false, error: 'Broken' }) },
    'Broken',
  ],
  [
    'nothing',
    { status: 500, change: (body) => Object.assign(body, { ok: false }) },
    'Desktop configuration returned 500.',
  ],
])(
  'an answer with %s is refused and what was in force stays',
  async (_, { headers, status, change }, error) => {
    const { service, remoteConfig, productPolicy, delays } = await openConfigured();
    const before = productPolicy.getDesktopProductPolicy();
    // Published for every row: if any part of a refused bundle were applied, open_url would show
    // up among the disabled actions below.
    service.publish({ manifest: { disabledCapabilities: ['open_url'] } });
    service.interfere(PATH, {
      reply(answered) {
        // The change is made on a copy, so the service's own answer stays as it was.
        const body = structuredClone(answered.body as JsonRecord);
        change?.(body);
        return { status: status ?? 200, headers: { ...answered.headers, ...headers }, body };
      },
    });
    expect(await remoteConfig.refreshRemoteDesktopConfig()).toMatchObject({ source: 'backend', error });
    // Compares the object itself, so even applying an equal policy again would fail here.
    expect(productPolicy.getDesktopProductPolicy()).toBe(before);
    expect(remoteConfig.remoteOverrides().disabledActions).toEqual([]);
    expect(delays()).toEqual([900_000]);
  },
);

test('of refreshes at the same time the latest counts, and the policy in force stays meanwhile', async () => {
  const { service, remoteConfig, productPolicy } = await openConfigured();
  // Each promise holds back one answer, which lets the test choose the order in which they arrive.
  const [first, last] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  service.interfere(PATH, { after: first.promise, reply: { status: 500 } });
  service.interfere(PATH, { after: last.promise });
  const overtaken = remoteConfig.refreshRemoteDesktopConfig();
  // Waits until the first refresh has really sent its request, so that it is the one to get the
  // delayed 500.
  await vi.waitFor(() => expect(service.requestsTo(PATH)).toHaveLength(2));
  // This one has not found out yet who is asking when the next one begins.
  void remoteConfig.refreshRemoteDesktopConfig();
  const latest = remoteConfig.refreshRemoteDesktopConfig();
  // Three requests, not four: the refresh in between was overtaken while identifying the asker and
  // stopped before sending.
  await vi.waitFor(() => expect(service.requestsTo(PATH)).toHaveLength(3));
  expect(productPolicy.getDesktopProductPolicy()).not.toBeNull();
  last.resolve();
  expect(await latest).toMatchObject({ source: 'validated_cache' });
  // The older answer arrives last and is a 500, which would leave an error in the status if it
  // still counted.
  first.resolve();
  // An overtaken refresh returns the status in force, hence the very same object.
  expect(await overtaken).toBe(await latest);
});

test('what was signed with another key is sent anew', async () => {
  const { service, env, startProcess } = await openConfigured();
  // Opened only for its signing key, which differs from the one the service signs with.
  const other = await openTestClient();
  const next = startProcess({
    ORVAN_AI_BROKER_TOKEN: env.ORVAN_AI_BROKER_TOKEN,
    ORVAN_CONFIG_SIGNING_PUBLIC_KEY: other.service.signingPublicKey,
  });
  // The cached bundle fails the check against the new key, and so does the fresh answer, so the
  // process stays with the bundled status.
  expect(await next.remoteConfig.refreshRemoteDesktopConfig({ reuseFresh: true })).toMatchObject({
    source: 'bundled',
    error: expect.stringContaining('signature'),
  });
  const { headers } = service.requestsTo(PATH).at(-1)!;
  // A bundle that cannot be verified must not be offered for confirmation, or a 304 would bring it
  // back.
  expect(headers['x-orvan-config-version']).toBe('bundled');
  expect(headers).not.toHaveProperty('if-none-match');
});

test('a renewed token takes nothing away, another device does', async () => {
  const { service, hostedSession, remoteConfig, productPolicy } = await openConfigured();
  await hostedSession.restoreBrokerAccess({ forceRefresh: true });
  service.interfere(PATH, { lost: true });
  expect(await remoteConfig.refreshRemoteDesktopConfig({ reuseFresh: true })).toHaveProperty('error');
  // The renewed token no longer matches the identity in force, so even reuseFresh asks again. The
  // device is the same, so the policy survives the lost answer.
  expect(service.requestsTo(PATH)).toHaveLength(2);
  expect(productPolicy.getDesktopProductPolicy()).not.toBeNull();

  // With the credentials deleted, the next access belongs to another device, and the policy is
  // cleared before the service is asked.
  await hostedSession.resetBrokerAccess({ deleteCredentials: true });
  await hostedSession.restoreBrokerAccess();
  service.interfere(PATH, { lost: true });
  expect(await remoteConfig.refreshRemoteDesktopConfig()).toMatchObject({ source: 'bundled' });
  expect(productPolicy.getDesktopProductPolicy()).toBeNull();
});

test('a token that ran out is replaced once', async () => {
  const { service, remoteConfig, productPolicy } = await openConfigured();
  service.endAccess();
  // The 401 leads to a renewed token and a second request, which succeeds.
  expect(await remoteConfig.refreshRemoteDesktopConfig()).toMatchObject({ source: 'backend' });
  expect(productPolicy.getDesktopProductPolicy()).not.toBeNull();
  // Two refusals in a row: the one after the renewal is final, as access is recovered only once
  // per refresh.
  service.interfere(PATH, { reply: { status: 401 }, times: 2 });
  expect(await remoteConfig.refreshRemoteDesktopConfig()).toMatchObject({
    source: 'unavailable',
    authRequired: true,
    error: 'Sign in to restore account configuration.',
  });
  // One request from the start, then two for each of the two refreshes.
  expect(service.requestsTo(PATH)).toHaveLength(5);
});

test('who is not let in loses the configuration, and the service is left alone', async () => {
  const { service, root, remoteConfig, productPolicy, delays } = await openConfigured();
  service.interfere(PATH, { reply: { status: 403 } });
  expect(await remoteConfig.refreshRemoteDesktopConfig()).toEqual({
    source: 'unavailable',
    version: null,
    fetchedAt: null,
    expiresAt: null,
    authRequired: true,
    error: 'Account access was denied. Check your account permissions.',
  });
  expect(productPolicy.getDesktopProductPolicy()).toBeNull();
  // A refusal cancels the pending timer and sets no new one.
  expect(delays()).toEqual([]);
  // The cache file remains but is emptied, so a later process finds nothing to restore.
  const file = await readFile(join(root, 'data', 'remote-desktop-config.local.json'), 'utf8');
  expect(JSON.parse(file)).toMatchObject({ version: 4, binding: null, bundle: null });
});
