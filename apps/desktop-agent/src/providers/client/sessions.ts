import type { Client, FetchLike, Transport } from '@modelcontextprotocol/client';
import type { CookieJar } from 'tough-cookie';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProviderToolDescriptor, ProviderToolResult } from '#shared/providers/tools.ts';
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import type { GitHubDeviceAuthorization } from '../github/device-authorization.ts';
import { githubDeviceFetch } from '../github/requests.ts';
import { type ProviderOAuthClient, SILENT_LOGGER } from '../oauth/oauth-client.ts';
import type { OAuthRecords, SavedMcpSession } from '../oauth/oauth-records.ts';
import type { SignIns } from '../oauth/sign-ins.ts';
import type { ProviderCallOptions } from '../types.ts';
import { mcpFailure } from './failures.ts';
import {
  ANSWER_TIMEOUT_MS,
  baseFetch,
  mcpCookieFetch,
  mcpSessionFetch,
  withoutStandingStream,
} from './fetch-layers.ts';

export interface ProviderSession {
  readonly client: Client;
  readonly transport: Transport;
  readonly oauth: ProviderOAuthClient;
  /** A sign-in that it begins is accepted only for this attempt, so it serves no later one. */
  readonly attemptId: string | undefined;
  /** A grant existed when it began, so a sign-in now is a reconnect. */
  readonly hadSavedAuthorization: boolean;
  /** False while it waits for the user to sign in at `oauth.authorizationUrl`. */
  connected: boolean;
  server: ProviderToolResult['server'];
  /** What the server says of how its tools are to be used. */
  instructions: string;
  /** As last listed. */
  tools: readonly ProviderToolDescriptor[];
}

export type Sessions = ReturnType<typeof createSessions>;

