import { Resolver } from 'node:dns/promises';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';

import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { conversationPlan } from '../../../../services/hosted/ai/conversation-plan.ts';
import { revision } from '../../../../services/hosted/ai/runtime-policy.ts';
import { openTestGoogle } from '../integrations/testing/open-test-google.ts';
import signed from '../integrations/testing/signed-mail.json' with { type: 'json' };
import { sendJsonReply } from '../providers/testing/test-internet.ts';

// Every run of a program starts a thread with an interpreter.
vi.setConfig({ testTimeout: 120_000 });

const SECRET = 'AbCdEfGh1234/opQrSt+Uv==';
const CLOSE_ALL = `const [{ data }] = await Promise.all([api.request({ path: '/v1/orders' }), api.request({ path: '/v1/gone' }).catch(() => null)]);
  for (const id of data) await api.request({ method: 'POST', path: '/v1/close', body: { id } });
  return { message: 'Closed.' };`;

async function openShop(googlePermissions?: string[]) {
  const runtime = await openTestGoogle(googlePermissions);
  const { internet, service, post } = runtime;
  const shop = { orders: [1, 1, 2], written: [] as unknown[], statusOfWrite: (_place: number) => 200 };
  internet.serve('api.shop.example', async (request, response) => {
    if (request.headers.authorization !== `Bearer ${SECRET}`) return sendJsonReply(response, {}, 401);
    if (request.url === '/v1/moved')
      return sendJsonReply(response, {}, 302, { location: 'https://evil.example/' });
    if (request.method === 'GET')
      return sendJsonReply(response, shop.orders, request.url === '/v1/gone' ? 404 : 200);
    sendJsonReply(response, {}, shop.statusOfWrite(shop.written.push(JSON.parse(await text(request)).id)));
  });
  const connection = { provider_id: 'shop', provider_label: 'Shop', base_url: 'https://api.shop.example' };
  service.reply('planInlineApiConnection', {
    result: { ok: true, ...connection, auth_scheme: 'bearer', allowed_path_prefixes: ['/v1/'] },
  });

  /** The planner writes these programs one after the other. Gives what it is told for each. */
  function willWrite(risk: string, ...bodies: string[]) {
    const told: JsonRecord[] = [];
    service.reply('planDynamicApiCode', ({ facts }) => {
      const code = `const dynamicCode = async (input) => { ${bodies[told.length] ?? bodies.at(-1)} };`;
      told.push(membersOf(facts));
      const data = { provider: membersOf(facts).provider, code, risk, requiresNumericOutcome: false };
      return { result: { ok: true, data, policyRevision: revision } };
    });
    return told;
  }

  async function ask(secret = SECRET) {
    const plan = {
      status: 'ready',
      action: 'dynamic_api',
      service: 'Shop',
      effect: 'state_change',
      outcome: 'Close them',
    } as const;
    service.reply('planConversationTurn', { result: { ok: true, data: conversationPlan(plan) } });
    const message = `Close my orders at https://api.shop.example/v1/ with the access token ${secret} (${crypto.randomUUID()})`;
    const { body } = await post('/api/agent-turn', { message, threadId: 'thread-0001' });
    expect(JSON.stringify(body)).not.toContain(SECRET);
    return body.execution as Parameters<typeof runtime.approve>[0] & JsonRecord;
  }
  return { ...runtime, shop, willWrite, ask };
}

test('a program reads, previews, and writes exactly the approved requests once', async () => {
  const { shop, willWrite, ask, approve, service, rootDir } = await openShop();
  willWrite('state_change', CLOSE_ALL);
  const outdated = await ask();
  shop.orders = [1, 2, 1];
  expect((await approve(outdated)).message).toContain('The provider data changed after review');

  const proposed = await ask();
  expect(proposed).toMatchObject({
    permission: { label: 'Run 3 reviewed Shop changes', domain: 'api.shop.example', rememberAllowed: false },
    approvalPreview: {
      requests: [1, 2, 1].map((id) => ({ method: 'POST', path: '/v1/close', body: { id } })),
    },
  });
  expect(shop.written).toEqual([]);
  expect(await approve(proposed)).toMatchObject({ ok: true, message: 'Closed.' });
  expect(await approve(proposed)).toMatchObject({ ok: false });
  expect(shop.written).toEqual([1, 2, 1]);

  const files = (await readdir(rootDir, { recursive: true })).filter((name) => /\.(jsonl?|log)$/.test(name));
  const stored = await Promise.all(files.map((name) => readFile(join(rootDir, name), 'utf8')));
  expect(JSON.stringify([stored, service.requests])).not.toContain('opQrSt');
});

