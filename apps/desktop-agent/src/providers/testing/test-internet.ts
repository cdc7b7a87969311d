import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';

import { errorCode } from '#shared/coded-error.ts';
import { divertTls } from './divert-tls.ts';

export type Site = (request: IncomingMessage, response: ServerResponse) => unknown;

export interface TestInternet {
  /** Answers everything that is asked of `https://<host>`. Any other host hangs up. */
  serve(host: string, site: Site): void;
  /** Each as `GET https://host/path`. */
  readonly requests: readonly string[];
  /** How often somebody got through to `PRIVATE_HOST`. */
  readonly privateConnections: number;
  /** Meanwhile every connection is refused. (A mock of `tls` would come back between test files, when all are restored.) */
  whileOffline<Result>(run: () => Promise<Result>): Promise<Result>;
  /** Gives another process, such as the whole application, the same internet. Not the pages of its browser. */
  readonly env: Readonly<Record<string, string>>;
}

/** Nobody listens there. */
const CLOSED_PORT = 2;

/** Until the test ends, HTTPS requests of this process reach only the sites that it serves here. */
export async function openTestInternet(): Promise<TestInternet> {
  const sites = new Map<string, Site>();
  const requests: string[] = [];
  const server = createServer(async (request, response) => {
    const { method, url, headers } = request;
    requests.push(`${method} https://${headers.host}${url}`);
    headers['x-forwarded-proto'] = 'https';
    // No connection may outlive the test in a client's pool.
    response.shouldKeepAlive = false;
    const site = sites.get(headers.host ?? '');
    if (site) await site(request, response);
    else response.destroy();
  });
  let privateConnections = 0;
  // Only there is TLS really spoken, which this server does not understand.
  server.on('clientError', (error, socket) => {
    if (errorCode(error) === 'HPE_INVALID_METHOD') privateConnections++;
    socket.destroy();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const undo = divertTls(port);
  onTestFinished(() => {
    undo();
    server.close().closeAllConnections();
  });
  return {
    serve: (host, site) => void sites.set(host, site),
    requests,
    get privateConnections() {
      return privateConnections;
    },
    async whileOffline(run) {
      const undoOffline = divertTls(CLOSED_PORT);
      return run().finally(undoOffline);
    },
    env: {
      NODE_OPTIONS: `--import=${new URL('divert-tls.ts', import.meta.url)}`,
      TEST_INTERNET_PORT: String(port),
    },
  };
}

export function sendJsonReply(
  response: ServerResponse,
  body: unknown,
  status = 200,
  headers: Record<string, string> = {},
): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
}
