import type { ProductPolicy } from '../hosted/policy/product-policy.ts';
import type { ReleasePolicy } from '../hosted/policy/release-policy.ts';
import { type ActionPrompts, createActionPrompts } from './action-prompts.ts';
import { createExecutionRouting, type ExecutionRouting } from './execution-routing.ts';
import { createPlannerCatalog, type PlannerCatalog } from './planner-catalog.ts';

/** What this device decides about a plan, whatever the hosted planner says. */
export interface PlannerRules {
  readonly actionPrompts: ActionPrompts;
  readonly plannerCatalog: PlannerCatalog;
  readonly executionRouting: ExecutionRouting;
}

export function createPlannerRules(productPolicy: ProductPolicy, releasePolicy: ReleasePolicy): PlannerRules {
  return {
    actionPrompts: createActionPrompts(productPolicy),
    plannerCatalog: createPlannerCatalog(releasePolicy),
    executionRouting: createExecutionRouting(productPolicy),
  };
}
