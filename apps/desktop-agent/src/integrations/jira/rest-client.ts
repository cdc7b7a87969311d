// The one road to the REST API of a Jira Cloud site, for our own operations and for generated programs.
import { isOneOf, isRecord, type JsonRecord, textOf, type UnreadMembers } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';
import { type ExecutionFetchOptions, fetchExecutionResponse } from '../../execution/execution-fetch.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import type { JiraCredential } from '../../hosted/credentials/jira-credential.ts';
import { jiraSiteOrigin } from '../jira-sites.ts';

/** The way to Jira's API. The record itself is the leave to use the token: a copy of it is refused. */
export interface JiraApiSession {
  readonly id: 'jira';
  readonly domain: string;
  readonly baseUrl: string;
}

export interface JiraApiResponse {
  readonly ok: boolean;
  /** 0 when no reply came; `statusText` then says why. */
  readonly status: number;
  readonly statusText: string;
  readonly data: unknown;
}

export const JIRA_API_PREFIX = '/rest/api/';

const METHODS = ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'];
const LARGEST_BODY_BYTES = 128 * 1024;

const authorizations = new WeakMap<JiraApiSession, string>();

export function createJiraApiSession({
  siteUrl,
  email,
  apiToken,
}: UnreadMembers<JiraCredential>): JiraApiSession {
  const site = URL.parse(textOf(siteUrl).trim().replace(/\/+$/, ''));
  if (!site || site.href !== `${jiraSiteOrigin(site.href)}/`)
    throw new Error('Jira connection URL is invalid.');
  const secret = [email, apiToken].map((part) => textOf(part).trim());
  if (secret.includes('')) throw new Error('Jira connection credentials are incomplete.');
  const session = Object.freeze({ id: 'jira', domain: site.hostname, baseUrl: site.origin } as const);
  authorizations.set(session, `Basic ${Buffer.from(secret.join(':')).toString('base64')}`);
  return session;
}

/**
 * Sends a request to Jira. A status of failure is an answer. Thrown are a request that is refused here, and a write
 * whose outcome is unknown.
 */
export async function requestJiraApi(
  session: JiraApiSession,
  request: unknown,
  options: Pick<ExecutionFetchOptions, 'signal' | 'timeoutMs' | 'maxBytes' | 'effect'> = {},
): Promise<JiraApiResponse> {
  const authorization = authorizations.get(session);
  if (!authorization) throw new Error('Jira API session is invalid.');
  if (!isRecord(request)) throw new Error('Jira API request must be an object.');
  const method = textOf(request.method || 'GET')
    .trim()
    .toUpperCase();
  if (!METHODS.includes(method)) throw new Error('Jira API method is not allowed.');
  const url = addressOf(session, request);
  const body = bodyText(request.body);
  const headers = {
    accept: 'application/json',
    authorization,
    ...(body && { 'content-type': 'application/json' }),
  };
  try {
    const init = { method, headers, body, redirect: 'manual' } as const;
    const { response, text } = await fetchExecutionResponse(url.href, init, {
      timeoutMs: 15_000,
      ...options,
    });
    const { ok, status, statusText } = response;
    const json = text ? parseJson(text) : null;
    return { ok, status, statusText, data: json === undefined ? text.slice(0, 20_000) : json };
  } catch (error) {
    // Whoever has to look what became of it is told where.
    const said = `It was sent to Jira (${new URL(session.baseUrl).host}).`;
    if (isOutcomeUnknown(error)) throw Object.assign(error as Error, { said });
    return { ok: false, status: 0, statusText: errorMessage(error), data: null };
  }
}

function addressOf({ baseUrl }: JiraApiSession, request: JsonRecord): URL {
  const path = textOf(request.path).trim();
  const url = path.startsWith(JIRA_API_PREFIX) && !/\.\.|\/\//.test(path) ? new URL(path, baseUrl) : null;
  // Dots that are written as %2e only show once the path is resolved.
  if (!url?.pathname.startsWith(JIRA_API_PREFIX))
    throw new Error('Jira API path is outside the connected Jira site.');
  const query = request.query ?? {};
  if (!isRecord(query)) throw new Error('Jira API query must be an object.');
  for (const [name, given] of Object.entries(query)) {
    for (const value of Array.isArray(given) ? given : [given]) {
      if (!isOneOf(typeof value, ['string', 'number', 'boolean'])) {
        throw new Error('Jira API query contains an invalid value.');
      }
      url.searchParams.append(name, String(value));
    }
  }
  return url;
}

function bodyText(body: unknown): string | undefined {
  if (body === undefined || body === null) return undefined;
  let text: string | undefined;
  try {
    text = JSON.stringify(body);
  } catch {
    // Told below, like a value that gives no text.
  }
  if (text === undefined) throw new Error('Jira API request body must be JSON serializable.');
  if (Buffer.byteLength(text) > LARGEST_BODY_BYTES)
    throw new Error('The Jira API request body is too large.');
  return text;
}
