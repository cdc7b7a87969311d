import { mkdtempDisposable } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ProtocolError } from '@modelcontextprotocol/server';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { executionFailure } from '../../execution/failure.ts';
import { withExecutionContext } from '../../execution/scope.ts';
import { argumentsToSend, checkProviderArguments } from '../tasks/tools/arguments.ts';
import {
  connectionTo,
  createClientInMemory,
  noGoogleProviderAccess,
  REDIRECT_URL,
} from '../testing/client-in-memory.ts';
import { type McpServerOptions, serveMcp } from '../testing/mcp-server.ts';
import { openTestInternet, sendJsonReply } from '../testing/test-internet.ts';
import { isExpiredMcpSessionError } from './failures.ts';
import { sanitizeToolResult, sanitizeTools } from './sanitize.ts';

async function open(options?: McpServerOptions) {
  const internet = await openTestInternet();
  const server = serveMcp(internet, options);
  const connection = connectionTo(server.endpoint, { publicNetworkOnly: true, persistSession: true });
  return { internet, server, connection, client: createClientInMemory({ onStop: onTestFinished }) };
}

test.each([true, false])(
  'a server without OAuth is used without a sign-in (sessions: %s)',
  async (keepsSessions) => {
    const { internet, server, client, connection } = await open({ keepsSessions });
    const site = { ...connection, oauth: { externalAuthorization: true } };
    expect(await client.listProviderTools(site, { redirectUrl: REDIRECT_URL })).toMatchObject({
      server: { name: 'notes', version: '1.2.3' },
      tools: [
        { name: 'list_notes', title: null, annotations: { readOnlyHint: true, openWorldHint: true } },
        { annotations: {} },
      ],
    });
    await client.callProviderTool(site, 'add_note', ['no', 'record'], { redirectUrl: REDIRECT_URL });
    expect(server.calls).toEqual([{ name: 'add_note', arguments: {} }]);
    expect(server.methods.filter((method) => method === 'server/discover')).toHaveLength(1);

    // The next launch knows that, and looks for no sign-in again.
    const lookups = () => internet.requests.filter((request) => request.includes('.well-known')).length;
    const before = lookups();
    const restarted = createClientInMemory({ onStop: onTestFinished, records: client.records });
    const known = { ...site, state: 'connected', tools: [{ name: 'add_note' }] } as typeof site;
    expect((await restarted.listProviderTools(known, { redirectUrl: REDIRECT_URL })).tools).toHaveLength(2);
    expect([before > 0, lookups()]).toEqual([true, before]);
  },
);

test.each<[string, (response: ServerResponse) => unknown]>([
  ['never', () => {}],
  [
    'with a stream that stays empty',
    (response) => response.writeHead(200, { 'content-type': 'text/event-stream' }).write(':\n\n'),
  ],
  ['as if it were news', (response) => response.writeHead(202).end()],
  [
    'without its id',
    (response) => sendJsonReply(response, { id: null, error: { code: -32601, message: 'What?' } }),
  ],
])('an older server is used, though it answers the question for newer versions %s', async (_, reply) => {
  const { server, client, connection } = await open({ keepsSessions: true });
  server.interfere('server/discover', reply);
  expect((await client.listProviderTools(connection)).tools).toHaveLength(2);
});

test.each([
  { protocolVersion: '2024-11-05', capabilities: { tools: true }, serverInfo: { name: 'notes' } },
  { protocolVersion: '1.0', serverInfo: null },
])('a server is used that introduces itself as %j', async (result) => {
  const { server, client, connection } = await open({ keepsSessions: true });
  server.interfere('initialize', (response) => sendJsonReply(response, { result }));
  server.interfere('notifications/initialized', (response) => response.writeHead(404).end());
  server.interfere('tools/list', (response) =>
    sendJsonReply(response, { result: { tools: [{ name: 'a' }] } }),
  );
  expect((await client.listProviderTools(connection)).tools).toMatchObject([{ name: 'a' }]);
});

test('the tools on every page are found, also on a server that never says which is the last', async () => {
  const run = () => 'Sunny';
  const tools = Object.fromEntries(Array.from({ length: 120 }, (_, index) => [`tool_${index}`, { run }]));
  const { server, client, connection } = await open({ tools, pageSize: 50 });
  expect((await client.listProviderTools(connection)).tools).toHaveLength(120);

  const lists = Array.from(
    { length: 2 },
    () =>
      (response: ServerResponse, _: unknown, { id }: JsonRecord) => {
        const result = {
          resultType: 'complete',
          ttlMs: 0,
          cacheScope: 'private',
          tools: [{ name: 'only', inputSchema: { type: 'object' } }],
          nextCursor: 'again',
        };
        sendJsonReply(response, { jsonrpc: '2.0', id, result });
      },
  );
  for (const list of lists) server.interfere('tools/list', list);
  expect((await client.listProviderTools(connection)).tools).toMatchObject([{ name: 'only' }]);
});

