import { membersOf } from '#shared/checks.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { ConnectedActionReview } from '../../tasks/contract.ts';

/** The card of the step to which a "yes" would be said. */
export function spokenProposal({ execution }: TaskResult, onApprove: () => unknown) {
  const permission = membersOf<unknown>(execution?.permission);
  return (
    <ConnectedActionReview
      key={String(permission.approvalToken)}
      approvalAction={{ action: 'grant_permission', permission, approvalPreview: execution?.approvalPreview }}
      onApprove={onApprove}
    />
  );
}
