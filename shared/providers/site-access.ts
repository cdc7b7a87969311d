// The ways into a website or service, as the pages that connect them are told: MCP servers, APIs and guides.
import type { ActionId } from '../turns/action-definitions.ts';
import type { ConnectionState, ToolSummary, WrittenConnectionState } from './connection.ts';
import type { SignInLink } from './tools.ts';

export interface SiteMcpConnectionStatus extends SignInLink {
  readonly serverId: string;
  readonly attemptId: string | null;
  readonly label: string;
  readonly state: WrittenConnectionState;
  readonly lifecycleState: ConnectionState;
  readonly toolCount: number;
  readonly tools: readonly ToolSummary[];
  /** Only in the state "error", and so are the next two. */
  readonly error?: string;
  readonly failureReason?: string | null;
  readonly retryable?: boolean;
  /** Where the server's address led, elsewhere on the same site. */
  readonly movedTo?: string;
}

export interface ListedConnection extends SiteMcpConnectionStatus {
  readonly domain: string;
}

/** Who names a server. The first alone is known to be the provider's own. */
export type McpServerSource = 'first_party' | 'official_mcp_registry' | 'site_documentation';

/** A server that may serve a site or a name. */
export interface McpServerCandidate {
  readonly name: string;
  readonly endpoint: string;
  readonly transport?: string;
  /** A `McpServerSource`, or what a later service calls another one. */
  readonly source?: string;
  readonly sourceUrl?: string | null;
  readonly registryName?: string;
  readonly description?: string;
  readonly domain?: string | null;
  readonly oauthClientSetup?: { readonly url: string } | null;
}

export interface FoundMcpServer extends McpServerCandidate {
  readonly serverId: string;
}

export interface SiteMcpServer extends FoundMcpServer {
  readonly connection:
    | SiteMcpConnectionStatus
    | ({ readonly serverId: string; readonly state: 'available' } & Partial<SiteMcpConnectionStatus>);
}

export interface McpDiscovery<Server = McpServerCandidate> {
  /** "available", "not_found", "unavailable", "unsupported", "empty", or what else the hosted service says. */
  readonly status: string;
  readonly servers: readonly Server[];
  readonly domain?: string;
  readonly source?: string;
  readonly diagnostics?: readonly unknown[];
  readonly checkedAt?: number;
  readonly expiresAt?: number;
}

/** A form for an API key that this build can use on a site. */
export interface SiteApi {
  /** The credential service. */
  readonly id: string;
  readonly label: string;
  /** The route that takes the filled form. */
  readonly savePath: '/api/integrations/jira';
  readonly scopeMode: string;
  readonly fields: readonly SiteApiField[];
  readonly authType: 'api_key';
  readonly origin: string;
  /** `other_site`: a key is saved, which opens another site of the same service. */
  readonly credentialStatus: 'reconnect_required' | 'configured' | 'other_site' | 'missing';
}

export interface SiteApiField {
  readonly name: string;
  readonly label: string;
  readonly type: 'url' | 'email' | 'password';
  readonly placeholder?: string;
  readonly helpText?: string;
  readonly minLength?: number;
  readonly defaultValue?: string;
}

/** How to get the key for a `SiteApi`. */
export type SiteApiGuidance =
  | { readonly available: false }
  | {
      readonly available: true;
      readonly title: string;
      readonly url: string;
      readonly linkLabel: string;
      readonly steps: readonly string[];
      readonly sources: readonly string[];
      readonly checkedAt?: unknown;
      readonly expiresAt?: unknown;
    };

export const NATIVE_ACTIONS = [
  'run_codex_task',
  'publish_wordpress_document',
] as const satisfies readonly ActionId[];
export type NativeAction = (typeof NATIVE_ACTIONS)[number];

/** Reviewed advice on how to reach a service that has no MCP server. */
export type ServiceAccessGuide = {
  readonly id: string;
  readonly label: string;
  readonly connectionSummary: string;
  /** A task that writes there needs the open page as its source first. */
  readonly requiresDocumentSource?: true;
  /** The adapter of our own that serves it. */
  readonly nativeAction?: NativeAction;
  readonly reviewedAt: string;
  readonly expiresAt: string;
  readonly website: {
    readonly url: string;
    readonly documentationUrl: string;
    readonly steps: readonly string[];
    readonly unavailableHelp: string;
  };
};

/** An API that the user gave a key for. The key itself is among the credentials. */
export type GenericApiConnection = {
  readonly id: string;
  readonly label: string;
  readonly aliases: readonly string[];
  /** An origin. Requests go nowhere else, and only below `pathPrefixes`. */
  readonly baseUrl: string;
  readonly websiteOrigin?: string;
  readonly pathPrefixes: readonly string[];
  readonly createdAt: string;
  readonly updatedAt: string;
};

export interface GenericApiInput {
  readonly id?: string;
  readonly label: string;
  readonly baseUrl: string;
  readonly websiteOrigin?: string;
  readonly aliases?: readonly string[];
  readonly pathPrefixes: readonly string[];
  readonly credential: { readonly scheme: string; readonly headerName?: string; readonly value: string };
}

/** What the hosted service is asked about sites and services, by the last part of the address. */
export interface DiscoveryQuestions {
  'site-mcp': { readonly domain: string; readonly explicit: true };
  'mcp-search': { readonly query: string; readonly explicit: true };
  'api-setup-guidance': { readonly domain: string; readonly scopeMode: string };
  'service-access-guidance': { readonly service: string };
}
