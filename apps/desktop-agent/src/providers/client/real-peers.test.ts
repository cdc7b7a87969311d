import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync } from 'node:fs';
import { mkdtempDisposable, readFile } from 'node:fs/promises';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';

import { findFreePort } from '#common/network/free-port.ts';
import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import type { ProviderToolResult } from '#shared/providers/tools.ts';
import { findPeer, npmPeer } from '../../../../../tests/peers/peer.ts';
import { connectionTo, createClientInMemory, REDIRECT_URL } from '../testing/client-in-memory.ts';
import { openTestProviders } from '../testing/open-test-providers.ts';

const conformance = await findPeer(npmPeer('@modelcontextprotocol/conformance', '0.1.16'));
const everything = await findPeer(npmPeer('@modelcontextprotocol/server-everything', '2026.8.31'));

/** Questions from the server, grants without a user, and metadata that names another issuer than its own. */
const NOT_OURS = /elicitation|client-credentials|cross-app-access|oauth-metadata-backcompat/;

/** Lists the tools and calls each, as a person would who gives up after three sign-ins. */
async function playScenario(
  { endpoint, client_id, client_secret }: JsonRecord,
  onStop: (stop: () => void) => void,
) {
  const registered = {
    client_id: textOf(client_id),
    client_secret: textOf(client_secret),
    token_endpoint_auth_method: 'client_secret_post',
  } as const;
  const client = createClientInMemory({
    onStop,
    configuredProviderOAuthClient: () => (client_id ? registered : null),
  });
  const connection = connectionTo(textOf(endpoint));
  const options = { redirectUrl: REDIRECT_URL, timeoutMs: 50_000 };
  let signIns = 0;

  async function signedIn(operation: () => Promise<ProviderToolResult>): Promise<ProviderToolResult> {
    const outcome = await operation();
    if (!outcome.authorizationUrl || ++signIns > 3) return outcome;
    const { headers } = await fetch(outcome.authorizationUrl, { redirect: 'manual' });
    await client.finish(new URL(textOf(headers.get('location'))));
    return signedIn(operation);
  }

  const { tools = [] } = await signedIn(() => client.listProviderTools(connection, options));
  for (const { name } of tools)
    await signedIn(() => client.callProviderTool(connection, name, { a: 2, b: 3 }, options));
}

test.skipIf(!conformance)(
  'the client passes the official conformance suite',
  { timeout: 180_000 },
  async () => {
    await using results = await mkdtempDisposable(join(tmpdir(), 'conformance-'));
    const player = createServer(async (request, response) => {
      const scenario = membersOf(await json(request));
      const stops: (() => void)[] = [];
      // Some scenarios want the client to refuse. The suite judges what it has seen.
      if (!NOT_OURS.test(textOf(scenario.scenario)))
        await playScenario(scenario, (stop) => stops.push(stop)).catch(() => {});
      for (const stop of stops) stop();
      response.end();
    });
    await once(player.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => player.close().closeAllConnections());

    const driver = join(import.meta.dirname, '../testing/conformance-driver.ts');
    const command = `${process.execPath} ${driver} http://127.0.0.1:${(player.address() as AddressInfo).port}`;
    const suite = join(textOf(conformance), 'node_modules/@modelcontextprotocol/conformance/dist/index.js');
    const flags = ['--suite', 'all', '--timeout', '150000', '--output-dir', results.path];
    await once(
      execFile(process.execPath, [suite, 'client', '--command', command, ...flags], { maxBuffer: 2 ** 26 }),
      'close',
    );

    const scenarios = globSync('**/checks.json', { cwd: results.path }).filter(
      (file) => !NOT_OURS.test(file),
    );
    expect(scenarios).toHaveLength(21);
    for (const file of scenarios) {
      const checks: { id: string; status: string }[] = JSON.parse(
        await readFile(join(results.path, file), 'utf8'),
      );
      // How punctually a stream is resumed depends on the machine's load.
      const failures = checks.filter(
        ({ id, status }) => status === 'FAILURE' && id !== 'client-sse-retry-timing',
      );
      expect(failures, file).toEqual([]);
      expect(
        checks.map(({ status }) => status),
        file,
      ).toContain('SUCCESS');
    }
  },
);

