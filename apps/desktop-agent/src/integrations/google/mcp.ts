// The client of Google's own three tool servers. Nothing is kept between two operations.
import type { Client } from '@modelcontextprotocol/client';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf, type JsonRecord, membersOf } from '#shared/checks.ts';
import { codedError, failureFacts } from '#shared/coded-error.ts';
import type {
  GoogleAuthorizationStart,
  GooglePermission,
  GrantedPermissions,
} from '#shared/integrations/google.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProviderToolResult } from '#shared/providers/tools.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import { externalOperationKey } from '../../execution/operation-key.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import type { ProviderCallOptions, UncleanedToolResult } from '../../providers/contract.ts';
import type { GoogleAccount } from './account.ts';
import { GOOGLE } from './addresses.ts';
import { googleWorkspaceGrantedPermissions } from './permissions.ts';

type Connection = Pick<ProviderConnection, 'id' | 'endpoint' | 'source'>;
type Authorization = ProviderToolResult & { readonly token?: string };

export interface GoogleMcpOptions extends ProviderCallOptions {
  /** The caller has another way, and wants to hear before any write that the server is not to be had. */
  readonly allowUnavailableFallback?: boolean;
  readonly requestedEffect?: string | null;
  readonly forceAuthorization?: boolean;
}

export type GoogleMcp = ReturnType<typeof createGoogleMcp>;

const LIST_TIMEOUT_MS = 8000;
const CALL_TIMEOUT_MS = 30_000;
const DISABLED = 'google_workspace_apis_disabled';
const UNAVAILABLE = 'google_workspace_mcp_unavailable';
const DENIED = 'google_workspace_mcp_access_denied';

/** Harmless reads, each with the permission that allows it. */
const PROBES: readonly (readonly [id: string, GooglePermission, tool: string, args: JsonRecord])[] = [
  ['gmail', 'gmail_read', 'list_labels', {}],
  ['gmail', 'gmail_drafts', 'list_drafts', { pageSize: 1 }],
  ['google_drive', 'drive', 'list_recent_files', { pageSize: 1, excludeContentSnippets: true }],
  ['google_calendar', 'calendar_read', 'list_events', { pageSize: 1 }],
  ['google_calendar', 'calendar', 'list_events', { pageSize: 1 }],
];

export function isGoogleWorkspaceMcpConnection({ id, endpoint, source }: Connection): boolean {
  return (
    Object.entries(GOOGLE.mcp).some(([known, address]) => id === known && endpoint === address) &&
    isOneOf(source, ['bundled_first_party', 'downloaded_orvan_reviewed'])
  );
}

