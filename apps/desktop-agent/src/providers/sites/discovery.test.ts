import { expect, test } from 'vitest';

import { membersOf } from '#shared/checks.ts';
import { changeBody, openTestProviders } from '../testing/open-test-providers.ts';
import { sendJsonReply } from '../testing/test-internet.ts';

const remote = (name: string, url: string) => ({
  server: { name, remotes: [{ type: 'streamable-http', url }] },
});

async function open() {
  const opened = await openTestProviders();
  const servers = [
    remote('com.example/notes', 'https://mcp.example.com/mcp'),
    remote('com.example-fake/notes', 'https://example.org/mcp'),
    remote('io.somebody/github', 'https://api.githubcopilot.com/mcp/'),
    remote('com.example/template', 'https://example.com/{tenant}'),
  ];
  opened.internet.serve('registry.modelcontextprotocol.io', (_request, response) =>
    sendJsonReply(response, { servers }),
  );
  const discover = async (origin: string, refresh = false) =>
    (await opened.post('/api/mcp/discover-domain', { origin, refresh })).body;
  return { ...opened, discover };
}

test('a site’s servers are those it publishes and those of its owner in the registry, and the answer is kept', async () => {
  const { internet, service, discover } = await open();
  internet.serve('example.com', ({ url }, response) =>
    url === '/.well-known/mcp.json'
      ? sendJsonReply(response, { title: 'Own', transport: { type: 'sse', endpoint: '/sse' } })
      : response.writeHead(404).end(),
  );
  const [found] = await Promise.all([
    discover('https://app.example.com/private/path'),
    discover('https://example.com'),
  ]);
  expect(found).toMatchObject({
    status: 'available',
    domain: 'example.com',
    servers: [
      {
        name: 'Own',
        endpoint: 'https://example.com/sse',
        transport: 'sse',
        connection: { state: 'available' },
      },
      { endpoint: 'https://mcp.example.com/mcp', source: 'official_mcp_registry' },
    ],
  });
  await discover('https://example.com');
  expect(await discover('https://github.com')).toMatchObject({
    source: 'first_party',
    servers: [{ name: 'GitHub' }],
  });
  expect(await discover('https://github.io')).toMatchObject({ status: 'unsupported' });
  const asked = () => service.requestsTo('/discovery/v1/site-mcp').map(({ body }) => body);
  expect(asked()).toEqual([{ domain: 'example.com', explicit: true }]);
  await discover('https://example.com', true);
  expect(asked()).toHaveLength(2);
});

test('a site under a hosting service’s name has its owner’s servers, and none of its neighbours’', async () => {
  const { internet, discover } = await open();
  const servers = ['ada', 'bob'].map((name) =>
    remote(`io.github.${name}/notes`, `https://${name}-notes.vercel.app/mcp`),
  );
  internet.serve('registry.modelcontextprotocol.io', (_, response) => sendJsonReply(response, { servers }));
  internet.serve('ada.github.io', (_, response) => response.writeHead(404).end());
  expect(await discover('https://ada.github.io/blog')).toMatchObject({
    domain: 'ada.github.io',
    servers: [{ endpoint: 'https://ada-notes.vercel.app/mcp' }],
  });
});

test('a site that could not be asked is not taken for one without servers', async () => {
  const { internet, service, discover } = await open();
  const lifetime = ({ expiresAt, checkedAt, status }: Record<string, unknown>) => [
    status,
    Number(expiresAt) - Number(checkedAt),
  ];
  expect(lifetime(await discover('https://example.net'))).toEqual(['unavailable', 300_000]);
  internet.serve('example.net', (_request, response) => response.writeHead(404).end());
  expect(lifetime(await discover('https://example.net', true))).toEqual(['not_found', 86_400_000]);

  service.interfere('/discovery/v1/site-mcp', {
    reply: { status: 503, body: { error: 'Private words' } },
  });
  expect((await discover('https://example.net', true)).diagnostics).toEqual([
    { stage: 'registry', reason: 'http_error', httpStatus: 503 },
  ]);
});

