// One request to a blog. What the blog says about a failure is never passed on: the user gets our own words.
import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import type { WordpressConnection } from '#shared/publishing/contract.ts';

export interface BlogAccess {
  readonly descriptor: WordpressConnection;
  readonly credential: JsonRecord;
  readonly fetch?: typeof fetch;
}

/** `status` is absent when the blog gave no answer. */
export class WordpressRequestError extends Error {
  readonly status: number | undefined;

  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }
}

/**
 * This one limit covers the connection, the headers and the reading of the body, because the same
 * signal stays attached to the response.
 */
const LIMIT_MS = 30_000;

export async function wordpressRequest(
  access: BlogAccess,
  endpoint: string,
  request: { readonly method?: 'POST'; readonly body?: JsonRecord } = {},
): Promise<unknown> {
  const { descriptor, credential, fetch: ask = fetch } = access;
  const response = await ask(new URL(endpoint, descriptor.apiBase), {
    method: request.method ?? 'GET',
    headers: { 'content-type': 'application/json', authorization: authorization(access) },
    ...(request.body && { body: JSON.stringify(request.body) }),
    redirect: 'error',
    signal: AbortSignal.timeout(LIMIT_MS),
  }).catch(() => {
    // A redirect ends here too, as does the time limit, so neither carries a status. The original
    // error is dropped.
    throw new WordpressRequestError(
      'WordPress did not return a response. Check the connection before retrying.',
    );
  });
  // A body that is empty or no JSON becomes undefined, so that a failed request still reaches
  // `refusal` with its status. A valid JSON `null` stays null and is returned.
  const body: unknown = await response.json().catch(() => undefined);
  if (!response.ok) throw refusal(response.status, body, Boolean(credential.accessToken));
  // This error has no status although the blog did answer, so a caller can't tell it from silence
  // by the status.
  if (body === undefined) throw new WordpressRequestError('WordPress returned an unreadable response.');
  return body;
}

function authorization({ descriptor: { hosting }, credential }: BlogAccess): string {
  if (hosting === 'wordpress_com') return `Bearer ${textOf(credential.accessToken)}`;
  const login = `${textOf(credential.username)}:${textOf(credential.applicationPassword)}`;
  return `Basic ${Buffer.from(login).toString('base64')}`;
}

function refusal(status: number, body: unknown, isHosted: boolean): WordpressRequestError {
  const { code, data } = membersOf(body);
  // WordPress repeats the HTTP status inside its JSON errors. A 403 page from a firewall has no
  // such body and counts as foreign.
  const isFromWordpress = typeof code === 'string' && membersOf(data).status === status;
  return new WordpressRequestError(explain(status, isFromWordpress, isHosted), status);
}

function explain(status: number, isFromWordpress: boolean, isHosted: boolean): string {
  // This has to come before the switch, whose 401 and 403 texts blame the account rather than the
  // site.
  if ((status === 401 || status === 403) && !isFromWordpress) {
    return `The site blocked the WordPress API request (HTTP ${status}). Check the blog URL and ask your site administrator whether API access is restricted.`;
  }
  switch (status) {
    case 401:
      return isHosted
        ? 'WordPress authentication was rejected. Connect your WordPress.com account again.'
        : 'WordPress authentication was rejected. Check your username and use an application password generated in WordPress Users → Profile, rather than your usual sign-in password.';
    case 403:
      return 'WordPress denied access. Ask your site administrator to check this account’s permissions and API access restrictions.';
    case 404:
      return 'The WordPress API was not found at this address. Check the blog URL, including a subdirectory such as /blog if needed.';
    default:
      return `WordPress returned HTTP ${status}.`;
  }
}
