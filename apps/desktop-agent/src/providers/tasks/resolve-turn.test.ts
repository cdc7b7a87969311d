/*
 * Checks how a task in a connected app is resolved: which calls reach its server, which wait for
 * approval, and in what words an outage, a refusal or a missing connection is told.
 * `openTestTasks` supplies the server and a scripted planner; a test queues steps with `plan` or
 * answers with `reply` before the call that uses them. `execute` gives an execution, `run` a whole
 * turn or null, and a held execution is handed to `approve` to go on. Parts of `tasks.tools` are
 * swapped with `Object.assign`, so later steps of a test see what earlier ones put there. The last
 * two tables ask the tool policy directly, without a server.
 */
import { expect, onTestFinished, test, vi } from 'vitest';

import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ProviderConnection, SiteMcpConnection } from '#shared/providers/connection.ts';
import type { ProviderToolDescriptor, ProviderToolResult } from '#shared/providers/tools.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { JIRA } from '../../integrations/testing/test-jira.ts';
import { siteMcpDescriptor } from '../sites/site-store.ts';
import { connectionTo, createClientInMemory, REDIRECT_URL } from '../testing/client-in-memory.ts';
import { noApiPrograms, openTestTasks, type TestTasksOptions } from '../testing/open-test-tasks.ts';
import { call, done } from '../testing/planner-steps.ts';
import { toolPolicyOf } from './tools/tool-policy.ts';
import { executeConnectedAppRead } from './workflow-reads.ts';

/**
 * One tool declares that it only reads, the other declares nothing. That difference decides below
 * whether a call runs at once or is held.
 */
const tools = {
  list_notes: { annotations: { readOnlyHint: true }, run: () => 'Buy milk' },
  add_note: { run: () => 'Added' },
};
const text = (words: string) => ({ type: 'text', text: words });
/**
 * With this option a change for an app that isn't connected resolves to null, so that something
 * else can take over, instead of asking the user to connect.
 */
const DELEGATED = { allowUnavailableFallback: true };
const FORBIDDEN = 'Nothing was changed. Check what your account may do there.';

/**
 * Scripts the answer that picks one tool for the request. `choice` is spread after `ok: true` and
 * can override it, and `options` can replace the default tools.
 */
async function openWithChoice(choice: object, options: Partial<TestTasksOptions> = {}) {
  const tasks = await openTestTasks({ tools, ...options });
  tasks.service.reply('selectProviderToolWithAI', { result: { ok: true, ...choice } });
  return tasks;
}

test('one read is enough for a workflow, which can never write', async () => {
  const tasks = await openWithChoice(call('list_notes'));
  // Reads `tasks.tools` at each call, so the choice scripted further down applies to the last
  // read.
  const read = (service: string) =>
    executeConnectedAppRead(tasks.tools, { service, instructions: 'All notes' }, {});
  expect(await read('Notes')).toMatchObject({ ok: true, action: 'connected_app_read', message: 'Buy milk' });
  expect(await read('Slack')).toMatchObject({ reason: 'integration_setup_required', integration: 'Slack' });
  // An app that isn't connected answers with a reason, but a name outside the supported ones
  // throws. Here it differs from "Notes" only in its first letter.
  await expect(read('notes')).rejects.toThrow('Choose a supported app');

  // Now the choice falls on the tool that writes. It is refused as unavailable, and the count of
  // one shows that only the first read ever reached the server.
  tasks.service.reply('selectProviderToolWithAI', { result: { ok: true, ...call('add_note') } });
  expect((await read('Notes')).message).toContain('unavailable action');
  expect(tasks.server.calls).toHaveLength(1);
});

// In the first row the tool takes a `name` and is picked; in the second its schema lists no
// properties and the pick fails, since `ok: false` is spread over `ok: true`. Both must still lead
// to the planner's two calls.
test.for([
  // Nobody knows beforehand how many pages a list has.
  { inputSchema: { type: 'object', properties: { name: { type: 'string' } } }, picked: call('find') },
  { inputSchema: { type: 'object' }, picked: { ok: false } },
] as const)(
  'the only tool of an app is called as often as the request takes: %j',
  async ({ inputSchema, picked }) => {
    const tasks = await openTestTasks({
      tools: { find: { ...tools.list_notes, inputSchema, run: ({ name }) => `${name} is in.` } },
    });
    tasks.service.reply('selectProviderToolWithAI', { result: { ok: true, ...picked } });
    // One call for Kim, one for Ana, then the closing words. Stopping after the first result would
    // leave one call on the server instead of two.
    tasks.plan(call('find', { name: 'Kim' }), call('find', { name: 'Ana' }), done('Both are in.'));
    expect(await tasks.execute('read')).toMatchObject({ ok: true, message: 'Both are in.' });
    expect(tasks.server.calls).toHaveLength(2);
  },
);

