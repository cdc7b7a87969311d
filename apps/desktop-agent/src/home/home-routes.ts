// What the Home page itself asks: its suggestions, and to note that it was seen today.
import { brokerServiceBaseUrl, getAIBrokerConfig } from '../hosted/broker-config.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { buildHomeSuggestions, loadHomeSuggestions } from './suggestions.ts';

type Services = Pick<
  RuntimeServices,
  'rootDir' | 'hostedServices' | 'credentials' | 'productPolicy' | 'remoteConfig' | 'userPlaces'
>;

const REPORT_TIMEOUT_MS = 5000;

export function createSuggestionsRouteHandler(services: Services): RouteHandler {
  const { rootDir, hostedServices, credentials, productPolicy, remoteConfig, userPlaces } = services;

  const build = () =>
    buildHomeSuggestions({
      rootDir,
      policy: productPolicy.getDesktopProductPolicy(),
      defaultActions: remoteConfig.remoteOverrides().defaultActions,
      readBrowserImportSummary: userPlaces.readBrowserImportSummary,
    });
  const load = async (retry: boolean) =>
    loadHomeSuggestions({
      hostedServices,
      setup: await credentials.secureStorageSetupStatus(),
      retry,
      build,
    });

  return createRouteTable({
    'GET /api/suggestions': async (_request, reply) => sendJson(reply, 200, await load(false)),
    'POST /api/suggestions/retry': async (_request, reply) => sendJson(reply, 200, await load(true)),
  });
}

export function createHomeActivityRoute({
  hostedSession,
}: Pick<RuntimeServices, 'hostedSession'>): RouteHandler {
  async function report(): Promise<boolean> {
    const broker = getAIBrokerConfig();
    if (!broker.baseURL || !broker.token) return false;
    const response = await hostedSession.fetchBrokerRequest(
      broker,
      `${brokerServiceBaseUrl()}/usage/v1/activity/home`,
      {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: '{}',
        signal: AbortSignal.timeout(REPORT_TIMEOUT_MS),
      },
      { restoreAccess: false },
    );
    await response.body?.cancel();
    return response.ok;
  }

  return createRouteTable({
    'POST /api/analytics/home-active': async (_request, reply) =>
      sendJson(reply, 200, { ok: true, recorded: await report().catch(() => false) }),
  });
}
