// GitHub's device authorisation grant (RFC 8628), for a build that has a client id and no secret. It has no timer:
// each look at the connection asks at most once, when the interval has passed.
import * as v from 'valibot';

import { isFilledText, isOneOf, type JsonRecord, membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProviderToolResult } from '#shared/providers/tools.ts';
import type { OAuthRecords } from '../oauth/oauth-records.ts';
import type { ProviderCallOptions, ProviderDirectory } from '../types.ts';
import { GITHUB_WEB, within } from './requests.ts';

const VERIFICATION_PAGE = `${GITHUB_WEB}/login/device`;
const CODE_ENDPOINT = `${GITHUB_WEB}/login/device/code`;
const TOKEN_ENDPOINT = `${GITHUB_WEB}/login/oauth/access_token`;
const REQUEST_MS = 15_000;
const RENEW_BEFORE_MS = 60_000;

const seconds = (most: number) => v.pipe(v.number(), v.gtValue(0), v.maxValue(most));

const DeviceCode = v.object({
  verification_uri: v.literal(VERIFICATION_PAGE),
  device_code: v.pipe(v.string(), v.nonEmpty()),
  user_code: v.pipe(v.string(), v.regex(/^[A-Z0-9]{4}-[A-Z0-9]{4}$/)),
  expires_in: seconds(1800),
  interval: seconds(60),
});

const REFUSALS = new Map<unknown, FailureReason>([
  ['access_denied', 'authorization_denied'],
  ['expired_token', 'authorization_expired'],
]);

type FailureReason =
  | 'network'
  | 'rate_limited'
  | 'oauth_configuration_required'
  | 'invalid_login_response'
  | 'authorization_expired'
  | 'authorization_denied';

interface Attempt {
  readonly clientId: string;
  readonly code: string;
  readonly userCode: string;
  readonly expiresAt: number;
  interval: number;
  nextPollAt: number;
}

type Signal = ProviderCallOptions['signal'];

export type GitHubDeviceAuthorization = ReturnType<typeof createGitHubDeviceAuthorization>;

