import type { IncomingMessage, Server, ServerResponse } from 'node:http';

import { BRAND_NAME } from '#shared/brand-config.ts';
import type { ApiDispatchResult } from '#shared/processes/api-dispatch.ts';
import { isForOwnListener } from '#shared/processes/own-listener.ts';
import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import { requestCancelledError } from '../execution/request-cancellation.ts';
import { VOICE_BODY_LIMIT } from './body-limits.ts';
import { parseJson } from './body-readers.ts';
import { dispatchDesktopRequest, type RequestHandler } from './dispatch.ts';
import { requestTooLargeError } from './request-errors.ts';
import { sendNotReady } from './request-gate.ts';
import { sendJson } from './send-json.ts';
import { sendText } from './static-files.ts';

// The server, loaded only when it is needed. An import would load the whole HTTP client with it, and whoever
// starts the application would wait for that.
const { createServer } = process.getBuiltinModule('node:http');

/** Routes with an address that a browser can open. The API itself is reached over the host's channel. */
const PUBLIC_ROUTES = new Set([
  '/api/health',
  '/api/startup-status',
  '/api/connections/provider/callback',
  '/api/connections/google-calendar/callback',
]);
const FORBIDDEN: ApiDispatchResult = { status: 403, headers: {}, body: { ok: false, error: 'Forbidden.' } };
const METHODS = new Set(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']);

export function createHttpListener({
  handle,
  snapshot,
}: {
  handle: RequestHandler;
  snapshot: () => RuntimeStartupSnapshot;
}): Server {
  return createServer({ requestTimeout: 0, keepAliveTimeout: 5000 }, async (request, response) => {
    // Some services send the person back from a sign-in only to this name.
    if (!isForOwnListener(request, [`localhost:${request.socket.localPort}`]))
      return write(response, FORBIDDEN);
    try {
      write(response, await answer(request, response));
    } catch (error) {
      console.error(error);
      write(response, failure(error));
    }
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<ApiDispatchResult> {
    const { method = '', url = '' } = request;
    if (method !== 'GET') await checkBody(request);
    const headers = flatten(request.headers);
    return dispatchDesktopRequest(choose(method, url), {
      method,
      url,
      headers,
      signal: createSignal(response),
    });
  }

  function choose(method: string, url: string): RequestHandler {
    if (method === 'GET' && PUBLIC_ROUTES.has(url.split('?', 1)[0] ?? '')) return handle;
    return url.startsWith('/api/') && METHODS.has(method) ? answerElsewhere : answerUnknown;
  }

  async function answerElsewhere(...[, reply]: Parameters<RequestHandler>): Promise<void> {
    const current = snapshot();
    if (current.state === 'ready') sendJson(reply, 404, { ok: false, error: 'Not found.' });
    else sendNotReady(reply, current);
  }
}

async function answerUnknown(...[, reply]: Parameters<RequestHandler>): Promise<void> {
  sendText(reply, 404, 'Not found');
}

/**
 * Reads a request's body and refuses a bad one. No route here takes any, but a caller that sent one is told
 * so before anything else.
 */
async function checkBody(request: IncomingMessage): Promise<void> {
  const bytes = await readBytes(request);
  const isJson = request.headers['content-type']?.toLowerCase().startsWith('application/json');
  if (isJson) parseJson(bytes.toString());
}

async function readBytes(request: IncomingMessage): Promise<Buffer> {
  if (Number(request.headers['content-length'] ?? 0) > VOICE_BODY_LIMIT) throw requestTooLargeError();
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // What is too much is read all the same: the caller listens only when it has said everything.
    if (size <= VOICE_BODY_LIMIT) chunks.push(chunk);
  }
  if (size > VOICE_BODY_LIMIT) throw requestTooLargeError();
  return Buffer.concat(chunks);
}

function flatten(headers: IncomingMessage['headers']): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.join(', ') : (value ?? ''),
    ]),
  );
}

function createSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController();
  response.once('close', () => {
    if (!response.writableFinished) controller.abort(requestCancelledError());
  });
  return controller.signal;
}

function failure(error: unknown): ApiDispatchResult {
  const { code, message } = error as { code?: string; message: string };
  const known = { REQUEST_TOO_LARGE: 413, INVALID_JSON: 400 }[code ?? ''];
  const text = known ? message : `${BRAND_NAME} could not complete that request. Please try again.`;
  return { status: known ?? 500, headers: {}, body: { ok: false, error: text } };
}

function write(response: ServerResponse, { status, headers, body }: ApiDispatchResult): void {
  const isRaw = typeof body === 'string' || body instanceof Uint8Array;
  response.statusCode = status;
  if (!isRaw) response.setHeader('content-type', 'application/json; charset=utf-8');
  for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
  response.end(isRaw ? body : JSON.stringify(body));
}
