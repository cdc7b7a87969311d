// What is said to Google's OAuth endpoints, and what their replies mean.
import { createHash } from 'node:crypto';

import { isOneOf, type JsonRecord, textOf } from '#shared/checks.ts';
import type { GoogleWorkspaceCredential } from '../../hosted/credentials/google-credential.ts';
import { GOOGLE } from './addresses.ts';
import type { GoogleOAuthConfig } from './oauth-config.ts';
import { type GoogleReply, googleFailureText, jsonRecordOf, requestGoogle } from './request.ts';

export type GoogleGrant = Omit<GoogleWorkspaceCredential, 'savedAt'>;

export interface AuthorizationRequest {
  readonly config: GoogleOAuthConfig;
  readonly redirectUri: string;
  readonly state: string;
  readonly nonce: string;
  readonly verifier: string;
  readonly scope: string;
}

export function authorizationAddress(request: AuthorizationRequest, loginHint?: string | null): string {
  const query = new URLSearchParams({
    client_id: request.config.clientId,
    redirect_uri: request.redirectUri,
    response_type: 'code',
    scope: request.scope,
    access_type: 'offline',
    prompt: 'select_account consent',
    ...(loginHint && { login_hint: loginHint }),
    state: request.state,
    nonce: request.nonce,
    code_challenge: createHash('sha256').update(request.verifier).digest('base64url'),
    code_challenge_method: 'S256',
  });
  return `${GOOGLE.authorization}?${query}`;
}

/** Exchanges the code of a sign-in for a grant. Fails unless Google gives a token and vouches for the account. */
export async function exchangeCode(request: AuthorizationRequest, code: string): Promise<GoogleGrant> {
  const { config, redirectUri, verifier, scope } = request;
  const reply = await askForTokens(config, {
    code,
    redirect_uri: redirectUri,
    grant_type: 'authorization_code',
    code_verifier: verifier,
  });
  if (!reply.ok) throw failure(reply);
  const idToken = textOf(reply.data.id_token);
  const email = googleIdentityEmail(idToken, request);
  if (!email || !reply.data.access_token) {
    throw new Error('Google did not verify the connected account. Connect again before using Google data.');
  }
  return withTokens({ email, idToken, scope, refreshToken: null, tokenType: 'Bearer' }, reply.data, config);
}

/**
 * Refreshes a grant. `refused` when it is dead, null for a reply without a token. An outage is thrown: it signs nobody
 * out.
 */
export async function refreshGrant(
  grant: GoogleGrant,
  config: GoogleOAuthConfig,
): Promise<GoogleGrant | 'refused' | null> {
  const form = { refresh_token: textOf(grant.refreshToken), grant_type: 'refresh_token' };
  const reply = await askForTokens(config, form);
  if (reply.ok) return reply.data.access_token ? withTokens(grant, reply.data, config) : null;
  const isDead = isOneOf(reply.data.error, ['invalid_grant', 'invalid_token', 'invalid_rapt']);
  if (isDead || reply.status === 401) return 'refused';
  throw failure(reply);
}

/** Whether Google confirms that the token is good for nothing now. */
export async function revokeToken(token: string): Promise<boolean> {
  const reply = await requestGoogle(GOOGLE.revocation, { form: { token } }).catch(() => null);
  return reply !== null && (reply.ok || (reply.status === 400 && reply.data.error === 'invalid_token'));
}

function askForTokens({ clientId, clientSecret }: GoogleOAuthConfig, fields: Record<string, string>) {
  const form = { client_id: clientId, ...fields, ...(clientSecret && { client_secret: clientSecret }) };
  return requestGoogle(GOOGLE.token, { form });
}

function withTokens(
  known: Omit<GoogleGrant, 'accessToken' | 'expiresAt' | 'clientId'>,
  tokens: JsonRecord,
  { clientId }: GoogleOAuthConfig,
): GoogleGrant {
  return {
    ...known,
    clientId,
    accessToken: textOf(tokens.access_token),
    refreshToken: textOf(tokens.refresh_token) || known.refreshToken,
    tokenType: textOf(tokens.token_type) || known.tokenType,
    scope: textOf(tokens.scope) || known.scope,
    expiresAt: Date.now() + Math.max(0, Number(tokens.expires_in) || 3600) * 1000,
  };
}

/**
 * The address of the account that has signed in. The token comes straight from the token endpoint over TLS,
 * which stands for its signature.
 */
function googleIdentityEmail(idToken: string, { config, nonce }: AuthorizationRequest): string | null {
  const claims = jsonRecordOf(Buffer.from(idToken.split('.')[1] ?? '', 'base64url').toString());
  const email = textOf(claims.email).trim().toLowerCase();
  const isOurs =
    isOneOf(claims.iss, [GOOGLE.issuer, `https://${GOOGLE.issuer}`]) &&
    [claims.aud].flat().includes(config.clientId) &&
    claims.nonce === nonce &&
    typeof claims.exp === 'number' &&
    claims.exp * 1000 > Date.now();
  return isOurs && claims.email_verified === true && email.includes('@') ? email : null;
}

function failure(reply: GoogleReply): Error {
  return new Error(googleFailureText(reply) || `Google request failed (${reply.status}).`);
}
