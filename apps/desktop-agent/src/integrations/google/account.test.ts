/*
 * Runs the Google sign-in, its stored grant and the tools that depend on it against a test server
 * that plays Google's part. Most tests start from an account that already holds the permissions
 * named in openTestGoogle, then follow a sign-in through three steps: start gives a link, consent
 * on the server gives a callback address, and comeBack delivers it. Failures are brought about by
 * interfering with single server requests, after which the status shows whether the earlier grant
 * survived.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { serveMcp } from '../../providers/testing/mcp-server.ts';
import { openTestGoogle } from '../testing/open-test-google.ts';
import { ADA, BOB, failure } from '../testing/test-google.ts';
import { createGoogleAccount } from './account.ts';
import { GOOGLE } from './addresses.ts';

/**
 * Takes the title of an answered page up to a middle dot, so that only the part before it is
 * compared.
 */
const pageOf = ({ body }: { body: unknown }) => /<title>([^<·]*)/.exec(String(body))?.[1]?.trim();

test('a sign-in widens the grant, only the newest one counts, and no secret is told', async () => {
  const { start, server, comeBack, status, get } = await openTestGoogle(['gmail_manage']);
  // The two starts run one after the other, so the second link replaces the first. The requested
  // names are trimmed and put in lower case, and “unknown” is dropped, which leaves just drive.
  const [stale, link] = [await start(['sheets']), await start([' Drive ', 'unknown'])];
  expect(new URL(String(link)).searchParams.get('login_hint')).toBe(ADA);
  // The outdated callback is turned away without ending the newer sign-in, which the status below
  // still shows as under way.
  expect(pageOf(await comeBack(await server.consent(stale)))).toMatch(/expired/i);
  expect(await status()).toMatchObject({ authorization: { status: 'authorizing', permissions: ['drive'] } });

  const callback = await server.consent(link);
  expect((await comeBack(callback)).status).toBe(200);
  // The same callback is delivered twice. It counts once, so reloading the final page cannot start
  // a second exchange.
  expect(pageOf(await comeBack(callback))).toMatch(/expired/i);
  const told = await status();
  // Gmail comes from the earlier grant and drive from the new one, so the permissions add up.
  // Sheets stays false because its link had been replaced.
  expect(told).toMatchObject({
    connected: true,
    email: ADA,
    permissions: {
      drive: true,
      gmail: true,
      gmail_read: true,
      drive_manage: false,
      sheets: false,
      calendar: false,
    },
  });
  expect(JSON.stringify(told)).not.toMatch(/google_|test-secret/);
  const site = async (origin: string) =>
    (await get(`/api/connections/google-workspace/site-context?origin=${origin}`)).body.context;
  expect(await site('https://drive.google.com/drive')).toMatchObject({ label: 'Drive', connected: true });
  expect(await site('https://calendar.google.com')).toMatchObject({
    permissions: ['calendar_read'],
    connected: false,
  });
  // The host is the right one, but without https no context is given.
  expect(await site('http://drive.google.com')).toBeNull();
});

test('a refusal, or an identity that Google does not vouch for, keeps the access that there was', async () => {
  const { start, server, comeBack, status } = await openTestGoogle(['drive']);
  const denied = await server.consent(await start(['gmail']));
  // The person's refusal is made by adding an error to a callback that would otherwise succeed.
  denied.searchParams.set('error', 'access_denied');
  await comeBack(denied);
  expect(await status()).toMatchObject({ connected: true, authorization: { status: 'cancelled' } });

  // Each entry spoils one claim of the identity: the nonce, the audience, the issuer, the expiry
  // (one second after the start of 1970), and a verified mark that is text instead of a boolean.
  for (const claims of [
    { nonce: 'other' },
    { aud: 'other' },
    { iss: 'example.com' },
    { exp: 1 },
    { email_verified: 'true' },
  ]) {
    // The real token answer is made first and then changed in one claim only, so the refusal has
    // to come from that claim. An interference serves a single request, hence a new one in every
    // round.
    server.interfere('POST /token', async (work) => {
      const tokens = membersOf((await work()).body);
      const real = JSON.parse(Buffer.from(String(tokens.id_token).split('.')[1]!, 'base64url').toString());
      const id_token = `.${Buffer.from(JSON.stringify({ ...real, ...claims })).toString('base64url')}.`;
      return { status: 200, body: { ...tokens, id_token } };
    });
    // Bob consents while Ada is connected. Had the identity been accepted, the status would now
    // name Bob.
    await comeBack(await server.consent(await start(['gmail']), { email: BOB }));
    expect(await status()).toMatchObject({ email: ADA, authorization: { status: 'failed' } });
  }
});

