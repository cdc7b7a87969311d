import type { ServerResponse } from 'node:http';
import { expect, onTestFinished, test, vi } from 'vitest';

import { matchingConnectedMcp } from '../../planner/connections/match-connection.ts';
import { siteMcpConnectionId } from '../directory.ts';
import { providerDisplayLabel } from '../display-label.ts';
import { PRIVATE_HOST } from '../testing/divert-tls.ts';
import { serveMcp } from '../testing/mcp-server.ts';
import { serveOAuth } from '../testing/oauth-server.ts';
import { openTestProviders } from '../testing/open-test-providers.ts';
import { type Site, sendJsonReply } from '../testing/test-internet.ts';
import { createSiteMcpConnections } from './site-connections.ts';
import { siteMcpDescriptor } from './site-store.ts';

const ORIGIN = 'https://example.com';

/** With a clock that the test sets. The runtime takes `Date.now` when it is made, so that is replaced first. */
function open() {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  return openTestProviders();
}

test('a sign-in is watched, given up, continued and restarted, and each link belongs to its attempt', async () => {
  const { internet, providers, comeBack } = await open();
  const { sites } = providers;
  const oauth = serveOAuth(internet);
  const { endpoint } = serveMcp(internet, { oauth });
  const started = await sites.connectDirect(endpoint);
  const { serverId, attemptId, authorizationUrl } = started;
  expect(started).toMatchObject({ state: 'awaiting_login', lifecycleState: 'authorizing' });
  expect(await sites.status(ORIGIN, serverId)).toEqual({ ...started, authorizationUrl: undefined });
  expect(await sites.continueAuthorization(ORIGIN, serverId)).toEqual(started);
  await expect(sites.status('https://example.org', serverId)).rejects.toThrow('Select a connection');

  expect((await sites.authorizationFailed(ORIGIN, serverId, 'earlier')).state).toBe('awaiting_login');
  expect(await sites.authorizationFailed(ORIGIN, serverId, attemptId)).toMatchObject({
    state: 'error',
    failureReason: 'authorization_failed',
    retryable: true,
  });

  expect((await sites.start(ORIGIN, serverId)).authorizationUrl).not.toBe(authorizationUrl);
  expect(await comeBack(await oauth.signIn(authorizationUrl))).toMatchObject({
    status: 400,
    body: expect.stringContaining('Connection expired'),
  });
  vi.setSystemTime(Date.now() + 601_000);
  expect((await sites.status(ORIGIN, serverId)).state).toBe('needs_login');

  const continued = await sites.continueAuthorization(ORIGIN, serverId);
  expect(await comeBack(await oauth.signIn(continued.authorizationUrl))).toMatchObject({ status: 200 });
  // Nobody polled in time, but the user has signed in.
  vi.setSystemTime(Date.now() + 601_000);
  expect(await sites.status(ORIGIN, serverId)).toMatchObject({ state: 'connected', toolCount: 2 });
  const asked = internet.requests.length;
  await sites.status(ORIGIN, serverId);
  expect(internet.requests).toHaveLength(asked);
});

test('after a sign-in at a server that has forgotten its clients, which leads nowhere, the next one succeeds', async () => {
  const { internet, providers, comeBack } = await open();
  const { sites } = providers;
  let oauth = serveOAuth(internet);
  const { issuer } = oauth;
  const { endpoint } = serveMcp(internet, { oauth: { issuer, accepts: (token) => oauth.accepts(token) } });
  const { serverId } = await sites.connectDirect(endpoint);
  const waysToTryAgain = [
    () => sites.connectDirect(endpoint),
    () => sites.restartAuthorization(ORIGIN, serverId),
    async () => {
      const { attemptId } = await sites.status(ORIGIN, serverId);
      await sites.authorizationFailed(ORIGIN, serverId, attemptId);
      return sites.continueAuthorization(ORIGIN, serverId);
    },
  ];
  for (const tryAgain of waysToTryAgain) {
    oauth = serveOAuth(internet);
    const callback = await oauth.signIn((await tryAgain()).authorizationUrl);
    if (tryAgain === waysToTryAgain.at(-1)) await comeBack(callback);
  }
  expect((await sites.status(ORIGIN, serverId)).state).toBe('connected');
});

