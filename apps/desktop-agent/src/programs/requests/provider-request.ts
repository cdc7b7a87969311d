// One `api.request` of a program: what it may be, and how it is sent.
import { isOneOf, isRecord, membersOf, textOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ProgramRequest } from '#shared/programs/program-answer.ts';
import { fetchExecutionResponse } from '../../execution/execution-fetch.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import { digest } from '../../hosted/digest.ts';
import { type Google, requestJiraApi } from '../../integrations/contract.ts';
import {
  DRIVE_UPLOAD_PATH,
  googleDocumentImportBody,
  validateGoogleSheetsRequest,
} from './google-documents.ts';
import { climbsOut, type ProviderSession } from './providers.ts';

export type OneClick = Pick<Google['gmail'], 'inspectGmailOneClick' | 'sendGmailOneClick'>;

export interface ProviderRequest {
  readonly method: string;
  readonly url: URL;
  /** With its query. */
  readonly path: string;
  readonly body: unknown;
  readonly write: boolean;
  /** What an approval is bound to. */
  readonly fingerprint: string;
  /** The Gmail message that is to be unsubscribed from, and for a write what was found in it. */
  readonly oneClickMessageId?: string;
  readonly inspection?: Awaited<ReturnType<OneClick['inspectGmailOneClick']>>;
}

export interface ProviderAnswer {
  readonly ok: true;
  readonly status: number;
  readonly data: unknown;
}

const METHODS = ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'];
const LARGEST_BODY_BYTES = 128 * 1024;
/** The addresses of Jira's searches, which are posted, but only read. */
const JIRA_READS = /^\/rest\/api\/3\/(search|search\/jql|expression\/eval)\/?$/;

/**
 * The request of a program as it may be sent. Throws, in words for the program's writer, for whatever would leave the
 * provider's API.
 */
export function normalizeProviderRequest(session: ProviderSession, given: unknown): ProviderRequest {
  if (!isRecord(given)) throw new Error('api.request requires an object.');
  const value = membersOf(given as unknown as Unread<ProgramRequest>);
  const method = textOf(value.method || 'GET')
    .trim()
    .toUpperCase();
  if (!METHODS.includes(method)) throw new Error('The generated API method is not allowed.');
  const url = addressOf(session, value);
  const body = value.body ?? null;
  if (Buffer.byteLength(JSON.stringify(body)) > LARGEST_BODY_BYTES) {
    throw new Error('The generated API request body is too large.');
  }
  const searchesJira = session.jira !== undefined && method === 'POST' && JIRA_READS.test(url.pathname);
  const write = method !== 'GET' && method !== 'HEAD' && !searchesJira;
  const path = url.pathname + url.search;
  const request = { method, url, path, body, write, fingerprint: digest({ method, path, body }) };

  if (url.pathname.endsWith(':oneClickUnsubscribe')) {
    const [, oneClickMessageId] =
      /^\/gmail\/v1\/users\/me\/messages\/([\w-]+):oneClickUnsubscribe$/.exec(path) ?? [];
    const isValid =
      session.id === 'gmail' && oneClickMessageId && ['GET', 'POST'].includes(method) && body === null;
    if (!isValid) throw new Error('The requested Gmail unsubscribe operation is invalid.');
    return { ...request, oneClickMessageId };
  }
  if (isDocumentImport(session, request)) {
    if (url.searchParams.get('uploadType') !== 'multipart')
      throw new Error('Google Docs import requires multipart upload.');
    googleDocumentImportBody(body);
  }
  if (session.id === 'google_drive') validateGoogleSheetsRequest(method, url.pathname, body);
  return request;
}

function isDocumentImport({ id }: ProviderSession, { method, url }: ProviderRequest): boolean {
  return id === 'google_drive' && method === 'POST' && url.pathname === DRIVE_UPLOAD_PATH;
}

function addressOf(
  { baseUrl, pathPrefixes, pathOrigins = {} }: ProviderSession,
  request: UnreadMembers<ProgramRequest>,
): URL {
  const isAllowed = (path: string) => pathPrefixes.some((prefix) => path.startsWith(prefix));
  const originOf = (path: string) =>
    Object.entries(pathOrigins).find(([prefix]) => path.startsWith(prefix))?.[1] ?? baseUrl;
  const path = textOf(request.path).trim();
  if (!isAllowed(path) || climbsOut(path))
    throw new Error('The generated API path is outside the connected provider API.');
  const url = URL.parse(path, originOf(path));
  if (!url || url.origin !== originOf(url.pathname) || !isAllowed(url.pathname)) {
    throw new Error('The generated API request changed provider origin or path boundary.');
  }
  const query = request.query ?? {};
  if (!isRecord(query)) throw new Error('The generated API query must be an object.');
  for (const [name, given] of Object.entries(query)) {
    for (const value of Array.isArray(given) ? given : [given]) {
      if (!isOneOf(typeof value, ['string', 'number', 'boolean'])) {
        throw new Error('The generated API query contains an invalid value.');
      }
      url.searchParams.append(name, String(value));
    }
  }
  return url;
}

/** Sends a request. Fails with the provider's `status`, which is 0 when it gave no answer. */
export async function performProviderRequest(
  session: ProviderSession,
  request: ProviderRequest,
  oneClick: () => OneClick,
): Promise<ProviderAnswer> {
  const { method, path, oneClickMessageId, inspection } = request;
  if (inspection) {
    const sent = await oneClick().sendGmailOneClick(inspection);
    return { ok: true, status: sent.status, data: sent };
  }
  if (oneClickMessageId) {
    // The address is a secret of the user's mail, and no business of a program.
    const { targetUrl: _, ...found } = await oneClick().inspectGmailOneClick(
      oneClickMessageId,
      session.accessToken,
    );
    return { ok: true, status: 200, data: found };
  }
  const { status, data } = await send(session, request);
  if (status >= 200 && status < 300) return { ok: true, status, data };
  throw Object.assign(new Error(`The provider API rejected ${method} ${path} with status ${status}.`), {
    status,
  });
}

async function send(session: ProviderSession, request: ProviderRequest): Promise<Omit<ProviderAnswer, 'ok'>> {
  const { method, url, body, write } = request;
  if (session.jira) {
    const query = Object.fromEntries(
      [...url.searchParams.keys()].map((name) => [name, url.searchParams.getAll(name)]),
    );
    return requestJiraApi(
      session.jira,
      { method, path: url.pathname, query, body },
      { effect: write ? 'write' : 'read' },
    );
  }
  const json = body === null ? null : { contentType: 'application/json', text: JSON.stringify(body) };
  const content = isDocumentImport(session, request) ? googleDocumentImportBody(body) : json;
  const headers = {
    accept: 'application/json',
    ...session.headers,
    ...(content && { 'content-type': content.contentType }),
  };
  try {
    const { response, text } = await fetchExecutionResponse(url.href, {
      method,
      headers,
      body: content?.text,
      redirect: 'manual',
    });
    const data = text ? parseJson(text) : null;
    return { status: response.status, data: data === undefined ? text : data };
  } catch (error) {
    if (isOutcomeUnknown(error)) throw error;
    return { status: 0, data: null };
  }
}
