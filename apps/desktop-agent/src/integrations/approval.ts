import type { PermissionRequest, TaskExecution } from '#shared/turns/execution.ts';
import type { ShownField } from '#shared/turns/proposal.ts';
import { actionDefinition } from '../planner/action-catalog.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';
import { shortDigest } from '../turns/permissions/permission-key.ts';
import type { Permissions } from '../turns/permissions/permissions.ts';

/** A change in one of the user's apps, as they are asked about it. */
export interface Change {
  readonly domain: string;
  readonly label: string;
  /** What else is sent. It stands on the card as it is: a message is Markdown, which leaves out some of what it reads. */
  readonly fields?: readonly ShownField[];
  /** Who gets it or loses it. */
  readonly toWhom?: readonly string[];
}

/** Whether an approved step has done nothing yet, and could do exactly the same after a sign-in or in a moment. */
export function canStillRun({ ok, retryable, needsLogin, outcomeUnknown }: TaskExecution): boolean {
  return !ok && !outcomeUnknown && (retryable === true || needsLogin === true);
}

/** Why the change may not be made yet. Null once the user has allowed exactly this one. */
export async function withheldChange(
  permissions: Pick<Permissions, 'hasPermissionGrant'>,
  { action, parameters }: ActionRequest,
  { domain, label, fields = [], toWhom = [] }: Change,
): Promise<TaskExecution | null> {
  if (parameters.enforcedRisk === 'read_only') {
    const message = 'This request only permits reading. No changes were made.';
    return { ok: false, action, reason: 'read_only_request', message };
  }
  const permission: PermissionRequest = {
    action,
    risk: actionDefinition(action)?.effect === 'state_change' ? 'state_change' : 'sensitive_state_change',
    domain,
    scope: shortDigest(JSON.stringify([label, fields])),
    label,
  };
  if (parameters.approvedStateChange === true || (await permissions.hasPermissionGrant(permission)))
    return null;
  return {
    ok: false,
    action,
    reason: 'permission_required',
    permission,
    subject: { what: label, where: domain, toWhom },
    ...(fields.length > 0 && { approvalPreview: { fields } }),
    message: `Review and approve: ${label}.`,
  };
}
