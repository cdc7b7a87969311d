import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { approvalPreviewUnavailable } from './approval-preview.ts';

export function resultNeedsApproval({ execution }: TaskResult): boolean {
  return (
    isOneOf(execution?.reason, ['permission_required', 'approval']) ||
    membersOf(execution?.run).status === 'needs_approval'
  );
}

/** The token that approves the step; none while what it would do cannot be shown. */
export function resultApprovalToken({ execution }: TaskResult): string {
  if (execution?.reason !== 'permission_required') return '';
  const isUnavailable = approvalPreviewUnavailable(execution.approvalPreview);
  return isUnavailable ? '' : textOf(membersOf(execution.permission).approvalToken);
}
