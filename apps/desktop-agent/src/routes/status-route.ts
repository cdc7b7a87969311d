import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';

/** How the runtime stands. Asking never starts a browser. */
export function createStatusRoute({
  browser,
  remoteConfig,
}: Pick<RuntimeServices, 'browser' | 'remoteConfig'>): RouteHandler {
  return createRouteTable({
    async 'GET /api/status'(_request, reply) {
      const runtime = await browser.currentRuntime();
      sendJson(reply, 200, {
        ok: true,
        browserConnected: runtime?.browser.isConnected() ?? false,
        profileDir: runtime?.profileDir ?? '',
        remoteConfig: remoteConfig.remoteDesktopConfigStatus(),
        providerRecipeCount: remoteConfig.remoteOverrides().providerRecipes.length,
      });
    },
  });
}