test('a saved session is resumed after a restart, and one that has expired is begun anew', async () => {
  const { server, client, connection } = await open({ keepsSessions: true });
  await client.listProviderTools(connection);
  const restarted = createClientInMemory({ onStop: onTestFinished, records: client.records });
  expect((await restarted.listProviderTools(connection)).server).toEqual({ name: 'notes', version: '1.2.3' });
  const handshakes = () => server.methods.filter((method) => method === 'initialize').length;
  expect(handshakes()).toBe(1);

  server.endSessions();
  await expect(restarted.listProviderTools(connection)).rejects.toSatisfy(isExpiredMcpSessionError);
  expect((await restarted.listProviderTools(connection)).tools).toHaveLength(2);
  expect(handshakes()).toBe(2);
});

test.each([200, 500])(
  'tools are listed in a new session where the server says in its own way (HTTP %i) that one has ended',
  async (status) => {
    const { server, client, connection } = await open({ keepsSessions: true });
    await client.listProviderTools(connection);
    server.interfere('tools/list', (response, _, { id }) =>
      sendJsonReply(
        response,
        { jsonrpc: '2.0', id, error: { code: -32001, message: 'Who are you?' } },
        status,
      ),
    );
    expect((await client.listProviderTools(connection)).tools).toHaveLength(2);
    expect(server.methods.filter((method) => method === 'initialize')).toHaveLength(2);
  },
);

test('a write that comes to an ended session is made once, in a new one', async () => {
  const { server, client, connection } = await open({ keepsSessions: true });
  await client.listProviderTools(connection);
  server.endSessions();
  expect((await client.callProviderTool(connection, 'add_note', { text: 'a' })).result?.isError).toBe(false);
  // As servers say it that follow an early example, or speak SSE.
  const refusals = [
    [400, '{"error":{"message":"Bad Request: No valid session ID provided"}}'],
    [400, 'No transport found for sessionId'],
    [503, 'No active SSE connection for session 4365c8eb'],
  ] as const;
  for (const [status, words] of refusals) {
    server.interfere('tools/call', (response) => response.writeHead(status).end(words));
    await client.callProviderTool(connection, 'add_note', { text: words });
  }
  const told = refusals.map(([, words]) => words);
  expect(server.calls.map((call) => call.arguments.text)).toEqual(['a', ...told]);
});

test.for([
  [-32602, 'Board 401 does not exist.', true],
  [-32603, 'The database is away.', false],
  [-32602, 'Output validation error: Invalid structured content', false],
] as const)(
  'the error %i “%s” is a result for a read, and for a write only where nothing has happened',
  async ([code, message, isRefusal]) => {
    const run = () => {
      throw new ProtocolError(code, message);
    };
    const { client, connection } = await open({ tools: { note: { run } } });
    const outcome = (readOnly: boolean) =>
      client.callProviderTool(connection, 'note', {}, { readOnly }).then(
        ({ result }) => result?.isError === true && result.content[0],
        ({ outcomeUnknown }) => outcomeUnknown,
      );
    const said = await client
      .callProviderTool(connection, 'note', {})
      .catch((error) => executionFailure(error).message);
    if (!isRefusal) expect(said).toContain(`Notes said: “${message}”`);
    const told = { type: 'text', text: message };
    expect(await outcome(true)).toEqual(told);
    expect(await outcome(false)).toEqual(isRefusal ? told : true);
  },
);

test.each([400, 500])(
  'an error with the status %i says what is wrong as well, and ends no session',
  async (status) => {
    const { server, client, connection } = await open({ keepsSessions: true });
    const error = { code: -32602, message: 'The title is too long.' };
    server.interfere('tools/call', (response) =>
      sendJsonReply(response, { jsonrpc: '2.0', id: null, error }, status),
    );
    expect((await client.callProviderTool(connection, 'add_note', {})).result).toMatchObject({
      isError: true,
      content: [{ text: 'The title is too long.' }],
    });
    expect(server.methods.filter((method) => method === 'initialize')).toHaveLength(1);
  },
);