// Even a task that only reads is held when its tool carries no hints. After approval the user gets
// a sentence, while `outputText` keeps the exact JSON that the tool returned.
test('a tool without hints asks before it reads, and what it sends is told in words', async () => {
  const list = { items: [{ id: 'i1', title: 'Milk' }], next_cursor: null };
  const tasks = await openWithChoice(call('search_items', { query: 'milk' }), {
    tools: { search_items: { run: () => list } },
  });
  const held = await tasks.execute('read');
  expect(held).toMatchObject({
    reason: 'permission_required',
    message:
      'Let Notes run “Search items” to answer this? It may do more than read. Nothing has changed yet.',
  });
  // The reply depends on the facts handed over: "Milk is on your list." can only come out if the
  // tool's result was among them.
  tasks.service.reply('summarizeCompletedExecution', ({ facts }) => ({
    result: JSON.stringify(facts).includes('Milk') ? 'Milk is on your list.' : 'Nothing is there.',
  }));
  expect(await tasks.approve(held)).toMatchObject({
    ok: true,
    message: 'Milk is on your list.',
    outputText: JSON.stringify(list),
  });
});

test('what was found is told to somebody who knows what was asked', async () => {
  const tasks = await openWithChoice(call('search_items'), {
    tools: { search_items: { run: () => 'Milk' } },
  });
  // The description, the original command and the latest request all differ, so the final text
  // shows which of them were passed on.
  const task = { description: 'Is there milk?', originalCommand: 'Are there eggs?' };
  const held = await tasks.execute('read', task, { userRequest: 'No, milk' });
  // Echoes the goal and the message from the facts instead of summarising, which turns the answer
  // into a record of what the summariser was given.
  tasks.service.reply('summarizeCompletedExecution', ({ facts }) => {
    const { message, execution } = membersOf(facts);
    return { result: `${textOf(membersOf(membersOf(execution).extractedData).goal)} ${textOf(message)}` };
  });
  // The description comes first, then the original command, a blank line and the latest request.
  expect((await tasks.approve(held)).message).toBe('Is there milk? Are there eggs?\n\nNo, milk');
});

// The second row claims to be read-only and is held all the same, because a hint alone doesn't
// outweigh a name that says it adds something.
test.for([
  ['add_note', {}],
  // Many servers put one hint on all of their tools.
  ['notes_add_note', { readOnlyHint: true }],
] as const)(
  'a single write is held, and one whose reply is lost is not called a failure: %j',
  async ([name, annotations]) => {
    const add = { ...tools.add_note, annotations };
    // The `financial` mark on the provider shows up as the risk of the permission that is asked
    // for.
    const tasks = await openTestTasks({ tools: { [name]: add }, provider: { financial: true } });
    tasks.plan(call(name), done('Added'));
    const turn = await tasks.run('state_change');
    expect(turn).toMatchObject({ status: 'needs_input', execution: { permission: { risk: 'financial' } } });
    expect(await tasks.approve(turn!.execution!)).toMatchObject({ ok: true, message: 'Added', route: 'mcp' });

    // The connection is cut once the call has arrived, so the app may have made the change. An
    // answer that nothing happened could lead to doing it twice; the error says `outcomeUnknown`
    // instead.
    tasks.server.interfere('tools/call', (response) => response.destroy());
    await expect(tasks.approve(turn!.execution!)).rejects.toMatchObject({ outcomeUnknown: true });
  },
);

// Three kinds of input that are turned down before sending: a nested key named `constructor`, a
// text of 65,536 characters that the JSON around it makes longer still, and a reference to a step
// whose result isn't there. The title prints only the row number.
test.for([{ a: { constructor: 1 } }, { text: 'x'.repeat(65_536) }, { text: '$steps.one' }])(
  'unsafe arguments reach no tool (%#)',
  async (args) => {
    const tasks = await openWithChoice(call('list_notes', args), { tools: { list_notes: tools.list_notes } });
    expect((await tasks.execute('read')).message).toContain('invalid or oversized inputs');
    expect(tasks.server.calls).toEqual([]);
  },
);

