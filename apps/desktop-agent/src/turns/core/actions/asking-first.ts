/*
 * Wraps an executor so that an action which changes something stops with a permission request
 * until a grant for it exists. Each request goes through permissionForAction, which gives null for
 * an action that the catalog does not know or whose effect is no state change, and such a request
 * runs at once. For the others hasPermissionGrant decides between running it and returning the
 * question.
 */
import { isOneOf, type JsonRecord, textOf } from '#shared/checks.ts';
import type { PermissionRequest } from '#shared/turns/execution.ts';
import { externalOperationKey } from '../../../execution/operation-key.ts';
import { actionDefinition } from '../../../planner/action-catalog.ts';
import type { Permissions } from '../../permissions/permissions.ts';
import { getDomainFromUrl } from '../../permissions/plan-scope.ts';
import type { ExecuteAction } from './action-executor.ts';

/**
 * For executors that have no preview of their own: runs an action that changes something only once the user has
 * allowed exactly this action with exactly these inputs.
 */
export function askingFirst(
  { hasPermissionGrant }: Pick<Permissions, 'hasPermissionGrant'>,
  execute: ExecuteAction,
): ExecuteAction {
  return async (request) => {
    const { action, parameters } = request;
    const permission = permissionForAction(action, parameters);
    if (!permission || (await hasPermissionGrant(permission))) return execute(request);
    return {
      ok: false,
      action,
      reason: 'permission_required',
      needsUserInput: true,
      message: `Review this before I go on: ${permission.label}.`,
      permission,
    };
  };
}

function permissionForAction(action: string, parameters: JsonRecord): PermissionRequest | null {
  const definition = actionDefinition(action);
  const risk = definition?.effect;
  if (!definition || !isOneOf(risk, ['state_change', 'sensitive_state_change'] as const)) return null;
  // The command texts, the task id and the goal stay out of the scope, so a difference in them
  // alone does not need a new permission.
  const { originalCommand, approvalCommand, aiTaskId, goal, ...inputs } = parameters;
  return {
    action,
    risk,
    domain: getDomainFromUrl(textOf(parameters.url_or_query)),
    scope: externalOperationKey(inputs).slice(0, 24),
    label: definition.title,
  };
}