test('a grant that a task finds gone marks the site, and a sign-in from that task connects it again', async () => {
  const { internet, providers, comeBack } = await open();
  const { sites, client, siteStore, redirectUrl } = providers;
  const oauth = serveOAuth(internet);
  const { serverId, authorizationUrl } = await sites.connectDirect(serveMcp(internet, { oauth }).endpoint);
  await comeBack(await oauth.signIn(authorizationUrl));
  await sites.status(ORIGIN, serverId);
  await oauth.revoke();

  const site = await siteStore.findTaskRoutableSiteMcp('example.com');
  const refused = site && (await client.callProviderTool(site, 'add_note', {}, { redirectUrl }));
  expect(await sites.status(ORIGIN, serverId)).toMatchObject({ state: 'needs_login', tools: [] });
  await comeBack(await oauth.signIn(refused?.authorizationUrl));
  expect((await sites.status(ORIGIN, serverId)).state).toBe('connected');
});

test('a server with tools for signing in gives a link to its own site, and keeps the session in which the user does', async () => {
  const { internet, providers } = await open();
  const { sites } = providers;
  let profile = {};
  const server = serveMcp(internet, {
    keepsSessions: true,
    tools: {
      login: {
        run: () =>
          'Not https://example.org/x, nor https://example.com:8443/y. (See https://id.example.com/in?c=1)',
      },
      get_profile: { run: () => profile },
    },
  });
  const { serverId, authorizationUrl } = await sites.connectDirect(server.endpoint);
  expect(authorizationUrl).toBe('https://id.example.com/in?c=1');
  expect(await sites.continueAuthorization(ORIGIN, serverId)).toMatchObject({
    state: 'awaiting_login',
    authorizationUrl,
  });

  profile = { name: 'Ada' };
  server.interfere('tools/call', (response) => response.writeHead(503).end());
  expect(await sites.status(ORIGIN, serverId)).toMatchObject({
    state: 'connected',
    tools: [{ name: 'get_profile' }],
  });
  expect(server.calls.filter(({ name }) => name === 'login')).toHaveLength(1);
  expect(server.methods.filter((method) => method === 'initialize')).toHaveLength(1);
});

const answering =
  (status: number, type = 'text/plain') =>
  (response: ServerResponse) =>
    response.writeHead(status, { 'content-type': type }).end('secret words');

test.each([
  ['provider_error', 2, answering(503)],
  ['provider_error', 1, answering(400)],
  ['provider_challenge', 1, answering(429, 'text/html')],
  ['rate_limited', 1, answering(429)],
  ['authentication', 1, answering(403)],
  ['timeout', 2, answering(408)],
  ['session_expired', 2, answering(404)],
  ['network', 2, (response: ServerResponse) => response.destroy()],
])(
  'a failure is told as %s after %i tries, without the server’s words',
  async (failureReason, tries, trouble) => {
    const { internet, providers } = await open();
    const server = serveMcp(internet);
    for (const _try of [1, 2, 3]) server.interfere('tools/list', trouble);
    const status = await providers.sites.connectDirect(server.endpoint);
    expect(status).toMatchObject({ state: 'error', failureReason, retryable: true });
    // Nobody has signed in.
    expect(status.error).not.toContain('saved authorization');
    expect(server.methods.filter((method) => method === 'tools/list')).toHaveLength(tries);
    const logged = JSON.stringify([status, vi.mocked(console.error).mock.calls]);
    expect(logged).toContain('site_mcp_connection_failure');
    expect(logged).not.toContain('secret words');
  },
);

test.each([200, 404, 405])('a page that answers %i is no server, and not kept as one', async (status) => {
  const { internet, providers } = await open();
  internet.serve('page.example.com', (_request, response) => answering(status, 'text/html')(response));
  expect(await providers.sites.connectDirect('https://page.example.com/')).toMatchObject({
    failureReason: 'no_server',
  });
  expect((await providers.sites.list({ includeInactive: true })).connections).toEqual([]);
});

