import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
// Loaded ahead: on a busy machine that would use up the first connection's time limit.
import '@modelcontextprotocol/client';
import { NodeStreamableHTTPServerTransport, toNodeHandler } from '@modelcontextprotocol/node';
import { type CallToolResult, createMcpHandler, Server, type Tool } from '@modelcontextprotocol/server';

import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { type OAuthServer, SCOPE } from './oauth-server.ts';
import { sendJsonReply, type TestInternet } from './test-internet.ts';

export interface TestTool extends Partial<Omit<Tool, 'name'>> {
  /** A text, or any other value as JSON, is the result; a record with `content` is taken as it is. */
  readonly run: (args: JsonRecord) => unknown;
}

export interface McpServerOptions {
  /** Its path is where the server answers. */
  readonly endpoint?: string;
  readonly tools?: Readonly<Record<string, TestTool>>;
  readonly name?: string;
  readonly instructions?: string;
  /** Lets in only those with one of its tokens, or with the token given here. */
  readonly oauth?: Pick<OAuthServer, 'issuer' | 'accepts'>;
  /** Speaks the older protocol, in which a client has a session. */
  readonly keepsSessions?: boolean;
  /** How many tools it lists at a time. */
  readonly pageSize?: number;
}

type Trouble = (response: ServerResponse, request: IncomingMessage, message: JsonRecord) => unknown;

const NOTE_TOOLS: Readonly<Record<string, TestTool>> = {
  list_notes: { annotations: { readOnlyHint: true }, run: () => ({ notes: ['Buy milk'] }) },
  add_note: { run: ({ text }) => `Added ${text}` },
};

/** A real MCP server at a public address of the test's internet. */
export function serveMcp(internet: TestInternet, options: McpServerOptions = {}) {
  const {
    endpoint = 'https://mcp.example.com/mcp',
    tools = NOTE_TOOLS,
    name = 'notes',
    instructions,
    oauth,
    keepsSessions,
    pageSize = 1000,
  } = options;
  const { host, origin, pathname } = new URL(endpoint);
  const metadataPath = '/.well-known/oauth-protected-resource';
  const calls: { name: string; arguments: JsonRecord }[] = [];
  const methods: string[] = [];
  const troubles: { method: string; trouble: Trouble }[] = [];
  const sessions = new Map<string, NodeStreamableHTTPServerTransport>();

  function createServer(): Server {
    const server = new Server({ name, version: '1.2.3' }, { capabilities: { tools: {} }, instructions });
    server.setRequestHandler('tools/list', ({ params }) => {
      const listed = Object.entries(tools).map(
        ([name, { run: _run, ...tool }]): Tool => ({ name, inputSchema: { type: 'object' }, ...tool }),
      );
      const start = Number(params?.cursor ?? 0);
      const end = start + pageSize;
      return {
        tools: listed.slice(start, end),
        ...(end < listed.length && { nextCursor: String(end) }),
      };
    });
    server.setRequestHandler('tools/call', async ({ params: { name, arguments: args = {} } }) => {
      calls.push({ name, arguments: args });
      const result = await tools[name]?.run(args);
      if (membersOf(result).content) return result as CallToolResult;
      return {
        content: [{ type: 'text', text: typeof result === 'string' ? result : JSON.stringify(result) }],
      };
    });
    return server;
  }

  async function answerInSession(
    request: IncomingMessage,
    response: ServerResponse,
    body: unknown,
  ): Promise<void> {
    const id = textOf(request.headers['mcp-session-id']);
    if (id && !sessions.has(id)) return sendJsonReply(response, { error: 'Unknown session' }, 404);
    const transport: NodeStreamableHTTPServerTransport =
      sessions.get(id) ??
      new NodeStreamableHTTPServerTransport({
        sessionIdGenerator: randomUUID,
        onsessioninitialized: (given) => void sessions.set(given, transport),
      });
    if (!id) await createServer().connect(transport);
    await transport.handleRequest(request, response, body);
  }

  const answer = keepsSessions ? answerInSession : toNodeHandler(createMcpHandler(createServer));
  internet.serve(host, async (request, response) => {
    if (oauth && request.url === metadataPath) {
      return sendJsonReply(response, {
        resource: endpoint,
        authorization_servers: [oauth.issuer],
        scopes_supported: [SCOPE],
      });
    }
    if (request.url !== pathname) return response.writeHead(404).end('Not found');
    if (oauth && !oauth.accepts(textOf(request.headers.authorization).replace('Bearer ', ''))) {
      return response
        .writeHead(401, { 'www-authenticate': `Bearer resource_metadata="${origin}${metadataPath}"` })
        .end();
    }
    const body = request.method === 'POST' ? await json(request) : undefined;
    const method = textOf(membersOf(body).method);
    methods.push(method);
    const index = troubles.findIndex((laid) => laid.method === method);
    return index < 0
      ? answer(request, response, body)
      : troubles.splice(index, 1)[0]?.trouble(response, request, membersOf(body));
  });

  return {
    endpoint,
    /** The tools that ran. */
    calls,
    /** The method of every message that was let in. */
    methods,
    /** Answers the next message of a method in the server's place. */
    interfere: (method: string, trouble: Trouble) => void troubles.push({ method, trouble }),
    endSessions: () => sessions.clear(),
  };
}
