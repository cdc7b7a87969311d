import type { FetchLike } from '@modelcontextprotocol/client';

import { type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { hasUserInfo, isSecureWebOrigin, parseWebUrl } from '#shared/web/web-url.ts';

const LONGEST_REGISTRATION = 65_536;

export interface RegistrationOptions {
  /** As known from stored metadata. Others are learnt from the metadata that passes by. */
  readonly registrationEndpoint?: string | undefined;
  /** Gives another callback for a second and last try. */
  readonly onLoopbackRejected?: () => Promise<string | null>;
}

/** Turns a refused dynamic client registration into a failure that says so. Nothing else is ever repeated. */
export function mcpOAuthRegistrationFetch(
  request: FetchLike,
  { registrationEndpoint, onLoopbackRejected }: RegistrationOptions,
): FetchLike {
  const endpoints = new Set([URL.parse(registrationEndpoint ?? '')?.href]);

  async function registerAgain(
    url: string | URL,
    init: RequestInit | undefined,
    refusal: Response,
  ): Promise<Response> {
    discard(refusal);
    const metadata = [400, 422].includes(refusal.status) ? loopbackRegistration(init?.body) : null;
    const callback = metadata && (await onLoopbackRejected?.());
    const response = callback
      ? await request(url, { ...init, body: JSON.stringify({ ...metadata, redirect_uris: [callback] }) })
      : refusal;
    if (!isRefused(response)) return response;
    discard(response);
    throw Object.assign(new Error('The MCP server rejected OAuth client registration.'), {
      mcpFailureReason: 'oauth_registration_rejected',
      httpStatus: response.status,
    });
  }

  async function learnFrom(response: Response): Promise<void> {
    if (!response.ok || !/application\/json/i.test(response.headers.get('content-type') ?? '')) return;
    const metadata = membersOf(
      await response
        .clone()
        .json()
        .catch(() => null),
    );
    const addresses = [
      metadata.authorization_endpoint,
      metadata.token_endpoint,
      metadata.registration_endpoint,
    ];
    if (addresses.every((address) => typeof address === 'string'))
      endpoints.add(URL.parse(String(metadata.registration_endpoint))?.href);
  }

  return async (url, init) => {
    const method = (init?.method ?? 'GET').toUpperCase();
    const response = await request(url, init);
    if (method === 'POST' && isRefused(response) && endpoints.has(new URL(url).href))
      return registerAgain(url, init, response);
    if (method === 'GET') await learnFrom(response);
    return response;
  };
}

function isRefused({ status }: Response): boolean {
  return status >= 400 && status <= 499 && status !== 408 && status !== 429;
}

/** The metadata of a public client whose one callback is on this machine; else null. */
function loopbackRegistration(body: unknown): JsonRecord | null {
  if (typeof body !== 'string' || body.length > LONGEST_REGISTRATION) return null;
  const metadata = membersOf(parseJson(body));
  const callbacks = listOf(metadata.redirect_uris);
  const url = callbacks.length === 1 ? parseWebUrl(callbacks[0]) : null;
  const isLoopback =
    url?.protocol === 'http:' && isSecureWebOrigin(url.href) && !hasUserInfo(url) && !url.hash;
  return isLoopback && metadata.token_endpoint_auth_method === 'none' ? metadata : null;
}

function discard(response: Response): void {
  void response.body?.cancel().catch(() => {});
}