test('a search puts the reviewed provider first and once, and a question is answered from what is found anew', async () => {
  const { service, post, providers } = await open();
  const { servers } = await providers.sites.search(' GitHub ');
  expect(servers.map(({ name }) => name)).toEqual([
    'GitHub MCP Server',
    'com.example/notes',
    'com.example-fake/notes',
  ]);
  expect(await providers.sites.search('  ')).toEqual({ status: 'empty', servers: [] });

  const ask = async (serverIds: unknown) =>
    (
      await post('/api/mcp/connection-question', {
        question: 'Which is official?',
        query: 'GitHub',
        serverIds,
      })
    ).body;
  // As the screen shows them.
  const serverIds = servers
    .slice(0, 2)
    .map(({ serverId }) => serverId)
    .reverse();
  const reply = (accepted: boolean) => ({
    result: {
      ok: true,
      acceptance: { accepted },
      data: { answer: ' The first. ' },
    },
  });
  service.reply('answerFromEvidenceCache', reply(true), reply(false));
  expect(await ask(serverIds)).toEqual({ ok: true, answer: 'The first.' });
  expect(JSON.stringify(service.requests.map(({ body }) => body))).toMatch(
    /provider ownership not verified.*verified official provider server/,
  );
  expect((await ask(serverIds)).error).toContain('couldn’t verify');
  expect((await ask(['made-up'])).error).toContain('could not be verified');
});

test('a Jira site is offered the form for its key, with guidance that is held to limits', async () => {
  const { service, services, post, discover } = await open();
  const origin = 'https://acme.atlassian.net';
  expect((await discover(origin)).apis).toMatchObject([
    { id: 'jira', credentialStatus: 'missing', fields: [{ defaultValue: origin }, {}, { type: 'password' }] },
  ]);
  await services.credentials.saveJiraCredential({
    email: 'ada@example.com',
    siteUrl: origin,
    apiToken: 'twelve-signs',
  });
  expect((await discover(origin)).apis).toMatchObject([{ credentialStatus: 'configured' }]);
  expect((await discover('https://shop.atlassian.net')).apis).toMatchObject([
    { credentialStatus: 'other_site' },
  ]);
  expect((await discover('https://notatlassian.net')).apis).toEqual([]);

  const guidance = (more = {}) => post('/api/integrations/setup-guidance', { origin, id: 'jira', ...more });
  expect((await guidance()).body.guide).toMatchObject({ available: true, linkLabel: 'Open API tokens' });
  expect((await guidance({ apiToken: '' })).status).toBe(400);
  service.interfere(
    '/discovery/v1/api-setup-guidance',
    changeBody((body) => Object.assign(body, { url: 'https://10.0.0.1/' })),
  );
  expect((await guidance()).status).toBe(400);
});

test('an access guide counts only while all of it is sound', async () => {
  const { service, providers, post } = await open();
  const { accessGuide } = (await post('/api/mcp/search', { query: 'WordPress' })).body;
  expect(accessGuide).toMatchObject({
    nativeAction: 'publish_wordpress_document',
    requiresDocumentSource: true,
  });
  const website = membersOf(membersOf(accessGuide).website);
  const changed = (change: object) => {
    service.interfere(
      '/discovery/v1/service-access-guidance',
      changeBody((body) => Object.assign(membersOf(body.guide), change)),
    );
    return providers.guidance.lookupServiceAccessGuidance('WordPress');
  };
  expect(await changed({ nativeAction: 'run_anything' })).not.toHaveProperty('nativeAction');
  for (const change of [
    { expiresAt: '2020-01-01T00:00:00Z' },
    { reviewedAt: '2999-01-01T00:00:00Z' },
    { website: { ...website, steps: ['<script>'] } },
    { website: { ...website, url: 'http://example.com/' } },
  ]) {
    expect(await changed(change)).toBeNull();
  }
});
