import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';

type PermissionServices = Pick<RuntimeServices, 'permissions'>;

/** What the user has allowed, and for how long such leave is kept. */
export function createPermissionListRoute({ permissions }: PermissionServices): RouteHandler {
  return createRouteTable({
    async 'GET /api/permissions'(_request, reply) {
      const [grants, settings] = await Promise.all([
        permissions.listPermissionGrants(),
        permissions.getPermissionSettings(),
      ]);
      sendJson(reply, 200, { ok: true, grants, settings });
    },
  });
}

export function createPermissionSettingsRoute({ permissions }: PermissionServices): RouteHandler {
  return createRouteTable({
    async 'POST /api/permissions/settings'(request, reply) {
      const settings = await permissions.updatePermissionSettings(readJsonRequest(request));
      sendJson(reply, 200, { ok: true, settings });
    },
  });
}
