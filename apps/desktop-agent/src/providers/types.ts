// What the area offers the rest of the runtime, as `areas.providers`.

import type { ChartmogulLabelFormat } from '#shared/providers/chartmogul-format.ts';
import type { ConnectionState, ProviderConnection, SiteMcpConnection } from '#shared/providers/connection.ts';
import type { FormatSnapshot } from '#shared/providers/contract.ts';
import type { JiraDisplayFormat } from '#shared/providers/jira-format.ts';
import type {
  FoundMcpServer,
  GenericApiConnection,
  ListedConnection,
  McpDiscovery,
  ServiceAccessGuide,
  SiteApi,
  SiteApiGuidance,
  SiteMcpConnectionStatus,
  SiteMcpServer,
} from '#shared/providers/site-access.ts';
import type {
  ProviderConnectionStatus,
  ProviderDisconnection,
  ProviderPreferences,
  ProviderToolResult,
} from '#shared/providers/tools.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ProviderTurn } from './tasks/types.ts';

export interface Providers {
  /** Where a provider sends the user back to after a sign-in. */
  readonly redirectUrl: string;
  readonly directory: ProviderDirectory;
  readonly client: ProviderToolClient;
  readonly siteStore: SiteMcpStore;
  readonly sites: SiteMcpConnections;
  readonly apis: GenericApiConnections;
  readonly guidance: AccessGuidance;
  readonly formats: ProviderFormats;
  readonly browserConnections: BrowserConnections;
  /** Runs the adapter that a service's access guide names. Null at once where there is none. */
  runNativeIntegration(action: ActionName, task: PlannedTask): Promise<TaskExecution> | null;
  /** Carries out a planned task in the app that it names. Null when none is meant or can do it. */
  resolveConnectedProviderTurn(turn: ProviderTurn): Promise<AgentTurnResult | null>;
}

/** Which connection serves a name or an address. It reads the policy anew at every call. */
export interface ProviderDirectory {
  /** The user's own connection, else a reviewed provider, else one from the catalog. */
  discoverProviderConnection(service: string, options?: DiscoveryOptions): Promise<ProviderConnection | null>;
  bundledProviderConnections(): ProviderConnection[];
  /** The likeliest first. */
  bundledProviderConnectionsForSearch(query: string): ProviderConnection[];
  bundledProviderConnectionForEndpoint(endpoint: string): ProviderConnection | null;
  /** A user's connection to a reviewed endpoint takes that provider's name and OAuth settings. */
  withReviewedProviderConfiguration<Connection extends ProviderConnection>(
    connection: Connection,
  ): Connection;
  /** Adds the names by which a request may mean a reviewed provider. */
  withReviewedNames(connection: SiteMcpConnection): SiteMcpConnection;
  withReviewedProviderCapabilities<Connection extends ProviderConnection>(connection: Connection): Connection;
  /** The OAuth client that this build has for a reviewed provider. */
  configuredProviderOAuthClient(
    connection: Pick<ProviderConnection, 'id' | 'endpoint'>,
  ): ConfiguredOAuthClient | null;
  serviceUsesGoogleOAuth(service: string): boolean;
  serviceUsesGoogleWorkspaceOAuth(service: string): boolean;
}

export interface DiscoveryOptions {
  /** The page that the user is on. */
  readonly activeUrl?: string | null;
  /** Nothing is downloaded from the catalog. */
  readonly installedOnly?: boolean;
}

export interface ConfiguredOAuthClient {
  readonly client_id: string;
  readonly client_secret?: string;
  readonly token_endpoint_auth_method: 'none' | 'client_secret_post';
}

/**
 * Lists and calls a connection's tools, and keeps its authorisation. The operations of one connection run one after
 * another. That the user must sign in is an outcome, never an error. No token, cookie or session leaves it.
 */
export interface ProviderToolClient {
  listProviderTools(
    connection: ProviderConnection,
    options?: ProviderCallOptions,
  ): Promise<ProviderToolResult>;
  /** Calls a tool, once. A write whose reply was lost fails with `outcomeUnknown`. */
  callProviderTool(
    connection: ProviderConnection,
    tool: string,
    args: unknown,
    options?: ProviderCallOptions,
  ): Promise<ProviderToolResult>;
  closeProviderSession(connection: ProviderConnection): Promise<void>;
  /** Ends the session with a provider and forgets the saved one, so that the next one begins anew. */
  resetProviderSession(connection: ProviderConnection): Promise<void>;

