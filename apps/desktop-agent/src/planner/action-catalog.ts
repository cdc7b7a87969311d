import {
  ACTION_DEFINITIONS,
  type ActionDefinition,
  type ActionId,
  isActionId,
} from '#shared/turns/action-definitions.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';

/** Ids that older tasks and plans still carry. */
const ALIASES = new Map<ActionName, ActionId>([['extract_stripe_balance', 'get_stripe_balance']]);

export function canonicalActionId(action: unknown): ActionName {
  const id = actionFrom(action);
  return ALIASES.get(id) ?? id;
}

/** The id of an action; null for what the agent cannot do. */
export function knownActionId(action: unknown): ActionId | null {
  const id = canonicalActionId(action);
  return isActionId(id) ? id : null;
}

/** The definition of an action; null for what the agent cannot do. */
export function actionDefinition(action: unknown): ActionDefinition | null {
  return ACTION_DEFINITIONS.get(canonicalActionId(action)) ?? null;
}

export function controlsCurrentPlayer(action: unknown): boolean {
  return actionDefinition(action)?.controlsCurrentPlayer === true;
}

/** Whether a browser plan of the hosted service may be carried out that names this action. */
export function shouldExecuteBackendPlan(action: unknown): boolean {
  const definition = actionDefinition(action);
  return !definition || definition.acceptsBackendPlan === true;
}
