import { expect, onTestFinished, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { connectionTo, createClientInMemory, REDIRECT_URL } from '../testing/client-in-memory.ts';
import { serveMcp } from '../testing/mcp-server.ts';
import { SCOPE, serveOAuth, WIDER_SCOPE } from '../testing/oauth-server.ts';
import { openTestInternet, type Site } from '../testing/test-internet.ts';

const options = { redirectUrl: REDIRECT_URL };

async function open({ alter = (site: Site) => site } = {}) {
  const internet = await openTestInternet();
  const oauth = serveOAuth({ ...internet, serve: (host, site) => internet.serve(host, alter(site)) });
  const server = serveMcp(internet, { oauth });
  const clock = { now: Date.now() };
  const client = createClientInMemory({ onStop: onTestFinished, now: () => clock.now });
  const connection = connectionTo(server.endpoint, {
    oauth: { externalAuthorization: true },
    publicNetworkOnly: true,
  });
  const list = () => client.listProviderTools(connection, options);
  const signIn = async () => client.finish(await oauth.signIn((await list()).authorizationUrl));
  const registrations = () =>
    internet.requests.filter((request) => request === `POST ${oauth.issuer}/reg`).length;
  return { internet, oauth, server, clock, client, connection, list, signIn, registrations };
}

test('a grant is made once, renewed once for callers at the same time, and asked for again when it was withdrawn', async () => {
  const { oauth, server, client, connection, list } = await open();
  const first = await list();
  expect(first).toEqual({
    authorizationUrl: expect.stringContaining(oauth.issuer),
    reconnectRequired: false,
  });
  expect(await list()).toEqual(first);
  const callback = await oauth.signIn(first.authorizationUrl);
  const outcomes = await Promise.allSettled([client.finish(callback), client.finish(callback)]);
  expect(outcomes).toMatchObject([
    { value: { ok: true } },
    { reason: { message: 'This connection request is invalid or expired.' } },
  ]);
  expect((await list()).tools).toHaveLength(2);

  oauth.expireAccessTokens();
  const write = (text: string) => client.callProviderTool(connection, 'add_note', { text }, options);
  await Promise.all([
    write('one'),
    write('two'),
    client.updateProviderConnectionPreferences(connection, { projectId: 'my-project', datasetId: '1st' }),
  ]);
  expect(oauth.granted).toEqual(['authorization_code', 'refresh_token']);
  expect(await client.getProviderConnectionStatus(connection)).toMatchObject({
    connected: true,
    preferences: { projectId: 'my-project' },
  });

  await oauth.revoke();
  const refused = await write('three');
  expect(refused).toMatchObject({ unauthorized: true, reconnectRequired: true });
  expect(await client.hasProviderAuthorization(connection)).toBe(false);
  await client.finish(await oauth.signIn(refused.authorizationUrl));
  await write('three');
  expect(server.calls.map((call) => call.arguments.text)).toEqual(['one', 'two', 'three']);
});

test('a server that refuses the renewed grant, too, is signed in to again', async () => {
  const { oauth, server, client, connection, signIn } = await open();
  await signIn();
  const write = () => client.callProviderTool(connection, 'add_note', { text: 'one' }, options);
  for (const _try of [1, 2]) server.interfere('tools/call', (response) => response.writeHead(401).end());
  const { authorizationUrl } = await write();
  await client.finish(await oauth.signIn(authorizationUrl));
  await write();
  expect(server.calls).toHaveLength(1);
});

test.each<[string, Site]>([
  ['busy', (_request, response) => response.writeHead(503).end('<h1>Service unavailable</h1>')],
  ['out of reach', (_request, response) => response.destroy()],
])('a grant outlives a sign-in server that is %s when it is renewed', async (_, failing) => {
  let isFailing = false;
  const { oauth, server, client, connection, signIn } = await open({
    alter: (site) => (request, response) =>
      isFailing && request.url === '/token' ? failing(request, response) : site(request, response),
  });
  await signIn();
  const write = () => client.callProviderTool(connection, 'add_note', { text: 'one' }, options);
  await write();
  oauth.expireAccessTokens();
  isFailing = true;
  await expect(write()).rejects.toThrow('temporarily_unavailable');
  isFailing = false;
  await write();
  expect(server.calls).toHaveLength(2);
});

test('connections that renew at the same moment keep each other’s tokens', async () => {
  const { internet, oauth, client, connection } = await open();
  const other = connectionTo(serveMcp(internet, { oauth, endpoint: 'https://mcp.example.org/' }).endpoint);
  const listBoth = () =>
    Promise.all([connection, other].map((one) => client.listProviderTools(one, options)));
  for (const { authorizationUrl } of await listBoth())
    await client.finish(await oauth.signIn(authorizationUrl));
  for (const _round of [1, 2]) {
    oauth.expireAccessTokens();
    expect(await listBoth()).toMatchObject([{ tools: [{}, {}] }, { tools: [{}, {}] }]);
  }
});

test('a server that asks for more at the first write gets it, though the client was registered for less', async () => {
  const { oauth, server, client, connection, signIn } = await open();
  await signIn();
  const challenge = `Bearer error="insufficient_scope", scope="${SCOPE} ${WIDER_SCOPE}"`;
  server.interfere('tools/call', (response) =>
    response.writeHead(403, { 'www-authenticate': challenge }).end(),
  );
  const write = () => client.callProviderTool(connection, 'add_note', { text: 'one' }, options);
  const { authorizationUrl } = await write();
  await client.finish(await oauth.signIn(authorizationUrl));
  await write();
  expect(server.calls).toHaveLength(1);
});

test('a launch on another port renews with the old registration, and registers anew for a sign-in', async () => {
  const { oauth, client, connection, signIn, registrations } = await open();
  await signIn();
  const relaunched = createClientInMemory({ onStop: onTestFinished, records: client.records });
  const list = () =>
    relaunched.listProviderTools(connection, { redirectUrl: REDIRECT_URL.replace('4787', '5000') });
  oauth.expireAccessTokens();
  expect((await list()).tools).toHaveLength(2);
  expect(registrations()).toBe(1);

  await oauth.revoke();
  expect((await oauth.signIn((await list()).authorizationUrl)).port).toBe('5000');
  expect(registrations()).toBe(2);
});

const answering =
  (alter: (answer: JsonRecord) => JsonRecord) =>
  (site: Site): Site =>
  (request, response) => {
    const end = response.end.bind(response) as (body?: unknown) => typeof response;
    const endAltered = (body?: unknown) => {
      if (!/json/.test(String(response.getHeader('content-type')))) return end(body);
      const answer = JSON.stringify(alter(JSON.parse(String(body))));
      response.setHeader('content-length', Buffer.byteLength(answer));
      return end(answer);
    };
    return site(request, Object.assign(response, { end: endAltered }));
  };

test.each<[string, (answer: JsonRecord) => JsonRecord]>([
  [
    'hold null for what is left out',
    (answer) => ({ service_documentation: null, client_secret: null, id_token: null, ...answer }),
  ],
  ['leave out what goes without saying', ({ redirect_uris, token_type, ...answer }) => answer],
  [
    'name the issuer with a slash that the server leaves out',
    ({ issuer, ...answer }) => ({ ...answer, ...(issuer !== undefined && { issuer: `${issuer}/` }) }),
  ],
])('a sign-in succeeds whose answers %s', async (_, alter) => {
  const { oauth, client, list } = await open({ alter: answering(alter) });
  const callback = await oauth.signIn((await list()).authorizationUrl);
  callback.searchParams.set('iss', String(alter({ issuer: oauth.issuer }).issuer));
  await client.finish(callback);
  expect((await list()).tools).toHaveLength(2);
});

type Opened = Awaited<ReturnType<typeof open>>;

test.each<[string, (callback: URL, opened: Opened) => unknown, RegExp]>([
  ['another issuer', (url) => url.searchParams.set('iss', 'https://evil.example.org'), /expected provider/],
  ['no issuer', (url) => url.searchParams.delete('iss'), /expected provider/],
  ['a wrong code', (url) => url.searchParams.set('code', 'guessed'), /grant request is invalid/],
  ['too late', (_url, { clock }) => (clock.now += 600_000), /invalid or expired/],
  [
    'after a restart',
    (_url, { client, connection }) => client.restartProviderAuthorization(connection, options),
    /invalid or expired/,
  ],
  [
    'after a disconnect',
    (_url, { client, connection }) => client.disconnectProviderConnection(connection),
    /invalid or expired/,
  ],
])(
  'a callback with %s gives no access, and the next link is a new one that does',
  async (_name, spoil, message) => {
    const opened = await open();
    const { oauth, client, connection, list, signIn } = opened;
    const { authorizationUrl } = await list();
    const callback = await oauth.signIn(authorizationUrl);
    await spoil(callback, opened);
    await expect(client.finish(callback)).rejects.toThrow(message);
    expect(await client.hasProviderAuthorization(connection)).toBe(false);

    expect((await list()).authorizationUrl).not.toBe(authorizationUrl);
    await signIn();
    expect((await list()).tools).toHaveLength(2);
  },
);

test('a new attempt is not given the link of the one before, and a refusal leaves the link usable', async () => {
  const { oauth, client, connection, list } = await open();
  const { authorizationUrl } = await list();
  const next = await client.listProviderTools({ ...connection, attemptId: 'next' }, options);
  expect(next.authorizationUrl).not.toBe(authorizationUrl);

  await expect(client.finish(await oauth.signIn(authorizationUrl, 'deny'))).rejects.toThrow(
    'did not return an authorization code',
  );
  await client.finish(await oauth.signIn(authorizationUrl));
  expect((await list()).tools).toHaveLength(2);
});
