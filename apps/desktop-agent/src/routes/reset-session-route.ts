import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteFactory } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import { resetSession } from '../turns/reset-session.ts';

export const createResetSessionRoute: RouteFactory = (services) =>
  createRouteTable({
    async 'POST /api/reset-session'(request, reply) {
      const serverState = await resetSession(readJsonRequest(request), services);
      sendJson(reply, 200, { ok: true, serverState });
    },
  });
