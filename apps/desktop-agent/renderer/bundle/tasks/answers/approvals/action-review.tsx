import { useRef, useState } from 'preact/hooks';
import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ApprovalEntry } from '../../../../contracts/tasks/answers/chat-action-approval.ts';
import type { ActionButton } from '../../../../contracts/tasks/conversation/conversation.ts';
import {
  approvalPreviewUnavailable,
  UNAVAILABLE_PROPOSAL_NOTE,
} from '../../../../page/results/approval-preview.ts';
import { Button } from '../../../core/controls/button.tsx';
import { feature } from '../../../core/registry.ts';
import { ConnectedActionReview } from '../connected-action-review.tsx';
import { useExecutionProgress } from '../progress/use-execution-progress.ts';

/** How far an approved step is, on the button that approved it. */
const WORDS = {
  invitation: { executing: 'Sending…', verifying: 'Checking…' },
  other: { executing: 'Applying…', verifying: 'Verifying…' },
} as const;

/** The review of a step that waits in a chat beside a page. */
export function ActionReview({ owner }: { readonly owner: ApprovalEntry }) {
  const approvals = feature('pageChatApproval');
  const { approvalPreview, permission } = owner.task.result?.execution ?? {};
  const [isBusy, setBusy] = useState(false);
  const button = useRef<ActionButton>(undefined);
  const words = WORDS[approvalPreview?.kind === 'calendar_invitation' ? 'invitation' : 'other'];

  const turn = { taskId: owner.task.id, turnId: textOf(owner.task.lastTurnId), viewId: owner.viewId };
  useExecutionProgress(isBusy ? turn : undefined, ({ phase }, surfaceId) => {
    if (surfaceId !== 'approval' || !button.current) return;
    if (phase === 'executing' || phase === 'verifying') button.current.textContent = words[phase];
  });

  async function approve(control: ActionButton): Promise<void> {
    const label = control.textContent;
    button.current = control;
    control.disabled = true;
    control.textContent = words.executing;
    setBusy(true);
    await approvals.approvePendingAction(owner).finally(() => {
      setBusy(false);
      control.disabled = false;
      control.textContent = label;
    });
  }

  /** Changes an invitation by its editor, which hands its changes to the same handler. */
  async function revise(control: ActionButton): Promise<boolean> {
    const values = membersOf(parseJson(control.dataset.calendarRevision ?? ''));
    const { ok, error } = await approvals.requestCalendarInvitationRevision(owner, values);
    control.reviewError = error;
    return ok;
  }

  if (approvalPreviewUnavailable(approvalPreview)) {
    const ask = async () => {
      setBusy(true);
      await approvals.requestFreshApprovalReview(owner).finally(() => setBusy(false));
    };
    return (
      <section aria-label="Action review" aria-busy={isBusy} className="page-action-review">
        <p role="status">{UNAVAILABLE_PROPOSAL_NOTE}</p>
        <Button type="button" variant="primary" disabled={isBusy} onClick={ask}>
          {isBusy ? 'Preparing…' : 'Request fresh review'}
        </Button>
      </section>
    );
  }
  return (
    <ConnectedActionReview
      approvalAction={{
        action: 'grant_permission',
        command: owner.task.command,
        permission: isRecord(permission) ? { ...permission } : undefined,
        approvalPreview,
      }}
      onApprove={(control) => (control.dataset.reviewOperation ? revise(control) : approve(control))}
    />
  );
}