test('a server without tools, one with a login that we do not know, and one that refuses our client cannot be connected', async () => {
  const { internet, providers } = await open();
  const connect = (options: Parameters<typeof serveMcp>[1]) =>
    providers.sites.connectDirect(serveMcp(internet, options).endpoint);
  expect((await connect({ tools: {} })).failureReason).toBe('no_tools');
  const documents = serveMcp(internet, { endpoint: 'https://documents.example.com/mcp' });
  documents.interfere('tools/list', (response, _request, { id }) =>
    sendJsonReply(response, { jsonrpc: '2.0', id, error: { code: -32601, message: 'Method not found' } }),
  );
  expect((await providers.sites.connectDirect(documents.endpoint)).failureReason).toBe('no_tools');
  expect((await connect({ tools: { login: { run: () => '' } } })).failureReason).toBe('unsupported_auth');
  expect(
    await connect({
      endpoint: 'https://example.org/mcp',
      oauth: serveOAuth(internet, { refusesLoopback: true }),
    }),
  ).toMatchObject({
    failureReason: 'oauth_registration_rejected',
    retryable: false,
  });
});

test.for([401, 404])(
  'a server that wants a key, and says %i of a sign-in, is told from others and can be removed',
  async (missing) => {
    const { internet, providers, get, remove } = await open();
    internet.serve('mcp.example.org', ({ url }, response) =>
      response.writeHead(url === '/mcp' ? 401 : missing).end('{"error":"Missing API key"}'),
    );
    const status = await providers.sites.connectDirect('https://mcp.example.org/mcp');
    expect(status).toMatchObject({
      state: 'error',
      error: expect.stringContaining('wants an API key'),
      retryable: false,
    });

    const id = `mcp:${status.serverId}`;
    const list = async () => (await get('/api/connected-apps')).body.connections;
    expect(await list()).toMatchObject([{ id, status: 'disconnected', problem: status.error }]);
    expect((await remove('/api/connected-apps', { id, forget: true })).status).toBe(200);
    expect(await list()).toEqual([]);
  },
);

test.each<[string, Site]>([
  ['breaks', (_, response) => response.writeHead(500).end()],
  ['hangs up', (_, response) => response.destroy()],
])('a server that needs no sign-in is connected, though it %s when asked for one', async (_, trouble) => {
  const { internet, providers } = await open();
  const server = serveMcp({
    ...internet,
    serve: (host, site) =>
      internet.serve(host, (request, response) =>
        request.url === '/mcp' ? site(request, response) : trouble(request, response),
      ),
  });
  expect(await providers.sites.connectDirect(server.endpoint)).toMatchObject({ state: 'connected' });
});

test.each([
  [301, 'https://example.com/mcp/'],
  [301, 'https://www.example.com/mcp'],
  [308, 'https://www.example.com/mcp'],
])('a server is connected whose typed address leads (%i) to %s', async (status, location) => {
  const { internet, providers } = await open();
  const redirect: Site = (_, response) => response.writeHead(status, { location }).end();
  internet.serve('example.com', redirect);
  const serve: typeof internet.serve = (host, site) =>
    internet.serve(host, (request, response) =>
      (request.url === '/mcp' && host === 'example.com' ? redirect : site)(request, response),
    );
  const server = serveMcp({ ...internet, serve }, { endpoint: location });
  expect(await providers.sites.connectDirect('https://example.com/mcp')).toMatchObject({
    state: 'connected',
    label: 'Example',
  });
  const apps = await providers.siteStore.taskRoutableSiteMcpConnections();
  for (const app of apps) await providers.client.callProviderTool(app, 'add_note', { text: 'Milk' });
  expect(server.calls).toHaveLength(1);
});

test('an address typed without its path leads to the server that its sign-in is for', async () => {
  const { internet, providers } = await open();
  const { endpoint } = serveMcp(internet, { oauth: serveOAuth(internet) });
  const { serverId, state } = await providers.sites.connectDirect(new URL(endpoint).origin);
  expect([serverId, state]).toEqual([siteMcpConnectionId(endpoint), 'awaiting_login']);
  expect(Object.keys(await providers.siteStore.siteMcpConnections())).toEqual([serverId]);
});

