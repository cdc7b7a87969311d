import { globSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';

import { publicMcpFetch } from '#common/network/public-fetch.ts';
import { type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import { serveMcp } from '../../apps/desktop-agent/src/providers/testing/mcp-server.ts';
import { serveOAuth } from '../../apps/desktop-agent/src/providers/testing/oauth-server.ts';
import { ACCEPTED, answersWith } from '../../apps/desktop-agent/src/providers/testing/planner-steps.ts';
import {
  openTestInternet,
  sendJsonReply,
} from '../../apps/desktop-agent/src/providers/testing/test-internet.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { TestApplication } from '../fixture/application.ts';
import { test } from '../fixture/test.ts';

const origin = 'https://example.com';
const API_KEY = 'key-of-the-weather-api';

/** Asks a route as the application's own page does. */
async function ask(
  application: TestApplication,
  path: string,
  body: object,
  method = 'POST',
): Promise<JsonRecord> {
  const window = await application.firstWindow();
  await expect
    .poll(() =>
      window
        .evaluate(async () => (await globalThis.window.OrvanApi?.request('/api/status'))?.ok)
        .catch(() => false),
    )
    .toBe(true);
  return window.evaluate(
    async (path, method, body) =>
      (
        (await globalThis.window.OrvanApi.request(path as never, { method, body } as never)) as Response
      ).json(),
    path,
    method,
    body,
  );
}

/** Empty for a folder, and for what the engine has removed since. */
function contentOf(file: string): string | Buffer {
  try {
    return statSync(file).isFile() ? readFileSync(file) : '';
  } catch {
    return '';
  }
}

test('a site’s server is found, signed in to, kept over a restart, used, reconnected and removed, and no secret is left readable', async ({
  launch,
  service,
  userDataFolder,
}) => {
  const internet = await openTestInternet();
  const oauth = serveOAuth(internet);
  const server = serveMcp(internet, { oauth, keepsSessions: true });
  const card = { title: 'Notes', remotes: [{ type: 'streamable-http', url: server.endpoint }] };
  internet.serve('example.com', (_request, response) => sendJsonReply(response, card));
  service.areas.providers.reachInternetWith(publicMcpFetch);

  const data = conversationPlan({
    status: 'ready',
    action: 'sandboxed_browser_steps',
    service: 'Notes',
    effect: 'read',
    outcome: 'List the notes',
    details: { requires_private_data: true },
  });
  service.reply('planConversationTurn', { result: { ok: true, data } });
  service.reply('selectProviderToolStepWithAI', answersWith('list_notes'));
  service.reply('verifyTaskEvidenceWithAI', ACCEPTED);
  const listNotes = async (application: TestApplication) => {
    const turn = { threadId: crypto.randomUUID(), message: 'List my notes' };
    return membersOf((await ask(application, '/api/agent-turn', turn)).execution);
  };

  const first = launch(internet.env);
  // A new profile has no account until the user asks for something.
  expect(await ask(first, '/api/mcp/discover-domain', { origin })).toMatchObject({ status: 'unavailable' });
  const { servers } = await ask(first, '/api/mcp/discover-domain', { origin, explicit: true });
  expect(servers).toMatchObject([{ name: 'Notes' }]);
  const { serverId } = membersOf(listOf(servers)[0]);
  const site = (application: TestApplication, operation: string) =>
    ask(application, `/api/mcp/connections/${operation}`, { origin, serverId });
  const signIn = async ({ authorizationUrl }: JsonRecord) =>
    (await fetch(await oauth.signIn(authorizationUrl))).headers.get('x-orvan-connection-state');

  expect(await signIn(await site(first, 'start'))).toBe('connected');
  expect(await site(first, 'status')).toMatchObject({ state: 'connected', toolCount: 2 });
  const api = {
    label: 'Weather',
    baseUrl: 'https://example.org',
    pathPrefixes: ['/v1/'],
    credential: { scheme: 'bearer', value: API_KEY },
  };
  expect(await ask(first, '/api/generic-api-connections', api)).toMatchObject({ ok: true });
  await first.quit();

  oauth.expireAccessTokens();
  const second = launch(internet.env);
  expect(await site(second, 'start')).toMatchObject({ state: 'connected' });
  expect(oauth.granted).toEqual(['authorization_code', 'refresh_token']);
  expect(server.methods.filter((method) => method === 'initialize')).toHaveLength(1);

  server.endSessions();
  expect(await listNotes(second)).toMatchObject({ ok: true, message: '{"notes":["Buy milk"]}' });

  await oauth.revoke();
  expect((await listNotes(second)).reason).toBe('provider_authentication_required');
  const { attemptId } = await site(second, 'restart-authorization');
  const refused = { origin, serverId, attemptId };
  expect((await ask(second, '/api/mcp/connections/authorization-failed', refused)).state).toBe('error');
  await signIn({ authorizationUrl: (await listNotes(second)).url });
  expect((await listNotes(second)).ok).toBe(true);
  expect(await ask(second, '/api/mcp/connections/list', {})).toMatchObject({
    connections: [{ state: 'connected', toolCount: 2 }],
  });

  const files = globSync('**/*', { cwd: userDataFolder }).map((file) => join(userDataFolder, file));
  const secrets = [...oauth.secrets, API_KEY];
  const holdsSecret = (content: string | Buffer) => secrets.some((secret) => content.includes(secret));
  expect(files.filter((file) => holdsSecret(contentOf(file)))).toEqual([]);
  expect(holdsSecret(first.output + second.output + JSON.stringify(service.requests))).toBe(false);

  expect(await ask(second, '/api/connected-apps', { id: `mcp:${serverId}` }, 'DELETE')).toMatchObject({
    mcp: { state: 'available' },
  });
  expect((await site(second, 'start')).state).toBe('awaiting_login');
});
