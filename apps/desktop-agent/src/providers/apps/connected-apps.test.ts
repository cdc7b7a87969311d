import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { listOf, membersOf } from '#shared/checks.ts';
import { siteMcpConnectionId } from '../directory.ts';
import { serveMcp } from '../testing/mcp-server.ts';
import { serveOAuth } from '../testing/oauth-server.ts';
import { openTestProviders } from '../testing/open-test-providers.ts';

const API = {
  label: 'Weather',
  baseUrl: 'https://api.example.org/',
  websiteOrigin: 'https://example.org',
  pathPrefixes: ['/v1/'],
  credential: { scheme: 'header', headerName: 'X-Key', value: ' first-key ' },
};

test('every grant is listed without its secret, removed by its owner, and remembered until it is connected again', async () => {
  const { internet, services, providers, get, post, remove } = await openTestProviders();
  const { credentials } = services;
  const tokens = { access_token: 'secret-token' };
  const atlassian = siteMcpConnectionId('https://mcp.atlassian.com/v1/mcp');
  const saveJira = () =>
    credentials.saveJiraCredential({
      email: 'ada@example.com',
      siteUrl: 'acme.atlassian.net',
      apiToken: 'secret-jira-key',
    });
  await providers.sites.connectDirect(serveMcp(internet).endpoint);
  await credentials.saveExternalIntegrationCredential('old', { tokens, endpoint: 'no address' });
  await credentials.saveExternalIntegrationCredential(atlassian, { tokens });
  await post('/api/generic-api-connections', API);
  await saveJira();

  const list = async () => listOf((await get('/api/connected-apps')).body.connections).map(membersOf);
  const live = await list();
  expect(live).toMatchObject([
    { type: 'mcp', name: 'Example', status: 'connected' },
    { type: 'provider', name: 'Atlassian', reconnect: { kind: 'mcp', serverId: atlassian } },
    {
      type: 'provider',
      name: 'App connection',
      accountLabel: 'old',
      reconnect: { kind: 'setup', target: 'tools' },
    },
    { type: 'api', origin: 'https://example.org' },
    { type: 'credential', accountLabel: 'ada@example.com' },
  ]);
  expect(JSON.stringify(live)).not.toMatch(/secret|first-key/);

  for (const { id } of live) expect((await remove('/api/connected-apps', { id })).status).toBe(200);
  expect([
    await credentials.listExternalIntegrationCredentials(),
    await credentials.getCredential('jira'),
  ]).toEqual([{}, null]);
  expect(await list()).toMatchObject(
    live.map(({ id, reconnect }) => ({ id, reconnect, status: 'disconnected' })),
  );
  expect((await remove('/api/connected-apps', { id: 'provider:old' })).status).toBe(400);
  expect(
    (await post('/api/connected-apps/reconnect', { id: `provider:${atlassian}` })).body.connection,
  ).toMatchObject({ name: 'Atlassian' });

  await saveJira();
  const replacementId = `api:${(await providers.apis.saveGenericApiConnection({ ...API, id: 'Other' })).id}`;
  expect((await post('/api/connected-apps/reconnected', { id: 'provider:old', replacementId })).status).toBe(
    400,
  );
  await post('/api/connected-apps/reconnected', { id: live[3]?.id, replacementId });
  expect((await list()).filter(({ type }) => type === 'api' || type === 'credential')).toMatchObject([
    { id: 'api:other' },
    { status: 'connected' },
  ]);
});

test('an API is found by its name or its site, and only within the rules is it saved', async () => {
  const { providers, post, rootDir } = await openTestProviders();
  const save = (change: object) => post('/api/generic-api-connections', { ...API, ...change });
  const refusals: [object, RegExp][] = [
    [{ baseUrl: 'https://10.0.0.1' }, /origin must be public/],
    [{ baseUrl: 'https://api.example.org/v1' }, /origin must be public/],
    [{ websiteOrigin: 'http://example.org' }, /website origin/],
    ...['/', '/v1', '/a/../', '/a//b/'].map((prefix): [object, RegExp] => [
      { pathPrefixes: [prefix] },
      /safe allowed path/,
    ]),
    [{ credential: { ...API.credential, headerName: 'cookie' } }, /x-\* header/],
    [{ id: '1st' }, /identifier/],
  ];
  for (const [change, message] of refusals) expect((await save(change)).body.error).toMatch(message);

  expect(await save({})).toMatchObject({
    status: 201,
    body: { connection: { baseUrl: 'https://api.example.org', aliases: ['Weather', 'example.org'] } },
  });
  const { findGenericApiConnection: find } = providers.apis;
  expect((await find('WEATHER'))?.credential).toEqual({
    value: 'first-key',
    scheme: 'header',
    headerName: 'x-key',
  });
  expect(await find('something', 'https://example.org/page')).not.toBeNull();
  expect(await readFile(join(rootDir, 'data/generic-api-connections.local.json'), 'utf8')).not.toContain(
    'first-key',
  );
  await save({ label: 'Tides' });
  expect(await find('something', 'https://example.org/page')).toBeNull();
});