test('no private address is reached: not typed, not by a name, not behind a redirect, not as an authorisation server', async () => {
  const { internet, providers, post } = await open();
  for (const endpoint of [
    'http://example.com/mcp',
    'https://127.0.0.1/mcp',
    'https://localhost/mcp',
    'https://ada:pw@example.com/',
    'https://example.com/?key=1',
    'https://example.com:8443/mcp',
    // A hosting service's own name belongs to all its customers.
    'https://github.io/mcp',
  ]) {
    expect(await post('/api/mcp/connections/connect-direct', { endpoint })).toEqual({
      status: 400,
      body: { ok: false, error: expect.stringMatching(/^Enter a (public|valid) HTTPS MCP server URL/) },
    });
  }
  const inside = `https://${PRIVATE_HOST}`;
  internet.serve('example.org', (_request, response) =>
    response.writeHead(307, { location: `${inside}/mcp` }).end(),
  );
  serveMcp(internet, { oauth: { issuer: inside, accepts: () => false } });
  for (const endpoint of [`${inside}/mcp`, 'https://example.org/mcp', 'https://mcp.example.com/mcp']) {
    expect(await providers.sites.connectDirect(endpoint)).toMatchObject({
      state: 'error',
      failureReason: 'provider_error',
    });
  }
  expect(internet.privateConnections).toBe(0);
  // No server ever answered there, so the agent may go on using the sites themselves.
  expect(await providers.siteStore.taskRoutableSiteMcpConnections()).toEqual([]);
});

test('a disconnect waits for the start under way, and the server can be connected again without discovery', async () => {
  const { internet, providers } = await open();
  const { sites, client, siteStore } = providers;
  const { endpoint } = serveMcp(internet);
  const { serverId } = await sites.connectDirect(endpoint);
  const [earlier] = await siteStore.taskRoutableSiteMcpConnections();
  const [started, again, disconnected] = await Promise.all([
    sites.start(ORIGIN, serverId),
    sites.start(ORIGIN, serverId),
    sites.disconnect(ORIGIN, serverId),
  ]);
  expect(again).toEqual(started);
  expect([started.state, disconnected.state]).toEqual(['connected', 'available']);
  expect(await sites.list({ includeInactive: true })).toEqual({ connections: [] });
  expect(await sites.discover(ORIGIN)).toMatchObject({
    status: 'available',
    servers: [{ serverId, connection: { state: 'available' } }],
  });

  expect((await sites.start(ORIGIN, serverId)).state).toBe('connected');
  await expect(client.listProviderTools(earlier as never)).rejects.toThrow('no longer active');
  await expect(sites.start(ORIGIN, siteMcpConnectionId('https://example.com/other'))).rejects.toThrow(
    'no longer available',
  );
});

test('a server whose access stays, as Google’s shared one does, is not shown as disconnected', async () => {
  const { internet, providers } = await open();
  const { serverId } = await providers.sites.connectDirect(serveMcp(internet).endpoint);
  const refusal = { ok: false, needsUserInput: true, message: 'Manage it elsewhere.' } as const;
  const sites = createSiteMcpConnections({
    ...providers,
    store: providers.siteStore,
    client: { ...providers.client, disconnectProviderConnection: async () => refusal },
    discovery: providers.sites,
    hasGrant: async () => true,
    onFailure() {},
  });
  await expect(sites.disconnect(ORIGIN, serverId)).rejects.toThrow(refusal.message);
  expect((await sites.status(ORIGIN, serverId)).state).toBe('connected');
});

test('two customers of one hosting service each connect a server, its sign-in included, apart from the other', async () => {
  const { internet, providers, services, comeBack } = await open();
  const { sites } = providers;
  const oauth = serveOAuth(internet, { host: 'ada-login.vercel.app' });
  const notes = serveMcp(internet, { endpoint: 'https://ada-notes.vercel.app/mcp', oauth });
  const { serverId, authorizationUrl } = await sites.connectDirect(notes.endpoint);
  await comeBack(await oauth.signIn(authorizationUrl));
  const origin = 'https://ada-notes.vercel.app';
  expect(await sites.status(origin, serverId)).toMatchObject({ state: 'connected', label: 'Ada-notes' });
  await expect(sites.status('https://wiki.vercel.app', serverId)).rejects.toThrow('Select a connection');

  const wiki = serveMcp(internet, { endpoint: 'https://wiki.vercel.app/mcp' });
  expect((await sites.connectDirect(wiki.endpoint)).state).toBe('connected');
  const apps = await services.connectedProviders.listConnectedApps();
  const meant = (service: string) => matchingConnectedMcp(apps, { service })?.domain;
  expect(['wiki', 'ada-notes', 'vercel'].map(meant)).toEqual([
    'wiki.vercel.app',
    'ada-notes.vercel.app',
    undefined,
  ]);
});

