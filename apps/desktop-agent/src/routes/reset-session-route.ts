import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteFactory } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import { resetSession } from '../turns/reset-session.ts';

export const createResetSessionRoute: RouteFactory = (services) =>
  createRouteTable([
    {
      method: 'POST',
      exact: '/api/reset-session',
      async answer(request, reply) {
        const serverState = await resetSession(readJsonRequest(request), services);
        sendJson(reply, 200, { ok: true, serverState });
      },
    },
  ]);
