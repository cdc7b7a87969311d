import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { CredentialAccess } from '../../hosted/credentials/credential-access.ts';
import type { LabelForService } from '../../hosted/policy/service-label.ts';
import type { ExecutionRouting } from '../execution-routing.ts';
import { getMcpConnection, type McpConnection, type ProviderConnections } from './mcp-connection.ts';

/** How a skill runs, or what the user has to do first. */
export interface SkillRouteResolution {
  readonly route: 'api' | 'mcp' | 'browser' | 'setup_required' | 'unsupported';
  readonly source: string;
  readonly credentialStatus:
    | 'checked_at_execution'
    | 'managed'
    | 'configured'
    | 'missing'
    | 'reconnect_required'
    | 'not_required';
  /** For the user. */
  readonly message: string;
  readonly provider?: string | null;
  readonly requiresSetup?: boolean;
  readonly credentialService?: string | null;
  readonly browserFallbackAvailable?: boolean;
  readonly browserFallbackPolicy?: 'explicit';
  readonly userPreferredRoute?: 'mcp';
}

export interface SkillRouteTools {
  readonly credentials: Pick<CredentialAccess, 'hasCredential' | 'getCredentialHealth'> & {
    getCredential(service: string): Promise<object | null>;
  };
  readonly connections: ProviderConnections;
  readonly executionRouting: Pick<ExecutionRouting, 'requireRoutingPolicy'>;
  readonly labelForService: LabelForService;
  /** The profile does without Google's interfaces. */
  readonly googleWorkspaceApisDisabled: () => boolean | Promise<boolean>;
}

export interface SkillRouteOptions {
  /** Without this only the presence of a secret is looked up. */
  readonly readCredentials?: boolean;
}

export type ResolveSkillRoute = (
  skill: SkillManifest,
  options?: SkillRouteOptions,
) => Promise<SkillRouteResolution>;

export function createSkillRoutes(tools: SkillRouteTools): ResolveSkillRoute {
  const { credentials, connections, labelForService } = tools;

  return async function resolveSkillRoute(skill, { readCredentials = true } = {}) {
    const ownRoute = routeChosenByStep(skill);
    if (ownRoute) return ownRoute;
    const allows = await allowedRoutes(skill);
    const provider = skill.provider || null;
    const service = credentialServiceOf(skill) || provider;
    const fallback = { browserFallbackAvailable: allows.browser };

    if (provider === 'orvan_broker' && allows.api) return HOSTED;
    const connection = allows.mcp ? await getMcpConnection(connections, textOf(provider)) : null;
    if (connection?.connected) return connectedRoute(connection, { provider, service, ...fallback });

    const isPresent = allows.api && service !== null && (await hasSecret(service, readCredentials));
    const needsReconnect =
      allows.api && service !== null && credentials.getCredentialHealth(service) === 'reconnect_required';
    const label = labelForService(service);
    const secret = { provider: provider ?? service, credentialService: service };

    if (isPresent) {
      return {
        route: 'api',
        source: `${service}_api`,
        ...secret,
        ...fallback,
        requiresSetup: false,
        credentialStatus: 'configured',
        message: `Using ${label} API.`,
      };
    }
    if (allows.browser) return browserRoute();
    if (allows.api) {
      return {
        route: 'setup_required',
        source: `${service ?? 'integration'}_api`,
        ...secret,
        ...SETUP,
        credentialStatus: needsReconnect ? 'reconnect_required' : 'missing',
        message: needsReconnect
          ? `Reconnect ${label} because the saved credentials can no longer be unlocked.`
          : `Connect ${label} API credentials in Connections before running this skill.`,
      };
    }
    return allows.mcp ? missingConnection(connection, provider, service) : { ...NO_ROUTE, provider };

    function browserRoute(): SkillRouteResolution {
      const state = needsReconnect ? 'reconnect_required' : allows.api ? 'missing' : 'not_required';
      return {
        route: 'browser',
        source: 'browser_session',
        provider: provider ?? 'browser',
        requiresSetup: false,
        credentialService: allows.api ? service : null,
        credentialStatus: state,
        browserFallbackAvailable: true,
        message: {
          reconnect_required: `Reconnect ${label} to use its API. Using the signed-in browser session for now.`,
          missing: `${label} API is not configured. Using the signed-in browser session.`,
          not_required: 'Using the signed-in browser session.',
        }[state],
      };
    }
  };

  async function allowedRoutes(skill: SkillManifest) {
    const { skillRouteOrder } = tools.executionRouting.requireRoutingPolicy();
    const preferred = skillRouteOrder.filter((route) => skill.executionPreference.includes(route));
    const onlyBrowser =
      credentialServiceOf(skill) === 'google_workspace' && (await tools.googleWorkspaceApisDisabled());
    return {
      browser: preferred.includes('browser'),
      api: !onlyBrowser && preferred.includes('api'),
      mcp: !onlyBrowser && preferred.includes('mcp') && supportsMcpRoute(skill),
    };
  }

  async function hasSecret(service: string, mayRead: boolean): Promise<boolean> {
    const value = mayRead ? await credentials.getCredential(service) : null;
    return value !== null || credentials.hasCredential(service);
  }

  function connectedRoute(
    { id }: McpConnection,
    skill: { provider: string | null; service: string | null; browserFallbackAvailable: boolean },
  ): SkillRouteResolution {
    const { provider, service, browserFallbackAvailable } = skill;
    return {
      route: 'mcp',
      source: 'provider_mcp',
      provider: provider ?? id,
      requiresSetup: false,
      credentialService: service,
      credentialStatus: 'configured',
      browserFallbackAvailable,
      message: `Using the connected ${labelForService(provider ?? id)} MCP agent.`,
    };
  }

  function missingConnection(
    connection: McpConnection | null,
    provider: string | null,
    credentialService: string | null,
  ): SkillRouteResolution {
    const permission = connection?.connectionStatusError ? ' and grant permission' : '';
    return {
      route: 'setup_required',
      source: 'provider_mcp',
      provider,
      credentialService,
      ...SETUP,
      credentialStatus: 'missing',
      userPreferredRoute: 'mcp',
      message: `Connect the ${labelForService(provider)} MCP agent in Apps${permission} before running this skill.`,
    };
  }
}

