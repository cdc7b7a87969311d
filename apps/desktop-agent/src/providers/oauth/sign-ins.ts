import type { FetchLike } from '@modelcontextprotocol/client';

import { listOf, membersOf } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProviderToolResult } from '#shared/providers/tools.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { baseFetch } from '../client/fetch-layers.ts';
import type { WithProviderOperation } from '../client/operation-queue.ts';
import type { AuthorizationCallback, ProviderDirectory } from '../types.ts';
import { createProviderOAuthClient, type ProviderOAuthClient } from './oauth-client.ts';
import type { OAuthRecords } from './oauth-records.ts';
import type { DiscoverMcpOAuthRelay } from './relay.ts';

/** How long the user has for a sign-in. */
export const AUTHORIZATION_TTL_MS = 10 * 60_000;

const INVALID_REQUEST = 'This connection request is invalid or expired.';

interface PendingAuthorization {
  readonly connection: ProviderConnection;
  readonly oauth: ProviderOAuthClient;
  readonly expiresAt: number;
  /** A callback has taken it, and no second one will. */
  claimed?: boolean;
  /** Why the relay gave up. The next `begin` tells it. */
  relayError?: Error;
}

export type SignIns = ReturnType<typeof createSignIns>;

/** The OAuth sign-ins that wait for the browser to come back, by their `state`. They end with the process. */
export function createSignIns(options: {
  readonly records: OAuthRecords;
  readonly configuredProviderOAuthClient: ProviderDirectory['configuredProviderOAuthClient'];
  readonly discoverMcpOAuthRelay: DiscoverMcpOAuthRelay;
  readonly queued: WithProviderOperation;
  readonly requireCurrentSiteConnection: (connection: ProviderConnection) => Promise<void>;
  readonly closeSession: (connection: ProviderConnection) => void;
  readonly now?: () => number;
}) {
  const { records, discoverMcpOAuthRelay, queued, now = Date.now } = options;
  const pending = new Map<string, PendingAuthorization>();

  /** Makes the client for a sign-in. Whenever its driver asks for one, that waits here. */
  async function createOAuthClient(
    connection: ProviderConnection,
    redirectUrl: string,
    request: FetchLike,
  ): Promise<ProviderOAuthClient> {
    const oauth: ProviderOAuthClient = await createProviderOAuthClient({
      connection,
      redirectUrl,
      request,
      records,
      configured: options.configuredProviderOAuthClient(connection),
      discoverMcpOAuthRelay,
      onAuthorization: (state) =>
        waitFor(state, { connection, oauth, expiresAt: now() + AUTHORIZATION_TTL_MS }),
    });
    return oauth;
  }

  function waitFor(state: string, entry: PendingAuthorization): void {
    pending.set(state, entry);
    // The request that began the sign-in is over long before the user is.
    withRequestCancellation(null, () =>
      entry.oauth.relayAttempt?.watch({
        isCurrent: () => pending.get(state) === entry,
        complete: (callback) => finish({ ...callback, state }),
        fail(error) {
          entry.relayError = error;
        },
      }),
    );
  }

  /** Renews the grant or gives a sign-in link: the same one for as long as its callback would be accepted. */
  async function begin(connection: ProviderConnection, redirectUrl: string): Promise<ProviderToolResult> {
    drop(isExpired);
    const { authorizationEstablishedAt, state, clientInformation } = await records.read(connection);
    const reconnectRequired = Boolean(authorizationEstablishedAt);
    const waiting = [...pending.values()].findLast((entry) => isOfAttempt(entry, connection));
    if (waiting?.relayError) {
      forget(waiting);
      throw waiting.relayError;
    }
    if (waiting) return { authorizationUrl: waiting.oauth.authorizationUrl, reconnectRequired };

    const oauth = await createOAuthClient(connection, redirectUrl, baseFetch(connection));
    // A server that has forgotten its clients tells only the person, who doesn't come back then. A client that they have
    // entered themselves stays.
    const isOwn = listOf(membersOf(clientInformation).redirect_uris).length > 0;
    if (state && isOwn) await oauth.invalidateCredentials('client');
    if ((await oauth.authorize()) === 'AUTHORIZED') return { authorized: true };
    return { authorizationUrl: oauth.authorizationUrl, reconnectRequired };
  }

  async function finish({ state, code, issuer, assertCurrent }: AuthorizationCallback) {
    drop(isExpired);
    const key = state ?? '';
    const entry = pending.get(key);
    if (!entry || entry.claimed) throw new Error(INVALID_REQUEST);
    const { connection, oauth } = entry;
    if (oauth.relayAttempt && !assertCurrent) throw new Error('This connection requires the HTTPS callback.');
    if (!code) throw new Error('The provider did not return an authorization code.');

    entry.claimed = true;
    await queued(connection, async () => {
      assertCurrent?.();
      await options.requireCurrentSiteConnection(connection);
      await requireIssuer(connection, issuer || undefined);
      if (pending.get(key) !== entry || isExpired(entry)) throw new Error(INVALID_REQUEST);
      // The next operation starts a session with the new tokens.
      options.closeSession(connection);
      await oauth.exchangeCode(code, issuer || undefined);
    }).finally(() => forget(entry));
    return { ok: true, provider: connection.label } as const;
  }

  /** Fails when a code comes from another server. It is never sent to this one then (RFC 9207). */
  async function requireIssuer(connection: ProviderConnection, issuer: string | undefined): Promise<void> {
    const { discoveryState } = await records.read(connection);
    const metadata = discoveryState?.authorizationServerMetadata;
    const isExpected = issuer
      ? issuer === (metadata?.issuer ?? discoveryState?.authorizationServerUrl)
      : !metadata?.authorization_response_iss_parameter_supported;
    if (!isExpected) throw new Error('The authorization response did not match the expected provider.');
  }

  function drop(isMeant: (entry: PendingAuthorization) => boolean): void {
    for (const [state, entry] of pending) {
      if (!isMeant(entry)) continue;
      pending.delete(state);
      entry.oauth.relayAttempt?.cancel();
    }
  }

  const forget = (over: PendingAuthorization) => drop((entry) => entry === over);
  const isExpired = ({ expiresAt }: PendingAuthorization) => expiresAt <= now();

  return Object.freeze({
    createOAuthClient,
    begin,
    finish,
    /** Whether the link that this client gave would still lead to a grant. */
    isStillOffered: (connection: ProviderConnection, oauth: ProviderOAuthClient) =>
      [...pending.values()].some(
        (entry) =>
          entry.oauth === oauth && isOfAttempt(entry, connection) && !isExpired(entry) && !entry.relayError,
      ),
    cancel: ({ connectionId }: Pick<ProviderConnection, 'connectionId'>) =>
      drop((entry) => entry.connection.connectionId === connectionId),
    cancelAll: () => drop(() => true),
  });
}

/**
 * Whether a waiting sign-in can go on for this attempt. Not once its page has failed: the same link would
 * only fail again.
 */
function isOfAttempt({ connection: own }: PendingAuthorization, connection: ProviderConnection): boolean {
  const hasFailed =
    connection.failureReason === 'authorization_failed' && own.failureReason !== connection.failureReason;
  return own.connectionId === connection.connectionId && own.attemptId === connection.attemptId && !hasFailed;
}
