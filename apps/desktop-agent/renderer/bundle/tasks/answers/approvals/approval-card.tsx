import { Ban, CircleHelp, ShieldQuestion, UserCheck } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useRef } from 'preact/hooks';
import {
  NOT_CONFIRMED,
  OWN_DEEDS,
  type ProposalDecision,
  type ProposalSubject,
} from '#shared/turns/proposal.ts';
import { formatClockTime } from '../../../../page/utilities/format-utils.ts';
import { CalendarInvitationCard } from '../invitations/calendar-invitation-card.tsx';
import { describe } from '../proposal-content.tsx';
import { useNewQuestion } from './use-new-question.ts';
import '../review.css';

export interface ApprovalCardProps {
  /** What kind of proposal it is, such as "Review email". Absent for content that says it itself. */
  readonly heading?: string;
  readonly subject?: ProposalSubject;
  /** The values, in full, and the answers. */
  readonly children: ComponentChildren;
  readonly isBusy: boolean;
}

/** The question whether a step may be done: what it does, where and to whom, its values, and the answers. */
export function ApprovalCard({ heading, subject, children, isBusy }: ApprovalCardProps) {
  const card = useRef<HTMLElement>(null);
  useNewQuestion(card);
  return (
    <section ref={card} className="action-review" aria-label="Action review" aria-busy={isBusy}>
      {heading && (
        <header className="approval-subject">
          <ShieldQuestion size={18} aria-hidden="true" />
          {subject && <small>{heading}</small>}
          <h3 aria-level={2}>{subject?.what ?? heading}</h3>
        </header>
      )}
      {heading && subject && <Reach {...subject} />}
      {children}
    </section>
  );
}

/** Tells where something goes and to whom. Everybody is named, however many they are. */
function Reach({ where, toWhom }: Pick<ProposalSubject, 'where' | 'toWhom'>) {
  const count = toWhom.length > 3 ? ` (${toWhom.length})` : '';
  if (!where && !count && toWhom.length === 0) return null;
  return (
    <dl className="approval-reach">
      {where && (
        <div>
          <dt>Where</dt>
          <dd>{where}</dd>
        </div>
      )}
      {toWhom.length > 0 && (
        <div>
          <dt>To{count}</dt>
          <dd>{toWhom.join(', ')}</dd>
        </div>
      )}
    </dl>
  );
}

/**
 * What is left of the card once it was answered: one line, which opens on what the card showed. A screen reader says it
 * when that has just happened.
 */
export function DecidedProposal({
  what,
  text,
  isApproved,
  at,
  shown,
  isNews = false,
}: ProposalDecision & { readonly isNews?: boolean }) {
  // It may well be done.
  const isDone = isApproved || Object.values(OWN_DEEDS).some(({ kept }) => kept === text);
  const Icon = text === NOT_CONFIRMED ? CircleHelp : isDone ? UserCheck : Ban;
  const time = at && formatClockTime(at);
  const [first, ...others] = shown?.toWhom ?? [];
  const line = (
    <span className="decided-proposal-line">
      <Icon size={16} aria-hidden="true" />
      <span>
        {[text, time].filter(Boolean).join(' ')}
        {what && ` · ${what}`}
        {first && ` · ${first}${others.length > 0 ? ` and ${others.length} more` : ''}`}
      </span>
    </span>
  );
  return (
    <div className="decided-proposal" role={isNews ? 'status' : undefined}>
      {shown ? (
        <details>
          <summary>{line}</summary>
          <div className="action-review">
            <ShownProposal {...shown} />
          </div>
        </details>
      ) : (
        line
      )}
    </div>
  );
}

function ShownProposal({ where, toWhom, approvalPreview }: NonNullable<ProposalDecision['shown']>) {
  if (approvalPreview.kind === 'calendar_invitation')
    return <CalendarInvitationCard event={approvalPreview.event} />;
  const { content, namesRecipients } = describe(approvalPreview, toWhom);
  return (
    <>
      <Reach where={where} toWhom={namesRecipients ? [] : toWhom} />
      {content}
    </>
  );
}
