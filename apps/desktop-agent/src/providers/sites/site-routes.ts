import { type JsonRecord, textOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { RouteNamed, RouteResult } from '#shared/contracts/routes.ts';
import type { ProvidersContract } from '#shared/providers/contract.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { Credentials } from '../../hosted/credentials/credentials.ts';
import { type BodyOf, readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteHandler } from '../../runtime/route.ts';
import { sendJson } from '../../runtime/send-json.ts';
import { entryOf } from '../keyed-store.ts';
import type { McpOAuthClientSetup } from '../oauth/client-setup.ts';
import type { Providers } from '../types.ts';
import { isSecureStorageFailure } from './connection-failures.ts';
import { answerMcpConnectionQuestion } from './connection-question.ts';
import { CONNECTION_REFUSED } from './site-connections.ts';

const DISCOVER = 'POST /api/mcp/discover-domain';
const SEARCH = 'POST /api/mcp/search';

type SiteRouteName = Extract<
  keyof ProvidersContract['routes'],
  `POST /api/${'mcp' | 'integrations'}/${string}`
>;
type Operations = {
  readonly [Name in SiteRouteName]: (body: BodyOf<Name>) => Promise<RouteResult<RouteNamed<Name>>>;
};

/** Routes that keep a secret, which the user may first have to allow. */
const CONNECTS = /\/(start|connect-direct|restart-authorization|continue-authorization|oauth-client-save)$/;

/** The routes by which pages find and connect a site's servers. Why one of them failed stays in the runtime. */
export function createDomainMcpRouteHandler({
  sites,
  guidance,
  apis,
  oauthClientSetup,
  ai,
  credentials,
  requestMissingPolicy,
}: Pick<Providers, 'sites' | 'guidance' | 'apis'> & {
  readonly oauthClientSetup: McpOAuthClientSetup;
  readonly ai: Pick<HostedAI, 'answerFromEvidenceCache'>;
  readonly credentials: Pick<Credentials, 'requestSecureStorageAccess'>;
  /** Asks for the product policy. A new profile has no account yet, and so knows no provider. */
  readonly requestMissingPolicy: () => Promise<void>;
}): RouteHandler {
  async function discover(origin: string, refresh: boolean) {
    const [found, siteApis, savedApis] = await Promise.all([
      sites.discover(origin, { refresh }).catch(() => ({ status: 'unavailable', servers: [] })),
      guidance.discoverSiteApis(origin).catch(() => []),
      apis.listGenericApiConnections().catch(() => []),
    ]);
    return {
      ...found,
      apis: siteApis,
      customApis: savedApis.filter(({ websiteOrigin }) => websiteOrigin === origin),
    };
  }

  async function search(query: string) {
    const [found, accessGuide] = await Promise.all([
      sites.search(query),
      guidance.lookupServiceAccessGuidance(query).catch(() => null),
    ]);
    return { ...found, ...(accessGuide && { accessGuide }) };
  }

  const onServer =
    (operation: typeof sites.authorizationFailed) =>
    ({ origin, serverId, attemptId }: BodyOf<'POST /api/mcp/connections/start'>) =>
      operation(textOf(origin), textOf(serverId), textOf(attemptId));

  const operations: Operations = {
    [DISCOVER]: ({ origin, refresh }) => discover(textOf(origin), refresh === true),
    [SEARCH]: ({ query }) => search(textOf(query)),
    'POST /api/mcp/connection-question': (body) =>
      answerMcpConnectionQuestion(body, {
        search,
        discover: sites.discover,
        connectedIds: async () => (await sites.list()).connections.map(({ serverId }) => serverId),
        answer: ai.answerFromEvidenceCache,
      }),
    'POST /api/integrations/setup-guidance': async (body) => ({
      ok: true,
      guide: await guidance.lookupSiteApiGuidance(body),
    }),
    'POST /api/mcp/connections/list': async ({ includeInactive }) => ({
      ok: true,
      ...(await sites.list({ includeInactive: includeInactive === true })),
    }),
    'POST /api/mcp/connections/connect-direct': ({ endpoint, origin, transport, name }) =>
      sites.connectDirect(textOf(endpoint), textOf(origin), textOf(transport), textOf(name)),
    'POST /api/mcp/connections/start': onServer(sites.start),
    'POST /api/mcp/connections/status': onServer(sites.status),
    'POST /api/mcp/connections/restart-authorization': onServer(sites.restartAuthorization),
    'POST /api/mcp/connections/continue-authorization': onServer(sites.continueAuthorization),
    'POST /api/mcp/connections/authorization-failed': onServer(sites.authorizationFailed),
    'POST /api/mcp/connections/disconnect': onServer(sites.disconnect),
    'POST /api/mcp/connections/oauth-client-status': async ({ endpoint }) => ({
      ok: true,
      ...(await oauthClientSetup.status(textOf(endpoint))),
    }),
    'POST /api/mcp/connections/oauth-client-save': async ({ endpoint, clientId, clientSecret }) => ({
      ok: true,
      ...(await oauthClientSetup.save(textOf(endpoint), clientId, clientSecret)),
    }),
  };

  return async (request, reply) => {
    const name = `${request.method} ${request.url}`;
    const operation = entryOf<(body: JsonRecord) => Promise<unknown>>(operations, name);
    if (!operation) return false;
    const { incognito, ...body } = readJsonRequest(request);
    if (incognito === true) {
      sendJson(reply, name === DISCOVER ? 200 : 400, { status: 'unsupported', servers: [] });
      return true;
    }
    try {
      const connects = CONNECTS.test(name);
      if (connects) await credentials.requestSecureStorageAccess();
      // What a page asks by itself opens no account.
      if (connects || name === SEARCH || body.explicit === true) await requestMissingPolicy();
      sendJson(reply, 200, await operation(body));
    } catch (error) {
      sendJson(reply, 400, { ok: false, error: failureMessage(error) });
    }
    return true;
  };
}

function failureMessage(error: unknown): string {
  if (errorCode(error) === CONNECTION_REFUSED) return errorMessage(error);
  return isSecureStorageFailure(error)
    ? 'Secure storage is unavailable. Restore access in device settings, then try again.'
    : "Could not update this site's connection. Try again.";
}