/** Keeps at most one live MCP session for each connection, and its cookies. */
export function createSessions({
  records,
  signIns,
  device,
}: {
  readonly records: OAuthRecords;
  readonly signIns: SignIns;
  readonly device: GitHubDeviceAuthorization;
}) {
  const sessions = new Map<string, ProviderSession>();
  const starts = new Map<string, Promise<ProviderSession>>();
  const cookieJars = new Map<string, CookieJar>();

  /**
   * The session with a provider, started if there is none. A start outlives the caller who gave it up,
   * because it may be in the middle of renewing a token.
   */
  function providerSession(
    connection: ProviderConnection,
    options: ProviderCallOptions,
  ): Promise<ProviderSession> {
    const { connectionId } = connection;
    const live = sessions.get(connectionId);
    const isOfAttempt = live !== undefined && live.attemptId === connection.attemptId;
    if (isOfAttempt && (live.connected || signIns.isStillOffered(connection, live.oauth))) {
      return Promise.resolve(live);
    }
    const start =
      starts.get(connectionId) ??
      startSession(connection, options).finally(() => starts.delete(connectionId));
    starts.set(connectionId, start);
    return start;
  }

  async function startSession(
    connection: ProviderConnection,
    options: ProviderCallOptions,
  ): Promise<ProviderSession> {
    const { timeoutMs: timeout = ANSWER_TIMEOUT_MS } = options;
    const session = await createProviderSession(connection, options);
    const { client, transport, oauth } = session;
    close(connection);
    sessions.set(connection.connectionId, session);
    // The SSE transport would reconnect by itself, to a session that was never initialised.
    client.onerror = (error) => {
      if (session.connected && error.message.startsWith('SSE error')) close(connection, session);
    };
    try {
      await raceRequestCancellation(AbortSignal.timeout(timeout), () =>
        client.connect(transport, { timeout }),
      );
      await rememberSession(connection, session);
      session.connected = true;
    } catch (error) {
      const { name, code, cause } = mcpFailure(error);
      if (oauth.authorizationUrl && name === 'UnauthorizedError') return session;
      close(connection, session);
      // The client wraps whatever befalls its first request.
      throw code === 'ERA_NEGOTIATION_FAILED' && cause ? cause : error;
    }
    return session;
  }

  async function createProviderSession(
    connection: ProviderConnection,
    { redirectUrl }: ProviderCallOptions,
  ): Promise<ProviderSession> {
    const [mcp, jar, record] = await Promise.all([
      import('@modelcontextprotocol/client'),
      cookieJar(connection),
      records.read(connection),
    ]);
    const oauth = await signIns.createOAuthClient(
      connection,
      redirectUrl ?? '',
      mcpCookieFetch(baseFetch(connection), jar),
    );
    const usesDevice = device.serves(connection);
    const authProvider = redirectUrl && !usesDevice ? oauth : undefined;
    const fetch = mcpSessionFetch(
      usesDevice
        ? githubDeviceFetch(oauth.fetch, connection.endpoint, () => device.token(connection))
        : connection.oauth && redirectUrl
          ? oauthScopeAwareFetch(oauth)
          : oauth.fetch,
    );

    const endpoint = new URL(connection.endpoint);
    const isSse = connection.transport === 'sse';
    const saved =
      connection.persistSession && !isSse && record.mcpSession?.initialization ? record.mcpSession : null;
    // Given a session's id, the client resumes it and sends no `initialize`.
    const transport = isSse
      ? new mcp.SSEClientTransport(endpoint, { authProvider, fetch })
      : new mcp.StreamableHTTPClientTransport(endpoint, {
          authProvider,
          fetch: withoutStandingStream(fetch),
          sessionId: saved?.id,
          protocolVersion: saved?.initialization.protocolVersion,
        });
    const client = new mcp.Client(
      { name: BRAND_NAME.toLowerCase(), version: '1.0.0' },
      {
        versionNegotiation: { mode: isSse ? 'legacy' : 'auto' },
        // It would send a call a second time.
        inputRequired: { autoFulfill: false },
        logger: SILENT_LOGGER,
      },
    );
    return {
      client,
      transport,
      oauth,
      attemptId: connection.attemptId,
      hadSavedAuthorization: Boolean(record.tokens || record.authorizationEstablishedAt),
      connected: false,
      server: nameAndVersion(saved?.initialization.serverInfo),
      instructions: textOf(saved?.initialization.instructions),
      tools: [],
    };
  }

  async function rememberSession(connection: ProviderConnection, session: ProviderSession): Promise<void> {
    const { client, transport, oauth } = session;
    const serverInfo = client.getServerVersion();
    // A resumed session has told nothing new.
    if (!serverInfo) return;
    const instructions = client.getInstructions();
    session.server = nameAndVersion(serverInfo);
    session.instructions = textOf(instructions);
    if (!connection.persistSession || !transport.sessionId) return;
    const initialization: SavedMcpSession['initialization'] = {
      protocolVersion: client.getNegotiatedProtocolVersion(),
      capabilities: client.getServerCapabilities(),
      serverInfo,
      ...(instructions && { instructions }),
    };
    await oauth.updateRecord({ mcpSession: { id: transport.sessionId, initialization } });
  }

  async function cookieJar({ connectionId }: ProviderConnection): Promise<CookieJar> {
    const { CookieJar } = await import('tough-cookie');
    const jar = cookieJars.get(connectionId) ?? new CookieJar();
    cookieJars.set(connectionId, jar);
    return jar;
  }

  /** Closes a live session. The saved one and the cookies stay. */
  function close(
    { connectionId }: { readonly connectionId: string },
    session = sessions.get(connectionId),
  ): void {
    if (sessions.get(connectionId) === session) sessions.delete(connectionId);
    session?.transport.close().catch(() => {});
  }

  return Object.freeze({
    providerSession,
    close,
    isConnected: ({ connectionId }: ProviderConnection) => sessions.get(connectionId)?.connected === true,
    dropCookies: (connectionId: string) => void cookieJars.delete(connectionId),
    closeAll() {
      for (const connectionId of sessions.keys()) close({ connectionId });
    },
  });
}

/**
 * Sends requests, and forgets the tokens when a server wants a wider scope. Without them the driver asks the
 * user for that, where it would renew the narrow grant in vain. A client that was registered for the narrow
 * scope alone is not allowed to ask, so there a new one takes its place.
 */
function oauthScopeAwareFetch(oauth: ProviderOAuthClient): FetchLike {
  return async (url, init) => {
    const response = await oauth.fetch(url, init);
    const challenge = response.status === 403 ? (response.headers.get('www-authenticate') ?? '') : '';
    if (!/\berror="?insufficient_scope\b/.test(challenge)) return response;
    await oauth.invalidateCredentials('tokens');
    const asked = /\bscope="?([^",]*)/.exec(challenge)?.[1] ?? '';
    const registered = textOf(membersOf(await oauth.clientInformation()).scope).split(' ');
    if (registered[0] && asked.split(' ').some((scope) => scope && !registered.includes(scope)))
      await oauth.invalidateCredentials('client');
    return response;
  };
}

function nameAndVersion(server: { name: string; version: string } | undefined): ProviderSession['server'] {
  return server ? { name: server.name, version: server.version } : null;
}