test('a cancel that arrives while the new grant is saved puts the old one back', async () => {
  const { services, server } = await openTestGoogle(['drive']);
  const save = services.credentials.saveGoogleWorkspaceOAuthCredential;
  const account = createGoogleAccount({
    ...services,
    env: process.env,
    onGrantChanged: async () => {},
    onGrantRefused() {},
    credentials: {
      ...services.credentials,
      // The cancel comes when the new grant is already stored but finishing has not gone on yet.
      // Stopping is not enough at that moment; the previous grant has to be written back.
      async saveGoogleWorkspaceOAuthCredential(grant) {
        await save(grant);
        account.cancelGoogleWorkspaceAuthorization();
      },
    },
  });
  const { url } = await account.offerSignIn(['gmail'], '');
  const { searchParams } = await server.consent(url, { email: BOB });
  await expect(account.finishGoogleCalendarAuthorization(searchParams)).rejects.toThrow('cancelled');
  // Bob's grant had been saved over Ada's, so her address here shows that it was restored, without
  // the gmail permission that was being added.
  expect(await account.googleCalendarApiStatus()).toMatchObject({
    email: ADA,
    permissions: { gmail: false },
  });
});

test('an outage signs nobody out, a dead grant does, and a refresh never undoes a disconnection', async () => {
  const { account, server, host, status, signIn, get, remove } = await openTestGoogle(['drive']);
  const listed = async () => (await get('/api/connected-apps')).body.connections;
  // Forcing the refresh makes every call ask the token address, even while the present token is
  // still good.
  const refresh = () => account.googleWorkspaceAccessToken({ permissions: ['drive'], forceRefresh: true });
  server.interfere('POST /token', () => failure(503, 'Try later'));
  // A server error says nothing about the grant, so it is passed on as an error. The next call
  // succeeds with the same grant.
  await expect(refresh()).rejects.toThrow('Try later');
  expect(await refresh()).toMatchObject({ ok: true });

  server.interfere('POST /token', () => ({ status: 400, body: { error: 'invalid_rapt' } }));
  expect(await refresh()).toMatchObject({ needsLogin: true });
  // The grant is still stored but no longer counts as connected. Code that asks only hasGrant
  // would take a dead grant for a working one.
  expect(await status()).toMatchObject({ connected: false, hasGrant: true });
  expect(await listed()).toMatchObject([{ appId: 'google_workspace', status: 'disconnected' }]);
  expect(host.of('orvan-runtime:connections-changed')).toHaveLength(1);
  // Whoever is offered a sign-in is not signed in yet, and would be led past it.
  await account.offerSignIn(['drive'], '');
  expect(await status()).toMatchObject({ connected: false, authorization: { status: 'authorizing' } });
  // Ending the offered sign-in must not bring the dead grant back to life.
  account.cancelGoogleWorkspaceAuthorization();
  expect(await status()).toMatchObject({ connected: false });

  await signIn(['drive']);
  expect(await status()).toMatchObject({ connected: true });
  expect(await listed()).toMatchObject([{ status: 'connected' }]);
  // The disconnection is completed first and only then does the token address answer, so a good
  // token arrives for a grant that is already gone. Saving it would connect the account again.
  server.interfere('POST /token', (work) => remove('/api/connections/google-workspace').then(work));
  expect(await refresh()).toMatchObject({ needsLogin: true });
  expect(await status()).toMatchObject({ hasGrant: false, authorization: { status: 'disconnected' } });
});

test('the grant is kept until Google confirms its revocation, and is out of reach without beta features', async () => {
  const { account, server, status, post, rootDir } = await openTestGoogle(['drive']);
  const token = () => account.googleWorkspaceAccessToken({ permissions: ['drive'] });
  // Writes the preference file directly, with the setting as text. The account has to notice the
  // change without being created anew.
  const setBeta = (betaFeaturesEnabled: string) =>
    writeFile(
      join(rootDir, 'data', 'ui-preferences.json'),
      JSON.stringify({ version: 1, values: { betaFeaturesEnabled } }),
    );
  await setBeta('false');
  // The grant is reported as absent but not deleted: once the features are on again, the refusal
  // below is about a changed client and not about a missing sign-in.
  expect(await status()).toMatchObject({ mode: 'disabled', hasGrant: false, email: null });
  expect(await token()).toMatchObject({ reason: 'google_workspace_apis_disabled' });
  expect(await post('/api/connections/google-calendar/start')).toMatchObject({ status: 403 });
  await setBeta('true');
  // A grant belongs to the client it was issued to, so it may not be used under another client id.
  vi.stubEnv('ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_ID', 'another');
  expect(await token()).toMatchObject({ reason: 'google_workspace_client_changed' });

  const revoke = async () => (await post('/api/connections/google-workspace/revoke')).body;
  server.interfere('POST /revoke', () => failure(503, ''));
  // If the grant were dropped after a failed revocation, it would stay valid at Google with
  // nothing left here to revoke it. It is therefore kept, and the second attempt can finish.
  expect(await revoke()).toMatchObject({ ok: false, message: expect.stringContaining('grant was kept') });
  expect(await revoke()).toMatchObject({ revoked: true });
  expect(await status()).toMatchObject({ hasGrant: false, authorization: { status: 'revoked' } });
});