const URL = 'https://login.example.com/';
// Each row holds what the listing yields, then the reason for a connection the user did not add,
// then the reason for one they did. Undefined in the middle means no execution at all: the network
// failure and the plain error are passed over there, while a needed sign-in is reported in both
// cases.
test.for<[ProviderToolResult | Error, string | undefined, string]>([
  [{ authorizationUrl: URL, userCode: 'ABCD' }, 'provider_login_required', 'provider_login_required'],
  [
    { authorizationUrl: URL, reconnectRequired: true },
    'provider_authentication_required',
    'provider_authentication_required',
  ],
  [
    Object.assign(new Error(), { mcpFailureReason: 'authorization_expired' }),
    'provider_authentication_required',
    'provider_authentication_required',
  ],
  [Object.assign(new Error(), { mcpFailureReason: 'network' }), undefined, 'provider_access_unavailable'],
  [new Error(), undefined, 'provider_action_failed'],
])(
  'a listing that fails is left to the browser only where the user has not connected the app (%#)',
  async ([listing, reviewed, own]) => {
    const tasks = await openTestTasks({ tools });
    const listProviderTools = async () => (listing instanceof Error ? Promise.reject(listing) : listing);
    Object.assign(tasks.tools, { client: { listProviderTools } });
    expect((await tasks.execute('read', {}, DELEGATED))?.reason).toBe(reviewed);

    // The same listing is met again, now through a connection whose source is
    // `user_connected_site`. Only the directory changes between the two halves.
    const connection = connectionTo(tasks.server.endpoint, { source: 'user_connected_site' });
    const directory = { ...tasks.tools.directory, discoverProviderConnection: async () => connection };
    Object.assign(tasks.tools, { directory });
    expect((await tasks.execute('read', {}, DELEGATED)).reason).toBe(own);
  },
);

// Status 0 stands for a connection that is cut without an answer; any other number is sent as the
// HTTP status.
test.each([
  ['could not be reached.', 0],
  ['answered with an error (HTTP 503).', 503],
])('a question to a server that has no time for it: %s', async (words, status) => {
  const tasks = await openTestTasks({ tools });
  // All three methods are disturbed, so neither the opening exchange nor the listing of tools gets
  // through.
  for (const method of ['server/discover', 'initialize', 'tools/list'])
    tasks.server.interfere(method, (response) =>
      status ? response.writeHead(status).end() : response.destroy(),
    );
  expect(await tasks.execute('read')).toMatchObject({
    reason: 'provider_action_failed',
    message: expect.stringContaining(`Notes ${words}`),
  });
});

// The wording is that of `noResult`, which treats 429 and 503 alike. The server's `retry-after`
// does not appear in it.
test.each([429, 503])('a question for which an app is too busy says so: %d', async (status) => {
  const tasks = await openTestTasks({ tools });
  tasks.server.interfere('tools/call', (response) =>
    response.writeHead(status, { 'retry-after': '2' }).end(),
  );
  tasks.plan(call('list_notes'));
  expect((await tasks.execute('read')).message).toBe(
    'Notes is too busy to answer right now. Nothing else was attempted.',
  );
});

// With a redirect address in the context and external authorisation on the connection, a sign-in
// is looked for. The host answers 503 to that, and the user must hear of the outage rather than be
// asked to sign in.
test('a server that is down when its sign-in is looked for is told as down', async () => {
  const tasks = await openTestTasks({ tools });
  tasks.internet.serve('mcp.example.com', (_request, response) => response.writeHead(503).end());
  const site = connectionTo(tasks.server.endpoint, { oauth: { externalAuthorization: true } });
  Object.assign(tasks.tools, {
    directory: { ...tasks.tools.directory, discoverProviderConnection: async () => site },
  });
  const { message } = await tasks.execute('read', {}, { redirectUrl: REDIRECT_URL });
  expect(message).toContain('answered with an error (HTTP 503).');
});

