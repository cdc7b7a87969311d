// The one road to a connection's tools. It chooses between Google's servers, GitHub's device grant and plain MCP,
// and puts every operation into the connection's queue.
import { isOneOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { isProviderConnected, type ProviderConnection } from '#shared/providers/connection.ts';
import type {
  ProviderConnectionStatus,
  ProviderDisconnection,
  ProviderToolResult,
} from '#shared/providers/tools.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { Documents } from '../../documents/contract.ts';
import { noteGivenSecrets } from '../../turns/redaction/noted-secrets.ts';
import { createGitHubDeviceAuthorization } from '../github/device-authorization.ts';
import {
  GITHUB_REPOSITORY_DISCOVERY_TOOL,
  githubRepositoryDiscoveryTool,
  listAccessibleGitHubRepositories,
  logDiscoveryFailure,
} from '../github/repositories.ts';
import type { GoogleProviderAccess, UncleanedToolResult } from '../neighbours.ts';
import { type OAuthRecords, sanitizePreferences } from '../oauth/oauth-records.ts';
import type { DiscoverMcpOAuthRelay } from '../oauth/relay.ts';
import { createSignIns } from '../oauth/sign-ins.ts';
import { failureReason } from '../sites/connection-failures.ts';
import type {
  KnownConnection,
  ProviderCallOptions,
  ProviderDirectory,
  ProviderToolClient,
  SiteMcpStore,
} from '../types.ts';
import { ConnectionReplaced, mcpFailure } from './failures.ts';
import { CALL_TIMEOUT_MS } from './fetch-layers.ts';
import { createMcpTools } from './mcp-tools.ts';
import { createOperationQueue } from './operation-queue.ts';
import { MOST_TOOLS, sanitizeToolResult, sanitizeTools } from './sanitize.ts';
import { createSessions } from './sessions.ts';

/** How long a call may take with all the progress that a server may tell of. */
const LONGEST_CALL_MS = 20 * 60_000;

/**
 * Handed out by disconnect as revokeUrl, for connections whose endpoint lies under googleapis.com.
 */
const GOOGLE_PERMISSIONS_PAGE = 'https://myaccount.google.com/permissions';

/**
 * The whole object is handed on to the device grant, the sign-ins and the MCP tools, so a field
 * that the client never reads itself may still be needed there.
 */
export interface ToolClientOptions {
  readonly records: OAuthRecords;
  readonly siteStore: Pick<
    SiteMcpStore,
    'siteMcpConnections' | 'updateExistingSiteMcpConnection' | 'removeSiteMcpConnection'
  >;
  readonly configuredProviderOAuthClient: ProviderDirectory['configuredProviderOAuthClient'];
  readonly discoverMcpOAuthRelay: DiscoverMcpOAuthRelay;
  /**
   * A function, so the Google access need not exist yet when the client is created; it is asked
   * for anew at each use.
   */
  readonly google: () => GoogleProviderAccess;
  readonly keepPicture: Documents['keepPicture'];
  /** A server no longer accepts the access that it had granted. */
  readonly onGrantRefused: () => void;
  /**
   * Takes the callback that closes every session and cancels every sign-in when the owner stops.
   */
  readonly onStop: (stop: () => void) => void;
  readonly now?: () => number;
}

/**
 * Wires the parts around one shared queue. The public methods at the end put the work into that
 * queue, while inner functions such as listTools and disconnect expect to be running in it already
 * and call each other directly.
 */
export function createProviderToolClient(collaborators: ToolClientOptions): ProviderToolClient {
  const { records, siteStore, google, onStop } = collaborators;
  const queued = createOperationQueue();
  const device = createGitHubDeviceAuthorization(collaborators);
  const signIns = createSignIns({
    ...collaborators,
    queued,
    requireCurrentSiteConnection,
    // Sessions need the sign-ins and the sign-ins need to close sessions. The arrow breaks that
    // circle: it reads `sessions` only when called, so it must not be called while createSignIns
    // is still running.
    closeSession: (connection): void => sessions.close(connection),
  });
  const sessions = createSessions({ records, signIns, device });
  const mcp = createMcpTools({ ...collaborators, sessions });
  onStop(() => {
    sessions.closeAll();
    signIns.cancelAll();
  });

  const isWorkspace = (connection: ProviderConnection) => google().isGoogleWorkspaceMcpConnection(connection);
  // Google Drive has its own adapter unless the connection is marked as remote MCP; in that case
  // it takes the same road as other servers.
  const usesDriveAdapter = ({ id, remoteMcp }: ProviderConnection) => id === 'google_drive' && !remoteMcp;

  /**
   * Fails for a connection whose attempt was replaced or removed: what belongs to that touches neither the server nor
   * the record.
   */
  async function requireCurrentSiteConnection(connection: ProviderConnection): Promise<void> {
    // Only connections to sites that the user has added are compared with the store; all others
    // pass.
    if (connection.source !== 'user_connected_site') return;
    const stored = (await siteStore.siteMcpConnections())[connection.connectionId];
    // Both marks must match. A connection approved at the same time but with a new attemptId
    // counts as replaced, even though its connectionId is unchanged.
    if (stored && stored.approvedAt === connection.approvedAt && stored.attemptId === connection.attemptId)
      return;
    // The error carries the stored successor only if that one is connected; a removed or
    // unfinished connection gives null.
    throw new ConnectionReplaced(stored && isProviderConnected(stored) ? stored : null);
  }

  // The order of the checks decides who answers: Workspace, then the Drive adapter, then GitHub's
  // device grant, then plain MCP. The check for a replaced connection comes first, so a stale one
  // reaches none of them.
  async function listTools(
    connection: ProviderConnection,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    await requireCurrentSiteConnection(connection);
    if (isWorkspace(connection))
      return cleaned(await google().listGoogleWorkspaceMcpTools(connection, options));
    if (usesDriveAdapter(connection)) return google().listGoogleDriveTools(options);
    if (device.serves(connection)) return listGitHubTools(connection, options);
    // Without an address to return to, no sign-in can be offered, so the server is simply asked
    // for its list.
    if (!options.redirectUrl) return mcp.list(connection, options);

    const signIn = await offerSignIn(connection, options.redirectUrl);
    // Only an outcome with a link ends here. A sign-in that yields none falls through to the
    // listing, which may still succeed or ask for a reconnect.
    if (signIn?.authorizationUrl) return signIn;
    return withSignIn(connection, options, await mcp.list(connection, options));
  }

  /** The outcome with the link to sign in at, where the server has ended the grant. */
  async function withSignIn(
    connection: ProviderConnection,
    options: ProviderCallOptions,
    outcome: ProviderToolResult,
  ): Promise<ProviderToolResult> {
    // Stays as it is when there is nowhere to return to, when no reconnect is wanted, or when a
    // link is already present.
    if (!options.redirectUrl || !outcome.reconnectRequired || outcome.authorizationUrl) return outcome;
    // The dead grant is cleared by now, so a new session is sent to sign in.
    const session = await sessions.providerSession(connection, options).catch(() => null);
    // If no session could be made, the link is null, but the outcome still says that a reconnect
    // is required.
    return { ...outcome, authorizationUrl: session?.oauth.authorizationUrl ?? null };
  }

  /**
   * Offers a sign-in. Null where none is due, or the server has no OAuth: it may be open to all, or have a
   * tool to sign in.
   */
  async function offerSignIn(
    connection: ProviderConnection,
    redirectUrl: string,
  ): Promise<ProviderToolResult | null> {
    // A connection without OAuth counts as authorized, so it stops here as well and never begins a
    // sign-in.
    if (sessions.isConnected(connection) || (await hasProviderAuthorization(connection))) return null;
    // One that has worked without a sign-in says itself when it wants one.
    const { authorizationEstablishedAt } = await records.read(connection);
    if (isProviderConnected(connection) && !authorizationEstablishedAt) return null;
    try {
      return await signIns.begin(connection, redirectUrl);
    } catch (error) {
      // Read again after the attempt, since the discovery state that matters is the one the record
      // holds now.
      const { discoveryState } = await records.read(connection);
      // A guess means that no server metadata is on record and that the failure was a rejected
      // registration, an unreadable answer, a network error or a timeout. With metadata on record,
      // the same failures are real ones and are thrown, unless the message test below lets them
      // through.
      const wasGuess =
        !discoveryState?.authorizationServerMetadata &&
        (['RegistrationRejectedError', 'SyntaxError', 'ZodError'].includes(String(mcpFailure(error).name)) ||
          isOneOf(failureReason(error), ['network', 'timeout']));
      // For example, "HTTP 404" and "HTTP 503" count as having no OAuth and lead to null, while
      // "HTTP 403" is thrown unless the attempt was a guess.
      if (!wasGuess && !/HTTP (404|5\d\d)\b|invalid OAuth error response/i.test(errorMessage(error)))
        throw error;
      // A 401 may yet name the real authorisation server.
      await records.forget(connection, ['discoveryState']);
      return null;
    }
  }

  async function listGitHubTools(
    connection: ProviderConnection,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    const access = await device.prepare(connection, options);
    // The outcome of the device grant is itself the answer until access is granted; the server is
    // not asked before that.
    if (!access.authorized) return access;
    const outcome = await mcp.list(connection, options);
    if (!outcome.tools) return outcome;
    // callTool catches this name before the server sees it, so a server tool of the same name
    // could never be reached.
    if (outcome.tools.some(({ name }) => name === GITHUB_REPOSITORY_DISCOVERY_TOOL)) {
      throw new Error('The GitHub server exposes a conflicting local discovery tool.');
    }
    // The local tool goes first and takes one of the MOST_TOOLS places. If the server fills all of
    // them, its last tool is dropped, and the total stays at the limit.
    return { ...outcome, tools: [githubRepositoryDiscoveryTool, ...outcome.tools.slice(0, MOST_TOOLS - 1)] };
  }

  async function callTool(
    connection: ProviderConnection,
    tool: string,
    args: unknown,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    await requireCurrentSiteConnection(connection);
    if (isWorkspace(connection))
      return cleaned(await google().callGoogleWorkspaceMcpTool(connection, tool, args, options));
    if (usesDriveAdapter(connection)) return google().callGoogleDriveTool(tool, args, options);
    if (device.serves(connection)) {
      // Only the signal is passed on, so a call does not hand the device grant the redirectUrl or
      // other options.
      const access = await device.prepare(connection, { signal: options.signal });
      if (!access.authorized) return access;
      // Answered locally with the device token; this name never gets to mcp.call.
      if (tool === GITHUB_REPOSITORY_DISCOVERY_TOOL) return discoverRepositories(connection, args, options);
    }
    return withSignIn(connection, options, await mcp.call(connection, tool, args, options));
  }

  async function discoverRepositories(
    connection: ProviderConnection,
    args: unknown,
    { signal }: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    const token = await device.token(connection);
    if (!token) return mcp.providerReconnectRequired(connection);
    try {
      return { result: await listAccessibleGitHubRepositories(token, args ?? {}, signal) };
    } catch (error) {
      logDiscoveryFailure(error);
      // A 401 means that the token is no longer accepted, so it becomes a request to reconnect.
      // Every other failure is thrown on.
      if (mcpFailure(error).status === 401) return mcp.providerReconnectRequired(connection);
      throw error;
    }
  }

  async function callProviderTool(
    connection: ProviderConnection,
    tool: string,
    args: unknown,
    options: ProviderCallOptions = {},
  ): Promise<ProviderToolResult> {
    // Waits for the outcome whichever way the call went, so results from Google, GitHub and plain
    // MCP all pass through the step below.
    const outcome = await callInQueue(connection, tool, args, options);
    // Before anybody else sees them: the answer goes to models and into files from here.
    const { result } = outcome;
    return result ? { ...outcome, result: noteGivenSecrets(tool, args, result) } : outcome;
  }

  async function callInQueue(
    connection: ProviderConnection,
    tool: string,
    args: unknown,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    // Stays undefined while the operation waits its turn. That tells a call that never started
    // from one that may have reached the server.
    let call: Promise<ProviderToolResult> | undefined;
    try {
      // The options come last, so a time limit given by the caller replaces the default of the
      // same name. The signal for the call itself comes from the queue, not from the caller.
      return await queued(
        connection,
        (signal) => (call = callTool(connection, tool, args, { ...options, signal })),
        { queueTimeoutMs: CALL_TIMEOUT_MS, operationTimeoutMs: LONGEST_CALL_MS, ...options },
      );
    } catch (error) {
      // The queue hears of a stop first, but only the call knows whether a write had left by then.
      if (call && options.readOnly !== true) return call;
      // Reached when the call never started or was read-only. Otherwise the call's own promise is
      // returned, and its result or error replaces that of the queue.
      throw error;
    }
  }

  async function restartAuthorization(
    connection: ProviderConnection,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    device.clear(connection);
    // A non-null answer means that Google handles this connection. It is returned at once, and the
    // session and the record below are left alone.
    const googleSignIn = await prepareProviderToolAuthorization(connection, null, {
      ...options,
      readOnly: true,
      forceAuthorization: true,
    });
    if (googleSignIn) return googleSignIn;
    // The session and any pending sign-in go before the stored authorization is cleared, and the
    // listing comes last, so that it starts without the old grant.
    sessions.close(connection);
    signIns.cancel(connection);
    await records.clearAuthorization(connection);
    return listTools(connection, { ...options, startAuthorization: true });
  }

  async function disconnect(known: KnownConnection): Promise<ProviderDisconnection> {
    // A known connection may come without an endpoint. It can still be disconnected, but the
    // Workspace, site and Google checks are then skipped or find nothing.
    const connection = 'endpoint' in known ? known : null;
    device.clear(known);
    // One account serves several Google services, so a single one is refused here, before its
    // record is removed.
    if (connection && isWorkspace(connection)) {
      const message =
        'Google services share one account connection. Manage or disconnect Google Workspace in Connections.';
      return { ok: false, needsUserInput: true, message };
    }
    // Comes first: if removing the record fails, the error leaves the session, the cookies and the
    // site entry as they were.
    await records.remove(known);
    sessions.close(known);
    // Cookies are dropped separately, as closing a session elsewhere in this client does not ask
    // for that.
    sessions.dropCookies(known.connectionId);
    signIns.cancel(known);
    if (connection?.source === 'user_connected_site')
      await siteStore.removeSiteMcpConnection(known.connectionId);
    // URL.parse gives null for a missing or malformed endpoint, which becomes an empty host name
    // instead of an exception.
    const isGoogle = isWithinDomain(URL.parse(connection?.endpoint ?? '')?.hostname ?? '', 'googleapis.com');
    return {
      ok: true,
      provider: known.label,
      connected: false,
      ...(isGoogle && { revokeUrl: GOOGLE_PERMISSIONS_PAGE }),
    };
  }

  async function getProviderConnectionStatus(
    connection: ProviderConnection,
  ): Promise<ProviderConnectionStatus> {
    const { label: provider, oauth, source, state } = connection;
    const record = await records.read(connection);
    const preferences = sanitizePreferences(record.preferences);
    // Workspace takes its state from the shared Google account; only the preferences come from
    // this connection's own record.
    if (isWorkspace(connection)) {
      const { configured, connected, email, permissions } = await google().googleCalendarApiStatus();
      return {
        ok: true,
        provider,
        configured,
        connected,
        sharedConnection: 'google_workspace',
        email,
        permissions,
        preferences,
      };
    }
    // A connection without OAuth needs no setup and counts as configured. A site added by the user
    // is connected by its stored state, any other connection by having tokens.
    return {
      ok: true,
      provider,
      configured: !oauth || oauth.configured === true,
      connected: source === 'user_connected_site' ? state === 'connected' : Boolean(record.tokens),
      updatedAt: record.updatedAt ?? null,
      preferences,
    };
  }

  async function hasProviderAuthorization(connection: ProviderConnection): Promise<boolean> {
    // True without OAuth, as there is nothing to authorize. Otherwise it tells only that tokens
    // are on record, not that the server still accepts them.
    return !connection.oauth || Boolean((await records.read(connection)).tokens);
  }

  async function prepareProviderToolAuthorization(
    connection: ProviderConnection,
    tool: string | null,
    options: ProviderCallOptions & { readonly forceAuthorization?: boolean } = {},
  ): Promise<ProviderToolResult | null> {
    // Null means that Google's access does not cover this connection, and restartAuthorization
    // relies on that to go on with its own steps.
    const access = await google().prepareGoogleWorkspaceMcpAuthorization(connection, tool, options);
    if (!access) return null;
    // The token is taken out here, so callers get the rest of the access without it.
    const { token: _secret, ...shown } = access;
    return shown;
  }

  return Object.freeze({
    listProviderTools: (connection, options = {}) =>
      queued(connection, (signal) => listTools(connection, { ...options, signal }), options),
    callProviderTool,
    // Goes through the queue like the calls do, instead of closing the session directly.
    closeProviderSession: (connection) => queued(connection, async () => sessions.close(connection)),
    resetProviderSession: (connection) =>
      queued(connection, async () => {
        // Goes further than closeProviderSession: the mcpSession in the record is forgotten too,
        // while the tokens are not touched here.
        sessions.close(connection);
        await records.forget(connection, ['mcpSession']);
      }),
    restartProviderAuthorization: (connection, options) =>
      queued(connection, () => restartAuthorization(connection, options)),
    finishProviderAuthorization: signIns.finish,
    disconnectProviderConnection: (connection) => queued(connection, () => disconnect(connection)),
    getProviderConnectionStatus,
    async updateProviderConnectionPreferences(connection, preferences) {
      // New values are laid over the stored ones and the whole is sanitized: { a: 1, b: 2 } with {
      // b: 3 } becomes { a: 1, b: 3 } before sanitizing. A preference that is not given is kept.
      await records.update(connection, (record) => ({
        preferences: sanitizePreferences({ ...record.preferences, ...preferences }),
      }));
      return getProviderConnectionStatus(connection);
    },
    hasProviderAuthorization,
    prepareProviderToolAuthorization,
  } satisfies ProviderToolClient);
}

/**
 * Applied to what the Workspace servers return. A missing list or result stays missing instead of
 * becoming an empty one, and the other fields pass through unchanged.
 */
function cleaned({ tools, result, ...rest }: UncleanedToolResult): ProviderToolResult {
  return {
    ...rest,
    ...(tools && { tools: sanitizeTools(tools) }),
    ...(result ? { result: sanitizeToolResult(result) } : {}),
  };
}
