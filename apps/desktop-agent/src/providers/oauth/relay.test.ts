import { request as forward } from 'node:http';
import { expect, onTestFinished, test } from 'vitest';

import { call } from '../../../../../services/hosted/test-client.ts';
import { openTestClient } from '../../hosted/open-test-client.ts';
import { siteMcpDescriptor } from '../sites/site-store.ts';
import { createClientInMemory, REDIRECT_URL } from '../testing/client-in-memory.ts';
import { serveMcp } from '../testing/mcp-server.ts';
import { serveOAuth } from '../testing/oauth-server.ts';
import { openTestInternet } from '../testing/test-internet.ts';
import { discoverMcpOAuthRelay } from './relay.ts';

const SERVICE = 'service.example.org';

/** The local service behind an HTTPS proxy, and a server whose sign-in refuses the loopback callback. */
async function open() {
  const internet = await openTestInternet();
  const { service, startProcess } = await openTestClient();
  internet.serve(SERVICE, (request, response) => {
    const { host: _own, ...headers } = request.headers;
    const options = { method: request.method, headers: { ...headers, 'x-forwarded-host': SERVICE } };
    const passed = forward(service.url + request.url, options, (reply) =>
      reply.pipe(response.writeHead(reply.statusCode ?? 502)),
    );
    request.pipe(passed.on('error', () => response.destroy()));
  });
  const { env, hostedSession } = startProcess({ ORVAN_AI_BROKER_URL: `https://${SERVICE}/v1` });
  await hostedSession.restoreBrokerAccess();

  const oauth = serveOAuth(internet, { refusesLoopback: true });
  const site = siteMcpDescriptor('example.com', {
    name: 'Notes',
    endpoint: serveMcp(internet, { oauth }).endpoint,
  });
  const polls: (() => unknown)[] = [];
  const schedule = (poll: () => unknown) => {
    polls.push(poll);
    return () => {};
  };
  const client = createClientInMemory({
    onStop: onTestFinished,
    siteStore: {
      siteMcpConnections: async () => ({ [site.connectionId]: site }),
      updateExistingSiteMcpConnection: async () => {},
      removeSiteMcpConnection: async () => {},
    },
    discoverMcpOAuthRelay: () => discoverMcpOAuthRelay({ env, hostedSession, schedule }),
  });
  const list = () => client.listProviderTools(site, { redirectUrl: REDIRECT_URL });
  return { service, env, hostedSession, oauth, client, site, list, poll: async () => polls.shift()?.() };
}

test('the code comes through the relay alone, and only to the one who shows the proof', async () => {
  const { service, env, oauth, client, list, poll } = await open();
  for (const _signIn of ['first', 'after the grant was withdrawn']) {
    const callback = await oauth.signIn((await list()).authorizationUrl);
    expect(callback.href).toMatch(
      /^https:\/\/service\.example\.org\/api\/mcp\/oauth\/callback\/[0-9a-f]{64}\?/,
    );
    await expect(client.finish(callback)).rejects.toThrow('requires the HTTPS callback');
    expect((await fetch(callback.href.replace(/[0-9a-f]{64}/, '0'.repeat(64)))).status).toBe(400);
    await poll();
    expect((await fetch(callback)).status).toBe(200);

    const guess = { state: callback.searchParams.get('state'), proof: 'x'.repeat(43) };
    expect(
      (await call(service, 'POST /mcp/v1/oauth/poll', { body: guess, token: env.ORVAN_AI_BROKER_TOKEN }))
        .status,
    ).toBe(404);
    service.interfere('/mcp/v1/oauth/poll', { reply: { status: 503 } });
    await poll();
    await poll();
    expect((await list()).tools).toHaveLength(2);
    await oauth.revoke();
  }
});

test('a refused sign-in is told once, and a code never becomes a token after the account has changed', async () => {
  const { hostedSession, oauth, client, site, list, poll } = await open();
  await fetch(await oauth.signIn((await list()).authorizationUrl, 'deny'));
  await poll();
  await expect(list()).rejects.toMatchObject({ code: 'MCP_OAUTH_RELAY_FAILED' });

  await fetch(await oauth.signIn((await list()).authorizationUrl));
  await hostedSession.resetBrokerAccess();
  await poll();
  expect([await client.hasProviderAuthorization(site), oauth.granted]).toEqual([false, []]);
});
