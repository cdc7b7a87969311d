// Why connecting a site's server failed: a reason, the words for the user, and the little that diagnostics may know.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isIntegerWithin, isOneOf, textOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { type McpFailureMetadata, mcpFailureMetadata } from '#shared/processes/mcp-failure-metadata.ts';
import type { HostLink } from '../../runtime/host-link.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { isExpiredMcpSessionError, isRefusedRegistration, mcpFailure } from '../client/failures.ts';

export const FAILURE_MESSAGES = Object.freeze({
  oauth_registration_rejected:
    'The MCP server rejected OAuth client registration. Contact the provider to check its desktop callback policy.',
  session_expired: 'The MCP session expired. Connect again to sign in.',
  timeout: 'The MCP server took too long to respond.',
  provider_challenge:
    'The MCP provider returned a browser verification page instead of an MCP response. Try again later or contact the provider.',
  rate_limited: 'The MCP server is temporarily rate-limited. Wait a moment, then try again.',
  network: 'The MCP server could not be reached. Check your connection.',
  no_server: 'No MCP server answers at this address. Check it in the provider’s documentation.',
  no_tools: 'The MCP server connected but did not expose any tools.',
  oauth_client_registration_required: `This MCP server requires its own registered OAuth client. ${BRAND_NAME} must configure that client before you can connect. Retrying will not complete this setup.`,
  oauth_configuration_required: `GitHub authorization is not configured. The ${BRAND_NAME} team must configure its registered GitHub app and enable device authorization before you can connect.`,
  provider_access_restricted:
    'GitHub denied access. Check the app’s repository permissions, installation, and organization approval, then connect again.',
  authorization_denied:
    'GitHub authorization was declined. Connect again when you are ready to approve access.',
  authorization_expired: 'The GitHub verification code expired. Connect again to get a new code.',
  credential_required: `This MCP server wants an API key and offers no sign-in. ${BRAND_NAME} can connect only to servers that are open or that you can sign in to.`,
  unsupported_auth: "This MCP server's sign-in method is not supported yet.",
  invalid_login_response: 'The MCP server did not return a valid sign-in link.',
  authentication: 'The MCP server rejected the saved authorization. Connect again to sign in.',
  authorization_failed: 'The sign-in was refused or did not finish. Try again to start a new one.',
  provider_error: 'The MCP server returned an unexpected error.',
});

/** What is said in place of "authentication" where nobody has signed in. */
export const REFUSED_UNSIGNED = `The MCP server refused access without offering a sign-in. ${BRAND_NAME} can connect only to servers that are open or that you can sign in to.`;

export type FailureReason = keyof typeof FAILURE_MESSAGES;

/** Failures that trying again does not cure. */
export const SETUP_FAILURES = [
  'oauth_client_registration_required',
  'oauth_configuration_required',
  'oauth_registration_rejected',
  'credential_required',
] as const;

/** The reasons that our own layers write on an error. */
const STATED_REASONS = [
  ...SETUP_FAILURES,
  'authorization_denied',
  'authorization_expired',
  'provider_access_restricted',
  'network',
  'rate_limited',
  'invalid_login_response',
  'provider_challenge',
] as const;

/** The reasons for everything else: the first that fits its code, status and message. */
const REASONS_BY_TEXT: readonly (readonly [RegExp, FailureReason])[] = [
  [/timed?\s*out/i, 'timeout'],
  [/\b429\b.*(<!doctype|<html)\b/is, 'provider_challenge'],
  [/\b429\b|rate[ -]?limit|too many requests/i, 'rate_limited'],
  [/unauthori[sz]ed|forbidden|\b40[13]\b/i, 'authentication'],
  // Some that only hold documents don't even know the question.
  [/did not expose any tools|method not found/i, 'no_tools'],
  // A registration that the server broke on is no missing one.
  [
    /dynamic client registration(?! rejected)|registration endpoint|does not support[^.]*client registration/i,
    'oauth_client_registration_required',
  ],
  [/sign-in method is not supported/i, 'unsupported_auth'],
  [/sign-in link|could not start sign-in/i, 'invalid_login_response'],
  [
    /temporarily_unavailable|fetch failed|ECONN|ENOTFOUND|EAI_AGAIN|network|socket|TLS|certificate/i,
    'network',
  ],
];

