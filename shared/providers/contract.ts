import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { AuthorizationRecovery } from '../tasks/task-recovery.ts';
import type { TurnOwner } from '../turns/execution.ts';
import type { ChartmogulLabelFormat } from './chartmogul-format.ts';
import type { ConnectedAppRecord } from './connected-apps.ts';
import type {
  GoogleCloudPreflight,
  GoogleCloudSignIn,
  GoogleCloudStatus,
  GoogleCloudUnavailable,
} from './google-cloud.ts';
import type { JiraDisplayFormat } from './jira-format.ts';
import type { NamedId, ProviderPlan } from './plan.ts';
import type {
  FoundMcpServer,
  GenericApiConnection,
  GenericApiInput,
  ListedConnection,
  McpDiscovery,
  ServiceAccessGuide,
  SiteApi,
  SiteApiGuidance,
  SiteMcpConnectionStatus,
  SiteMcpServer,
} from './site-access.ts';
import type { InputChoices, ProviderDisconnection } from './tools.ts';

/** A provider's wording, to be asked for again after `refreshAfter` and shown no longer than `expiresAt`. */
export interface FormatSnapshot<Format> {
  readonly format: Format;
  readonly expiresAt: number;
  readonly refreshAfter: number;
}

/**
 * A route about a website's servers. A private window connects nothing: it is answered with the status "unsupported"
 * and no servers.
 */
interface SiteRoute<Body, Result> {
  body: Body & { incognito?: boolean };
  result: Result;
}

type ServerRoute = SiteRoute<
  { origin: string; serverId: string; attemptId?: string | null },
  SiteMcpConnectionStatus
>;

export interface ProvidersContract extends AreaContract {
  methods: {
    /** Tells every window, this one too. */
    notifyConnectionsChanged(): Done;
  };
  events: { connectionsChanged: undefined };
  routes: {
    'GET /api/provider-format/chartmogul': {
      result: Ok<FormatSnapshot<ChartmogulLabelFormat> & { provider: string }>;
    };
    'GET /api/provider-format/jira': { result: Ok<FormatSnapshot<JiraDisplayFormat> & { provider: string }> };

    'GET /api/connected-apps': { result: Ok<{ connections: readonly ConnectedAppRecord[] }> };
    'DELETE /api/connected-apps': {
      /** With `forget` it also goes from the list. */
      body: { id: string; forget?: boolean };
      result: Ok<{ connection: ConnectedAppRecord; mcp?: SiteMcpConnectionStatus }>;
    };
    'POST /api/connected-apps/reconnect': {
      body: { id: string };
      result: Ok<{ connection: ConnectedAppRecord }>;
    };
    'POST /api/connected-apps/reconnected': {
      body: { id: string; replacementId: string };
      result: { ok: true };
    };

    'POST /api/mcp/discover-domain': SiteRoute<
      { origin: string; refresh?: boolean; explicit?: boolean },
      McpDiscovery<SiteMcpServer> & {
        apis?: readonly SiteApi[];
        customApis?: readonly GenericApiConnection[];
      }
    >;
    'POST /api/mcp/search': SiteRoute<
      { query: string },
      McpDiscovery<FoundMcpServer> & { accessGuide?: ServiceAccessGuide }
    >;
    'POST /api/mcp/connection-question': SiteRoute<
      { question: string; query?: string; origin?: string; serverIds: readonly string[] },
      Ok<{ answer: string }> | { ok: false; error: string }
    >;
    'POST /api/integrations/setup-guidance': SiteRoute<
      { origin: string; id: string },
      Ok<{ guide: SiteApiGuidance }>
    >;
    'POST /api/mcp/connections/list': SiteRoute<
      { includeInactive?: boolean },
      Ok<{ connections: readonly ListedConnection[] }>
    >;
    'POST /api/mcp/connections/connect-direct': SiteRoute<
      { endpoint: string; origin?: string | null; transport?: string; name?: string },
      SiteMcpConnectionStatus
    >;
    'POST /api/mcp/connections/start': ServerRoute;
    'POST /api/mcp/connections/status': ServerRoute;
    'POST /api/mcp/connections/restart-authorization': ServerRoute;
    'POST /api/mcp/connections/continue-authorization': ServerRoute;
    'POST /api/mcp/connections/authorization-failed': ServerRoute;
    'POST /api/mcp/connections/disconnect': ServerRoute;
    'POST /api/mcp/connections/oauth-client-status': SiteRoute<
      { endpoint: string },
      Ok<{ configured: boolean; redirectUrl: string; setupUrl: string }>
    >;
    'POST /api/mcp/connections/oauth-client-save': SiteRoute<
      { endpoint: string; clientId: string; clientSecret: string },
      Ok<{ configured: true }>
    >;

    'GET /api/generic-api-connections': { result: Ok<{ connections: readonly GenericApiConnection[] }> };
    'POST /api/generic-api-connections': {
      body: GenericApiInput;
      result: Ok<{ connection: GenericApiConnection }>;
    };

    'GET /api/connections/google-cloud': { result: GoogleCloudStatus };
    'DELETE /api/connections/google-cloud': { result: ProviderDisconnection | GoogleCloudUnavailable };
    'POST /api/connections/google-cloud/start': {
      body: object;
      result: GoogleCloudSignIn | GoogleCloudStatus;
    };
    'POST /api/connections/google-cloud/preflight': {
      body: { projectId: string; datasetId?: string };
      result: GoogleCloudSignIn | GoogleCloudPreflight | GoogleCloudUnavailable;
    };
  };
  execution: {
    provider?: string;
    providerLabel?: string;
    providerPlan?: ProviderPlan | null;
    /** How far the app's tools have come, while the task waits. */
    providerSequence?: unknown;
    inputChoices?: InputChoices;
    /** Of an answer that covers only a part of what there is. */
    resultScope?: ResultScope;
    /** The calls of this task that the user approved, for the steps after it. */
    approvedCalls?: unknown;
    toolEvidence?: readonly { tool: string; data: unknown }[];
    manualAction?: { provider: string; summary: string; websiteUrl: string | null };
    /** Nothing was asked or changed, so another way may take the task. */
    routeUnavailable?: boolean;
    accessFailure?: { stage: string; reason: string };
    accessGuide?: unknown;
    accessObservation?: string;
    connectionMethods?: readonly string[];
    connectionFailureReason?: string;
    providerFallback?: {
      route: 'browser';
      recoveries: readonly { service: string; reason: string }[];
      notice: string;
    };
    connectionSetup?: { owner?: TurnOwner; [extra: string]: unknown };
    mcpConnectionState?: JsonRecord;
    /** The sign-in that the page has begun for the answer, and watches. */
    mcpAuthorization?: { id: string; origin: string; serverId: string } | null;
    /** Where the sign-in is to be opened. */
    authorizationMode?: 'browser' | 'external';
    externalLogin?: boolean;
    /** What the user types at the provider to let this device in. */
    userCode?: string;
    oauthRestartRequired?: boolean;
    recovery?: Partial<AuthorizationRecovery> | null;
  };
  task: {
    connectionId?: unknown;
    connectionMode?: unknown;
    /** The call that waits for the person's approval. Their next message may change a part of it. */
    proposedCall?: ProposedCall;
  };
}

/** Says that an answer covers only the results that were read so far. */
export type ResultScope = {
  readonly kind: 'partial';
  readonly reason: 'read_batch_limit';
  readonly complete: false;
  readonly firstResultIndex: number;
};

export interface ProposedCall {
  readonly service: string;
  readonly tool: string;
  readonly arguments: JsonRecord;
  readonly named?: readonly NamedId[];
}