test('only a reviewed tool server is given the grant, and each tool asks for the least permission', async () => {
  const { internet, providers, providerAccess, status } = await openTestGoogle(['gmail_read']);
  const tools = { list_labels: { run: () => ({ labels: [] }) }, create_draft: { run: () => 'Saved' } };
  const mcp = serveMcp(internet, { endpoint: GOOGLE.mcp.gmail, tools });
  const gmail = (await providers.directory.discoverProviderConnection('gmail'))!;
  const { redirectUrl, client } = providers;
  // Reading permission is enough to list both tools, including the one that may not be called with
  // it.
  expect((await client.listProviderTools(gmail, { redirectUrl })).tools).toHaveLength(2);
  const createDraft = () => client.callProviderTool(gmail, 'create_draft', {}, { redirectUrl });
  const refused = await createDraft();
  expect(refused).toMatchObject({ unauthorized: true, authorizationUrl: expect.any(String) });
  // Whoever asks again must not end the sign-in that the person is in the middle of.
  expect(await createDraft()).toMatchObject({ authorizationUrl: refused.authorizationUrl });
  expect(await status()).toMatchObject({ authorization: { permissions: ['gmail_drafts'] } });
  // create_draft is missing from the calls, so the refusal came before the request reached the
  // tool server.
  expect(mcp.calls.map(({ name }) => name)).toEqual(['list_labels']);

  mcp.interfere('tools/call', (response) => response.writeHead(403).end());
  await expect(client.listProviderTools(gmail, { redirectUrl })).rejects.toMatchObject({
    code: 'GOOGLE_WORKSPACE_MCP_ACCESS_DENIED',
  });
  // Each change alone is enough to withhold the grant. Even a slash at the end of the endpoint
  // makes it a different server, because the address has to match exactly.
  for (const change of [{ source: 'user_connected_site' }, { endpoint: `${gmail.endpoint}/` }] as const) {
    expect(
      await providerAccess.prepareGoogleWorkspaceMcpAuthorization({ ...gmail, ...change }, null, {}),
    ).toBeNull();
  }
});

test('Drive is searched and read, also after the token has run out', async () => {
  // The text is one character longer than what a read returns. The result below is cut to 100,000
  // characters and marked as truncated.
  const drive_items = [{ id: 'notes', name: 'Notes', mime_type: 'text/plain', data: 'x'.repeat(100_001) }];
  const { providerAccess, signIn, server, internet } = await openTestGoogle(undefined, { drive_items });
  const call = async (tool: string, args: JsonRecord) =>
    (await providerAccess.callGoogleDriveTool(tool, args, {})).result;
  expect(await providerAccess.listGoogleDriveTools({})).toMatchObject({ unauthorized: true });
  await signIn(['drive']);
  // The stored token is refused from now on, so the calls below succeed only if a new one is
  // fetched along the way.
  server.expireAccessTokens();
  expect((await call('list_recent_files', { limit: 80 }))?.content).toMatchObject([
    { text: expect.stringContaining('- Notes (text/plain)') },
  ]);
  expect((await call('read_file_content', { file_id: 'notes' }))?.structuredContent).toMatchObject({
    content: 'x'.repeat(100_000),
    truncated: true,
  });
  await call('search_files', { query: "Ada's\\" });
  // Each recorded request begins with “GET ”, and slice(4) leaves its address. In the query the
  // apostrophe and the backslash each get a backslash in front; without that, the apostrophe would
  // end the quoted name early.
  expect(new URL(internet.requests.at(-1)!.slice(4)).searchParams.get('q')).toContain(
    "name contains 'Ada\\'s\\\\'",
  );
  // Two dots are not empty, but as part of a path they would lead to the address above, so they do
  // not pass as an id.
  await expect(call('get_file_metadata', { id: '..' })).rejects.toThrow('file id is required');
});