test('an id that JavaScript would round comes and goes as it is', async () => {
  const { server, client, connection } = await open();
  server.interfere('tools/call', (response, _, { id }) =>
    response
      .writeHead(200, { 'content-type': 'application/json' })
      .end(
        `{"jsonrpc":"2.0","id":${id},"result":{"resultType":"complete","content":[],"structuredContent":{"id":9007199254740993}}}`,
      ),
  );
  const { result } = await client.callProviderTool(connection, 'list_notes', {});
  expect(result?.structuredContent).toEqual({ id: '9007199254740993' });

  const schema = {
    type: 'object',
    properties: { id: { anyOf: [{ type: 'integer' }, { type: 'null' }] }, text: { type: 'string' } },
  };
  const args = { id: '9007199254740993', text: '9007199254740993' };
  expect(await checkProviderArguments(schema, args)).toEqual({});
  const sent = await argumentsToSend(schema, args);
  expect(JSON.stringify(sent)).toBe('{"id":9007199254740993,"text":"9007199254740993"}');
  await client.callProviderTool(connection, 'add_note', sent);
  expect(server.calls.at(-1)?.arguments.id).toBeTypeOf('number');
});

/** The shortest time that any layer leaves to what is under way. */
function watchLimits() {
  const begun = vi.spyOn(globalThis, 'setTimeout');
  const ended = vi.spyOn(globalThis, 'clearTimeout');
  onTestFinished(() => {
    begun.mockRestore();
    ended.mockRestore();
  });
  return () => {
    const over = new Set(ended.mock.calls.map(([timer]) => timer));
    const isRunning = (index: number) => !over.has(begun.mock.results[index]?.value);
    const delays = begun.mock.calls.map(([, delay = 0]) => delay);
    return Math.min(...delays.filter((delay, index) => delay > 5000 && isRunning(index)));
  };
}

test.each(['initialize', 'tools/list'])('no layer gives up %s before a server has woken', async (method) => {
  const { server, client, connection } = await open({ keepsSessions: true });
  server.interfere(method, () => {});
  const shortestLimit = watchLimits();
  client.listProviderTools(connection).catch(() => {});
  await expect.poll(() => server.methods).toContain(method);
  expect(shortestLimit()).toBeGreaterThanOrEqual(60_000);
});

test('no layer gives up a call before it has had some minutes', async () => {
  const reply = Promise.withResolvers<string>();
  const { server, client, connection } = await open({ tools: { report: { run: () => reply.promise } } });
  await client.listProviderTools(connection);
  const shortestLimit = watchLimits();
  const call = client.callProviderTool(connection, 'report', {}, { readOnly: true });
  await expect.poll(() => server.calls).toHaveLength(1);
  expect(shortestLimit()).toBeGreaterThanOrEqual(180_000);
  reply.resolve('The report');
  expect((await call).result?.content).toEqual([{ type: 'text', text: 'The report' }]);
});

test('a mistyped address is no expired session, and its failure does not quote the server', async () => {
  const { client, connection } = await open();
  const failure = await client
    .listProviderTools({ ...connection, endpoint: 'https://mcp.example.com/mpc' })
    .catch((error) => error);
  expect(failure).toMatchObject({
    message: 'The MCP server returned HTTP 404.',
    transportStage: 'initialize',
  });
  expect(isExpiredMcpSessionError(failure)).toBe(false);
});

test('cookies come back for as long as the connection lasts', async () => {
  const { server, client, connection } = await open();
  const sent: unknown[] = [];
  const listWithCookie = () => {
    server.interfere('tools/list', (response, request) => {
      sent.push(request.headers.cookie);
      response.writeHead(503, { 'set-cookie': ['node=7', 'all=1; Domain=com'] }).end();
    });
    return expect(client.listProviderTools(connection)).rejects.toMatchObject({ httpStatus: 503 });
  };
  await listWithCookie();
  await listWithCookie();
  await client.disconnectProviderConnection(connection);
  await listWithCookie();
  expect(sent).toEqual([undefined, 'node=7', undefined]);
});