// A row gives the expected words, the status, and optionally the method that fails and the body
// sent with it. Without a method it is the opening exchange that fails. A message in a JSON error
// is quoted to the user; an HTML page is not.
test.for([
  ['could not be reached. Nothing was changed. Check your connection, then try again.', 0],
  ['answered with an error (HTTP 503). Nothing was changed. Try again later.', 503],
  ['answered with an error (HTTP 429). Nothing was changed. Try again later.', 429, 'tools/call'],
  [`refused this: “Ask Ada”. ${FORBIDDEN}`, 403, 'tools/call', '{"error":{"message":"Ask Ada"}}'],
  [`refused this. ${FORBIDDEN}`, 403, 'tools/call', '<html><h1>403 Forbidden</h1></html>'],
] as const)('an approved step that its app turns away says: %s', async ([words, status, method, reply]) => {
  const tasks = await openTestTasks({ tools: { add_note: tools.add_note } });
  tasks.plan(call('add_note'), done('Added'));
  const held = await tasks.execute('state_change');
  // The approval goes through a fresh client. The one that listed the tools may already be
  // connected, and would then not send the `server/discover` or `initialize` that some rows turn
  // away.
  Object.assign(tasks.tools, { client: createClientInMemory({ onStop: onTestFinished }) });
  for (const refused of method ? [method] : ['server/discover', 'initialize'])
    tasks.server.interfere(refused, (response) =>
      status ? response.writeHead(status).end(reply) : response.destroy(),
    );
  expect(await tasks.approve(held)).toMatchObject({ ok: false, message: `Notes ${words}` });
});

// The tool was held because it has no hints, yet the task was a read. A 503 to the call is a
// definite answer, so the user is told that nothing was changed.
test('a question that an app without hints turns away has changed nothing', async () => {
  const tasks = await openTestTasks({ tools: { search_notes: { run: () => [] } } });
  tasks.plan(call('search_notes'), done('None'));
  const held = await tasks.execute('read');
  tasks.server.interfere('tools/call', (response) => response.writeHead(503).end());
  expect((await tasks.approve(held)).message).toBe(
    'Notes answered with an error (HTTP 503). Nothing was changed. Try again later.',
  );
});

test('an approved change whose app is gone by then was certainly not made', async () => {
  const tasks = await openTestTasks({ tools: { add_note: tools.add_note } });
  tasks.plan(call('add_note'));
  const held = await tasks.execute('state_change');
  // The network is gone before the approval starts, so the request can't have arrived. That allows
  // a firm "Nothing was changed", unlike a reply that is lost after the call was received.
  const { message } = await tasks.internet.whileOffline(() => tasks.approve(held));
  expect(message).toBe(
    'Notes could not be reached. Nothing was changed. Check your connection, then try again.',
  );
});

// A 401 normally leads to a sign-in. This server offers none, so the answer sends the user to its
// provider instead of to a login that doesn't exist.
test('a change that a server without a sign-in refuses has not happened', async () => {
  const tasks = await openTestTasks({ tools: { add_note: tools.add_note } });
  tasks.plan(call('add_note'));
  const context = { redirectUrl: REDIRECT_URL };
  const held = await tasks.execute('state_change', {}, context);
  tasks.server.interfere('tools/call', (response) => response.writeHead(401).end());
  expect((await tasks.approve(held, context)).message).toBe(
    'Notes refused this and offers no sign-in. Nothing was changed. Ask its provider what it needs.',
  );
});

// A link alone is told as its name, description and address joined by dashes. Next to a text block
// with data the link is left out, and the data arrives as it was written.
test('the links that a tool returns reach the planner, and data beside links stays data', async () => {
  const link = { type: 'resource_link', name: 'Plan', description: 'For May', uri: 'notes://plan' };
  const data = { type: 'text', text: '{"count":1}' };
  const reading = (content: object[]) => ({ annotations: { readOnlyHint: true }, run: () => ({ content }) });
  const tasks = await openTestTasks({
    tools: { find_links: reading([link]), count_links: reading([data, link]) },
  });
  tasks.plan(call('find_links'), call('count_links'), done('One plan.'));
  await tasks.execute('read');
  // The last thing the planner was told holds the transcript of both calls, in the order in which
  // they were made.
  expect(tasks.told.at(-1)?.transcript).toMatchObject([
    { result: 'Plan – For May – notes://plan' },
    { result: data.text },
  ]);
});

/**
 * Has no description, so its text has two parts where the link in the test above has three.
 */
const LINK = { type: 'resource_link', name: 'Plan', uri: 'notes://plan' };