export function createGitHubDeviceAuthorization({
  records,
  configuredProviderOAuthClient,
  now = Date.now,
}: {
  readonly records: OAuthRecords;
  readonly configuredProviderOAuthClient: ProviderDirectory['configuredProviderOAuthClient'];
  readonly now?: () => number;
}) {
  const attempts = new Map<string, Attempt>();
  const reads = new Map<string, Promise<string | null>>();

  /** The id of the client that signs in. Empty for a connection that does so in another way. */
  function clientIdOf(connection: ProviderConnection): string {
    const client =
      connection.oauth?.grantType === 'device_code' ? configuredProviderOAuthClient(connection) : null;
    return client?.token_endpoint_auth_method === 'none' ? client.client_id : '';
  }

  async function prepare(
    connection: ProviderConnection,
    { startAuthorization, signal }: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    if (await token(connection)) return { authorized: true };
    const { connectionId } = connection;
    const clientId = clientIdOf(connection);
    let attempt = attempts.get(connectionId);

    if (attempt?.clientId !== clientId) {
      clear(connection);
      if (!startAuthorization) return { unauthorized: true, reconnectRequired: true };
      attempt = await requestCode(clientId, signal);
      attempts.set(connectionId, attempt);
    } else if (attempt.expiresAt <= now()) {
      clear(connection);
      throw failure('authorization_expired');
    } else if (attempt.nextPollAt <= now() && (await poll(connection, attempt, signal))) {
      return { authorized: true };
    }
    const { userCode, expiresAt: authorizationExpiresAt } = attempt;
    return {
      authorizationUrl: VERIFICATION_PAGE,
      authorizationMode: 'browser',
      userCode,
      authorizationExpiresAt,
    };
  }

  async function requestCode(clientId: string, signal: Signal): Promise<Attempt> {
    const answer = await post(CODE_ENDPOINT, { client_id: clientId }, signal);
    if (answer.error) throw failure('oauth_configuration_required');
    if (!v.is(DeviceCode, answer)) throw failure('invalid_login_response');
    const interval = answer.interval * 1000;
    return {
      clientId,
      code: answer.device_code,
      userCode: answer.user_code,
      interval,
      expiresAt: now() + answer.expires_in * 1000,
      nextPollAt: now() + interval,
    };
  }

  /** Whether the user has approved. */
  async function poll(connection: ProviderConnection, attempt: Attempt, signal: Signal): Promise<boolean> {
    // First, so that a request that fails cannot cause rapid polling.
    attempt.nextPollAt = now() + attempt.interval;
    const grant_type = 'urn:ietf:params:oauth:grant-type:device_code';
    const answer = await post(
      TOKEN_ENDPOINT,
      { client_id: attempt.clientId, device_code: attempt.code, grant_type },
      signal,
    );
    if (answer.error === 'authorization_pending') return false;
    if (answer.error === 'slow_down') {
      attempt.interval = Math.max(attempt.interval + 5000, (Number(answer.interval) || 0) * 1000);
      attempt.nextPollAt = now() + attempt.interval;
      return false;
    }
    clear(connection);
    if (answer.error) throw failure(REFUSALS.get(answer.error) ?? 'oauth_configuration_required');
    await saveGrant(connection, answer);
    return true;
  }

  /**
   * The access token of a connection. A refresh token works once: callers share one read, and none of them
   * can cancel it.
   */
  function token(connection: ProviderConnection): Promise<string | null> {
    const { connectionId } = connection;
    const read = reads.get(connectionId) ?? readToken(connection).finally(() => reads.delete(connectionId));
    reads.set(connectionId, read);
    return read;
  }

  async function readToken(connection: ProviderConnection): Promise<string | null> {
    const { tokens } = await records.read(connection);
    if (!tokens?.access_token) return null;
    const { access_token, refresh_token, expires_at = Infinity, refresh_expires_at = Infinity } = tokens;
    if (expires_at - now() > RENEW_BEFORE_MS) return access_token;
    if (refresh_token && refresh_expires_at > now()) {
      const answer = await post(TOKEN_ENDPOINT, {
        client_id: clientIdOf(connection),
        grant_type: 'refresh_token',
        refresh_token,
      });
      if (!answer.error) return saveGrant(connection, answer);
      if (!isOneOf(answer.error, ['bad_refresh_token', 'invalid_grant', 'expired_token']))
        throw failure('oauth_configuration_required');
    }
    await records.forget(connection, ['tokens']);
    return null;
  }

  async function saveGrant(connection: ProviderConnection, answer: JsonRecord): Promise<string> {
    const { access_token, token_type, refresh_token } = answer;
    if (!isFilledText(access_token) || textOf(token_type).toLowerCase() !== 'bearer')
      throw failure('invalid_login_response');
    const endOf = (life: unknown) => (typeof life === 'number' && life > 0 ? now() + life * 1000 : undefined);
    const tokens = withoutAbsent({
      access_token,
      token_type: 'bearer',
      refresh_token: textOf(refresh_token) || undefined,
      expires_at: endOf(answer.expires_in),
      refresh_expires_at: endOf(answer.refresh_token_expires_in),
    });
    await records.update(connection, { tokens, authorizationEstablishedAt: new Date(now()).toISOString() });
    return access_token;
  }

  /** Forgets the code that waits, never the stored grant. */
  function clear({ connectionId }: Pick<ProviderConnection, 'connectionId'>): void {
    attempts.delete(connectionId);
  }

  return Object.freeze({
    serves: (connection: ProviderConnection) => clientIdOf(connection) !== '',
    prepare,
    token,
    clear,
  });
}

/** Asks GitHub for a sign-in. It sends OAuth errors with status 200, as `error` of the answer. */
async function post(url: string, form: Record<string, string>, signal?: Signal): Promise<JsonRecord> {
  const unreachable = () => Promise.reject(failure('network'));
  const response = await fetch(url, {
    method: 'POST',
    headers: { accept: 'application/json', 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams(form),
    redirect: 'error',
    signal: within(REQUEST_MS, signal),
  }).catch(unreachable);
  const answer = parseJson(await response.text().catch(unreachable));
  if (response.status === 429) throw failure('rate_limited');
  if (!response.ok) throw failure(response.status >= 500 ? 'network' : 'oauth_configuration_required');
  if (answer === undefined) throw failure('invalid_login_response');
  return membersOf(answer);
}

function failure(mcpFailureReason: FailureReason): Error {
  return Object.assign(new Error('GitHub authorization could not be completed.'), { mcpFailureReason });
}