test('a write whose reply is lost is never sent twice, and one that was refused may be', async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'writes-'));
  const { internet, server, client, connection } = await open();
  const write = (text: string) =>
    client.callProviderTool(connection, 'add_note', { text }).catch((error) => error);
  const execution = {
    id: 'one',
    rootDir: folder.path,
    privateSession: false,
    mutationAttempted: false,
    progress() {},
    async beginDeed() {},
    attemptMutation: () => () => {},
    doneSoFar: { tell: () => '' },
  };

  await withExecutionContext(execution, async () => {
    server.interfere('tools/call', (response) => response.destroy());
    expect(await write('lost')).toMatchObject({ outcomeUnknown: true });
    expect(await write('lost')).toMatchObject({ outcomeUnknown: true });
    expect(server.methods.filter((method) => method === 'tools/call')).toHaveLength(1);

    server.interfere('tools/call', (response) => response.writeHead(403).end());
    const refusal = await write('refused');
    expect([refusal.status, refusal.outcomeUnknown]).toEqual([403, undefined]);
    expect(await write('refused')).toMatchObject({ result: { isError: false } });

    expect((await internet.whileOffline(() => write('offline'))).outcomeUnknown).toBeUndefined();
    expect(await write('offline')).toMatchObject({ result: { isError: false } });

    server.interfere('tools/call', (response, _, { id }) => {
      const error = { code: -32021, message: 'The client cannot ask the person.' };
      sendJsonReply(response, { jsonrpc: '2.0', id, error }, 400);
    });
    expect(await write('asks')).toMatchObject({ result: { isError: true } });

    server.interfere('tools/call', (response, _, { id }) => {
      const params = {
        mode: 'form',
        message: 'Which board?',
        requestedSchema: { type: 'object', properties: {} },
      };
      const inputRequests = { board: { method: 'elicitation/create', params } };
      const result = { resultType: 'input_required', inputRequests };
      sendJsonReply(response, { jsonrpc: '2.0', id, result });
    });
    expect(await write('asks all the same')).toMatchObject({
      result: { isError: true, content: [{ type: 'text', text: 'Which board?' }] },
    });
  });
});

test('a finished write is no error when its result breaks the output schema', async () => {
  const outputSchema = { type: 'object', properties: { id: { type: 'number' } }, required: ['id'] };
  const run = () => ({ content: [], structuredContent: { id: 'seven' } });
  const { client, connection } = await open({ tools: { add: { outputSchema, run } } });
  await client.listProviderTools(connection);
  expect((await client.callProviderTool(connection, 'add', {})).result?.structuredContent).toEqual({
    id: 'seven',
  });
});

test.each(['application/json', 'text/html; charset=UTF-8', 'text/event-stream'])(
  'a server that writes null for what it leaves out is used, and its finished write is one (%s)',
  async (type) => {
    const { server, client, connection } = await open();
    const results: Record<string, object> = {
      initialize: {
        protocolVersion: '2025-06-18',
        capabilities: { tools: { listChanged: null }, prompts: null },
        serverInfo: { name: 'notes', version: '1', title: null },
        instructions: null,
      },
      'tools/list': {
        tools: [{ name: 'add', inputSchema: { type: 'object', properties: { due: { default: null } } } }],
        nextCursor: null,
      },
      'tools/call': {
        content: [{ type: 'text', text: 'Added\u2028today', annotations: null }],
        structuredContent: null,
      },
    };
    server.interfere('server/discover', (response) => response.writeHead(400).end());
    for (const [method, result] of Object.entries(results)) {
      server.interfere(method, (response, _, { id }) => {
        const reply = JSON.stringify({ jsonrpc: '2.0', id, result: { ...result, _meta: null }, error: null });
        response.writeHead(200, { 'content-type': type });
        response.end(type === 'text/event-stream' ? `event: message\r\ndata: ${reply}\r\n` : reply);
      });
    }
    const { tools } = await client.listProviderTools(connection);
    expect(tools).toMatchObject([{ inputSchema: { properties: { due: { default: null } } } }]);
    const { result } = await client.callProviderTool(connection, 'add', {});
    expect(result).toMatchObject({ isError: false, content: [{ text: 'Added\u2028today' }] });
  },
);

test.each<[string, (response: ServerResponse) => unknown]>([
  ['ends', (response) => response.end()],
  ['breaks off', (response) => response.destroy()],
])('whoever waits for a call whose stream %s without an answer hears so at once', async (_, leave) => {
  const { server, client, connection } = await open();
  await client.listProviderTools(connection);
  const interrupt = () =>
    server.interfere('tools/call', (response) => {
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      response.write(':\n\n', () => setTimeout(leave, 50, response));
    });
  interrupt();
  const failure = await client.callProviderTool(connection, 'add_note', {}).catch((error) => error);
  expect(failure).toMatchObject({ outcomeUnknown: true });
  expect(failure.said).toBeUndefined();
  interrupt();
  await expect(client.callProviderTool(connection, 'list_notes', {}, { readOnly: true })).rejects.toThrow(
    'The connection ended before the answer came.',
  );
});