  /** Gives up the sign-ins under way and the stored access, and begins a new sign-in. */
  restartProviderAuthorization(
    connection: ProviderConnection,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult>;
  /** Exchanges the code that the browser brought back. Every failure is thrown. */
  finishProviderAuthorization(
    callback: AuthorizationCallback,
  ): Promise<{ readonly ok: true; readonly provider: string }>;
  disconnectProviderConnection(connection: KnownConnection): Promise<ProviderDisconnection>;
  getProviderConnectionStatus(connection: ProviderConnection): Promise<ProviderConnectionStatus>;
  updateProviderConnectionPreferences(
    connection: ProviderConnection,
    preferences: ProviderPreferences,
  ): Promise<ProviderConnectionStatus>;
  hasProviderAuthorization(connection: ProviderConnection): Promise<boolean>;
  /** Whether the Google grant covers a tool. Null for every connection but those of Google Workspace. */
  prepareProviderToolAuthorization(
    connection: ProviderConnection,
    tool: string | null,
    options?: ProviderCallOptions,
  ): Promise<ProviderToolResult | null>;
}

/**
 * A connection of which at least the names are known. Stored access can outlive the policy's entry for its provider.
 */
export type KnownConnection = ProviderConnection | Pick<ProviderConnection, 'connectionId' | 'label'>;

export interface ProviderCallOptions {
  /** Without it no sign-in is begun and no stored OAuth token is used. */
  readonly redirectUrl?: string;
  /** A call is a write unless this is true. */
  readonly readOnly?: boolean;
  /** The call is only to learn something: when the server answers with an error, it has changed nothing. */
  readonly isQuestion?: boolean;
  /** A listing may ask GitHub for a new device code. */
  readonly startAuthorization?: boolean;
  readonly signal?: AbortSignal | null;
  /** For connecting, and for the listing or the call. */
  readonly timeoutMs?: number;
  readonly queueTimeoutMs?: number;
  readonly operationTimeoutMs?: number;
  /** For Google's servers: the account that the user approved the call for. */
  readonly expectedAccountEmail?: string | null;
  /** For a listing of theirs: what the task is to do, and whether it has another way when they are unavailable. */
  readonly requestedEffect?: string | null;
  readonly allowUnavailableFallback?: boolean;
}

export interface AuthorizationCallback {
  readonly state: string | null;
  readonly code: string | null;
  readonly issuer?: string | null;
  /** Only the hosted relay has one: it throws when the account has changed. */
  readonly assertCurrent?: () => void;
}

/** The servers that the user approved. */
export interface SiteMcpStore {
  /** By connection id. */
  siteMcpConnections(): Promise<Readonly<Record<string, SiteMcpConnection>>>;
  taskRoutableSiteMcpConnections(): Promise<SiteMcpConnection[]>;
  /** The one that the service names, else the only one of the active site. */
  findTaskRoutableSiteMcp(service: string, options?: DiscoveryOptions): Promise<SiteMcpConnection | null>;
  saveSiteMcpConnection(connection: SiteMcpConnection): Promise<SiteMcpConnection>;
  /** Changes a stored record, unless the attempt that the caller knows is over. */
  updateExistingSiteMcpConnection(
    captured: ProviderConnection,
    update: Partial<SiteMcpConnection>,
  ): Promise<void>;
  removeSiteMcpConnection(connectionId: string): Promise<void>;
}

/** Connects a site's server and keeps its stored state true. A server's failure is a status; a refusal is thrown. */
export interface SiteMcpConnections {
  list(options?: { readonly includeInactive?: boolean }): Promise<{ connections: ListedConnection[] }>;
  discover(origin: string, options?: { readonly refresh?: boolean }): Promise<McpDiscovery<SiteMcpServer>>;
  search(query: string): Promise<McpDiscovery<FoundMcpServer>>;
  start(origin: string, serverId: string): Promise<SiteMcpConnectionStatus>;
  /** `transport` and `name` are what a search has found. Of a typed address they are not known. */
  connectDirect(
    endpoint: string,
    origin?: string | null,
    transport?: string,
    name?: string,
  ): Promise<SiteMcpConnectionStatus>;
  /** How a connection stands, without any sign-in link. */
  status(origin: string, serverId: string): Promise<SiteMcpConnectionStatus>;
  authorizationFailed(
    origin: string,
    serverId: string,
    attemptId?: string | null,
  ): Promise<SiteMcpConnectionStatus>;
  restartAuthorization(origin: string, serverId: string): Promise<SiteMcpConnectionStatus>;
  continueAuthorization(origin: string, serverId: string): Promise<SiteMcpConnectionStatus>;
  disconnect(origin: string, serverId: string): Promise<SiteMcpConnectionStatus>;
}

export interface GenericApiConnections {
  listGenericApiConnections(): Promise<GenericApiConnection[]>;
  /** Saves an API that the user has described. Its failures are fit to show. */
  saveGenericApiConnection(input: unknown): Promise<GenericApiConnection>;
  deleteGenericApiConnection(id: string): Promise<void>;
  /** The only one that the service names or the page belongs to, with its key. */
  findGenericApiConnection(
    service: string,
    activeUrl?: string | null,
  ): Promise<{ readonly descriptor: GenericApiConnection; readonly credential: GenericApiCredential } | null>;
}

export type GenericApiCredential = {
  readonly value: string;
  readonly scheme: 'bearer' | 'header';
  readonly headerName: string;
};

/** How to get at a site or service that has no MCP server. */
export interface AccessGuidance {
  discoverSiteApis(website: string): Promise<SiteApi[]>;
  lookupSiteApiGuidance(input: unknown): Promise<SiteApiGuidance>;
  /** Null without a valid guide; it fails when the hosted service cannot be asked. */
  lookupServiceAccessGuidance(service: string): Promise<ServiceAccessGuide | null>;
}

export interface Formats {
  readonly jira: JiraDisplayFormat;
  readonly chartmogul: ChartmogulLabelFormat;
}

/** Wording that comes from the hosted service. Both fail with `PRODUCT_POLICY_UNAVAILABLE`. */
export interface ProviderFormats {
  ensureProviderFormat<Provider extends keyof Formats>(provider: Provider): Promise<Formats[Provider]>;
  ensureProviderFormatSnapshot<Provider extends keyof Formats>(
    provider: Provider,
  ): Promise<FormatSnapshot<Formats[Provider]>>;
}

/** Whether the built-in browser was last found signed in to a service. */
export interface BrowserConnections {
  getBrowserConnection(service: string): Promise<BrowserConnection>;
  setBrowserConnection(
    service: string,
    connected: boolean,
    details?: BrowserConnectionDetails,
  ): Promise<BrowserConnection>;
}

export interface BrowserConnectionDetails {
  readonly loginStartedAt?: string;
  readonly accountHint?: string | null;
}

export interface BrowserConnection extends BrowserConnectionDetails {
  readonly connected: boolean;
  readonly lifecycleState: ConnectionState;
  readonly state?: 'connected' | 'disconnected';
  readonly checkedAt?: string;
}