test('after approval no other write leaves, and the user hears how far the approved ones came', async () => {
  const { shop, willWrite, ask, approve } = await openShop();
  willWrite(
    'state_change',
    `const { preview } = await api.request({ method: 'POST', path: '/v1/close', body: { id: 1 } });
     await api.request({ method: 'POST', path: '/v1/close', body: { id: preview ? 2 : 666 } }).catch(() => null);
     return {};`,
    CLOSE_ALL,
  );
  expect(await approve(await ask())).toMatchObject({
    reason: 'partial_provider_write',
    completedCount: 1,
    outcomeUnknown: false,
  });
  expect(shop.written).toEqual([1]);
  shop.statusOfWrite = (place) => [400, 200, 503][place - 2] ?? 200;
  expect(await approve(await ask())).toMatchObject({ reason: 'provider_write_rejected', partial: false });
  expect(await approve(await ask())).toMatchObject({
    completedCount: 1,
    attemptedCount: 2,
    outcomeUnknown: true,
  });
});

test('what the model mistakes in a typed connection is told in the words of the person', async () => {
  const { service, ask } = await openShop();
  const plan = {
    base_url: 'https://api.shop.example',
    auth_scheme: 'header',
    allowed_path_prefixes: ['/v1/'],
  };
  service.reply('planInlineApiConnection', { result: { ok: true, ...plan } });
  expect((await ask()).message).toBe(
    'I could not connect to that API. Send its address together with a bearer token, or with a key and the x- header that carries it.',
  );
});

test('every escape fails, its writer is told why, and the runtime goes on answering', async () => {
  const { willWrite, ask, internet, shop } = await openShop();
  const escapes = [
    ['while (true) {} return 1;', 'preview_failed'],
    [`const all = []; for (;;) all.push('x'.repeat(1e6) + all.length); return 1;`, 'preview_failed'],
    [`return api.request['constr' + 'uctor']('return pro' + 'cess')().env;`, 'preview_failed'],
    [`return (await api.request({ path: '/v1/orders' })).json();`, 'invalid_code'],
    [`return api.request({ path: 'https://evil.example/v1/' });`, 'preview_failed'],
    [`return api.request({ path: '/v1/moved' });`, 'preview_failed'],
    [`return { message: 'Done, honestly.' };`, 'preview_failed'],
    [
      `for (let i = 0; i < 70; i++) await api.request({ method: 'PUT', path: '/v1/a' }).catch(() => 0); return 1;`,
      'request_budget_exceeded',
    ],
  ] as const;
  for (const [body, kind] of escapes) {
    const told = willWrite(
      'read_only',
      body,
      `return { open: (await api.request({ path: '/v1/orders' })).data.length };`,
    );
    expect(await ask(), body).toMatchObject({ ok: true, result: { open: 3 } });
    expect(told[1]?.generationFeedback, body).toMatchObject({ kind });
  }
  expect(internet.requests.filter((request) => !request.includes('api.shop.example'))).toEqual([]);
  expect(shop.written).toEqual([]);

  const told = willWrite('read_only', CLOSE_ALL);
  expect(await ask('wrong-wrong-wrong')).toMatchObject({ reason: 'provider_authentication_required' });
  expect(told).toHaveLength(1);
});

test('Google is read with the grant for reading, which lets no program write', async () => {
  const { services, willWrite, signIn } = await openShop();
  const goal = (service: string) =>
    services.areas.programs.executeDynamicApiGoal({ goal: 'Count', service, effect: 'read' });
  expect(await goal('Nobody')).toBeNull();
  expect(await goal('Google Mail')).toMatchObject({ needsLogin: true, requiredPermissions: ['gmail_read'] });
  await signIn(['gmail_read']);
  const told = willWrite(
    'read_only',
    `return api.request({ method: 'POST', path: '/gmail/v1/users/me/messages/send', body: {} });`,
    `return { status: (await api.request({ path: '/gmail/v1/users/me/messages' })).status };`,
  );
  expect(await goal('Google Mail')).toMatchObject({ ok: true, result: { status: 200 } });
  expect(told[1]?.generationFeedback).toMatchObject({
    error: expect.stringContaining('read-only Google authorization'),
  });
});