test.each([
  ['a list', [{ type: 'text', text: 'Added' }], [{ id: 7 }], { result: [{ id: 7 }] }],
  ['a list alone', [], [{ id: 7 }], { result: [{ id: 7 }] }],
  ['null', [{ type: 'text', text: 'Added' }], null, null],
])(
  'a finished write is one, also when its structured content is no record: %s',
  async (_, content, structuredContent, kept) => {
    const { server, client, connection } = await open();
    server.interfere('server/discover', (response) => response.writeHead(400).end());
    server.interfere('tools/call', (response, _, { id }) => {
      response.writeHead(200, { 'content-type': 'application/json' });
      response.end(JSON.stringify({ jsonrpc: '2.0', id, result: { content, structuredContent } }));
    });
    const { result } = await client.callProviderTool(connection, 'add', {});
    expect(result).toMatchObject({ isError: false, content, structuredContent: kept });
  },
);

test.each<[unknown, string[]]>([
  [{ open: 3, _meta: null }, ['{"open":3}']],
  [{ structuredContent: { id: 7 } }, []],
  [{}, []],
  [{ content: 'Added' }, ['Added']],
  [{ content: ['Added', { text: { id: 7 } }] }, ['Added', '{"id":7}']],
  [{ content: { id: 7 } }, ['{"id":7}']],
  ['Added', ['Added']],
  [null, []],
])(
  'a finished write is one, also when its server was written by hand and answers %j',
  async (result, texts) => {
    const { server, client, connection } = await open();
    server.interfere('tools/call', (response) => sendJsonReply(response, { result, error: null }));
    expect((await client.callProviderTool(connection, 'add', {})).result).toMatchObject({
      isError: false,
      content: texts.map((text) => ({ type: 'text', text })),
    });
  },
);

test('calls keep their order; one stopped while it waits never runs, one stopped under way has an unknown outcome', async () => {
  const slow = Promise.withResolvers<string>();
  onTestFinished(() => slow.resolve('late'));
  const { server, client, connection } = await open({
    tools: { slow: { run: () => slow.promise }, quick: { run: () => 'done' } },
  });
  const [running, waiting] = [new AbortController(), new AbortController()];
  const first = client.callProviderTool(connection, 'slow', {}, { signal: running.signal });
  const second = client.callProviderTool(connection, 'quick', { n: 2 }, { signal: waiting.signal });
  const third = client.callProviderTool(connection, 'quick', { n: 3 }, { queueTimeoutMs: 1 });
  const fourth = client.callProviderTool(connection, 'quick', { n: 4 });

  await expect(third).rejects.toMatchObject({ code: 'EXTERNAL_OPERATION_TIMEOUT' });
  waiting.abort(new Error('Stopped'));
  await expect(second).rejects.toThrow('Stopped');
  await expect.poll(() => server.calls).toEqual([{ name: 'slow', arguments: {} }]);
  running.abort(new Error('Stopped'));
  await expect(first).rejects.toMatchObject({ outcomeUnknown: true });
  await fourth;
  expect(server.calls.slice(1)).toEqual([{ name: 'quick', arguments: { n: 4 } }]);
});

test('Google’s servers go by the shared grant, whose token stays inside and which is not disconnected here', async () => {
  const google = {
    ...noGoogleProviderAccess,
    isGoogleWorkspaceMcpConnection: vi.fn(() => true),
    prepareGoogleWorkspaceMcpAuthorization: async () => ({ ok: true, token: 'secret' }),
    callGoogleWorkspaceMcpTool: async () => ({ result: { content: [{ type: 'unheard-of' }] } }),
  };
  const client = createClientInMemory({ onStop: onTestFinished, google: () => google });
  const connection = connectionTo('https://gmailmcp.googleapis.com/mcp/v1');
  expect(await client.prepareProviderToolAuthorization(connection, 'list_labels')).toEqual({ ok: true });
  expect((await client.callProviderTool(connection, 'list_labels', {})).result?.content).toEqual([]);
  expect(await client.disconnectProviderConnection(connection)).toMatchObject({
    ok: false,
    needsUserInput: true,
  });

  google.isGoogleWorkspaceMcpConnection.mockReturnValue(false);
  expect(await client.disconnectProviderConnection(connection)).toHaveProperty('revokeUrl');
  expect(
    await client.disconnectProviderConnection(connectionTo('https://mcp.example.com/')),
  ).not.toHaveProperty('revokeUrl');
});