// Each row holds the content, the structured content and what the planner should get. Text that
// says something else is kept beside the structure. `{ "id": 7 }` differs from it only in spacing
// and is told once, as are two blocks that together equal the `result` list. Plain text keeps its
// indentation and its last line break.
test.for([
  [[text('Added as no. 7')], { ok: true }, { text: 'Added as no. 7', structuredContent: { ok: true } }],
  [[LINK], { ok: true }, { text: 'Plan – notes://plan', structuredContent: { ok: true } }],
  [[text('{ "id": 7 }')], { id: 7 }, { id: 7 }],
  [[text('{"id":7}'), text('8')], { result: [{ id: 7 }, 8] }, { result: [{ id: 7 }, 8] }],
  [[text('  - a\n  - b\n')], undefined, '  - a\n  - b\n'],
])('the planner is told all that a tool says, and once: %j', async ([content, structuredContent, kept]) => {
  const run = () => ({ content, structuredContent });
  const tasks = await openTestTasks({
    tools: { ...tools, find_notes: { annotations: { readOnlyHint: true }, run } },
  });
  tasks.plan(call('find_notes'), done('One.'));
  await tasks.execute('read');
  // Compares the whole list, so a result that was told twice, or an extra entry, would fail too.
  expect(listOf(tasks.told.at(-1)?.transcript).map((entry) => membersOf(entry).result)).toEqual([kept]);
});

test('a step approved after its app was disconnected is not sent: the app is to be connected, or asks anew', async () => {
  // The test changes this record while the client reads it through `siteMcpConnections`, which is
  // how a disconnection between holding and approving is played out.
  const stored: Record<string, SiteMcpConnection> = {};
  const client = createClientInMemory({
    onStop: onTestFinished,
    siteStore: {
      siteMcpConnections: async () => stored,
      updateExistingSiteMcpConnection: async () => {},
      removeSiteMcpConnection: async () => {},
    },
  });
  const tasks = await openTestTasks({ tools: { add_note: tools.add_note }, neighbours: { client } });
  const { endpoint } = tasks.server;
  const site = { ...siteMcpDescriptor('example.com', { name: 'Notes', endpoint }), approvedAt: 1 };
  const { connectionId } = site;
  stored[connectionId] = site;
  // The directory keeps returning the connection as it was at first, so what happened since can be
  // learned only from the store.
  const directory = { ...tasks.tools.directory, discoverProviderConnection: async () => site };
  Object.assign(tasks.tools, { directory });
  tasks.plan(call('add_note'), done('Added'));
  const held = await tasks.execute('state_change');

  // The step was held while the site was approved, and is approved after that has ended. Nothing
  // may be sent, and the user is asked to connect again.
  stored[connectionId] = { ...site, state: 'available', lifecycleState: 'disconnected', approvedAt: null };
  expect(await tasks.approve(held)).toMatchObject({
    needsLogin: true,
    message: 'Notes was disconnected, so nothing was sent. This can go on once it is connected again.',
  });
  // `approvedAt` is now 2, while the step was held under 1. An approval given for the old
  // connection doesn't carry over, so permission is asked once more and no call has been made yet.
  stored[connectionId] = { ...site, state: 'connected', lifecycleState: 'connected', approvedAt: 2 };
  const again = await tasks.approve(held);
  expect([again.reason, tasks.server.calls]).toEqual(['permission_required', []]);
  // Only the newly held execution goes through.
  expect(await tasks.approve(again)).toMatchObject({ ok: true, message: 'Added' });
});

// The last column is the answer that stays with the app, or null where the task is left to the
// open page. Naming the site or giving an address on it means the page; naming only the app means
// the app, so its refusal is the answer.
test.each([
  ['for the site', { service: 'shop.example.com' }, null],
  ['at an address', { service: 'Notes', url_or_query: 'https://shop.example.com/tea' }, null],
  ['for the app', { service: 'Notes' }, { assistantMessage: 'Notes sells no tea.' }],
])(
  'beside a page of its site, what an app can’t do goes on there unless the app was meant: %s',
  async (_, task, left) => {
    const tasks = await openTestTasks({ tools });
    // The open page is on a subdomain of this domain, which ties the connection to the page beside
    // it.
    const connection = connectionTo(tasks.server.endpoint, { domain: 'example.com', approvedAt: 1 });
    const directory = { ...tasks.tools.directory, discoverProviderConnection: async () => connection };
    Object.assign(tasks.tools, { directory });
    tasks.plan(call('list_notes'), { status: 'blocked', message: 'Notes sells no tea.' });
    const beside = { ...DELEGATED, activeUrl: 'https://shop.example.com/tea' };
    const turn = await tasks.run('state_change', task, beside);
    // In each row the app was tried first: one read was made before the planner gave up.
    expect(tasks.server.calls).toHaveLength(1);
    if (left) expect(turn).toMatchObject(left);
    else expect(turn).toBeNull();
  },
);