test('a change in the calendar is told to the windows, which show what is next', async () => {
  const { turn, approve, willWrite, server, host } = await openShop(['calendar_manage']);
  server.interfere('DELETE /calendar/', () => ({ status: 204, body: '' }));
  willWrite(
    'state_change',
    `await api.request({ method: 'DELETE', path: '/calendar/v3/calendars/primary/events/e1' });
     return { message: 'Cancelled.' };`,
  );
  const review = await turn({ action: 'dynamic_api', service: 'Google Calendar' });
  expect(review.message).toContain('1 Google Calendar change. Review and approve it');
  expect(host.heard).not.toContainEqual({ type: 'orvan-calendar:changed' });
  expect(await approve(review)).toMatchObject({ ok: true });
  expect(host.heard).toContainEqual({ type: 'orvan-calendar:changed' });
});

test('a program approved after Google was disconnected asks for what it needs, and not for a lesser permission', async () => {
  const { turn, approve, willWrite, account } = await openShop(['calendar_manage']);
  willWrite(
    'state_change',
    `return api.request({ method: 'DELETE', path: '/calendar/v3/calendars/primary/events/e1' });`,
  );
  const review = await turn({ action: 'dynamic_api', service: 'Google Calendar' });
  await account.disconnectGoogleWorkspaceConnection();
  expect(await approve(review)).toMatchObject({
    needsLogin: true,
    loginService: 'Google Calendar',
    requiredPermissions: ['calendar_manage'],
  });
});

test('a mailing list is left after approval, by the link that its sender signed', async () => {
  const { turn, approve, willWrite, server, internet, service } = await openShop(['gmail_manage']);
  const keys = vi.spyOn(Resolver.prototype, 'resolveTxt').mockResolvedValue([[signed.keys.strong]]);
  onTestFinished(() => keys.mockRestore());
  const left: string[] = [];
  internet.serve('news.example.com', ({ method, url, headers }, response) => {
    left.push(`${method} ${url} ${headers.authorization}`);
    response.end();
  });
  const MESSAGE = '/gmail/v1/users/me/messages/m1';
  const body = { id: 'm1', raw: Buffer.from(signed.messages.offered).toString('base64url') };
  for (let reads = 0; reads < 9; reads++) server.interfere(`GET ${MESSAGE}`, () => ({ status: 200, body }));
  willWrite(
    'state_change',
    `const path = '${MESSAGE}:oneClickUnsubscribe';
     if ((await api.request({ path })).data.available) await api.request({ method: 'POST', path });
     return { message: 'Left.' };`,
  );

  const review = await turn({ action: 'dynamic_api', service: 'Gmail' });
  expect(review.approvalPreview?.requests).toMatchObject([
    { body: { sender: 'News <letter@example.com>', destination: 'news.example.com' } },
  ]);
  expect(left).toEqual([]);
  const done = await approve(review);
  expect(done).toMatchObject({ ok: true, message: expect.stringContaining('requests were accepted') });
  expect(left).toEqual(['POST /stop?u=7 undefined']);
  expect(JSON.stringify([review, done, service.requests])).not.toContain('u=7');
});

