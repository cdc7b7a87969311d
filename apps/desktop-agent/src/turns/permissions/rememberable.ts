import { approvalOf } from '#shared/turns/action-definitions.ts';
import type { PermissionRequest } from '#shared/turns/execution.ts';

/** Whether the user may approve it for good. What can't be taken back they are asked every time. */
export function permissionCanBeRemembered({
  action = '',
  risk,
}: {
  readonly action?: string;
  readonly risk?: PermissionRequest['risk'];
}): boolean {
  if (risk === 'financial' || risk === 'sensitive_state_change') return false;
  const approval = approvalOf(action);
  return approval !== 'always' && !(approval === 'each_change' && risk === 'state_change');
}
