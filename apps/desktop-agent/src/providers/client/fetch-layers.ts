// The layers that the HTTP requests of an MCP session pass through.
import type { FetchLike } from '@modelcontextprotocol/client';
import type { CookieJar } from 'tough-cookie';

import { neverConnected } from '#common/network/never-connected.ts';
import { publicMcpFetch } from '#common/network/public-fetch.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { repairReplies } from './repair-replies.ts';

/**
 * How long a call may go without progress. Reports and searches take their time. Whatever the server tells of
 * its progress gives it as much again.
 */
export const CALL_TIMEOUT_MS = 240_000;

/**
 * How long a server may take to connect and to list its tools. Free hosting puts one to sleep that is idle, and wakes
 * it within a minute.
 */
export const ANSWER_TIMEOUT_MS = 75_000;

/**
 * How long to look for the description of a sign-in. A server without one may never answer at the addresses
 * where others describe theirs.
 */
const METADATA_TIMEOUT_MS = 6000;

/**
 * How long to wait for the answer to a first question. A server that knows the one for newer protocol
 * versions answers it from what it has at hand.
 */
const PROBE_TIMEOUT_MS = 2500;

const TRANSPORT_STAGES = new Map([
  ['initialize', 'initialize'],
  ['notifications/initialized', 'initialized'],
  ['tools/list', 'list_tools'],
  ['tools/call', 'call_tool'],
]);

export function baseFetch({ publicNetworkOnly }: ProviderConnection): FetchLike {
  return publicNetworkOnly ? publicFetch : reviewedFetch;
}

const publicFetch: FetchLike = (url, init) => {
  const isCall = methodOf(init) === 'tools/call';
  const timeout = isMetadata(url, init) ? METADATA_TIMEOUT_MS : ANSWER_TIMEOUT_MS;
  return publicMcpFetch(url, init, isCall ? CALL_TIMEOUT_MS : timeout);
};

const isMetadata = (url: string | URL, init: RequestInit | undefined) =>
  (init?.method ?? 'GET') === 'GET' && new URL(url).pathname.includes('/.well-known/');

/** The MCP method of a post. */
function methodOf(init: RequestInit | undefined): string {
  return init?.method === 'POST' ? textOf(membersOf(parseJson(textOf(init.body))).method) : '';
}

function idOf(init: RequestInit | undefined): unknown {
  return membersOf(parseJson(textOf(init?.body))).id;
}

/**
 * Sends a request for a sign-in. A reviewed provider may keep its OAuth metadata on another host. Those
 * requests carry no secret.
 */
const reviewedFetch: FetchLike = (url, init) =>
  fetch(url, isMetadata(url, init) && init?.redirect !== 'error' ? { ...init, redirect: 'follow' } : init);

/** Sends a server's cookies back to it. Some route by ordinary ones, or keep their own sessions in them. */
export function mcpCookieFetch(request: FetchLike, jar: CookieJar): FetchLike {
  return async (url, init) => {
    const headers = new Headers(init?.headers);
    const cookies = headers.has('cookie') ? '' : await jar.getCookieString(String(url));
    if (cookies) headers.set('cookie', cookies);
    const response = await request(url, { ...init, headers });
    for (const cookie of response.headers.getSetCookie()) {
      await jar.setCookie(cookie, response.url || String(url)).catch(() => {});
    }
    return response;
  };
}

/**
 * Turns a failed post into an error with its stage and status alone: the MCP client's own would hold the reply's
 * body. 401 and 403 pass, for the OAuth driver answers them.
 */
export function mcpSessionFetch(request: FetchLike): FetchLike {
  return async (url, init) => {
    const method = methodOf(init);
    const response = await (method === 'server/discover'
      ? probe(request, url, init)
      : request(url, init)
    ).catch((error: unknown) => {
      // Only here it is known that the call itself had no connection, and not what was to fetch the rest of its answer.
      const isUnsent = method === 'tools/call' && neverConnected(error);
      throw isUnsent ? Object.assign(error as Error, { isUnsent }) : error;
    });
    const { status } = response;
    if (status < 300) return repairReplies(response, idOf(init));
    if (status < 400) return redirectOfPost(response, url, method);
    if (status === 401 || status === 403) return response;
    // Nothing depends on news, and some servers know none.
    if (method.startsWith('notifications/')) return new Response(null, { status: 202 });
    if (await saysSessionExpired(response, init)) {
      throw Object.assign(new Error('The MCP session has expired.'), { code: 400, mcpSessionExpired: true });
    }

    const refusal = await protocolErrorIn(response, init);
    if (refusal) return refusal;

    const transportStage = TRANSPORT_STAGES.get(method);
    if (!transportStage) return response;
    void response.body?.cancel().catch(() => {});

    const isChallenge = status === 429 && /text\/html/i.test(response.headers.get('content-type') ?? '');
    throw Object.assign(new Error(`The MCP server returned HTTP ${status}.`), {
      code: status,
      httpStatus: status,
      transportStage,
      ...(isChallenge && { mcpFailureReason: 'provider_challenge' }),
    });
  };
}

