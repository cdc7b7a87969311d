import { hasRepeats, isOneOf, isRecord, withoutAbsent } from '../../checks.ts';
import { executionPolicy, type SkillRoute } from '../execution-policy.ts';
import { policyTexts } from './policy-values.ts';

export interface RoutingPolicy {
  /** The order in which the ways to run a generic action are tried. One that is left out isn't used. */
  readonly genericRouteOrder: readonly string[];
  readonly skillRouteOrder: readonly SkillRoute[];
  /** Reads go through an API that the user has already authorised before a tool connection is tried. */
  readonly preferAuthorizedApiReads?: boolean;
}

export function validateRouting(value: unknown): RoutingPolicy {
  if (!isRecord(value)) throw new Error('Invalid route preferences.');
  const { preferAuthorizedApiReads } = value;
  if (preferAuthorizedApiReads !== undefined && typeof preferAuthorizedApiReads !== 'boolean') {
    throw new Error('Invalid authorized API read preference.');
  }
  return withoutAbsent({
    genericRouteOrder: routeOrder(value.genericRouteOrder, executionPolicy.genericRoutes),
    skillRouteOrder: routeOrder(value.skillRouteOrder, executionPolicy.skillRoutes),
    preferAuthorizedApiReads,
  });
}

function routeOrder<Route extends string>(value: unknown, installed: readonly Route[]): Route[] {
  const order = policyTexts(value, installed.length);
  if (order.length === 0 || hasRepeats(order) || !order.every((route) => isOneOf(route, installed))) {
    throw new Error('Invalid route preferences.');
  }
  return order;
}