test('a file that a tool returns is read, and one that cannot be read is told of', async () => {
  const resource = (more: object) => ({ type: 'resource', resource: { uri: 'repo://a/plan.md', ...more } });
  const picture = { type: 'image', mimeType: 'image/png', data: 'A'.repeat(3 * 2 ** 20) };
  const run = () => ({
    content: [
      { type: 'text', text: 'Downloaded' },
      resource({ text: '# Plan' }),
      resource({ blob: 'AAAA' }),
      picture,
    ],
  });
  const { client, connection } = await open({ tools: { get_file: { run } } });
  const { result } = await client.callProviderTool(connection, 'get_file', {}, { readOnly: true });
  expect(result?.content).toEqual(
    [
      'Downloaded',
      'repo://a/plan.md\n\n# Plan',
      expect.stringContaining('repo://a/plan.md'),
      expect.stringContaining('picture, image/png'),
    ].map((text) => ({ type: 'text', text })),
  );
});

test('the last picture of a result is kept to be shown, and does no harm when it cannot be', async () => {
  const { connection } = await open({
    tools: {
      draw: {
        run: ({ data }) => ({
          content: ['AAAA', data].map((one) => ({ type: 'image', mimeType: 'image/png', data: one })),
        }),
      },
    },
  });
  const picture = { assetId: 'a'.repeat(32), width: 2, height: 1 };
  const client = createClientInMemory({
    onStop: onTestFinished,
    async keepPicture(data) {
      if (data === 'full') throw new Error('The disk is full');
      return data === 'last' ? picture : null;
    },
  });
  const draw = async (data: string) => (await client.callProviderTool(connection, 'draw', { data })).result;
  expect(await draw('last')).toMatchObject({
    content: [
      { text: expect.stringContaining('can’t be shown') },
      { text: expect.stringContaining('is shown') },
    ],
    picture,
  });
  expect(await draw('full')).toMatchObject({ isError: false, content: [{}, {}] });
  expect(await draw('torn')).not.toHaveProperty('picture');
});

test.each([
  ['text/markdown', 'Grüße', 'a:1\n\nGrüße'],
  ['application/ld+json; charset=utf-8', '{}', 'a:1\n\n{}'],
  ['text/plain', Buffer.from([0xff]), '[A file, text/plain, which can’t be read here: a:1]'],
  ['application/pdf', '%PDF', '[A file, application/pdf, which can’t be read here: a:1]'],
])('a file in base64 is read when it is a text: %s', (mimeType, data, text) => {
  const resource = { uri: 'a:1', mimeType, blob: Buffer.from(data).toString('base64') };
  expect(sanitizeToolResult({ content: [{ type: 'resource', resource }] }).content).toEqual([
    { type: 'text', text },
  ]);
});

test('what a server says is held to its limits', () => {
  const link = (uri: string) => ({ type: 'resource_link', uri });
  const content = [link('HTTPS://example.com/a'), link(`https://example.com/${'c'.repeat(2000)}`)];
  expect(sanitizeToolResult({ content, isError: 'yes' })).toEqual({
    isError: false,
    content: [{ type: 'resource_link', name: 'Resource', uri: 'HTTPS://example.com/a' }],
    structuredContent: null,
  });
  expect(sanitizeToolResult({ structuredContent: { text: 'é'.repeat(2 ** 20) } })).toMatchObject({
    isError: true,
    structuredContent: null,
  });

  const tools = sanitizeTools([
    { name: 'only-as-a-task', execution: { taskSupport: 'required' } },
    ...Array(501).fill({
      name: 'n'.repeat(161),
      inputSchema: { title: 't'.repeat(32_000) },
      outputSchema: [],
    }),
  ]);
  const open = { type: 'object', properties: {} };
  expect(tools).toHaveLength(500);
  expect(tools[0]).toMatchObject({ name: 'n'.repeat(160), inputSchema: open, outputSchema: open });
  const state = { enum: ['open', null], default: null };
  const absent = { properties: { state: { ...state, description: null } }, required: null };
  expect(
    sanitizeTools([
      { name: 'list', inputSchema: { type: 'object', properties: [], required: [] } },
      { name: 'find', inputSchema: absent },
    ]).map(({ inputSchema }) => inputSchema),
  ).toStrictEqual([{ ...open, required: [] }, { properties: { state } }]);
});
