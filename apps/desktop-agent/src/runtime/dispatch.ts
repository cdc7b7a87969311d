import type { ApiDispatchRequest, ApiDispatchResult } from '#shared/processes/api-dispatch.ts';
import type { RouteReply, RouteRequest } from './route.ts';

/** Answers the request through the reply before it resolves. */
export type RequestHandler = (request: RouteRequest, reply: RouteReply) => Promise<void>;

/** Has the handler answer one call that exists only in memory. */
export async function dispatchDesktopRequest(
  handle: RequestHandler,
  call: ApiDispatchRequest,
): Promise<ApiDispatchResult> {
  const { reply, result } = createReply();
  await handle(createRequest(call), reply);
  return result();
}

function createRequest(call: ApiDispatchRequest): RouteRequest {
  return Object.freeze({
    method: call.method,
    url: call.url,
    headers: call.headers,
    // The caller may go on using the bytes it gave.
    body: call.body instanceof Uint8Array ? call.body.slice() : call.body,
    onProgress: call.onProgress,
    bridgeAuthorized: call.bridgeAuthorized === true || undefined,
    signal: call.signal ?? new AbortController().signal,
  });
}

function createReply(): { reply: RouteReply; result: () => ApiDispatchResult } {
  const headers: Record<string, string> = {};
  let status = 200;
  let contentType: string | undefined;
  let result: ApiDispatchResult | undefined;

  const reply: RouteReply = Object.freeze({
    code(value) {
      status = value;
      return reply;
    },
    header(name, value) {
      headers[name.toLowerCase()] = value;
      return reply;
    },
    headers(values) {
      for (const [name, value] of Object.entries(values)) reply.header(name, value);
      return reply;
    },
    type(value) {
      contentType = value;
      return reply;
    },
    send(body) {
      if (result) return reply;
      if (contentType) headers['content-type'] = contentType;
      result = { status, headers, body };
      return reply;
    },
  } satisfies RouteReply);

  return {
    reply,
    result() {
      if (!result) throw new Error('The request was not answered.');
      return result;
    },
  };
}
