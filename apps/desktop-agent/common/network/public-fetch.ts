import type { IncomingMessage } from 'node:http';
import type { Agent } from 'node:https';
import type { Socket } from 'node:net';
import type { Readable } from 'node:stream';

import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { onlyPublic } from './public-network.ts';

const TIME_LIMIT_MS = 30_000;
/** A server that is there can be connected to at once, however long it then thinks. */
const CONNECTING_LIMIT_MS = 8000;
const SIZE_LIMIT = 4 * 1024 * 1024;
const WITHOUT_BODY = new Set([204, 205, 304]);

let agent: Agent | undefined;

/** The parsed address when it is HTTPS on a registered domain, without a login or a port of its own; else null. */
export function parsePublicUrl(value: unknown): URL | null {
  const url = parseSecureUrl(value);
  return url && !url.port && discoveryDomain(url.href) ? url : null;
}

/**
 * A fetch for addresses that others chose: it reaches only public HTTPS servers, follows no redirect, and bounds
 * the time and the size of a reply. An event stream may stay open, so there each event is bounded.
 */
export async function publicMcpFetch(
  input: string | URL | Request,
  init: RequestInit = {},
  timeLimitMs = TIME_LIMIT_MS,
): Promise<Response> {
  const given = input instanceof Request ? input : undefined;
  const url = parsePublicUrl(given?.url ?? input);
  if (!url) throw new Error('MCP requires a public HTTPS endpoint.');
  const method = (init.method ?? given?.method ?? 'GET').toUpperCase();
  const body = bytesOf(init.body ?? (given?.body && (await given.text())));
  const headers = Object.fromEntries(new Headers(init.headers ?? given?.headers));
  const signal = init.signal ?? given?.signal;

  const https = process.getBuiltinModule('node:https');
  agent ??= onlyPublic(new https.Agent({ keepAlive: true, timeout: 4000 }));
  const request = https.request(url, { method, headers, agent, ...(signal && { signal }) });
  const { promise: head, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  let incoming: IncomingMessage | undefined;
  const timer = setTimeout(
    () => (incoming ?? request).destroy(new Error('MCP request timed out.')),
    timeLimitMs,
  ).unref();
  request
    .on('socket', (socket) => !request.reusedSocket && limitConnecting(socket))
    .on('response', resolve)
    .on('error', reject)
    .on('close', () => clearTimeout(timer))
    .end(body);

  incoming = await head;
  const { statusCode: status = 0, headersDistinct } = incoming;
  const isEventStream = /text\/event-stream/i.test(incoming.headers['content-type'] ?? '');
  if (isEventStream) clearTimeout(timer);
  const hasBody = method !== 'HEAD' && !WITHOUT_BODY.has(status);
  if (!hasBody) incoming.resume();
  // Behind a proxy a server takes itself for one without TLS, and redirects to such an address of its own.
  const plainOrigin = `http://${url.host}/`;
  const fields = Object.entries(headersDistinct).flatMap(([name, values = []]) =>
    values.map((value): [string, string] => [
      name,
      name === 'location' && value.startsWith(plainOrigin) ? value.replace('http:', 'https:') : value,
    ]),
  );
  const measure = isEventStream ? measureEvents() : measureWhole();
  const stream = hasBody ? boundedBody(unpacked(incoming), measure) : null;
  return new Response(stream, { status, headers: fields });
}

/**
 * The body of an answer as it was before it was packed. Some servers compress whatever they send, though nobody has
 * offered to read that.
 */
function unpacked(incoming: IncomingMessage): Readable {
  if (!/^(?:x-)?gzip$|^deflate$/i.test(incoming.headers['content-encoding'] ?? '')) return incoming;
  const { pipeline } = process.getBuiltinModule('node:stream');
  return pipeline(incoming, process.getBuiltinModule('node:zlib').createUnzip(), () => {});
}

function limitConnecting(socket: Socket): void {
  const unreachable = Object.assign(new Error('The network gives no connection to the MCP server.'), {
    syscall: 'connect',
  });
  const timer = setTimeout(() => socket.destroy(unreachable), CONNECTING_LIMIT_MS).unref();
  const stop = () => clearTimeout(timer);
  socket.once('secureConnect', stop).once('close', stop);
}

function bytesOf(body: unknown): string | Uint8Array | undefined {
  if (body === undefined || body === null) return undefined;
  if (typeof body === 'string' || body instanceof Uint8Array) return body;
  if (body instanceof URLSearchParams) return body.toString();
  throw new Error('Unsupported MCP request body.');
}

/** Takes the next chunk and tells the size of the largest thing that it belongs to. */
type Measure = (chunk: Uint8Array) => number;

function boundedBody(incoming: Readable, measure: Measure): ReadableStream<Uint8Array> {
  const chunks: AsyncIterator<Uint8Array> = incoming[Symbol.asyncIterator]();
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await chunks.next();
      if (done) return controller.close();
      if (measure(value) <= SIZE_LIMIT) return controller.enqueue(value);
      incoming.destroy();
      throw new Error('MCP response is too large.');
    },
    cancel: () => void incoming.destroy(),
  });
}

function measureWhole(): Measure {
  let size = 0;
  return (chunk) => (size += chunk.length);
}

const CR = 13;
const LF = 10;

/** Measures the events of a stream. An empty line ends one, and a line ends with CR, LF or both. */
function measureEvents(): Measure {
  let size = 0;
  let previous = LF;
  return (chunk) => {
    let largest = 0;
    for (const byte of chunk) {
      const endsEvent = (byte === CR && previous === CR) || ((byte === CR || byte === LF) && previous === LF);
      size = endsEvent ? 0 : size + 1;
      if (size > largest) largest = size;
      previous = byte;
    }
    return largest;
  };
}
