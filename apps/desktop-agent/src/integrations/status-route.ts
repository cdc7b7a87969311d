import { activeIntegrationDefinitions } from '../hosted/policy/provider-config.ts';
import { listIntegrationStatus } from '../planner/skills/integration-status.ts';
import type { RouteFactory } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';

/** Tells the Connections page what can be done with each provider. */
export const createIntegrationStatusRoute: RouteFactory = (services) =>
  createRouteTable({
    async 'GET /api/integrations/status'(_request, reply) {
      const integrations = await listIntegrationStatus({
        ...services,
        loadSkills: services.areas.skills.loadSkills,
        resolveSkillRoute: services.agentsAndSkills.resolveSkillRoute,
        activeIntegrations: () =>
          activeIntegrationDefinitions(services.productPolicy.getDesktopProductPolicy()),
      });
      sendJson(reply, 200, { ok: true, integrations });
    },
  });