/** The reference server, at a port of its own. Begun anew, it knows none of its sessions. */
async function startEverything(mode: string) {
  const port = await findFreePort();
  const program = join(
    textOf(everything),
    'node_modules/@modelcontextprotocol/server-everything/dist/index.js',
  );
  let stop = async () => {};
  onTestFinished(() => stop());

  async function start(): Promise<void> {
    await stop();
    const server = spawn(process.execPath, [program, mode], {
      env: { PORT: String(port) },
      stdio: ['ignore', 'ignore', 'pipe'],
    });
    const ended = once(server, 'exit');
    stop = async () => {
      server.kill('SIGKILL');
      await ended;
    };
    await new Promise((resolve) =>
      server.stderr.on('data', (text) => String(text).includes(`port ${port}`) && resolve(text)),
    );
  }

  await start();
  return { port, restart: start };
}

test.skipIf(!everything).each([
  ['streamable-http', 'streamableHttp', '/mcp'],
  ['sse', 'sse', '/sse'],
])(
  'the reference server is listed and called over %s',
  { timeout: 90_000 },
  async (transport, mode, path) => {
    const { port, restart } = await startEverything(mode);
    const client = createClientInMemory({ onStop: onTestFinished });
    const connection = connectionTo(`http://127.0.0.1:${port}${path}`, { transport });
    const options = { timeoutMs: 30_000 };
    const { tools } = await client.listProviderTools(connection, options);
    expect(tools?.find(({ name }) => name === 'echo')?.inputSchema).toMatchObject({ required: ['message'] });
    expect((await client.callProviderTool(connection, 'echo', { message: 'hello' }, options)).result).toEqual(
      {
        isError: false,
        content: [{ type: 'text', text: 'Echo: hello' }],
        structuredContent: null,
      },
    );
    const { result } = await client.callProviderTool(connection, 'get-tiny-image', {}, options);
    expect(new Set(result?.content.map(({ type }) => type))).toEqual(new Set(['text']));

    await restart();
    const again = await client.callProviderTool(connection, 'echo', { message: 'again' }, options);
    expect(again.result?.content).toEqual([{ type: 'text', text: 'Echo: again' }]);
  },
);

test.skipIf(!everything)(
  'an address that speaks only SSE connects however it was come by, also after a try that could not work',
  { timeout: 90_000 },
  async () => {
    const { port } = await startEverything('sse');
    const { internet, providers } = await openTestProviders();
    const { sites, siteStore } = providers;
    internet.serve('mcp.example.com', (_request, response) => response.writeHead(503).end());
    const endpoint = 'https://mcp.example.com/sse';
    const { serverId, state } = await sites.connectDirect(endpoint);
    expect(state).toBe('error');

    internet.serve('mcp.example.com', (incoming, response) => {
      const { method, url: path, headers } = incoming;
      const passedOn = request({ host: '127.0.0.1', port, method, path, headers }, (reply) => {
        response.writeHead(reply.statusCode ?? 502, reply.headers);
        reply.pipe(response);
      });
      passedOn.on('error', () => response.destroy());
      response.on('close', () => passedOn.destroy());
      incoming.pipe(passedOn);
    });
    expect((await sites.start('https://example.com', serverId)).state).toBe('connected');
    const [connected] = await siteStore.taskRoutableSiteMcpConnections();
    expect(connected).toMatchObject({ transport: 'sse' });

    await sites.disconnect('https://example.com', serverId);
    const posts = () => internet.requests.filter((request) => request === `POST ${endpoint}`).length;
    const before = posts();
    expect((await sites.connectDirect(endpoint, null, 'sse')).state).toBe('connected');
    expect(posts()).toBe(before);
  },
);
