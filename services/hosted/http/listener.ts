import { randomUUID, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';

import { parseJson } from '#shared/parse-json.ts';
import { isForOwnListener } from '#shared/processes/own-listener.ts';
import { refuse } from './replies.ts';
import type { Answer, Reply, ServiceRequest } from './route.ts';

const FORBIDDEN = {
  status: 403,
  code: 'FORBIDDEN',
  message: 'The service answers only its own application.',
};

/**
 * Lets one function answer everything that an HTTP server receives below `secretPath`. Every user of this computer
 * reaches the port, and anybody may enrol, so only knowing that path keeps them from the person's language model.
 */
export function createListener(secretPath: string, answer: Answer): RequestListener {
  return async (incoming, outgoing) => {
    try {
      const path = isForOwnListener(incoming) ? pathBelow(secretPath, incoming.url ?? '') : undefined;
      if (path === undefined) return await send(outgoing, refuse(FORBIDDEN));
      await send(
        outgoing,
        await answerSafely(answer, await readRequest(secretPath, path, incoming, outgoing)),
      );
    } catch {
      // The caller has gone, or the reply was to break off.
      outgoing.destroy();
    }
  };
}

function pathBelow(secretPath: string, url: string): string | undefined {
  const wanted = Buffer.from(`${secretPath}/`);
  const given = Buffer.from(url).subarray(0, wanted.length);
  return given.length === wanted.length && timingSafeEqual(given, wanted)
    ? url.slice(secretPath.length)
    : undefined;
}

async function answerSafely(answer: Answer, request: ServiceRequest): Promise<Reply> {
  try {
    return await answer(request);
  } catch (error) {
    if (error instanceof LostReply) throw error;
    console.error(`[hosted service] ${request.method} ${request.path} failed:`, error);
    return refuse({ status: 500, code: 'SERVICE_FAILED', message: 'The service failed.' });
  }
}

/** An error that is thrown in place of an answer, and hangs up on the caller. */
export class LostReply extends Error {}

async function readRequest(
  secretPath: string,
  path: string,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
): Promise<ServiceRequest> {
  const hangUp = new AbortController();
  outgoing.on('close', () => hangUp.abort());
  const { pathname, searchParams } = new URL(`http://localhost${path}`);
  const bytes = await buffer(incoming);
  return {
    method: incoming.method ?? 'GET',
    serviceUrl: `http://${incoming.headers.host}${secretPath}`,
    path: pathname,
    query: searchParams,
    headers: incoming.headers,
    body: readBody(bytes, incoming.headers['content-type']),
    signal: hangUp.signal,
  };
}

function readBody(bytes: Buffer, type = ''): unknown {
  if (bytes.length === 0) return undefined;
  return type.includes('json') ? parseJson(bytes.toString('utf8')) : bytes;
}

async function send(outgoing: ServerResponse, { status, headers, body, stream }: Reply): Promise<void> {
  outgoing.statusCode = status;
  outgoing.setHeaders(new Map(Object.entries({ 'x-request-id': randomUUID(), ...headers })));
  if (!stream) {
    if (body !== undefined) outgoing.setHeader('content-type', 'application/json');
    outgoing.end(body === undefined ? undefined : JSON.stringify(body));
    return;
  }
  outgoing.flushHeaders();
  for await (const piece of stream) {
    if (outgoing.destroyed) return;
    await writePiece(outgoing, piece);
  }
  outgoing.end();
}

/** Settles when the piece is on its way, so that whoever breaks off afterwards doesn't take it along. */
function writePiece(outgoing: ServerResponse, piece: string | Uint8Array): Promise<void> {
  return new Promise((resolve, reject) => {
    outgoing.write(piece, (error) => (error ? reject(error) : resolve()));
  });
}
