// A connection to a provider's MCP server, and the states it goes through.
import { membersOf, textOf } from '../checks.ts';
import type { ProviderCapabilities } from '../policy/execution/capability-overrides.ts';

/** An MCP server with what is known about it: from the signed policy, a catalog package or the user. */
export interface ProviderConnection {
  /** A reviewed provider's id, else `site_mcp_` and the connection id. */
  readonly id: string;
  /** The key of its secrets and of its site record: a digest of the endpoint. */
  readonly connectionId: string;
  readonly label: string;
  readonly endpoint: string;
  readonly source: 'user_connected_site' | 'downloaded_orvan_reviewed' | 'bundled_first_party';
  readonly websiteUrl?: string | null;
  readonly aliases?: readonly string[];
  /** Streamable HTTP unless it says "sse". */
  readonly transport?: string;
  readonly accessMode?: 'read_write' | 'read_only';
  readonly readOnlyTools: readonly string[];
  readonly approvalRequiredTools?: readonly string[];
  /** The tool that gives a sign-in link. No planner is offered it. */
  readonly setupTool?: string | null;
  readonly queryCostGuard?: QueryCostGuard | null;
  readonly financial?: boolean;
  readonly oauth?: ProviderOAuth | null;
  /** Where the user registers the OAuth client that this provider wants of them. */
  readonly oauthClientSetup?: { readonly url: string } | null;
  /** Why nobody can connect in this build. */
  readonly configurationError?: string | null;
  readonly reviewedCapabilities?: ProviderCapabilities;
  /** The user connected a reviewed provider's own server, so no local adapter takes its place. */
  readonly remoteMcp?: boolean;
  readonly publicNetworkOnly?: boolean;
  /** Its MCP session is resumed after a restart. */
  readonly persistSession?: boolean;
  readonly packageId?: string;
  readonly packageVersion?: string | number;

  // Of a `SiteMcpConnection` only.
  readonly domain?: string;
  readonly state?: WrittenConnectionState;
  readonly approvedAt?: number | null;
  readonly attemptId?: string;
  readonly authMode?: 'oauth' | 'tool_login';
  readonly failureReason?: string | null;
}

export interface ProviderOAuth {
  readonly externalAuthorization: boolean;
  readonly configured?: boolean;
  readonly scopes?: readonly string[];
  readonly grantType?: 'device_code';
}

export interface QueryCostGuard {
  readonly tool: string;
  readonly dryRunArgument: string;
  readonly maxEstimatedBytes: number;
}

/** A server that the user approved for a website, as it is stored. It holds no secret. */
export interface SiteMcpConnection extends ProviderConnection {
  readonly domain: string;
  readonly aliases: readonly string[];
  readonly sourceUrl?: string | null;
  readonly state: WrittenConnectionState;
  readonly lifecycleState: ConnectionState;
  /** Null after a disconnect. */
  readonly approvedAt: number | null;
  readonly error?: string | null;
  readonly tools?: readonly ToolSummary[];
  readonly toolCount?: number;
  readonly verifiedAt?: number | null;
  /** It was connected at least once. */
  readonly hasWorked?: boolean;
  readonly probeTool?: string;
}

export interface ToolSummary {
  readonly name: string;
  readonly title: string;
  readonly description: string;
}

export type ConnectionState = (typeof STATES)[WrittenConnectionState];

/** The names under which a state may stand in a record. */
export type WrittenConnectionState = keyof typeof STATES;

const STATES = {
  available: 'disconnected',
  disconnected: 'disconnected',
  connecting: 'connecting',
  awaiting_login: 'authorizing',
  authorizing: 'authorizing',
  connected: 'connected',
  needs_login: 'expired',
  expired: 'expired',
  reconnecting: 'reconnecting',
  error: 'error',
} as const;

/** Changes of state that are refused. Every other is allowed. */
const REFUSED_TRANSITIONS: Partial<Record<ConnectionState, readonly ConnectionState[]>> = {
  disconnected: ['expired', 'reconnecting'],
  connecting: ['reconnecting'],
  authorizing: ['reconnecting'],
  connected: ['authorizing'],
};

/** The state of any stored connection record, also of one that only has flags. */
export function providerConnectionState(connection: unknown): ConnectionState {
  const { state, lifecycleState, connected, reconnectRequired, unauthorized } = membersOf(connection);
  const name = textOf(state || lifecycleState).trim();
  if (Object.hasOwn(STATES, name)) return STATES[name as WrittenConnectionState];
  if (connected === true) return 'connected';
  return reconnectRequired === true || unauthorized === true ? 'expired' : 'disconnected';
}

export type Stamped<Connection> = Connection & { readonly lifecycleState: ConnectionState };

/** The updated record with its state. A site shows tools only while connected, and an error only while in error. */
export function withProviderConnectionState<Connection extends object>(
  connection: Connection | undefined,
  update: Partial<Connection> = {},
): Stamped<Connection> {
  const merged = { ...connection, ...update } as Connection;
  const lifecycleState = providerConnectionState(merged);
  const isSite = membersOf<unknown>(merged).source === 'user_connected_site';
  return {
    ...merged,
    ...(isSite && lifecycleState === 'connected' && { hasWorked: true }),
    ...(isSite && lifecycleState !== 'connected' && { tools: [], toolCount: 0, verifiedAt: null }),
    ...(isSite && lifecycleState !== 'error' && { error: null, failureReason: null }),
    lifecycleState,
  };
}

/**
 * The updated record with its state, or an error for a change of state that cannot be. A new record may begin in any
 * state.
 */
export function transitionProviderConnection<Connection extends object>(
  previous: Connection | undefined,
  update: Partial<Connection>,
): Stamped<Connection> {
  const next = withProviderConnectionState(previous, update);
  const from = providerConnectionState(previous);
  if (previous && REFUSED_TRANSITIONS[from]?.includes(next.lifecycleState)) {
    throw new Error(`Invalid provider connection transition: ${from} -> ${next.lifecycleState}.`);
  }
  return next;
}

/**
 * Whether a connection takes the requests for its site. One in trouble still does, so that no private read quietly
 * takes another route. An address at which no server ever answered is no connection, and must not keep the agent from
 * the site.
 */
export function isProviderRoutable(connection: unknown): boolean {
  const state = providerConnectionState(connection);
  const { source, hasWorked } = membersOf(connection);
  const neverWorked = source === 'user_connected_site' && hasWorked !== true;
  return state !== 'disconnected' && !(state === 'error' && neverWorked);
}

export function isProviderConnected(connection: unknown): boolean {
  return providerConnectionState(connection) === 'connected';
}
