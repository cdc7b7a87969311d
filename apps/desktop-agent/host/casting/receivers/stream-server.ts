// Serves what is being recorded to the one receiver that may have it.
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

const CONTENT_TYPE = 'video/webm';
const MIB = 1024 * 1024;
const STOPPED = 'The stream was stopped.';

export interface CastStreamServer {
  start(): Promise<{ readonly url: string; readonly contentType: string }>;
  /** The recording is one stream: leave out nothing, or the receiver can't play the rest. */
  push(chunk: Uint8Array): void;
  getDiagnostics(): StreamDiagnostics;
  stop(): void;
}

export interface StreamDiagnostics {
  readonly capturedBytes: number;
  readonly sentBytes: number;
  readonly streamRequests: number;
  readonly preflightRequests: number;
  readonly deniedRequests: number;
  /** A player that asks now can no longer get the beginning. */
  readonly replayExpired: boolean;
}

interface Options {
  readonly bindAddress?: string;
  readonly advertiseAddress?: string;
  readonly allowedAddresses?: readonly string[];
  readonly maxBacklogBytes?: number;
  readonly maxViewerBufferBytes?: number;
}

export function createCastStreamServer(options: Options = {}): CastStreamServer {
  const { bindAddress = '0.0.0.0', advertiseAddress = bindAddress } = options;
  const { maxBacklogBytes = 4 * MIB, maxViewerBufferBytes = 8 * MIB } = options;
  const allowed = new Set((options.allowedAddresses ?? []).map(normalizeAddress));
  const route = `/${randomBytes(16).toString('hex')}/stream.webm`;
  const replayLimit = Math.min(maxBacklogBytes, maxViewerBufferBytes / 2);
  const viewers = new Set<ServerResponse>();
  const counts = {
    capturedBytes: 0,
    sentBytes: 0,
    streamRequests: 0,
    preflightRequests: 0,
    deniedRequests: 0,
    replayExpired: false,
  };
  let backlog: Uint8Array[] = [];
  let server: Server | undefined;
  let running = false;
  let stopped = false;

  async function start(): Promise<{ url: string; contentType: string }> {
    if (stopped) throw new Error(STOPPED);
    const { createServer } = process.getBuiltinModule('node:http');
    const opening = createServer(answer);
    await new Promise<void>((resolve, reject) => {
      opening.once('error', reject);
      opening.listen(0, bindAddress, resolve);
    });
    server = opening;
    if (stopped) {
      close();
      throw new Error(STOPPED);
    }
    running = true;
    const { port } = opening.address() as AddressInfo;
    return { url: `http://${advertiseAddress}:${port}${route}`, contentType: CONTENT_TYPE };
  }

  function answer(request: IncomingMessage, response: ServerResponse): void {
    const { method = '', url, headers } = request;
    if (!allowed.has(normalizeAddress(request.socket.remoteAddress ?? ''))) {
      counts.deniedRequests++;
      return void response.writeHead(403).end();
    }
    if (url !== route || !['GET', 'HEAD', 'OPTIONS'].includes(method))
      return void response.writeHead(404).end();

    const common = {
      'Access-Control-Allow-Origin': headers.origin ?? '*',
      Vary: 'Origin',
      'Cache-Control': 'no-store',
    };
    if (method === 'OPTIONS') {
      counts.preflightRequests++;
      const permissions = {
        'Access-Control-Allow-Methods': 'GET, HEAD, OPTIONS',
        'Access-Control-Allow-Headers': 'Range, Content-Type, Accept-Encoding',
        'Access-Control-Allow-Private-Network': 'true',
      };
      return void response.writeHead(204, { ...common, ...permissions }).end();
    }
    if (method === 'GET') {
      counts.streamRequests++;
      if (counts.replayExpired) return void response.writeHead(503, { 'Retry-After': '0' }).end();
    }
    response.writeHead(200, {
      ...common,
      'Content-Type': CONTENT_TYPE,
      'Transfer-Encoding': 'chunked',
    });
    if (method === 'HEAD') return void response.end();
    // A player that waits for the first picture wants to know at once that it will come.
    response.flushHeaders();
    viewers.add(response);
    response.on('close', () => viewers.delete(response));
    for (const chunk of backlog) write(response, chunk);
  }

  function push(chunk: Uint8Array): void {
    if (!running) return;
    counts.capturedBytes += chunk.length;
    if (!counts.replayExpired && counts.capturedBytes <= replayLimit) backlog.push(chunk);
    else {
      counts.replayExpired = true;
      backlog = [];
    }
    for (const viewer of viewers) write(viewer, chunk);
  }

  function write(viewer: ServerResponse, chunk: Uint8Array): void {
    if (viewer.destroyed || viewer.writableEnded) return;
    viewer.write(chunk);
    counts.sentBytes += chunk.length;
    if (viewer.writableLength <= maxViewerBufferBytes) return;
    viewers.delete(viewer);
    viewer.destroy();
  }

  function stop(): void {
    stopped = true;
    backlog = [];
    if (!running) return;
    running = false;
    for (const viewer of viewers) viewer.end();
    close();
  }

  function close(): void {
    server?.close();
    server?.closeAllConnections();
  }

  return Object.freeze({
    start,
    push,
    getDiagnostics: () => ({ ...counts }),
    stop,
  } satisfies CastStreamServer);
}

/** An address as IPv4 where it is one: that may come as a part of an IPv6 address. */
function normalizeAddress(address: string): string {
  return address.replace(/^::ffff:/i, '');
}
