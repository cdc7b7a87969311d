import {
  ACTION_CATALOG_SCHEMA_VERSION,
  ACTION_DEFINITIONS,
  type ActionSurface,
  PLANNABLE_ACTION_IDS,
} from '#shared/turns/action-definitions.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { ReleasePolicy } from '../hosted/policy/release-policy.ts';
import { actionDefinition } from './action-catalog.ts';
import { connectedDomainRequirementSatisfied } from './connection-domains.ts';

/** All that the hosted planner learns of an action from here; what each one means it knows itself. */
export interface PlannerAction {
  readonly contractVersion: number;
  readonly action: ActionName;
}

export interface PlannerCatalogOptions {
  readonly surface?: ActionSurface;
  /** The sites that the user is connected to. Without this list no action is left out for want of a connection. */
  readonly availableDomains?: readonly string[];
}

export interface PlannerCatalog {
  /** What the hosted planner may choose from for one request. */
  plannerActionCatalog(options?: PlannerCatalogOptions): PlannerAction[];
}

export const PLANNER_ACTION_CATALOG: readonly PlannerAction[] = Object.freeze(
  PLANNABLE_ACTION_IDS.map((action) =>
    Object.freeze({ contractVersion: ACTION_CATALOG_SCHEMA_VERSION, action }),
  ),
);

export function createPlannerCatalog({
  isActionEnabledForRelease,
}: Pick<ReleasePolicy, 'isActionEnabledForRelease'>): PlannerCatalog {
  const isEnabled = (action: ActionName) =>
    isActionEnabledForRelease(action, { effect: actionDefinition(action)?.effect });

  return Object.freeze({
    plannerActionCatalog: ({ surface, availableDomains } = {}) =>
      PLANNER_ACTION_CATALOG.filter(
        ({ action }) =>
          isEnabled(action) &&
          (!availableDomains || isActionAvailableForDomains(action, availableDomains)) &&
          isActionAvailableOnSurface(action, surface),
      ),
  } satisfies PlannerCatalog);
}

export function isActionAvailableOnSurface(action: ActionName, surface?: ActionSurface | ''): boolean {
  const surfaces = ACTION_DEFINITIONS.get(action)?.surfaces;
  return !surface || !surfaces || surfaces.includes(surface);
}

export function isActionAvailableForDomains(
  action: ActionName,
  availableDomains: readonly string[],
): boolean {
  return connectedDomainRequirementSatisfied(
    ACTION_DEFINITIONS.get(action)?.connectionDomains,
    availableDomains,
  );
}