export type VerificationStage =
  | 'list_tools'
  | 'save_login_protocol'
  | 'probe_profile'
  | 'start_login'
  | 'validate_login_url'
  | 'save_tool_catalog'
  | 'unknown';

/** Why a site's server could not be connected. No reply, path, header or message of the server is in it. */
export interface SiteMcpConnectionFailure extends McpFailureMetadata {
  readonly operation: 'connect' | 'status';
  readonly stage: VerificationStage;
  readonly origin: string;
  readonly reason: FailureReason;
  readonly code: string | null;
}

export function siteMcpConnectionFailure(
  error: unknown,
  {
    endpoint,
    operation,
    stage,
  }: Pick<SiteMcpConnectionFailure, 'operation' | 'stage'> & { readonly endpoint: string },
): SiteMcpConnectionFailure {
  const { code, status, statusCode } = mcpFailure(error);
  return {
    operation,
    stage,
    origin: URL.parse(endpoint)?.origin ?? 'unknown',
    reason: failureReason(error),
    code: textOf(code || status || statusCode).slice(0, 40) || null,
    ...mcpFailureMetadata(error),
  };
}

export function failureReason(error: unknown): FailureReason {
  const { mcpFailureReason, httpStatus, code, status, statusCode, transportStage, movedTo } =
    mcpFailure(error);
  if (isOneOf(mcpFailureReason, STATED_REASONS)) return mcpFailureReason;
  if (isRefusedRegistration(error)) return 'credential_required';
  if (isExpiredMcpSessionError(error)) return 'session_expired';
  if (httpStatus === 408) return 'timeout';
  const isNoAddress = transportStage === 'initialize' && isOneOf(httpStatus, [404, 405]);
  if (isNoAddress || movedTo || code === 'CLIENT_HTTP_UNEXPECTED_CONTENT') return 'no_server';
  const text = [code, status ?? statusCode, errorMessage(error)].map(textOf).join(' ');
  return REASONS_BY_TEXT.find(([pattern]) => pattern.test(text))?.[1] ?? 'provider_error';
}

/** Whether the protected storage has failed, which is no fault of the server's. */
export function isSecureStorageFailure(error: unknown): boolean {
  return errorCode(error).startsWith('SECURE_STORAGE_');
}

/** Whether the server turned the very first message away, as it does when it speaks only the other transport. */
export function refusesTransport(error: unknown): boolean {
  const { transportStage, httpStatus, code } = mcpFailure(error);
  const status = errorMessage(error).startsWith('SSE error')
    ? code
    : transportStage === 'initialize' && httpStatus;
  return isIntegerWithin(status, 400, 499) && !isOneOf(status, [401, 403, 408, 429]);
}

/** Whether a new session may well do better. */
export function deservesCleanRetry({ stage, reason, httpStatus }: SiteMcpConnectionFailure): boolean {
  if (stage !== 'list_tools' && stage !== 'probe_profile') return false;
  if (reason === 'session_expired') return true;
  // Who has waited long enough is told.
  if (reason === 'timeout') return httpStatus !== undefined;
  return (reason === 'network' || reason === 'provider_error') && !isIntegerWithin(httpStatus, 400, 499);
}

/** Tells the host of a failure. It logs that, and reports it where the user allows diagnostics. */
export function reportFailure(host: Pick<HostLink, 'send'>, failure: SiteMcpConnectionFailure): void {
  runtimeLog.event({ level: 'error', event: 'site_mcp_connection_failure', ...failure }, 'error');
  host.send({
    type: 'orvan-runtime:operation-failure',
    kind: 'site_mcp_connection',
    ...failure,
    code: failure.code ?? '',
  });
}
