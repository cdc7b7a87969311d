import { isOneOf, listOf, textOf } from '#shared/checks.ts';
import type { RoutingPolicy } from '#shared/policy/document/routing.ts';
import { executionPolicy } from '#shared/policy/execution-policy.ts';
import type { AppliedExecutionPolicy, ExecutionRoute, PlannedTurn } from '#shared/turns/plan.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';
import { actionDefinition } from './action-catalog.ts';
import { plannedAction } from './planned-action.ts';
import { serviceUsesGoogleWorkspaceOAuth } from './reviewed-providers.ts';

/** A planned turn with what was decided here. The planner may only recommend. */
export interface RoutedPlan extends PlannedTurn {
  readonly execution_route: ExecutionRoute;
  readonly route_recommendation?: RouteRecommendation;
  readonly execution_policy: AppliedExecutionPolicy;
}

interface RouteRecommendation {
  readonly route: string;
  readonly reason: string;
}

export interface ExecutionRouting {
  requireRoutingPolicy(): RoutingPolicy;
  /** The ways to run a planned turn, in the order in which they are tried. */
  executionRoutesForPlan(plan: PlannedTurn): readonly string[];
  applyExecutionPolicy(plan: PlannedTurn): RoutedPlan;
}

const GENERIC_ACTION = 'sandboxed_browser_steps';
const { typedActionRoute } = executionPolicy;

export function createExecutionRouting({
  getDesktopProductPolicy,
}: Pick<ProductPolicy, 'getDesktopProductPolicy'>): ExecutionRouting {
  function requireRoutingPolicy(): RoutingPolicy {
    const routing = getDesktopProductPolicy()?.routing;
    if (routing) return routing;
    throw policyUnavailable('Refresh product policy before selecting an execution route.');
  }

  function executionRoutesForPlan(plan: PlannedTurn): readonly string[] {
    const action = plannedAction(plan);
    const task = plan.task ?? {};
    const goal = plan.goal ?? {};
    if (plan.status === 'chat' || action === 'chat') return ['chat'];
    if (action === 'direct_answer') return ['direct_answer'];
    if (plan.status === 'unsupported' || action === 'unsupported') return ['unsupported'];
    if (action === GENERIC_ACTION) return genericRoutes(textOf(goal.service || task.service));
    const definition = actionDefinition(action);
    if (!definition) return ['unsupported'];
    const runsOnGoogle =
      definition.executor === 'api' && isGoogleWorkspace(textOf(task.service || goal.service));
    return runsOnGoogle ? googleWorkspaceRoutes() : [typedActionRoute];
  }

  function genericRoutes(service: string): readonly string[] {
    const { genericRouteOrder } = requireRoutingPolicy();
    return service.trim()
      ? genericRouteOrder
      : genericRouteOrder.filter((route) => route !== 'connected_provider');
  }

  function isGoogleWorkspace(service: string): boolean {
    return serviceUsesGoogleWorkspaceOAuth(
      getDesktopProductPolicy()?.providers.connectedProviders ?? [],
      service,
    );
  }

  /** The routes to Google's apps. The action's own executor is the API connection. */
  function googleWorkspaceRoutes(): readonly string[] {
    const routes = requireRoutingPolicy()
      .genericRouteOrder.filter((route) => isOneOf(route, ['connected_provider', 'connected_api']))
      .map((route) => (route === 'connected_api' ? typedActionRoute : route));
    return [...new Set([...routes, typedActionRoute])];
  }

  return Object.freeze({
    requireRoutingPolicy,
    executionRoutesForPlan,
    applyExecutionPolicy(plan) {
      const { route_recommendation: recommended, ...known } = withKnownAction(plan);
      const orderedRoutes = executionRoutesForPlan(known);
      const recommendation = validRecommendation(recommended, orderedRoutes);
      return {
        ...known,
        execution_route: executionRoute(known),
        ...(recommendation && { route_recommendation: recommendation }),
        execution_policy: {
          version: executionPolicy.schemaVersion,
          recommended_route: recommendation?.route ?? null,
          recommendation_reason: recommendation?.reason || null,
          recommendation_accepted: recommendation !== null && recommendation.route === orderedRoutes[0],
          enforced_route: orderedRoutes[0] ?? 'unsupported',
          ordered_routes: orderedRoutes,
        },
      };
    },
  } satisfies ExecutionRouting);
}

/**
 * The plan with an action that we have. One that names another is told to be unsupported before anything
 * tries to run it.
 */
function withKnownAction(plan: PlannedTurn): PlannedTurn {
  const action = plannedAction(plan);
  const isKnown =
    // The core runs such a plan step by step.
    listOf(plan.task_plan?.steps).length > 0 ||
    isOneOf(plan.status, ['chat', 'unsupported']) ||
    action === 'chat' ||
    actionDefinition(action) !== null;
  if (isKnown) return plan;
  const task = { ...plan.task, action: 'unsupported', originalAction: action || null } as const;
  return { ...plan, status: 'unsupported', action: 'unsupported', task };
}

function validRecommendation(
  value: PlannedTurn['route_recommendation'],
  orderedRoutes: readonly string[],
): RouteRecommendation | null {
  if (value?.policy_version !== executionPolicy.schemaVersion) return null;
  const route = orderedRoutes.find((ordered) => ordered === value.route);
  if (!route || !executionPolicy.plannerRoutes.includes(route)) return null;
  return { route, reason: textOf(value.reason).slice(0, 1_000) };
}

function executionRoute(plan: PlannedTurn): ExecutionRoute {
  const action = plannedAction(plan);
  if (plan.status === 'chat' || action === 'chat') return 'chat';
  if (plan.status === 'unsupported' || action === 'unsupported') return 'unsupported';
  if (action === 'direct_answer') return 'direct_answer';
  const executor = actionDefinition(action)?.executor;
  if (!executor) return 'unsupported';
  return executor === 'browser' || executor === 'api' ? executor : 'integration';
}
