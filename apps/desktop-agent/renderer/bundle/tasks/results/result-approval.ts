import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { TaskResult } from '../../../contracts/features/task-turn.ts';

export function resultNeedsApproval({ execution }: TaskResult): boolean {
  return (
    isOneOf(execution?.reason, ['permission_required', 'approval']) ||
    membersOf(execution?.run).status === 'needs_approval'
  );
}

/** The token that approves the step; none while what it would do cannot be shown. */
export function resultApprovalToken({ execution }: TaskResult): string {
  if (execution?.reason !== 'permission_required') return '';
  const isHidden = isApprovalPreviewHidden(execution.approvalPreview);
  return isHidden ? '' : textOf(membersOf(execution.permission).approvalToken);
}

/** Whether nobody can see what a step would do. */
export function isApprovalPreviewHidden(preview: unknown): boolean {
  const { unavailable, kind, dataUrl } = membersOf(preview);
  return Boolean(unavailable) || (kind === 'generated_image' && !dataUrl);
}
