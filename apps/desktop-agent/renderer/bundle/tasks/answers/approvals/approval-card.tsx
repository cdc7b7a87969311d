import { Ban, Check, ShieldQuestion } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useRef } from 'preact/hooks';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import type { ProposalDecision } from '../../../../contracts/tasks/conversation/conversation.ts';
import { formatClockTime } from '../../../../page/utilities/format-utils.ts';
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

/** Everybody is named, however many they are. */
function Reach({ where, toWhom }: ProposalSubject) {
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

/** What is left of the card once it was answered. A screen reader says it when that has just happened. */
export function DecidedProposal({
  what,
  text,
  isApproved,
  at,
  isNews = false,
}: ProposalDecision & { readonly isNews?: boolean }) {
  const Icon = isApproved ? Check : Ban;
  const time = at && formatClockTime(at);
  return (
    <p className="decided-proposal" role={isNews ? 'status' : undefined}>
      <Icon size={16} aria-hidden="true" />
      <span>
        {[text, time].filter(Boolean).join(' ')}
        {what && ` · ${what}`}
      </span>
    </p>
  );
}