/**
 * The answer, or a failure for a post that is led elsewhere. The client follows a redirect within the origin,
 * if its status is one that keeps a post. Whoever connects learns of an address elsewhere on the site, as of
 * `www`.
 */
function redirectOfPost(response: Response, from: string | URL, method: string): Response {
  const { status, headers } = response;
  const to = URL.parse(headers.get('location') ?? '', from);
  const isElsewhere =
    to && to.origin !== new URL(from).origin && discoveryDomain(to) === discoveryDomain(from);
  // With another status something may have been done.
  if (!isElsewhere && status === 301) return new Response(null, { status: 308, headers });
  if (!isElsewhere || method !== 'initialize') return response;
  throw Object.assign(new Error('The MCP server has another address.'), { movedTo: to.href });
}

/**
 * Asks for newer protocol versions. Older servers refuse that, break on it, answer it without its id or never: the
 * client hears a refusal each time, and `initialize` then tells whether they work.
 */
async function probe(request: FetchLike, url: string | URL, init: RequestInit = {}): Promise<Response> {
  const limit = AbortSignal.timeout(PROBE_TIMEOUT_MS);
  const signal = init.signal ? AbortSignal.any([init.signal, limit]) : limit;
  const refusal = new Response(null, { status: 400 });
  try {
    const response = await request(url, { ...init, signal });
    if (!response.ok && response.status < 500) return response;
    const text = await response.text();
    return response.ok && text.includes(textOf(idOf(init))) ? new Response(text, response) : refusal;
  } catch (error) {
    if (limit.aborted) return refusal;
    throw error;
  }
}

/**
 * The protocol's own error in an answer. Many servers send one with a status that fits it. It reaches the
 * caller like any other, for it says what is wrong. With SSE nobody reads the reply to a post.
 */
async function protocolErrorIn(
  response: Response,
  init: RequestInit | undefined,
): Promise<Response | undefined> {
  const isRead = new Headers(init?.headers).get('accept')?.includes('json');
  if (!isRead || methodOf(init) !== 'tools/call' || [404, 429].includes(response.status)) return undefined;
  const { error } = membersOf(parseJson(await response.clone().text()));
  const { code, message } = membersOf(error);
  if (!Number.isInteger(code) || typeof message !== 'string') return undefined;
  // Some answer without the id of the call.
  return Response.json({ jsonrpc: '2.0', id: idOf(init), error: { code, message } });
}

/**
 * Whether a server says that the session has ended, as those do that are older than the rule to answer 404.
 * With SSE the session stands in the address.
 */
async function saysSessionExpired(response: Response, init: RequestInit | undefined): Promise<boolean> {
  const isInSession = ['tools/list', 'tools/call'].includes(methodOf(init));
  if (!isInSession || ![400, 503].includes(response.status)) return false;
  return SESSION_IS_GONE.test(await response.clone().text());
}

const SESSION_IS_GONE =
  /\b(invalid|no valid|unknown|expired) session|\bsession ?(id )?(not found|(is |has )?(invalid|expired))\b|\bno (active )?(sse )?(connection|transport) (found )?for session/i;

/**
 * Opens no stream for what a server says unasked. Nobody listens to it, and it would renew tokens outside the
 * connection's queue. A reply that broke off may still be resumed.
 */
export function withoutStandingStream(request: FetchLike): FetchLike {
  return async (url, init) => {
    const headers = new Headers(init?.headers);
    const isStanding =
      init?.method === 'GET' &&
      headers.get('accept') === 'text/event-stream' &&
      !headers.has('last-event-id');
    return isStanding ? new Response(null, { status: 405 }) : request(url, init);
  };
}