test('the servers of one host are called by what they call themselves, if that is no address', async () => {
  const { internet, providers, services } = await open();
  for (const name of ['Todo', 'Wiki', 'github.com']) {
    const endpoint = `https://mcp.example.com/${name}`;
    await providers.sites.connectDirect(serveMcp(internet, { endpoint, name }).endpoint);
  }
  const apps = await services.connectedProviders.listConnectedApps();
  expect(apps.map(({ label }) => label)).toEqual([
    'Example (mcp.example.com/Todo)',
    'Wiki (example.com)',
    'mcp.example.com/github.com',
  ]);
  expect(matchingConnectedMcp(apps, { service: 'Wiki' })?.label).toBe('Wiki (example.com)');
});

test('an address typed with a slash at its end, or without, is the same app', async () => {
  const { internet, providers } = await open();
  const { endpoint } = serveMcp(internet);
  const { serverId } = await providers.sites.connectDirect(endpoint);
  expect(await providers.sites.connectDirect(`${endpoint}/`)).toMatchObject({ serverId, state: 'connected' });
  expect((await providers.sites.list()).connections).toHaveLength(1);
});

test('a request that names another known service never goes to the open site’s server', async () => {
  const { internet, providers } = await open();
  await providers.sites.connectDirect(serveMcp(internet).endpoint);
  await providers.apis.saveGenericApiConnection({
    label: 'Weather',
    baseUrl: 'https://example.org',
    pathPrefixes: ['/v1/'],
    credential: { scheme: 'bearer', value: 'k' },
  });
  const labelFor = async (service: string, activeUrl?: string) =>
    (await providers.directory.discoverProviderConnection(service, { activeUrl }))?.label;
  expect(await labelFor('Example.com')).toBe('Example');
  expect(await labelFor('my notes')).toBeUndefined();
  expect(await labelFor('my notes', 'https://www.example.com/a')).toBe('Example');
  expect(await labelFor('GitHub issues', 'https://www.example.com/a')).toBe('GitHub');
  expect(await labelFor('weather', 'https://www.example.com/a')).toBeUndefined();
});

test('a server that has left the transport of its listing is connected by the one that it speaks', async () => {
  const { internet, providers } = await open();
  const { endpoint } = serveMcp(internet);
  expect((await providers.sites.connectDirect(endpoint, null, 'sse')).state).toBe('connected');
  expect(await providers.siteStore.taskRoutableSiteMcpConnections()).toMatchObject([
    { transport: 'streamable-http' },
  ]);
});

test('an app that a search found answers to the name of its listing, but takes no other app’s', async () => {
  const { internet, providers, services } = await open();
  const connect = async (endpoint: string, name: string) => {
    serveMcp(internet, { endpoint });
    await providers.sites.connectDirect(endpoint, null, '', name);
  };
  const meant = async (service: string) =>
    matchingConnectedMcp(await services.connectedProviders.listConnectedApps(), { service })?.domain;
  await connect('https://mcp.tbuddy.io/mcp', 'Task Buddy');
  expect(await meant('Task Buddy')).toBe('tbuddy.io');
  await connect('https://mcp.example.org/mcp', 'Tbuddy');
  expect(await meant('Tbuddy')).toBe('tbuddy.io');
  await connect('https://mcp.example.com/mcp', 'Task Buddy');
  expect(await meant('Task Buddy')).toBeUndefined();
  expect(await meant('Task Buddy (example.com)')).toBe('example.com');
});

test.each([
  ['Task Buddy', 'Task Buddy (example.com)'],
  ['Example Tasks', 'Example'],
  ['GitHub (github.com)', 'Example'],
])('an app that is listed as %s is called %s', async (name, label) => {
  const { internet, providers } = await open();
  await providers.sites.connectDirect(serveMcp(internet).endpoint, null, '', name);
  const [app] = await providers.siteStore.taskRoutableSiteMcpConnections();
  expect(app && providerDisplayLabel(app)).toBe(label);
});

test('apps of one title are told apart by their domains', async () => {
  const { internet, providers } = await open();
  const labels = [];
  for (const endpoint of [
    'https://mcp.example.com/',
    'https://mcp.example.org/',
    'https://mcp2.example.org/',
  ]) {
    serveMcp(internet, { endpoint });
    labels.push((await providers.sites.connectDirect(endpoint, null, '', 'Ledger')).label);
  }
  expect(labels).toEqual(['Ledger (example.com)', 'Ledger (example.org)', 'Example']);
});

