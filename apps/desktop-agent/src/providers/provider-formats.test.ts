import { expect, test } from 'vitest';

import { membersOf } from '#shared/checks.ts';
import { openTestClient } from '../hosted/open-test-client.ts';
import { createProviderFormats } from './provider-formats.ts';
import { changeBody, openTestProviders } from './testing/open-test-providers.ts';

const PATH = '/config/v1/provider/jira';
const HOUR_MS = 3_600_000;

async function open() {
  const { service, root, env, hostedSession, clock } = await openTestClient({ accessSeconds: 30 * 86_400 });
  const formats = createProviderFormats({ rootDir: root, env, hostedSession, now: () => clock.now });
  const jira = () => formats.ensureProviderFormatSnapshot('jira');
  await expect(jira()).rejects.toMatchObject({ code: 'PRODUCT_POLICY_UNAVAILABLE' });
  await hostedSession.restoreBrokerAccess();
  return { service, env, clock, jira };
}

test('a format is fetched once, served while it is asked for again, and not at all when it is too old', async () => {
  const { service, clock, jira } = await open();
  const [first] = await Promise.all([jira(), jira()]);
  expect(await jira()).toEqual(first);
  expect(service.requestsTo(PATH)).toHaveLength(1);

  clock.now += 2 * HOUR_MS;
  expect(await jira()).toEqual(first);
  await expect
    .poll(jira)
    .toEqual({ ...first, refreshAfter: clock.now + HOUR_MS, expiresAt: clock.now + 25 * HOUR_MS });
  expect(service.requestsTo(PATH)[1]?.headers).toHaveProperty('if-none-match');

  clock.now += 26 * HOUR_MS;
  await service.close();
  await expect(jira()).rejects.toThrow('Refresh provider configuration before continuing.');
});

test('a format that changes more than wording is refused, and one account’s is never shown to another', async () => {
  const { service, env, jira } = await open();
  service.interfere(
    PATH,
    changeBody((body) =>
      Object.assign(membersOf(membersOf(membersOf(body.format).skills).lookup), { risk: 'financial' }),
    ),
  );
  await expect(jira()).rejects.toThrow();
  await jira();
  env.ORVAN_AI_BROKER_TOKEN = 'somebody-else';
  await expect(jira()).rejects.toThrow();
});

test('pages get the formats that exist, and the configuration brings recipes and integrations', async () => {
  const { get, services } = await openTestProviders();
  expect((await get('/api/provider-format/chartmogul?v=1')).body).toMatchObject({
    provider: 'chartmogul',
    format: { labels: { mrr: 'MRR' } },
  });
  expect(await get('/api/provider-format/toString')).toMatchObject({ status: 404 });
  expect(services.remoteConfig.remoteOverrides().providerRecipes).not.toEqual([]);
  expect(services.labelForService('whatsapp')).toBe('WhatsApp');
});
