import { sha256 } from '#common/sha256.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import type { ConnectedProvider, OAuthAdapter } from '#shared/policy/execution/connected-providers.ts';
import { executionPolicy, providerIdentity } from '#shared/policy/execution-policy.ts';
import type { BuildSetting, EnvironmentVariables } from '#shared/processes/environment.ts';
import type { ProviderConnection, ProviderOAuth, SiteMcpConnection } from '#shared/providers/connection.ts';
import type { ProductPolicy } from '../hosted/policy/product-policy.ts';
import { isConnectionOf } from '../planner/connections/match-connection.ts';
import { rankReviewedProviders, serviceUsesGoogleWorkspaceOAuth } from '../planner/reviewed-providers.ts';
import { GITHUB_WEB } from './github/requests.ts';
import type { ProviderCatalog } from './neighbours.ts';
import type { ConfiguredOAuthClient, DiscoveryOptions, ProviderDirectory, SiteMcpStore } from './types.ts';

/** Addresses that users have saved for a provider whose server is elsewhere. */
const reviewedProviderEndpointAliases = new Map([[`${GITHUB_WEB}/mcp`, 'github']]);

const CLIENT_VARIABLES: Readonly<Record<OAuthAdapter, readonly [id: BuildSetting, secret: BuildSetting]>> = {
  github: ['ORVAN_GITHUB_OAUTH_CLIENT_ID', 'ORVAN_GITHUB_OAUTH_CLIENT_SECRET'],
  google_workspace: ['ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_ID', 'ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_SECRET'],
  google_cloud: ['ORVAN_GOOGLE_CLOUD_OAUTH_CLIENT_ID', 'ORVAN_GOOGLE_CLOUD_OAUTH_CLIENT_SECRET'],
};

/** The id of the connection to an endpoint, which is known before anything is stored. */
export function siteMcpConnectionId(endpoint: string): string {
  return sha256(endpoint).slice(0, 24);
}

/** The entry of the policy for an endpoint, however either of them spells it. */
export function entryForEndpoint<Entry extends { readonly endpoint: string }>(
  entries: readonly Entry[],
  endpoint: string,
): Entry | undefined {
  const wanted = normalized(endpoint);
  return wanted ? entries.find((entry) => normalized(entry.endpoint) === wanted) : undefined;
}

export function createProviderDirectory({
  env,
  productPolicy,
  siteStore,
  catalog,
  isKnownApi,
}: {
  readonly env: EnvironmentVariables;
  readonly productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>;
  readonly siteStore: Pick<SiteMcpStore, 'findTaskRoutableSiteMcp'>;
  readonly catalog: () => Pick<ProviderCatalog, 'ensureCatalogProvider'>;
  /** Whether the user has saved an API under this name. */
  readonly isKnownApi: (service: string) => Promise<boolean>;
}): ProviderDirectory {
  const section = () => productPolicy.getDesktopProductPolicy()?.providers;
  const entries = () => section()?.connectedProviders ?? [];
  const ranked = (service: string) => rankReviewedProviders(entries(), service);
  const define = (entry: ConnectedProvider) => connectionDefinition(entry, env);

  async function discoverProviderConnection(
    service: string,
    options: DiscoveryOptions = {},
  ): Promise<ProviderConnection | null> {
    if (!providerIdentity(service)) return null;
    const [reviewed] = ranked(service);
    const own = await findOwnConnection(service, reviewed, options);
    if (own) return withReviewedProviderCapabilities(own);
    if (reviewed) return define(reviewed);
    if (!executionPolicy.allowReviewedCatalogProviders) return null;
    const downloaded = await catalog()
      .ensureCatalogProvider(service, options)
      .catch(() => null);
    return downloaded && withReviewedProviderCapabilities(downloaded);
  }

  /**
   * Finds a connection of the user's for a service. The open site's server never gets a request that names
   * another known one.
   */
  async function findOwnConnection(
    service: string,
    reviewed: ConnectedProvider | undefined,
    options: DiscoveryOptions,
  ): Promise<ProviderConnection | null> {
    const found = await siteStore.findTaskRoutableSiteMcp(service, options);
    if (!found) return null;
    const connection = withReviewedProviderConfiguration(found);
    if (isConnectionOf(found, service) || connection.id === reviewed?.id) return connection;
    const namesApi = entries().some(({ api }) =>
      api?.aliases.some((alias) => providerIdentity(alias) === providerIdentity(service)),
    );
    return reviewed || namesApi || (await isKnownApi(service)) ? null : connection;
  }

  function bundledProviderConnectionForEndpoint(endpoint: string): ProviderConnection | null {
    const aliasOf = reviewedProviderEndpointAliases.get(normalized(endpoint));
    const entry = entryForEndpoint(entries(), endpoint) ?? entries().find(({ id }) => id === aliasOf);
    return entry ? define(entry) : null;
  }

  function withReviewedProviderConfiguration<Connection extends ProviderConnection>(
    connection: Connection,
  ): Connection {
    const reviewed = bundledProviderConnectionForEndpoint(connection.endpoint);
    if (!reviewed) return connection;
    const { id, endpoint, label, oauth, configurationError } = reviewed;
    return { ...connection, id, endpoint, label, oauth, configurationError, remoteMcp: true };
  }

  /**
   * A connection with the names by which its provider is known. Jira belongs to the connection to Atlassian,
   * which is stored without that name.
   */
  function withReviewedNames(connection: SiteMcpConnection): SiteMcpConnection {
    const reviewed = bundledProviderConnectionForEndpoint(connection.endpoint);
    return { ...connection, aliases: [...new Set([...connection.aliases, ...(reviewed?.aliases ?? [])])] };
  }

  /** The policy's go before those that came with a catalog package. */
  function withReviewedProviderCapabilities<Connection extends ProviderConnection>(
    connection: Connection,
  ): Connection {
    const override = entryForEndpoint(section()?.providerCapabilityOverrides ?? [], connection.endpoint);
    return override
      ? { ...connection, reviewedCapabilities: structuredClone(override.capabilities) }
      : connection;
  }

  return Object.freeze({
    discoverProviderConnection,
    bundledProviderConnections: () => entries().map(define),
    bundledProviderConnectionsForSearch: (query) => ranked(query).map(define),
    bundledProviderConnectionForEndpoint,
    withReviewedProviderConfiguration,
    withReviewedNames,
    withReviewedProviderCapabilities,
    configuredProviderOAuthClient({ id, endpoint }) {
      const adapter = entryForEndpoint(
        entries().filter((entry) => entry.id === id),
        endpoint,
      )?.oauth?.adapter;
      return adapter ? clientOfAdapter(adapter, env) : null;
    },
    serviceUsesGoogleOAuth: (service) => ranked(service)[0]?.oauth?.adapter.startsWith('google_') === true,
    serviceUsesGoogleWorkspaceOAuth: (service) => serviceUsesGoogleWorkspaceOAuth(entries(), service),
  } satisfies ProviderDirectory);
}