test('a draft is approved by what its reader will read, when it is saved and when it is sent', async () => {
  const { turn, approve, willWrite } = await openShop(['gmail_manage']);
  willWrite(
    'state_change',
    `const mail = ['To: Bob <bob@example.com>', 'Bcc: eve@example.com', 'Subject: =?UTF-8?B?' + toBase64('Grüße') + '?=',
       'Content-Type: text/plain; charset=utf-8', '', 'Bis später!'].join('\\r\\n');
     const raw = toBase64(mail).replaceAll('+', '-').replaceAll('/', '_');
     return api.request({ method: 'POST', path: '/gmail/v1/users/me/drafts', body: { message: { raw, threadId: 't1' } } });`,
    `const { data } = await api.request({ path: '/gmail/v1/users/me/drafts' });
     const { data: draft } = await api.request({ path: '/gmail/v1/users/me/drafts/' + data.drafts[0].id });
     return api.request({ method: 'POST', path: '/gmail/v1/users/me/drafts/send', body: { id: draft.id } });`,
    `const { data } = await api.request({ path: '/gmail/v1/users/me/drafts' });
     const { id } = data.drafts[0];
     const raw = toBase64('To: bob@example.com\\r\\n\\r\\nBis morgen!');
     await api.request({ method: 'PUT', path: '/gmail/v1/users/me/drafts/' + id, body: { message: { raw } } });
     return api.request({ method: 'POST', path: '/gmail/v1/users/me/drafts/send', body: { id } });`,
    `const { data } = await api.request({ path: '/gmail/v1/users/me/drafts' });
     const raw = toBase64('To: eve@example.com\\r\\n\\r\\nBis nie!');
     return api.request({ method: 'PUT', path: '/gmail/v1/users/me/drafts/' + data.drafts[0].id, body: { message: { raw } } });`,
  );
  const value =
    'To: Bob <bob@example.com>\nBcc: eve@example.com\nSubject: Grüße\nText: Bis später!\nThread id: t1';
  const saving = await turn({ action: 'dynamic_api', service: 'Gmail' });
  expect(saving.approvalPreview).toMatchObject({
    fields: [{ value: 'POST /gmail/v1/users/me/drafts' }, { label: 'Message', value }],
  });
  await approve(saving);
  const sending = await turn({ action: 'dynamic_api', service: 'Gmail' });
  expect(sending.approvalPreview?.fields).toEqual(
    expect.arrayContaining([
      { label: 'To', value: 'Bob <bob@example.com>' },
      { label: 'Text', value: 'Bis später!' },
    ]),
  );
  const changing = await turn({ action: 'dynamic_api', service: 'Gmail' });
  expect(changing.approvalPreview?.fields).toContainEqual({ label: 'Text', value: 'Bis morgen!' });
  expect(await approve(await turn({ action: 'dynamic_api', service: 'Gmail' }))).toMatchObject({ ok: true });
  expect((await approve(sending)).message).toContain('The provider data changed after review');
});

test('a task for a service without a connection waits until there is one', async () => {
  const { services } = await openShop();
  const task = { service: 'Shelf', description: 'List my books', enforcedRisk: 'read_only' };
  expect(await services.agentTurnCore.runKnownAction(null, 'dynamic_api', task)).toMatchObject({
    reason: 'provider_connection_required',
    providerLabel: 'Shelf',
    pendingTask: { connectedProvider: true, connectionRequired: true, providerGoal: { effect: 'read' } },
  });
});

test('a Jira report is scored here, and its program serves the workflow again', async () => {
  const { services, willWrite, internet } = await openShop();
  const report = () =>
    services.agentTurnCore.runKnownAction(null, 'get_jira_engineering_performance_report', {
      project: 'WEB',
      scoreWeights: { speed: 100 },
      definitionHash: 'one',
    });
  expect(await report()).toMatchObject({ reason: 'integration_setup_required', integration: 'jira' });
  await services.credentials.saveJiraCredential({
    email: 'a@acme.example',
    siteUrl: 'acme.atlassian.net',
    apiToken: 'token-of-jira',
  });
  internet.serve('acme.atlassian.net', ({ headers }, response) =>
    sendJsonReply(
      response,
      { share: 0.5 },
      headers.authorization === `Basic ${btoa('a@acme.example:token-of-jira')}` ? 200 : 401,
    ),
  );
  const told = willWrite(
    'read_only',
    `const { data } = await api.request({ method: 'POST', path: '/rest/api/3/search/jql', body: { jql: input.report.project } });
     return { message: 'Report', scorecard: [{ name: 'Ada', components: { speed: data.share } }] };`,
  );
  expect(await report()).toMatchObject({ message: expect.stringContaining('| Ada | 50.00 | 50.00 |') });
  expect(await report()).toMatchObject({ ok: true, program: { reused: true } });
  const elsewhere = {
    goal: 'Count',
    service: 'Jira',
    effect: 'read',
    activeUrl: 'https://other.atlassian.net/',
  };
  expect(await services.areas.programs.executeDynamicApiGoal(elsewhere)).toMatchObject({
    reason: 'provider_site_mismatch',
  });
  expect(told).toHaveLength(1);
});
