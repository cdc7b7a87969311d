/*
 * Checks the JSON policy of the release, freezes it and offers it as `executionPolicy`. This
 * happens while the module loads, so a faulty policy file makes the import itself fail. Validation
 * goes from the routes to the capability overrides and then to the connected providers, with the
 * details left to the modules under execution/. Planning requests get a reduced copy from
 * executionPolicyPrompt.
 */
import { isOneOf, membersOf } from '../checks.ts';
import { deepFreeze } from '../deep-freeze.ts';
import type { ExecutionRoute } from '../turns/plan.ts';
import { type CapabilityOverride, requireCapabilityOverrides } from './execution/capability-overrides.ts';
import { type ConnectedProvider, requireConnectedProviders } from './execution/connected-providers.ts';
import { requireTextList } from './execution/field-rules.ts';
import file from './execution-policy.json' with { type: 'json' };

export { isOAuthScopeToken, providerIdentity } from './execution/connected-providers.ts';

/**
 * Has to stay above `executionPolicy`, whose initializer reaches requireRoutes and reads this
 * list; a const cannot be read before its own line has run.
 */
export const SKILL_ROUTES = ['mcp', 'api', 'browser'] as const;
export type SkillRoute = (typeof SKILL_ROUTES)[number];

/** Which ways a planned task may take in this release, and which providers' tools count as reviewed. */
export interface ExecutionPolicy {
  /** A planner's recommendation counts only when it was made for this version. */
  readonly schemaVersion: number;
  /**
   * The full set of planner routes: every generic route and typedActionRoute must occur in it.
   */
  readonly plannerRoutes: readonly string[];
  /** The planner routes that the signed product policy puts in order. */
  readonly genericRoutes: readonly string[];
  /**
   * Checked against SKILL_ROUTES and not against plannerRoutes.
   */
  readonly skillRoutes: readonly SkillRoute[];
  /** Stands for running a catalog action through its own executor. */
  readonly typedActionRoute: string;
  readonly allowReviewedCatalogProviders: boolean;
  readonly connectedProviders?: readonly ConnectedProvider[];
  /**
   * Like connectedProviders, it may be left out, which counts as an empty list.
   */
  readonly providerCapabilityOverrides?: readonly CapabilityOverride[];
}

/** The policy that this release was built with. */
export const executionPolicy: ExecutionPolicy = installedPolicy(file);

function installedPolicy(policy: unknown): ExecutionPolicy {
  validateExecutionPolicy(policy);
  // Freezing comes after validation, so only a policy that passed is handed out.
  return deepFreeze(policy);
}

/** What a planning request tells the planner of the policy. */
export function executionPolicyPrompt() {
  // Arrays are copied so that a caller can change the result without touching the policy. Of each
  // provider only id, label and aliases go in; endpoints, tools and OAuth settings stay out.
  return {
    schemaVersion: executionPolicy.schemaVersion,
    typedActionRoute: executionPolicy.typedActionRoute,
    genericRoutes: [...executionPolicy.genericRoutes],
    reviewedCatalogProvidersAvailable: executionPolicy.allowReviewedCatalogProviders,
    connectedProviderServices: (executionPolicy.connectedProviders ?? []).map(({ id, label, aliases }) => ({
      id,
      label,
      aliases: [...aliases],
    })),
    directRoutes: ['direct_answer', 'chat', 'unsupported'] satisfies ExecutionRoute[],
  };
}

/** Throws the first fault it finds. */
export function validateExecutionPolicy(policy: unknown): asserts policy is ExecutionPolicy {
  const members = membersOf(policy);
  requireRoutes(members);

  // The defaults stand in for `undefined` only: an explicit `null` reaches the array checks and is
  // refused.
  const { connectedProviders = [], providerCapabilityOverrides = [] } = members;
  if (!Array.isArray(connectedProviders)) {
    throw new Error('Execution policy connectedProviders must be an array.');
  }
  if (!Array.isArray(providerCapabilityOverrides)) {
    throw new Error('Execution policy providerCapabilityOverrides must be an array.');
  }
  requireCapabilityOverrides(providerCapabilityOverrides);
  requireConnectedProviders(connectedProviders);
}

function requireRoutes(policy: Record<string, unknown>): void {
  const { schemaVersion, plannerRoutes, genericRoutes, skillRoutes, typedActionRoute } = policy;
  // A text such as "1" is refused, since Number.isInteger converts nothing. `Number()` is there
  // for the type checker, to which the value is still unknown.
  if (!Number.isInteger(schemaVersion) || Number(schemaVersion) < 1) {
    throw new Error('Execution policy schemaVersion must be a positive integer.');
  }
  requireTextList(plannerRoutes, 'plannerRoutes');
  requireTextList(genericRoutes, 'genericRoutes');
  requireTextList(skillRoutes, 'skillRoutes');
  if (typeof policy.allowReviewedCatalogProviders !== 'boolean') {
    throw new Error('Execution policy allowReviewedCatalogProviders must be boolean.');
  }
  // Relies on the list checks above, which establish that plannerRoutes is an array of texts
  // before it is searched.
  if (!isOneOf(typedActionRoute, plannerRoutes)) {
    throw new Error('Execution policy typedActionRoute must be a planner route.');
  }
  const generic = genericRoutes.find((route) => !plannerRoutes.includes(route));
  if (generic !== undefined) throw new Error(`Unknown generic execution route: ${generic}`);
  const skill = skillRoutes.find((route) => !isOneOf(route, SKILL_ROUTES));
  if (skill !== undefined) throw new Error(`Unknown skill execution route: ${skill}`);
}