// An empty list of methods shows that the server wasn't even asked for its tools. The words about
// Google Cloud Console belong to ids that start with `google_cloud` and must not turn up here.
test('a provider that may only be read leaves a change to the user', async () => {
  const tasks = await openTestTasks({ tools, provider: { accessMode: 'read_only' } });
  const { reason, message } = await tasks.execute('state_change');
  expect([reason, tasks.server.methods]).toEqual(['manual_action_required', []]);
  expect(message).not.toContain('Google');
});

test('without a connection: an adapter, a saved API, the browser, and last the request to connect', async () => {
  const tasks = await openTestTasks({ tools });
  const task = { service: 'Ledger' };
  // A read for an unknown app is passed on even without the fallback option. A change is passed on
  // only with it, and otherwise asks for the connection.
  expect(await tasks.run('read', task)).toBeNull();
  expect(await tasks.run('state_change', task, DELEGATED)).toBeNull();
  expect(await tasks.run('state_change', task)).toMatchObject({
    assistantMessage: 'I need access to Ledger to continue.',
    pendingTask: { connectionRequired: true, providerGoal: { effect: 'state_change' } },
    execution: { reason: 'provider_connection_required', route: '' },
  });
  // Whoever says too early that they have signed in doesn't lose what they had approved.
  const proposedCall = { service: 'Ledger', tool: 'add_entry', arguments: { text: 'Tea' } };
  // This task already waits for its provider, so the fallback option no longer sends it elsewhere.
  // The answer asks for the sign-in, and since that sets `needsLogin`, `providerPendingTask` keeps
  // the proposed call.
  const waited = { ...task, connectedProvider: true, connectionMode: 'provider', proposedCall };
  expect(await tasks.run('state_change', waited, DELEGATED)).toMatchObject({
    pendingTask: { proposedCall },
    execution: { reason: 'provider_authentication_required' },
  });

  const executeDynamicApiGoal = vi.fn(async () => ({ ok: true, message: 'Booked' }));
  const saved = { descriptor: { id: 'ledger', label: 'Ledger' }, credential: { value: 'key' } };
  // From here on a saved API is found for the service, and the fake program records how it is
  // called.
  Object.assign(tasks.tools, {
    apis: { findGenericApiConnection: async () => saved },
    programs: () => ({ ...noApiPrograms, executeDynamicApiGoal }),
  });
  // A source that still points to a step with no result stops the task before the program runs.
  // The check for exactly one call below would fail if it had run.
  expect((await tasks.execute('state_change', { ...task, source: ['$steps.one'] })).message).toContain(
    'source content is unavailable',
  );
  expect(await tasks.execute('state_change', task)).toMatchObject({ message: 'Booked', route: 'api' });
  expect(executeDynamicApiGoal).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ service: 'ledger' }),
    expect.objectContaining({ credential: saved.credential }),
  );

  // The saved API from above is still in place, so this also shows that an adapter comes before
  // it.
  Object.assign(tasks.tools, {
    guidance: { lookupServiceAccessGuidance: async () => ({ nativeAction: 'run_codex_task' }) },
    runNativeIntegration: async () => ({ ok: false, reason: 'permission_required' }),
  });
  // The adapter's answer has `ok: false` and no `needsUserInput`. The reason `permission_required`
  // alone turns it into a waiting turn with `ok: true`.
  expect(await tasks.run('state_change', { ...task, source: { kind: 'document' } })).toMatchObject({
    ok: true,
    status: 'needs_input',
  });
});

test('a Jira task that waited for a connection goes on with the token that was saved meanwhile', async () => {
  const tasks = await openTestTasks({ tools });
  const executeDynamicApiGoal = async () => ({ ok: true, message: 'Two are open.' });
  Object.assign(tasks.tools, {
    readJiraCredential: async () => JIRA,
    programs: () => ({ dynamicApiConnectionMetadata: () => ({ id: 'jira' }), executeDynamicApiGoal }),
  });
  // The task still says that a connection is required, although a credential can be read by now.
  // The saved one has to win over that old mark, for reads and changes alike and even with the
  // fallback option.
  const waited = { connectedProvider: true, connectionRequired: true };
  for (const effect of ['read', 'state_change'])
    expect(await tasks.execute(effect, waited, DELEGATED)).toMatchObject({ message: 'Two are open.' });
});

