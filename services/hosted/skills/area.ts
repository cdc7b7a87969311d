import type { Hosted, HostedArea } from '../area.ts';
import { createAutomation } from './automation.ts';
import { catalogRoutes } from './catalog-routes.ts';
import { createPersonalAgents } from './personal-agents.ts';
import { nativeSkills } from './skills.ts';

/** What tests do in the place of the people behind a service: review and publish. */
type Reviewers = Pick<ReturnType<typeof createPersonalAgents>, 'reviewAgent'> &
  Pick<ReturnType<typeof createAutomation>, 'publishPlan' | 'publishPackage'>;

export function create(hosted: Hosted): HostedArea<Reviewers> {
  const { routes: agentRoutes, published, reviewAgent } = createPersonalAgents(hosted);
  const { routes: automationRoutes, publishPlan, publishPackage } = createAutomation(hosted);
  return {
    service: { reviewAgent, publishPlan, publishPackage },
    routes: { ...catalogRoutes(hosted, published), ...agentRoutes, ...automationRoutes },
    policy: () => ({ nativeSkills }),
  };
}
