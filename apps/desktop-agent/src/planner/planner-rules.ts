import type { ConfigurationServices } from '../hosted/configuration/configuration-services.ts';
import { type ActionPrompts, createActionPrompts } from './action-prompts.ts';
import { createExecutionRouting, type ExecutionRouting } from './execution-routing.ts';
import { createPlannerCatalog, type PlannerCatalog } from './planner-catalog.ts';
import { createWebsiteRoute, type WebsiteRoute } from './website/website-route.ts';

/** What this device decides about a plan, whatever the hosted planner says. */
export interface PlannerRules {
  readonly actionPrompts: ActionPrompts;
  readonly plannerCatalog: PlannerCatalog;
  readonly executionRouting: ExecutionRouting;
  readonly websiteRoute: WebsiteRoute;
}

export function createPlannerRules({
  productPolicy,
  releasePolicy,
}: Pick<ConfigurationServices, 'productPolicy' | 'releasePolicy'>): PlannerRules {
  const executionRouting = createExecutionRouting(productPolicy);
  return {
    actionPrompts: createActionPrompts(productPolicy),
    plannerCatalog: createPlannerCatalog(releasePolicy),
    executionRouting,
    websiteRoute: createWebsiteRoute(executionRouting),
  };
}