test('who changes a part of what a program proposes has it written anew from what was shown', async () => {
  const tasks = await openTestTasks({ tools });
  const approvalPreview = { fields: [{ label: 'Text', value: 'Hi Bob, I’ll come.' }] };
  // The unused parameter gives the mock its signature, so that the goal can be read from its last
  // call below.
  const executeDynamicApiGoal = vi.fn(async (_goal: JsonRecord) => ({
    ok: false,
    needsUserInput: true,
    dynamicApiPlan: {},
    approvalPreview,
  }));
  Object.assign(tasks.tools, { programs: () => ({ ...noApiPrograms, executeDynamicApiGoal }) });
  const shown = await tasks.run('state_change', { service: 'Ledger' });
  // Hands the pending task back with a new description, as a follow-up about the shown text would.
  // The program must then find the earlier wording in the conversation, or it couldn't change just
  // one part of it.
  await tasks.run('state_change', { ...shown?.pendingTask, description: 'Write Dear Bob' });
  const { conversationMessages } = executeDynamicApiGoal.mock.lastCall![0];
  expect(JSON.stringify(conversationMessages)).toContain('Text: Hi Bob, I’ll come.');
});

// Shows which statement wins. A destructive hint beats a read-only one, and
// `approvalRequiredTools` beats it as well. `readOnlyTools` helps only where the server gives no
// hint, as an explicit `readOnlyHint: false` overrules it. With `tool_login`, `readOnlyHint:
// false` alone doesn't make a tool a change, but a destructive hint does. A `read_only` connection
// gives `manual_only`.
test.for<[Partial<ProviderConnection>, ProviderToolDescriptor['annotations'], string]>([
  [{}, {}, 'state_change'],
  [{}, { readOnlyHint: true }, 'read_only'],
  [{}, { readOnlyHint: true, destructiveHint: true }, 'state_change'],
  [{ readOnlyTools: ['get_note'] }, {}, 'read_only'],
  [{ readOnlyTools: ['get_note'] }, { readOnlyHint: false }, 'state_change'],
  [{ approvalRequiredTools: ['get_note'] }, { readOnlyHint: true }, 'state_change'],
  [{ accessMode: 'read_only' }, { readOnlyHint: true }, 'manual_only'],
  [{ authMode: 'tool_login' }, { readOnlyHint: false }, 'read_only'],
  [{ authMode: 'tool_login' }, { destructiveHint: true }, 'state_change'],
])('on a connection with %j, a tool that says %j is %s', ([more, annotations, risk]) => {
  const policy = toolPolicyOf(connectionTo('https://mcp.example.com/', more), openTestPolicy());
  const tool = { name: 'get_note', title: null, description: '', inputSchema: {}, annotations };
  expect(policy.providerToolRisk(tool, {}, 'read')).toBe(risk);
});

// The hint is the same for all names, so the name alone decides. What matters is where a word
// stands: `pizza_order` is held but `get_order` and `order_status` run, and `flight_check_in` is
// held but `check_in_times` runs. Camel case is read like underscores, and a second verb counts
// too, as in `search_and_replace`.
test.each([
  ['send_message', false],
  ['chat_post_message', false],
  ['notesCreatePage', false],
  ['place_order', false],
  ['bistro_reserve_table', false],
  ['make_reservation', false],
  ['pizza_order', false],
  ['buy', false],
  ['set_status', false],
  ['flight_check_in', false],
  ['check_off', false],
  ['clear_list', false],
  ['find_or_create_contact', false],
  ['search_and_replace', false],
  ['check_in_times', true],
  ['get_terms_and_conditions', true],
  ['get_order', true],
  ['order_status', true],
  ['place_details', true],
  ['blog_post_details', true],
  ['blog_get_update_status', true],
  ['add', true],
  ['created_notes', true],
])('%s, which its server says only reads, runs unasked: %s', (name, runs) => {
  const policy = toolPolicyOf(connectionTo('https://mcp.example.com/'), openTestPolicy());
  const annotations = { readOnlyHint: true };
  const tool = { name, title: null, description: '', inputSchema: {}, annotations };
  expect(policy.runsWithoutApproval(tool)).toBe(runs);
});