test('a request can mean either of two apps that one site lists under one title', async () => {
  const { providers, services } = await open();
  for (const host of ['mcp', 'eu']) {
    const server = { name: 'Ledger', endpoint: `https://${host}.example.com/` };
    const record = siteMcpDescriptor('example.com', server);
    await providers.siteStore.saveSiteMcpConnection({ ...record, state: 'connected' });
  }
  const apps = await services.connectedProviders.listConnectedApps();
  expect(apps.map(({ label }) => label)).toEqual(['Ledger (mcp.example.com)', 'Ledger (eu.example.com)']);
  for (const { id, label } of apps) expect(matchingConnectedMcp(apps, { service: label })?.id).toBe(id);
});

test('the app that is called like its site stays the one that its name means', async () => {
  const { providers } = await open();
  for (const [name, host] of [
    ['Example', 'mcp'],
    ['Tasks', 'tasks'],
  ] as const) {
    const record = siteMcpDescriptor('example.com', { name, endpoint: `https://${host}.example.com/` });
    await providers.siteStore.saveSiteMcpConnection({ ...record, state: 'connected' });
  }
  const found = await providers.siteStore.findTaskRoutableSiteMcp('Example');
  expect(found?.label).toBe('Example (mcp.example.com)');
});

test('a request for Jira means the connection to Atlassian', async () => {
  const { providers, services } = await open();
  const [reviewed] = providers.directory.bundledProviderConnectionsForSearch('Jira');
  const server = { name: 'Atlassian', endpoint: String(reviewed?.endpoint) };
  const record = siteMcpDescriptor('atlassian.com', server);
  await providers.siteStore.saveSiteMcpConnection({ ...record, state: 'connected', tools: [] });
  const apps = await services.connectedProviders.listConnectedApps();
  expect(matchingConnectedMcp(apps, { service: 'Jira' })?.label).toBe('Atlassian');
});

test('a reviewed provider without its OAuth client says so, and one that wants the user’s own takes it', async () => {
  const setup = { url: 'https://example.com/apps' };
  const notes = {
    id: 'notes',
    label: 'Notes',
    aliases: ['Notes'],
    endpoint: 'https://mcp.example.com',
    websiteUrl: ORIGIN,
    readOnlyTools: [],
    financial: false,
  };
  const cloud = {
    ...notes,
    id: 'cloud',
    label: 'Cloud',
    aliases: ['Cloud'],
    endpoint: 'https://example.org',
    oauth: { adapter: 'google_cloud', scopes: ['all'], externalAuthorization: true },
  };
  const { internet, providers, post } = await openTestProviders({
    providers: {
      connectedProviders: [{ ...notes, oauthClientSetup: setup }, cloud],
      providerCapabilityOverrides: [],
    },
  });
  expect(await providers.sites.connectDirect('https://example.org')).toMatchObject({
    error: expect.stringContaining('Cloud access is not configured'),
    retryable: false,
  });

  const { endpoint } = serveMcp(internet, {
    endpoint: 'https://mcp.example.com/',
    oauth: serveOAuth(internet),
  });
  const status = async () => (await post('/api/mcp/connections/oauth-client-status', { endpoint })).body;
  const save = (clientSecret: string) =>
    post('/api/mcp/connections/oauth-client-save', { endpoint, clientId: ' mine ', clientSecret });
  expect((await save(' ')).status).toBe(400);
  expect(await status()).toEqual({
    ok: true,
    configured: false,
    redirectUrl: providers.redirectUrl,
    setupUrl: setup.url,
  });
  await save('secret');
  expect((await status()).configured).toBe(true);
  expect((await providers.sites.connectDirect(endpoint)).authorizationUrl).toContain('client_id=mine&');
});

test('a private window connects nothing', async () => {
  const { internet, post } = await open();
  const body = { origin: ORIGIN, endpoint: serveMcp(internet).endpoint, incognito: true };
  const refusal = { status: 'unsupported', servers: [] };
  expect(await post('/api/mcp/discover-domain', body)).toEqual({ status: 200, body: refusal });
  expect(await post('/api/mcp/connections/connect-direct', body)).toEqual({ status: 400, body: refusal });
  expect(internet.requests).toEqual([]);
});
