import { isOneOf } from '#shared/checks.ts';
import { NATIVE_ACTIONS } from '#shared/providers/site-access.ts';
import type { Runtime, RuntimeArea } from '../area.ts';
import { ensureHostedAccess, requestMissingPolicy } from '../hosted/access/ensure-hosted-access.ts';
import { createConnectedAppsRoutes, createGenericApiRoutes } from './apps/app-routes.ts';
import { createConnectedApps } from './apps/connected-apps.ts';
import { createGenericApiConnections, isNamedApi } from './apps/generic-apis.ts';
import { createGoogleCloudConnectionRoute } from './apps/google-cloud-routes.ts';
import { createBrowserConnections } from './browser-connections.ts';
import { createProviderToolClient } from './client/tool-client.ts';
import { createProviderDirectory } from './directory.ts';
import type { NativeAdapters } from './neighbours.ts';
import { createProviderConnectionRouteHandler, PROVIDER_CALLBACK_PATH } from './oauth/callback-page.ts';
import { createMcpOAuthClientSetup } from './oauth/client-setup.ts';
import { createOAuthRecords } from './oauth/oauth-records.ts';
import { discoverMcpOAuthRelay } from './oauth/relay.ts';
import { createProviderFormatRouteHandler, createProviderFormats } from './provider-formats.ts';
import { createAccessGuidance } from './sites/access-guidance.ts';
import { reportFailure } from './sites/connection-failures.ts';
import { createDomainMcpDiscovery } from './sites/domain-discovery.ts';
import { createHostedDiscovery } from './sites/hosted-discovery.ts';
import { createSiteMcpConnections } from './sites/site-connections.ts';
import { createDomainMcpRouteHandler } from './sites/site-routes.ts';
import { createSiteMcpStore } from './sites/site-store.ts';
import { runApprovedProviderPlan } from './tasks/approved-plan.ts';
import { resolveConnectedProviderTurn } from './tasks/resolve-turn.ts';
import type { ProviderTaskTools } from './tasks/task-tools.ts';
import { executeConnectedAppRead } from './tasks/workflow-reads.ts';
import type { Providers } from './types.ts';

export function create(runtime: Runtime): RuntimeArea<Providers> {
  const {
    rootDir,
    credentials,
    productPolicy,
    hostedSession,
    hostedServices,
    labelForService,
    host,
    ai,
    onStop,
  } = runtime;
  const { env } = process;
  const redirectUrl = runtime.serverOrigin + PROVIDER_CALLBACK_PATH;

  const google = () => runtime.areas.integrations.google.providerAccess;
  const catalog = () => runtime.areas.skills;
  const publishing = () => runtime.areas.publishing;
  const nativeAdapters = (): NativeAdapters => ({
    run_codex_task: runtime.areas.integrations.runCodexTask,
    publish_wordpress_document: publishing().prepareTask,
  });

  const records = createOAuthRecords(credentials);
  const siteStore = createSiteMcpStore(rootDir);
  const apis = createGenericApiConnections(rootDir, credentials);
  const directory = createProviderDirectory({
    env,
    productPolicy,
    siteStore,
    catalog,
    isKnownApi: async (service) =>
      (await apis.listGenericApiConnections()).some((api) => isNamedApi(api, service)),
  });
  const client = createProviderToolClient({
    records,
    siteStore,
    configuredProviderOAuthClient: directory.configuredProviderOAuthClient,
    discoverMcpOAuthRelay: () => discoverMcpOAuthRelay({ env, hostedSession }),
    google,
    keepPicture: (...picture) => runtime.areas.documents.keepPicture(...picture),
    onGrantRefused: () => host.send({ type: 'orvan-runtime:connections-changed' }),
    onStop,
  });
  const hosted = createHostedDiscovery(env, hostedSession);
  const providers: Providers = Object.freeze({
    redirectUrl,
    directory,
    client,
    siteStore,
    apis,
    sites: createSiteMcpConnections({
      redirectUrl,
      store: siteStore,
      client,
      directory,
      discovery: createDomainMcpDiscovery({ rootDir, directory, catalog, hosted }),
      hasGrant: async (connection) => Boolean((await records.read(connection)).tokens),
      onFailure: (failure) => reportFailure(host, failure),
    }),
    guidance: createAccessGuidance({ hosted, catalog, credentials, labelForService }),
    formats: createProviderFormats({ rootDir, env, hostedSession }),
    browserConnections: createBrowserConnections(rootDir),
    runNativeIntegration: (action, task) =>
      (isOneOf(action, NATIVE_ACTIONS) && nativeAdapters()[action]?.(task)) || null,
    resolveConnectedProviderTurn: (turn) => resolveConnectedProviderTurn(taskTools, { redirectUrl, ...turn }),
  } satisfies Providers);
  const taskTools: ProviderTaskTools = {
    ...providers,
    rootDir,
    env,
    productPolicy,
    ai,
    labelForService,
    billConnectedTask: runtime.billing.billConnectedTask,
    requireRoutingPolicy: runtime.executionRouting.requireRoutingPolicy,
    readJiraCredential: () => credentials.getCredential('jira'),
    googleWorkspaceApisDisabled: () =>
      runtime.services().googleApps.calendarInvites.googleWorkspaceApisDisabled(),
    google,
    programs: () => runtime.areas.programs,
    jira: () => runtime.areas.integrations.jira,
    publishing: () => publishing().content,
  };

  const oauthClientSetup = createMcpOAuthClientSetup({ redirectUrl, records, directory });
  const connectedApps = createConnectedApps({
    ...providers,
    rootDir,
    credentials,
    catalog,
    google,
    blogs: () => publishing().blogs,
    prepareProviderAccess: () => ensureHostedAccess(hostedServices, { interactive: true }),
  });

  return {
    service: providers,
    turn: {
      connectedProviders: {
        resolveConnectedProviderTurn: providers.resolveConnectedProviderTurn,
        runApprovedProviderPlan: (plan, options) => runApprovedProviderPlan(taskTools, plan, options),
        listGenericApiConnections: apis.listGenericApiConnections,
        // A store that cannot be read must not keep the user from asking anything at all.
        listConnectedApps: async () =>
          (await siteStore.taskRoutableSiteMcpConnections().catch(() => [])).map(directory.withReviewedNames),
        bundledProviderConnectionsForSearch: directory.bundledProviderConnectionsForSearch,
        lookupServiceAccessGuidance: providers.guidance.lookupServiceAccessGuidance,
      },
    },
    executors: {
      connected_app_read: ({ parameters }) => executeConnectedAppRead(taskTools, parameters, { redirectUrl }),
    },
    routes: [
      { step: 1, name: 'genericApiConnections', create: () => createGenericApiRoutes(apis, credentials) },
      { step: 3, name: 'connectedApps', create: () => createConnectedAppsRoutes(connectedApps) },
      {
        step: 3,
        name: 'domainMcp',
        create: () =>
          createDomainMcpRouteHandler({
            ...providers,
            oauthClientSetup,
            ai,
            credentials,
            requestMissingPolicy: () => requestMissingPolicy(hostedServices, productPolicy),
          }),
      },
      { step: 5, name: 'providerConnection', create: () => createProviderConnectionRouteHandler(client) },
      {
        step: 13,
        name: 'googleCloudConnection',
        create: () => createGoogleCloudConnectionRoute({ ...providers, env, credentials }),
      },
      {
        step: 22,
        name: 'providerFormats',
        create: () => createProviderFormatRouteHandler(providers.formats),
      },
    ],
  };
}
