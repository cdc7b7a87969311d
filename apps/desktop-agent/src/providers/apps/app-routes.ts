import { textOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { ApiFailure } from '#shared/contracts/routes.ts';
import { hostedAccessFailure } from '../../hosted/access/hosted-access-failure.ts';
import type { Credentials } from '../../hosted/credentials/credentials.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteHandler, RouteReply } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { sendJson } from '../../runtime/send-json.ts';
import { CONNECTION_REFUSED } from '../sites/site-connections.ts';
import type { GenericApiConnections } from '../types.ts';
import type { ConnectedApps } from './connected-apps.ts';

export function createConnectedAppsRoutes(apps: ConnectedApps): RouteHandler {
  return createRouteTable({
    'GET /api/connected-apps': (_request, reply) =>
      answer(reply, apps.list, 'Could not load connected apps. Try refreshing.'),
    'DELETE /api/connected-apps': (request, reply) =>
      answer(
        reply,
        () => {
          const { id, forget } = readJsonRequest(request);
          return forget === true ? apps.forget(textOf(id)) : apps.disconnect(textOf(id));
        },
        'Could not disconnect this app. Try again.',
      ),
    async 'POST /api/connected-apps/reconnect'(request, reply) {
      try {
        sendJson(reply, 200, await apps.prepareReconnect(textOf(readJsonRequest(request).id)));
      } catch (error) {
        const { message, code, authRequired } = hostedAccessFailure(error);
        sendJson(reply, authRequired ? 401 : 400, { ok: false, error: message, code, authRequired });
      }
    },
    'POST /api/connected-apps/reconnected': (request, reply) =>
      answer(
        reply,
        () => {
          const { id, replacementId } = readJsonRequest(request);
          return apps.reconnected(textOf(id), textOf(replacementId));
        },
        'Could not update this saved connection. Try refreshing.',
      ),
  });
}

async function answer<Result>(
  reply: RouteReply<Result | ApiFailure>,
  operation: () => Promise<NoInfer<Result>>,
  failure: string,
): Promise<void> {
  try {
    sendJson(reply, 200, await operation());
  } catch (error) {
    const told = errorCode(error) === CONNECTION_REFUSED ? errorMessage(error) : failure;
    sendJson<ApiFailure>(reply, 400, { ok: false, error: told });
  }
}

const LARGEST_CONNECTION = 32 * 1024;

export function createGenericApiRoutes(
  apis: GenericApiConnections,
  credentials: Pick<Credentials, 'requestSecureStorageAccess'>,
): RouteHandler {
  return createRouteTable({
    'GET /api/generic-api-connections': async (_request, reply) =>
      sendJson(reply, 200, { ok: true, connections: await apis.listGenericApiConnections() }),
    async 'POST /api/generic-api-connections'(request, reply) {
      try {
        const input = readJsonRequest(request, LARGEST_CONNECTION);
        await credentials.requestSecureStorageAccess();
        sendJson(reply, 201, { ok: true, connection: await apis.saveGenericApiConnection(input) });
      } catch (error) {
        sendJson(reply, 400, { ok: false, error: errorMessage(error) || 'Invalid API connection.' });
      }
    },
  });
}
