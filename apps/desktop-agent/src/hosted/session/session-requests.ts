import { randomUUID } from 'node:crypto';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { type JsonRecord, textOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { brokerServiceBaseUrl } from '../broker-config.ts';
import { brokerErrorCode, brokerErrorMessage, readBrokerReply } from '../broker-reply.ts';

export const BROKER_SESSION_TIMEOUT_MS = 30_000;

export interface SessionReply {
  /** What the endpoint gives; still to be checked. */
  readonly session: unknown;
  readonly requestId: string | null;
  readonly clientRequestId: string;
  readonly httpStatus: number;
}

export type RequestSession = (path: `/auth/v1/${string}`, body: JsonRecord) => Promise<SessionReply>;

/** What a failed request adds to its error, for diagnostics and for those who decide whether to go on. */
export interface SessionRequestFailure {
  readonly status?: number;
  /** "fetch": no reply, so the service may or may not have done what it was asked. */
  readonly authTransportPhase: 'fetch' | 'response_decode' | 'server_response';
}

/** Asks for a session, which needs no access yet. */
export function createSessionRequests(env: EnvironmentVariables): RequestSession {
  return async (path, body) => {
    const clientRequestId = randomUUID();
    const authEndpoint = `${brokerServiceBaseUrl(env)}${path}`;
    const request = { clientRequestId, authEndpoint };
    const { response, reply } = await send(authEndpoint, clientRequestId, body).catch((cause) => {
      const error = cause instanceof Error ? cause : new Error('Account request failed.');
      throw Object.assign(error, request, { authTransportPhase: 'fetch' } satisfies SessionRequestFailure);
    });

    const { status, headers } = response;
    const requestId = headers.get('x-request-id') ?? (textOf(reply.body.requestId) || null);
    if (reply.ok) return { session: reply.body.session, requestId, clientRequestId, httpStatus: status };

    const fallback = `${BRAND_NAME} access service returned ${status}.`;
    const code = brokerErrorCode(reply.body) ?? (response.ok ? 'AUTH_RESPONSE_INVALID' : undefined);
    // Not the reply itself: it may hold a fresh token.
    const cause = reply.isJson ? undefined : new SyntaxError('Account session response is not valid JSON.');
    throw Object.assign(new Error(brokerErrorMessage(reply.body.error, fallback), { cause }), request, {
      ...(code && { code }),
      status,
      statusCode: status,
      requestId,
      enrollmentHttpStatus: status,
      authResponseContentType: headers.get('content-type'),
      authTransportPhase: reply.isJson ? 'server_response' : 'response_decode',
    } satisfies SessionRequestFailure & JsonRecord);
  };
}

async function send(url: string, requestId: string, body: JsonRecord) {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-request-id': requestId },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(BROKER_SESSION_TIMEOUT_MS),
  });
  return { response, reply: await readBrokerReply(response) };
}