test('when a changed API cannot be stored, the old one does not get the new key', async () => {
  const { providers, rootDir } = await openTestProviders();
  const { apis } = providers;
  await apis.saveGenericApiConnection({ ...API, id: 'weather' });
  const file = join(rootDir, 'data/generic-api-connections.local.json');
  const stored = await readFile(file);
  await writeFile(file, '{"version":99}');
  const other = {
    ...API,
    id: 'weather',
    baseUrl: 'https://example.net',
    credential: { scheme: 'bearer', value: 'second-key' },
  };
  await expect(apis.saveGenericApiConnection(other)).rejects.toThrow();
  await writeFile(file, stored);
  expect((await apis.findGenericApiConnection('weather'))?.credential.value).toBe('first-key');
});

test('Google Cloud Billing is connected where it is configured, and a project is searched for its export', async () => {
  const { internet, services, get, post, remove } = await openTestProviders();
  const path = '/api/connections/google-cloud';
  const preflight = (projectId = 'my-project') =>
    post(`${path}/preflight`, { projectId, datasetId: 'no-dataset' });
  expect(await get(path)).toMatchObject({
    status: 200,
    body: { configured: false, error: expect.stringContaining('not configured') },
  });
  vi.stubEnv('ORVAN_GOOGLE_CLOUD_OAUTH_CLIENT_ID', 'ours');
  vi.stubEnv('ORVAN_GOOGLE_CLOUD_OAUTH_CLIENT_SECRET', 'secret');
  const { endpoint } = serveMcp(internet, {
    endpoint: 'https://bigquery.googleapis.com/mcp',
    oauth: { issuer: serveOAuth(internet).issuer, accepts: (token) => token === 'granted' },
    tools: {
      list_dataset_ids: { run: () => ['logs', 'billing'] },
      list_table_ids: {
        run: ({ datasetId }) =>
          datasetId === 'logs' ? Promise.reject(new Error('Denied')) : 'costs\n"gcp_billing_export_v1_01AB"',
      },
    },
  });
  expect((await post(`${path}/start`)).body).toMatchObject({
    needsLogin: true,
    externalLogin: true,
    authorizationUrl: expect.stringContaining('client_id=ours'),
  });
  expect(await preflight()).toMatchObject({ status: 400, body: { connected: false } });

  await services.credentials.saveExternalIntegrationCredential(siteMcpConnectionId(endpoint), {
    tokens: { access_token: 'granted' },
  });
  expect((await preflight('My-Project')).body.error).toBe('Enter a valid Google Cloud project id.');
  expect((await preflight()).body).toMatchObject({
    datasets: ['logs', 'billing'],
    billingTables: [{ datasetId: 'billing', tableId: 'gcp_billing_export_v1_01AB' }],
    message: 'Found 1 likely billing export table.',
  });
  expect((await get(path)).body.preferences).toEqual({ projectId: 'my-project' });
  expect((await remove(path)).body).toMatchObject({ connected: false, revokeUrl: expect.any(String) });
  vi.stubEnv('ORVAN_GOOGLE_OAUTH_MODE', 'browser_fallback');
  expect(await post(`${path}/start`)).toMatchObject({ status: 409, body: { mode: 'browser_fallback' } });
});

test('a browser connection keeps its details, also from a file of the first kind', async () => {
  const { providers, rootDir } = await openTestProviders();
  await writeFile(
    join(rootDir, 'data/browser-connections.local.json'),
    JSON.stringify({ calendar: { connected: false, loginStartedAt: 'then' } }),
  );
  const { getBrowserConnection, setBrowserConnection } = providers.browserConnections;
  await setBrowserConnection('calendar', true, { accountHint: 'Ada' });
  expect(await getBrowserConnection('calendar')).toMatchObject({
    lifecycleState: 'connected',
    loginStartedAt: 'then',
    accountHint: 'Ada',
  });
  expect(await getBrowserConnection('mail')).toEqual({ connected: false, lifecycleState: 'disconnected' });
});