function connectionDefinition(entry: ConnectedProvider, env: EnvironmentVariables): ProviderConnection {
  const { id, label, queryCostGuard: guard } = entry;
  const endpoint = normalized(entry.endpoint);
  const oauth = publicOAuthConfiguration(entry, env);
  return {
    id,
    connectionId: siteMcpConnectionId(endpoint),
    label: label.slice(0, 80),
    aliases: [...entry.aliases],
    endpoint,
    websiteUrl: entry.websiteUrl,
    setupTool: textOf(entry.setupTool) || null,
    accessMode: entry.accessMode || 'read_write',
    readOnlyTools: [...entry.readOnlyTools],
    approvalRequiredTools: [...(entry.approvalRequiredTools ?? [])],
    queryCostGuard: guard
      ? {
          tool: textOf(guard.tool),
          dryRunArgument: textOf(guard.dryRunArgument) || 'dryRun',
          maxEstimatedBytes: Number(guard.maxEstimatedBytes) || 0,
        }
      : null,
    oauth,
    oauthClientSetup: entry.oauthClientSetup ?? null,
    configurationError:
      oauth && !oauth.configured
        ? `${label} access is not configured in this ${BRAND_NAME} build. Add the registered ${label} OAuth client before connecting.`
        : null,
    financial: entry.financial,
    source: 'downloaded_orvan_reviewed',
  };
}

function publicOAuthConfiguration(
  { oauth, oauthClientSetup }: ConnectedProvider,
  env: EnvironmentVariables,
): ProviderOAuth | null {
  if (!oauth) return oauthClientSetup ? { configured: true, externalAuthorization: true, scopes: [] } : null;
  const client = clientOfAdapter(oauth.adapter, env);
  return {
    ...(client?.token_endpoint_auth_method === 'none' && { grantType: 'device_code' }),
    configured: client !== null,
    scopes: [...oauth.scopes],
    externalAuthorization: oauth.externalAuthorization,
  };
}

/** The client that a build has for a provider. Only GitHub lets one in that has no secret. */
function clientOfAdapter(adapter: OAuthAdapter, env: EnvironmentVariables): ConfiguredOAuthClient | null {
  const [client_id, client_secret] = CLIENT_VARIABLES[adapter].map((name) => env[name]?.trim());
  if (!client_id) return null;
  if (client_secret) return { client_id, client_secret, token_endpoint_auth_method: 'client_secret_post' };
  return adapter === 'github' ? { client_id, token_endpoint_auth_method: 'none' } : null;
}

function normalized(endpoint: string): string {
  return URL.parse(textOf(endpoint).trim())?.href ?? '';
}
