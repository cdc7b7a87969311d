import { useEffect, useRef, useState } from 'preact/hooks';
import { isRecord, textOf } from '#shared/checks.ts';
import type { ApprovalEntry } from '../../../../contracts/tasks/answers/chat-action-approval.ts';
import { Button } from '../../../core/controls/button.tsx';
import { classNames } from '../../../core/controls/class-names.ts';
import { feature } from '../../../core/registry.ts';
import { ConnectedActionReview } from '../connected-action-review.tsx';
import { CalendarInvitationEditor } from '../invitations/calendar-invitation-editor.tsx';
import { useExecutionProgress } from '../progress/use-execution-progress.ts';
import { approvalPreviewUnavailable, UNAVAILABLE_PROPOSAL_NOTE } from './approval-preview.ts';

type Phase = 'idle' | 'executing' | 'verifying';

/** The review of a step that waits in a chat beside a page. */
export function ActionReview({ owner }: { readonly owner: ApprovalEntry }) {
  const approvals = feature('pageChatApproval');
  const { approvalPreview: preview, permission } = owner.task.result?.execution ?? {};
  const invitation =
    preview?.kind === 'calendar_invitation' && isRecord(preview.event) ? preview.event : null;
  const [isExpanded, setExpanded] = useState(invitation !== null);
  const [isEditing, setEditing] = useState(false);
  const [phase, setPhase] = useState<Phase>('idle');
  const card = useRef<HTMLElement>(null);
  const isBusy = phase !== 'idle';

  const turn = { taskId: owner.task.id, turnId: textOf(owner.task.lastTurnId), viewId: owner.viewId };
  useExecutionProgress(isBusy ? turn : undefined, ({ phase: told }, surfaceId) => {
    if (surfaceId !== 'approval' || (told !== 'executing' && told !== 'verifying')) return;
    setPhase((shown) => (shown === 'idle' ? shown : told));
  });
  useEffect(() => {
    if (!isExpanded || invitation) return;
    card.current?.querySelector<HTMLElement>('.page-action-review-approve')?.focus({ preventScroll: true });
    card.current?.scrollIntoView?.({ block: 'nearest' });
  }, [isExpanded]);

  const run = (work: (entry: ApprovalEntry) => Promise<unknown>) => async () => {
    setPhase('executing');
    await work(owner).finally(() => setPhase('idle'));
  };
  const minor = (label: string, onClick: () => void) => (
    <Button type="button" size={invitation ? 'compact' : undefined} disabled={isBusy} onClick={onClick}>
      {label}
    </Button>
  );
  const main = (label: string, onClick: () => void, className?: string) => (
    // The second half of a double click that opens the review approves nothing.
    <Button
      type="button"
      variant="primary"
      className={className}
      disabled={isBusy}
      onClick={(event) => event.detail < 2 && onClick()}
    >
      {label}
    </Button>
  );

  function content() {
    if (approvalPreviewUnavailable(preview)) {
      return (
        <>
          <p role="status">{UNAVAILABLE_PROPOSAL_NOTE}</p>
          {main(isBusy ? 'Preparing…' : 'Request fresh review', run(approvals.requestFreshApprovalReview))}
        </>
      );
    }
    if (!isExpanded) return main('Review action', () => setExpanded(true));
    const { label, status } = wording(phase, preview?.kind, preview?.status === 'publish');
    const notNow = minor('Not now', () => setExpanded(false));
    return (
      <>
        {preview && (
          <section
            // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard.
            tabIndex={0}
            aria-label="Proposed changes"
            className={classNames('page-action-review-preview', isEditing && 'is-editing')}
          >
            {invitation ? (
              <CalendarInvitationEditor
                event={invitation}
                approvalAction={{ permission: { ...permission } }}
                showEditControl={false}
                editing={isEditing}
                onEditingChange={setEditing}
                onRevise={(values) => approvals.requestCalendarInvitationRevision(owner, values)}
              />
            ) : (
              <ConnectedActionReview preview={preview} inline />
            )}
          </section>
        )}
        {!invitation && <p role="status">{status}</p>}
        {!isEditing && (
          <footer className="action-review-footer">
            {invitation && minor('Edit', () => setEditing(true))}
            {invitation && notNow}
            {main(label, run(approvals.approvePendingAction), 'page-action-review-approve')}
            {!invitation && notNow}
          </footer>
        )}
      </>
    );
  }

  return (
    <section
      ref={card}
      aria-label="Action review"
      aria-busy={isBusy}
      className={classNames('page-action-review', invitation && 'is-calendar-review')}
    >
      {content()}
    </section>
  );
}

function wording(phase: Phase, kind: string | undefined, isPublic: boolean) {
  const isInvitation = kind === 'calendar_invitation';
  if (phase === 'executing') {
    return { label: isInvitation ? 'Sending…' : 'Applying…', status: 'Applying the approved action…' };
  }
  if (phase === 'verifying') {
    return {
      label: isInvitation ? 'Checking…' : 'Verifying…',
      status: 'Checking the result before confirming completion.',
    };
  }
  if (kind === 'wordpress_post') {
    return {
      label: isPublic ? 'Publish post' : 'Save draft',
      status: 'Approve this post for the WordPress blog shown above?',
    };
  }
  return { label: isInvitation ? 'Send' : 'Approve', status: 'Approve this action on the current page?' };
}
