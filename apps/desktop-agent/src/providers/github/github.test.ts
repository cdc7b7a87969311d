import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';

import { connectionTo, createClientInMemory } from '../testing/client-in-memory.ts';
import { serveMcp } from '../testing/mcp-server.ts';
import { openTestInternet, sendJsonReply } from '../testing/test-internet.ts';
import { GITHUB_REPOSITORY_DISCOVERY_TOOL } from './repositories.ts';
import { resolveWellKnownApiConnection } from './rest-api.ts';

const CODE = {
  device_code: 'device',
  user_code: 'ABCD-1234',
  verification_uri: 'https://github.com/login/device',
  expires_in: 900,
  interval: 5,
};
const grant = (n: number) => ({
  access_token: `token-${n}`,
  token_type: 'Bearer',
  refresh_token: `refresh-${n}`,
  expires_in: 3600,
});

/** GitHub gives the answers in their order. */
async function open(...answers: object[]) {
  const internet = await openTestInternet();
  const forms: Record<string, string>[] = [];
  internet.serve('github.com', async (request, response) => {
    forms.push(Object.fromEntries(new URLSearchParams(await text(request))));
    sendJsonReply(response, answers.shift());
  });
  const server = serveMcp(internet, {
    oauth: { issuer: '', accepts: (token) => token.startsWith('token-') },
  });
  const clock = { now: Date.now() };
  const client = createClientInMemory({
    onStop: onTestFinished,
    now: () => clock.now,
    configuredProviderOAuthClient: () => ({ client_id: 'ours', token_endpoint_auth_method: 'none' }),
  });
  const connection = connectionTo(server.endpoint, {
    oauth: { externalAuthorization: false, grantType: 'device_code' },
  });
  const listAfter = (seconds: number, startAuthorization = false) => {
    clock.now += seconds * 1000;
    return client.listProviderTools(connection, { startAuthorization });
  };
  return { internet, server, client, connection, forms, listAfter };
}

test('a device code is polled no faster than allowed, and its grant is renewed until GitHub refuses', async () => {
  const { forms, listAfter } = await open(CODE, { error: 'slow_down' }, grant(1), grant(2), {
    error: 'bad_refresh_token',
  });
  expect(await listAfter(0)).toEqual({ unauthorized: true, reconnectRequired: true });
  const waiting = await listAfter(0, true);
  expect(waiting).toMatchObject({
    authorizationUrl: CODE.verification_uri,
    authorizationMode: 'browser',
    userCode: 'ABCD-1234',
  });
  for (const seconds of [4, 1, 9]) expect(await listAfter(seconds)).toEqual(waiting);
  expect(forms).toHaveLength(2);
  expect((await listAfter(1)).tools?.map(({ name }) => name)).toEqual([
    GITHUB_REPOSITORY_DISCOVERY_TOOL,
    'list_notes',
    'add_note',
  ]);

  await Promise.all([listAfter(3550), listAfter(0)]);
  expect(forms.slice(3)).toEqual([
    { client_id: 'ours', grant_type: 'refresh_token', refresh_token: 'refresh-1' },
  ]);
  expect(await listAfter(3600)).toEqual({ unauthorized: true, reconnectRequired: true });
});

test.each([
  ['invalid_login_response', [{ ...CODE, verification_uri: 'https://example.org/login/device' }], 5],
  ['oauth_configuration_required', [{ error: 'device_flow_disabled' }], 5],
  ['authorization_denied', [CODE, { error: 'access_denied' }], 5],
  ['authorization_expired', [CODE], 900],
])('a device sign-in fails as %s', async (mcpFailureReason, answers, seconds) => {
  const { listAfter } = await open(...answers);
  await expect(listAfter(0, true).then(() => listAfter(seconds))).rejects.toMatchObject({ mcpFailureReason });
});

test('repositories are listed page by page, and GitHub’s refusals are told apart', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const { internet, server, client, connection, listAfter } = await open();
  await client.records.update(connection, { tokens: grant(1) });
  const repository = (login: string, name: string) => ({
    id: 7,
    owner: { login },
    name,
    full_name: `${login}/${name}`,
    description: null,
  });
  const discover = (body: unknown, status = 200, headers = {}) => {
    internet.serve('api.github.com', (_request, response) => sendJsonReply(response, body, status, headers));
    return client.callProviderTool(connection, GITHUB_REPOSITORY_DISCOVERY_TOOL, { page: 2 });
  };

  const { result } = await discover([repository('ada_acme', 'notes')], 200, {
    link: '<https://example.org/steal>; rel="next"',
  });
  expect(result?.structuredContent).toMatchObject({
    repositories: [{ id: '7', url: 'https://github.com/ada_acme/notes' }],
    nextPage: 3,
  });
  await expect(discover([repository('ada', '..')])).rejects.toThrow('invalid project identity');
  await expect(discover({ message: 'API rate limit exceeded' }, 403)).rejects.toMatchObject({
    mcpFailureReason: 'rate_limited',
  });

  server.interfere('server/discover', (response) => sendJsonReply(response, { message: 'No' }, 403));
  await expect(listAfter(0)).rejects.toMatchObject({
    mcpFailureReason: 'provider_access_restricted',
    status: 403,
  });
  expect(await discover({}, 401)).toMatchObject({ reconnectRequired: true });
});

test('only a link to a repository on GitHub itself opens its REST API', () => {
  const repositoryOf = (...urls: string[]) =>
    resolveWellKnownApiConnection({ credential: { value: 'pat' }, urls })?.providerDefinition.apiContext
      .repository;
  expect(repositoryOf('https://gist.github.com/ada/notes', 'https://github.com/ada')).toBeUndefined();
  expect(repositoryOf('http://github.com/ada/notes/blob/main/docs/a.md')).toEqual({
    owner: 'ada',
    repository: 'notes',
    url: 'https://github.com/ada/notes',
    filePath: 'docs/a.md',
    requestedBranch: 'main',
  });
});