const SETUP = {
  requiresSetup: true,
  browserFallbackAvailable: false,
  browserFallbackPolicy: 'explicit',
} as const;

const HOSTED: SkillRouteResolution = {
  route: 'api',
  source: 'hosted_orvan_broker',
  provider: 'orvan_broker',
  requiresSetup: false,
  credentialService: null,
  credentialStatus: 'managed',
  browserFallbackAvailable: false,
  message: `Using hosted ${BRAND_NAME} access.`,
};

const NO_ROUTE: SkillRouteResolution = {
  route: 'unsupported',
  source: 'none',
  requiresSetup: false,
  credentialService: null,
  credentialStatus: 'not_required',
  browserFallbackAvailable: false,
  message: 'This skill does not have an executable route yet.',
};

export const PUBLISHING_ACTIONS = [
  'prepare_content_document',
  'prepare_wordpress_publish',
  'publish_wordpress_document',
] as const satisfies readonly ActionId[];

/** The route of a skill whose step finds its connection when it runs. Null for any other. */
function routeChosenByStep({ action, provider }: SkillManifest): SkillRouteResolution | null {
  if (isOneOf(action, PUBLISHING_ACTIONS)) {
    return {
      route: 'api',
      source: 'desktop_content_publishing',
      requiresSetup: false,
      credentialStatus: 'checked_at_execution',
      message: 'Local content and the selected publishing connection are checked when this step runs.',
    };
  }
  if (action !== 'connected_app_read' || provider !== 'connected_apps') return null;
  return {
    route: 'mcp',
    source: 'workflow_selected_connection',
    credentialStatus: 'checked_at_execution',
    message:
      'The app selected in this workflow is checked for an available read-only connection when the step runs.',
  };
}

/** Whether the provider's own tools carry the skill out just as well. */
function supportsMcpRoute({ provider, action }: SkillManifest): boolean {
  return provider === 'jira' && (action === 'jira_issue_lookup' || action === 'list_jira_projects');
}

export function credentialServiceOf({ api }: SkillManifest): string | null {
  return textOf(membersOf(api).credentialService) || null;
}