export function createGoogleMcp(account: GoogleAccount, rootDir: string) {
  async function authorize(
    connection: Connection,
    tool: string | null,
    options: GoogleMcpOptions,
  ): Promise<Authorization | null> {
    if (!isGoogleWorkspaceMcpConnection(connection)) return null;
    const { mode, configured } = account.config();
    if (mode === 'disabled') return { unavailable: true, reason: DISABLED };
    if (!configured) return { unavailable: true, reason: 'google_workspace_oauth_not_configured' };
    const grant = await account.readGrant();
    const readOnly = options.readOnly === true;
    const permissions = [
      permissionFor(connection.id, tool, readOnly, googleWorkspaceGrantedPermissions(grant)),
    ];
    if (options.forceAuthorization) {
      return signInOf(await account.startGoogleCalendarAuthorization(permissions));
    }

    const expectedAccountEmail = options.expectedAccountEmail ?? grant?.email;
    const access = await account.googleWorkspaceAccessToken({ permissions, readOnly, expectedAccountEmail });
    if (access.ok) return { ok: true, accountEmail: grant?.email ?? null, token: access.value };
    if (!access.needsLogin) return access;
    return { ...access, ...signInOf(await account.continueGoogleAuthorization(permissions)) };
  }

  async function call(
    connection: Connection,
    name: string,
    args: unknown,
    options: GoogleMcpOptions = {},
  ): Promise<UncleanedToolResult> {
    const access = await authorize(connection, name, options);
    if (!access?.ok) return { ...access, unauthorized: !access?.unavailable };
    const { signal, timeoutMs = CALL_TIMEOUT_MS } = options;
    const journal = {
      rootDir,
      signal,
      timeoutMs,
      effect: options.readOnly === true ? 'read' : 'write',
      key: externalOperationKey([connection.endpoint, access.accountEmail, name, args]),
      confirmedRejection: (error: unknown) => isOneOf(statusOf(error), [401, 403]),
    } as const;
    // Connecting is no part of the write: its failure leaves nothing in doubt.
    const result = await withClient(connection, access.token, options, (client) =>
      runExternalOperation(journal, (limit) =>
        client.callTool({ name, arguments: membersOf(args) }, { signal: limit, timeout: timeoutMs }),
      ),
    );
    return { result };
  }

  async function list(connection: Connection, options: GoogleMcpOptions = {}): Promise<UncleanedToolResult> {
    if (!isGoogleWorkspaceMcpConnection(connection)) throw new Error('Unreviewed Google Workspace endpoint.');
    if (account.googleWorkspaceApisDisabled()) return unavailable(DISABLED);
    // Somebody is connecting, and may be sent to Google's consent screen.
    const isExplicit = !options.allowUnavailableFallback && Boolean(options.redirectUrl);
    if (isExplicit) {
      const writes = connection.id === 'google_drive' && options.requestedEffect === 'state_change';
      const access = await authorize(connection, null, { ...options, readOnly: !writes });
      if (!access?.ok) return { ...access, unauthorized: !access?.unavailable };
    }

    try {
      // The catalog is public, so matching a task to it needs no consent.
      return await attempt();
    } catch (failure) {
      throwIfRequestCancelled(options.signal ?? undefined);
      if (isOneOf(statusOf(failure), [401, 403])) {
        const access = await authorize(connection, null, { ...options, readOnly: true });
        if (!access?.ok) return { ...access };
        const catalog = await attempt(access.token).catch(() => null);
        throwIfRequestCancelled(options.signal ?? undefined);
        if (catalog) return catalog;
      }
      if (isExplicit) throw failure;
      return unavailable(UNAVAILABLE);
    }

    async function attempt(token?: string): Promise<UncleanedToolResult> {
      const limits = { signal: options.signal, timeoutMs: options.timeoutMs ?? LIST_TIMEOUT_MS };
      const catalog = await withClient(connection, token, options, async (client) => {
        const { tools = [] } = await runExternalOperation(limits, (signal) =>
          client.listTools({}, { signal }),
        );
        return { tools, server: client.getServerVersion() ?? null };
      });
      if (!isExplicit && !options.allowUnavailableFallback) return catalog;
      const refusal = await probe(connection, catalog.tools, options);
      if (!isExplicit || !refusal?.unavailable) return refusal ?? catalog;
      const message =
        'Google Workspace MCP access is unavailable for this project. Use the shared Google Workspace connection for OAuth API access.';
      throw refusal.reason === DENIED
        ? codedError('GOOGLE_WORKSPACE_MCP_ACCESS_DENIED', message)
        : new Error(message);
    }
  }

  /**
   * Why a server can't be used yet. A public catalog does not prove that the project is admitted to it; a
   * read does. Null when it is.
   */
  async function probe(
    connection: Connection,
    tools: readonly { readonly name: string }[],
    options: GoogleMcpOptions,
  ): Promise<UncleanedToolResult | null> {
    const granted = googleWorkspaceGrantedPermissions(await account.readGrant());
    const [, , tool, args] =
      PROBES.find(([id, permission]) => id === connection.id && granted[permission]) ?? [];
    if (!tool || !tools.some(({ name }) => name === tool)) return unavailable(UNAVAILABLE);
    try {
      const answer = await call(connection, tool, args, { ...options, readOnly: true });
      if (answer.needsLogin || answer.unauthorized || answer.authorizationUrl) return answer;
      return answer.result && !membersOf(answer.result).isError ? null : unavailable(UNAVAILABLE);
    } catch (error) {
      throwIfRequestCancelled(options.signal ?? undefined);
      return unavailable(statusOf(error) === 403 ? DENIED : UNAVAILABLE);
    }
  }

  return Object.freeze({
    isGoogleWorkspaceMcpConnection,
    prepareGoogleWorkspaceMcpAuthorization: authorize,
    listGoogleWorkspaceMcpTools: list,
    callGoogleWorkspaceMcpTool: call,
  });
}

function signInOf(started: GoogleAuthorizationStart): Authorization {
  return started.ok
    ? { authorizationUrl: started.authorizationUrl, unavailable: false }
    : { authorizationUrl: null, unavailable: started.configured === false };
}

function permissionFor(
  id: string,
  tool: string | null,
  readOnly: boolean,
  granted: GrantedPermissions,
): GooglePermission {
  if (id === 'google_drive') return readOnly ? 'drive' : 'drive_manage';
  if (id === 'google_calendar') return readOnly && !granted.calendar ? 'calendar_read' : 'calendar';
  if (!readOnly) return tool === 'create_draft' ? 'gmail_drafts' : 'gmail_manage';
  return isOneOf(tool, ['list_drafts', 'get_draft']) && !granted.gmail_read ? 'gmail_drafts' : 'gmail_read';
}

async function withClient<Result>(
  { endpoint }: Connection,
  token: string | undefined,
  { signal, timeoutMs = LIST_TIMEOUT_MS }: GoogleMcpOptions,
  work: (client: Client) => Promise<Result>,
): Promise<Result> {
  const mcp = await import('@modelcontextprotocol/client');
  const client = new mcp.Client(
    { name: BRAND_NAME.toLowerCase(), version: '1.0.0' },
    // Answering a request for input would send a call a second time.
    { versionNegotiation: { mode: 'auto' }, inputRequired: { autoFulfill: false } },
  );
  const requestInit = { headers: { ...(token && { authorization: `Bearer ${token}` }) } };
  const transport = new mcp.StreamableHTTPClientTransport(new URL(endpoint), { requestInit });
  try {
    await runExternalOperation({ signal, timeoutMs }, (limit) =>
      client.connect(transport, { signal: limit }),
    );
    return await work(client);
  } finally {
    await client.close().catch(() => {});
  }
}

function unavailable(reason: string): UncleanedToolResult {
  return { unavailable: true, tools: [], reason };
}

function statusOf(error: unknown): number {
  const { name, status, code } = failureFacts(error);
  if (name === 'UnauthorizedError') return 401;
  return name === 'InsufficientScopeError' ? 403 : Number(status || code);
}
