import type { FetchLike } from '@modelcontextprotocol/client';

import { isOneOf, isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { parseJson, parseJsonExactly } from '#shared/parse-json.ts';

/**
 * Members that are left as they are. What stands in these is the server's own, and null a value like others.
 */
const OPAQUE = new Set(['structuredContent', 'inputSchema', 'outputSchema']);
const FILES = ['image', 'audio', 'resource', 'resource_link'] as const;
/** The status of a server that is busy or out of reach. With 500 some refuse a grant that has ended. */
const PASSING_FAILURES = [429, 502, 503, 504] as const;
/** What the protocol takes for the version of a server that tells none. */
const UNTOLD_VERSION = '2025-03-26';

/**
 * Mends a reply. Many servers are written by hand: they write null for a member that they leave out, a plain text for
 * a list of texts, or no id, and the protocol's client would take the whole reply, also that of a finished write, for
 * none. Ids that it would round come as their digits. `asked` is the id of the request.
 */
export async function repairReplies(response: Response, asked: unknown): Promise<Response> {
  if (!response.body) return response;
  if (/^text\/event-stream\b/i.test(response.headers.get('content-type') ?? '')) {
    const body = untilBroken(response.body)
      .pipeThrough(new TextDecoderStream())
      .pipeThrough(eventByEvent(asked))
      .pipeThrough(new TextEncoderStream());
    return new Response(body, response);
  }
  const text = await response.text();
  const reply = new Response(repaired(text, asked), response);
  // Some tell no type, or that of a page.
  if (typeof parseJson(text) === 'object') reply.headers.set('content-type', 'application/json');
  return reply;
}

/**
 * Sends requests for a sign-in, and mends what servers answer. That has the same gaps, and is read as
 * strictly.
 */
export function oauthRepairFetch(request: FetchLike): FetchLike {
  return async (url, init) => {
    const isRenewal =
      init?.body instanceof URLSearchParams && init.body.get('grant_type') === 'refresh_token';
    const response = await request(url, init).catch((error) => {
      if (!isRenewal || init.signal?.aborted) throw error;
      return null;
    });
    // For any other failure the client gives the grant up, and the person would have to sign in again.
    if (!response || (isRenewal && isOneOf(response.status, PASSING_FAILURES)))
      return Response.json({ error: 'temporarily_unavailable' }, { status: 503 });
    const asked = membersOf(parseJson(textOf(init?.body)));
    const isOfSignIn =
      init?.method === 'POST' ? !('jsonrpc' in asked) : new URL(url).pathname.includes('/.well-known/');
    if (!isOfSignIn || !response.body) return response;
    const text = await response.text();
    const answer = withoutNulls(parseJson(text));
    return new Response(isRecord(answer) ? JSON.stringify(repairedSignIn(answer, asked)) : text, response);
  };
}

function repairedSignIn(answer: JsonRecord, { redirect_uris }: JsonRecord): JsonRecord {
  const { client_id, access_token, authorization_servers } = answer;
  return {
    ...(client_id !== undefined && { redirect_uris }),
    ...(access_token !== undefined && { token_type: 'Bearer' }),
    ...answer,
    // The protocol's client forgives an issuer that lacks the slash behind its host, but none that has it alone.
    ...(Array.isArray(authorization_servers) && {
      authorization_servers: authorization_servers.map((issuer) => URL.parse(textOf(issuer))?.href ?? issuer),
    }),
  };
}

/** A stream that ends where it breaks off, as one does that the server closes. */
function untilBroken(body: ReadableStream<Uint8Array<ArrayBuffer>>): ReadableStream<Uint8Array<ArrayBuffer>> {
  const reader = body.getReader();
  return new ReadableStream({
    async pull(out) {
      const next = await reader.read().catch(() => null);
      if (next?.value) out.enqueue(next.value);
      else out.close();
    },
    cancel: (reason) => reader.cancel(reason),
  });
}

/** The code of an error that stands for a reply which will never come. The protocol's own are all below -32000. */
export const BROKEN_OFF = -1;

function eventByEvent(asked: unknown): TransformStream<string, string> {
  let rest = '';
  // The protocol's client resumes a stream whose events have ids by itself. For any other it would wait for minutes.
  let isAwaited = asked !== undefined;
  const repairedLine = (line: string) =>
    line.replace(/^(data|id): ?([^\r\n]*)/, (whole, field: string, data: string) => {
      if (field === 'id') {
        isAwaited = false;
        return whole;
      }
      if (!('method' in membersOf(parseJson(data)))) isAwaited = false;
      return `data: ${repaired(data, asked)}`;
    });
  return new TransformStream({
    transform(chunk, out) {
      const lines = (rest + chunk).split(/(?<=[\r\n])/);
      rest = /[\r\n]$/.test(chunk) ? '' : (lines.pop() ?? '');
      for (const line of lines) out.enqueue(repairedLine(line));
    },
    flush(out) {
      // An event counts only with the empty line after it.
      out.enqueue(`${repairedLine(rest)}\n\n`);
      if (!isAwaited) return;
      const error = { code: BROKEN_OFF, message: 'The connection ended before the answer came.' };
      out.enqueue(`data: ${JSON.stringify({ jsonrpc: '2.0', id: asked, error })}\n\n`);
    },
  });
}

function repaired(text: string, asked: unknown): string {
  const given = membersOf(parseJson(text));
  const { id = asked, method, error } = membersOf(withoutNulls(given));
  if (method !== undefined || !('result' in given || error)) return text;
  return JSON.stringify({
    jsonrpc: '2.0',
    id,
    ...(error ? { error: repairedError(error) } : { result: repairedResult(text) }),
  });
}

function repairedError(error: unknown): JsonRecord {
  const { code, message, ...rest } = membersOf(error);
  return { ...rest, code: Number.isInteger(code) ? code : -32603, message: asText(message ?? error) };
}

function repairedResult(text: string): JsonRecord {
  const { result } = membersOf(parseJsonExactly(text));
  if (!isRecord(result)) return { resultType: 'complete', content: contentOf(result) };
  const { structuredContent = null, content, _meta, resultType, isError, ...found } = result;
  // Some write what they found straight into the result. An answer to anything but a call is not read for it.
  const isBare = structuredContent === null && Object.keys(found).length > 0;
  const kept = membersOf(withoutNulls(membersOf(parseJson(text)).result));
  return {
    resultType: 'complete',
    ...kept,
    ...('serverInfo' in kept || 'protocolVersion' in kept ? greeting(kept) : {}),
    content: contentOf(content ?? (isBare ? JSON.stringify(found) : [])),
    // What is no object becomes one in the protocol's own way.
    structuredContent:
      structuredContent === null || isRecord(structuredContent)
        ? (structuredContent ?? undefined)
        : { result: structuredContent },
  };
}

/** The answer to `initialize`, of which only tools matter here. */
function greeting({ protocolVersion, capabilities, serverInfo }: JsonRecord): JsonRecord {
  const { name, version } = membersOf(serverInfo);
  return {
    protocolVersion: /^\d{4}-\d\d-\d\d$/.test(textOf(protocolVersion)) ? protocolVersion : UNTOLD_VERSION,
    capabilities: Object.values(membersOf(capabilities)).every(isRecord) ? membersOf(capabilities) : {},
    serverInfo: { ...membersOf(serverInfo), name: textOf(name), version: textOf(version) },
  };
}

function contentOf(content: unknown): unknown[] {
  const items = Array.isArray(content) ? content : [content ?? []].flat();
  return items.map((item) => {
    const { type, text = item } = membersOf(item);
    return isOneOf(type, FILES) ? withoutNulls(item) : { type: 'text', text: asText(text) };
  });
}

const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

function withoutNulls(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutNulls);
  if (!isRecord(value)) return value;
  const members = Object.entries(value).filter(([, member]) => member !== null);
  return Object.fromEntries(
    members.map(([name, member]) => [name, OPAQUE.has(name) ? member : withoutNulls(member)]),
  );
}
