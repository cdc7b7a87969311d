import { useRef, useState } from 'preact/hooks';
import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import { MAY_HAVE_RUN, NOT_UNDERSTOOD } from '#shared/turns/proposal.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import {
  approvalPreviewUnavailable,
  subjectOf,
  UNAVAILABLE_PROPOSAL_NOTE,
} from '../../../page/results/approval-preview.ts';
import { type ApprovalHandlers, ApprovalModalAction } from './approval-action.tsx';
import { ApprovalDiscardButton } from './approval-discard-button.tsx';
import { ApprovalCard, DecidedProposal } from './approvals/approval-card.tsx';
import { decisionOn, proposals, useProposal } from './approvals/proposals.ts';
import { isLongEdit, LongDocumentEdits } from './document-edits-review.tsx';
import { CalendarInvitationEditor } from './invitations/calendar-invitation-editor.tsx';
import { describe } from './proposal-content.tsx';

const NOT_DELIVERED = 'Your answer didn’t arrive. Try again.';

export interface ConnectedActionReviewProps extends ApprovalHandlers {
  /** What approves the proposal, which it holds. */
  readonly approvalAction: MessageAction;
}

function noteOn(permission: MessageAction['permission']): string | undefined {
  if (permission?.mayHaveRun) return MAY_HAVE_RUN;
  const remark = textOf(permission?.textRemark);
  if (remark) return remark.replaceAll('*', '').replace(/\s+/g, ' ');
  return permission?.hasEarlierSteps ? 'This action has not run yet.' : undefined;
}

/** Asks whether a step may be done, and shows it whole before anything is sent, published or changed. */
export function ConnectedActionReview({ approvalAction, ...given }: ConnectedActionReviewProps) {
  const { approvalPreview: preview = {}, permission } = approvalAction;
  const token = textOf(permission?.approvalToken);
  const standing = useProposal(token);
  const [isApproving, setApproving] = useState(false);
  const [refusal, setRefusal] = useState<'sent' | 'lost'>();
  const wasAsked = useRef(false);
  const isUnchanged = useRef(false);
  const { onApprove } = given;

  const subject = subjectOf(permission);
  const decision = decisionOn(standing, subject, approvalAction.approvalPreview);
  // Whoever has approved it here sees on the button how far it is, until nothing can be changed in it any more.
  if (decision && (!isApproving || standing?.isDone))
    return <DecidedProposal {...decision} isNews={wasAsked.current} />;
  wasAsked.current = true;
  // What has become of an approval that has not begun to run.
  const news = standing?.state === 'waits' ? standing.note : null;
  // Whoever has asked for a change must not take the old card for the changed one.
  // A pressed button keeps its label: with another one it would be a new button, which nobody has pressed.
  if (!isApproving) isUnchanged.current = news === NOT_UNDERSTOOD;
  const button = (label = approvalAction.label || 'Approve') => ({
    ...approvalAction,
    label: isUnchanged.current ? `${label} unchanged` : label,
  });
  if (approvalPreviewUnavailable(preview)) return <p role="status">{UNAVAILABLE_PROPOSAL_NOTE}</p>;

  const handlers: ApprovalHandlers = {
    ...given,
    ...(onApprove && {
      async onApprove(control) {
        setApproving(true);
        try {
          return await onApprove(control);
        } finally {
          setApproving(false);
        }
      },
    }),
  };
  async function discard(): Promise<void> {
    setRefusal('sent');
    setRefusal((await proposals.refuse(token)) ? undefined : 'lost');
  }
  const discardButton = token && (
    <ApprovalDiscardButton onDiscard={discard} disabled={(isApproving && !news) || refusal === 'sent'} />
  );

  const isInvitation = preview.kind === 'calendar_invitation' && isRecord(preview.event);
  if (isInvitation) {
    return (
      <ApprovalCard isBusy={isApproving}>
        <CalendarInvitationEditor
          event={membersOf(preview.event)}
          approvalAction={approvalAction}
          messageId={given.messageId}
          // What is changed now would not be in what was approved.
          onApprove={isApproving ? undefined : onApprove}
          discard={discardButton}
          approval={<ApprovalModalAction action={button('Send')} {...handlers} />}
        />
        {refusal === 'lost' && <p role="alert">{NOT_DELIVERED}</p>}
        {refusal !== 'lost' && news && <small role="status">{news}</small>}
      </ApprovalCard>
    );
  }

  const proposal = describe(preview, subject?.toWhom ?? []);
  const { heading, content, label, note = 'Nothing has changed yet.', namesRecipients } = proposal;
  const footer = (
    <footer className="action-review-footer">
      {refusal === 'lost' && <small role="alert">{NOT_DELIVERED}</small>}
      {news && refusal !== 'lost' && <small role="status">{news}</small>}
      {!news && !isApproving && refusal !== 'lost' && <small>{noteOn(permission) ?? note}</small>}
      {discardButton}
      <ApprovalModalAction action={button(label)} {...handlers} />
    </footer>
  );
  const isLong = preview.edits !== undefined && isLongEdit(preview);
  return (
    <ApprovalCard
      heading={heading}
      subject={subject && namesRecipients ? { ...subject, toWhom: [] } : (subject ?? proposal.subject)}
      isBusy={isApproving}
    >
      {isLong ? <LongDocumentEdits preview={preview} footer={footer} /> : content}
      {!isLong && footer}
    </ApprovalCard>
  );
}
