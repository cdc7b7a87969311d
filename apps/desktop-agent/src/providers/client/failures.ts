// What a failure of the MCP client means.
import { isIntegerWithin, isOneOf, membersOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { SiteMcpConnection } from '#shared/providers/connection.ts';
import { BROKEN_OFF } from './repair-replies.ts';

/** What our own layers and the MCP client write on an error. Anything may have been thrown. */
export interface McpFailure {
  readonly name?: unknown;
  readonly code?: unknown;
  readonly status?: unknown;
  readonly statusCode?: unknown;
  readonly httpStatus?: unknown;
  readonly transportStage?: unknown;
  readonly mcpFailureReason?: unknown;
  readonly mcpSessionExpired?: unknown;
  readonly movedTo?: unknown;
  readonly outcomeUnknown?: unknown;
  /** The server got nothing of the call. */
  readonly isUnsent?: unknown;
  readonly cause?: unknown;
}

export function mcpFailure(error: unknown): McpFailure {
  return membersOf(error);
}

/** The error when an app was disconnected after the caller had looked it up. */
export class ConnectionReplaced extends Error {
  /** The connection that has taken its place, where there is one. */
  readonly current: SiteMcpConnection | null;

  constructor(current: SiteMcpConnection | null) {
    super('This MCP connection attempt is no longer active.');
    this.current = current;
  }
}

/** Whether the grant is missing, gone or too narrow. */
export function providerAuthenticationError(error: unknown): boolean {
  const message = errorMessage(error);
  const status = httpStatusOf(error);
  if (isRefusedRegistration(error)) return false;
  return (
    asksForSignIn(error) ||
    status === 401 ||
    (status === 403 && /insufficient[_\- ]?scope|after trying upscoping/i.test(message)) ||
    // In the words of a tool a mere number may be that of a record.
    (isProtocolError(error) ? /\bunauthorized\b/i : /\b(401|unauthorized)\b/i).test(message)
  );
}

/**
 * Whether a server has refused to register the client. Where it describes no sign-in, the MCP client tries
 * that at an address that it guesses.
 */
export function isRefusedRegistration(error: unknown): boolean {
  const { name, status } = mcpFailure(error);
  return name === 'RegistrationRejectedError' && isIntegerWithin(status, 400, 499);
}

/** Whether a request was turned away or never arrived, so that a write has certainly not happened. */
export function isRefusal(error: unknown): boolean {
  if (isProtocolError(error)) return refusesRequest(error);
  return (
    mcpFailure(error).isUnsent === true ||
    asksForSignIn(error) ||
    isRefusedRegistration(error) ||
    // The access had ended, and could not be renewed.
    mcpFailure(error).name === 'OAuthError' ||
    isExpiredMcpSessionError(error) ||
    [401, 403, 429].includes(httpStatusOf(error))
  );
}

export function tookTooLong(error: unknown): boolean {
  return isOneOf(mcpFailure(error).code, ['EXTERNAL_OPERATION_TIMEOUT', 'REQUEST_TIMEOUT']);
}

/** Whether the server understood the message, and answered it with an error in place of a result. */
export function isProtocolError(error: unknown): boolean {
  const { name, code } = mcpFailure(error);
  return name === 'ProtocolError' && code !== BROKEN_OFF;
}

/**
 * An invalid request, an unknown method, invalid arguments, or a tool that must ask the person something first. Some
 * servers call invalid arguments what the tool returned.
 */
function refusesRequest(error: unknown): boolean {
  const isOfResult = /output (schema|validation)|structured content/i.test(errorMessage(error));
  return isOneOf(mcpFailure(error).code, [-32600, -32601, -32602, -32021]) && !isOfResult;
}

/**
 * Whether an MCP session has expired. A server says 404 to one that it no longer holds. To `initialize`, it says that
 * the address is wrong.
 */
export function isExpiredMcpSessionError(error: unknown): boolean {
  const { code, transportStage, mcpSessionExpired } = mcpFailure(error);
  return mcpSessionExpired === true || (code === 404 && transportStage !== 'initialize');
}

function asksForSignIn(error: unknown): boolean {
  const { name } = mcpFailure(error);
  return name === 'UnauthorizedError' || name === 'InsufficientScopeError';
}

/** The HTTP status of a failure. The SSE transport and the search for a sign-in tell it only in words. */
export function httpStatusOf(error: unknown): number {
  const { status, statusCode, code } = mcpFailure(error);
  return Number(
    status ||
      statusCode ||
      code ||
      /^(?:Error POSTing to endpoint \()?HTTP (\d{3})\b/.exec(errorMessage(error))?.[1],
  );
}
