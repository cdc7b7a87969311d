import type { ComponentChildren } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import { type ApprovalHandlers, ApprovalModalAction } from './approval-action.tsx';
import { ApprovalDiscardButton } from './approval-discard-button.tsx';
import { ApprovalCard, DecidedProposal } from './approvals/approval-card.tsx';
import { approvalPreviewUnavailable, UNAVAILABLE_PROPOSAL_NOTE } from './approvals/approval-preview.ts';
import { decisionOn, proposals, subjectOf, useProposal } from './approvals/proposals.ts';
import { DocumentEdits, isLongEdit, LongDocumentEdits } from './document-edits-review.tsx';
import { FileChanges } from './file-changes.tsx';
import { CalendarInvitationEditor } from './invitations/calendar-invitation-editor.tsx';
import { IsolatedPreview } from './isolated-preview.tsx';

const IMAGE_ALT = 'Generated image preview awaiting approval';
const NOT_DELIVERED = 'Your answer didn’t arrive. Try again.';

type Preview = NonNullable<MessageAction['approvalPreview']>;

/** What a card shows of a proposal. */
interface Proposal {
  /** What kind of proposal it is. */
  readonly heading: string;
  readonly content?: ComponentChildren;
  /** What has not happened yet, where there is a better word for it. */
  readonly note?: string;
  /** What the approving button says, when the proposal has a better word for it. */
  readonly label?: string;
  /** For results that were saved without one. */
  readonly subject?: ProposalSubject;
  /** Everybody who gets it stands in the content. */
  readonly namesRecipients?: boolean;
}

export interface ConnectedActionReviewProps extends ApprovalHandlers {
  /** What approves the proposal, which it holds. */
  readonly approvalAction: MessageAction;
}

/** Asks whether a step may be done, and shows it whole before anything is sent, published or changed. */
export function ConnectedActionReview({ approvalAction, ...given }: ConnectedActionReviewProps) {
  const { approvalPreview: preview = {}, permission } = approvalAction;
  const token = textOf(permission?.approvalToken);
  const standing = useProposal(token);
  const [isApproving, setApproving] = useState(false);
  const [refusal, setRefusal] = useState<'sent' | 'lost'>();
  const wasAsked = useRef(false);
  const { onApprove } = given;

  const subject = subjectOf(permission);
  const decision = decisionOn(standing, subject);
  // Whoever has approved it here sees on the button how far it is.
  if (decision && !isApproving) return <DecidedProposal {...decision} isNews={wasAsked.current} />;
  wasAsked.current = true;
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
    <ApprovalDiscardButton onDiscard={discard} disabled={isApproving || refusal === 'sent'} />
  );

  const isInvitation = preview.kind === 'calendar_invitation' && isRecord(preview.event);
  if (isInvitation) {
    return (
      <ApprovalCard isBusy={isApproving}>
        <CalendarInvitationEditor
          event={membersOf(preview.event)}
          approvalAction={approvalAction}
          messageId={given.messageId}
          onApprove={onApprove}
          discard={discardButton}
          approval={<ApprovalModalAction action={{ ...approvalAction, label: 'Send' }} {...handlers} />}
        />
        {refusal === 'lost' && <p role="alert">{NOT_DELIVERED}</p>}
      </ApprovalCard>
    );
  }

  const proposal = describe(preview, subject?.toWhom ?? []);
  const { heading, content, label, note = 'Nothing has changed yet.', namesRecipients } = proposal;
  const footer = (
    <footer className="action-review-footer">
      {refusal === 'lost' && <small role="alert">{NOT_DELIVERED}</small>}
      {!isApproving && refusal !== 'lost' && (
        <small>{permission?.hasEarlierSteps ? 'This action has not run yet.' : note}</small>
      )}
      {discardButton}
      <ApprovalModalAction action={label ? { ...approvalAction, label } : approvalAction} {...handlers} />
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

function describe(preview: Preview, toWhom: readonly string[]): Proposal {
  const kinds: Readonly<Record<string, (preview: Preview) => Proposal>> = {
    wordpress_post: post,
    text_file: file,
    generated_image: image,
    page_action: pageAction,
  };
  const { kind = '' } = preview;
  const messages = listOf(preview.messages).map(membersOf);
  if (kind === 'email_messages' && messages.length > 0) return emails(messages);
  if (preview.requests) return requests(preview, toWhom);
  if (preview.edits) return { heading: 'Review proposed edit', content: <DocumentEdits preview={preview} /> };
  return kinds[kind]?.(preview) ?? { heading: 'Review action' };
}

function post(preview: Preview): Proposal {
  const { title, status, document, destination, destinationLabel, mayBeThere } = preview;
  const isPublic = status === 'publish';
  return {
    heading: isPublic ? 'Public post' : 'WordPress draft',
    subject: {
      what: textOf(title),
      where: [destinationLabel, destination].map(textOf).filter(Boolean).join(' · '),
      toWhom: [],
    },
    content: <IsolatedPreview title="Full post preview" html={textOf(membersOf(document).html)} />,
    label: isPublic ? 'Publish post' : 'Save draft',
    // The answer to an earlier try was lost.
    ...(mayBeThere === true && { note: 'It may already be on the blog.' }),
  };
}

function file({ name, text, changes }: Preview): Proposal {
  return {
    heading: typeof changes === 'string' ? 'Review changes' : 'Review file',
    subject: { what: textOf(name), where: '', toWhom: [] },
    content: <FileChanges text={textOf(text)} changes={changes} />,
    note: 'Nothing has been saved yet.',
  };
}

function image({ documentTitle, summary, dataUrl }: Preview): Proposal {
  return {
    heading: 'Review generated image',
    subject: { what: textOf(documentTitle) || 'Google Doc', where: '', toWhom: [] },
    content: (
      <>
        <p>{textOf(summary) || 'Review the generated image before insertion.'}</p>
        <img src={textOf(dataUrl)} alt={IMAGE_ALT} />
      </>
    ),
  };
}

/** A page's fields are sent along with what is pressed. */
function pageAction({ fields }: Preview): Proposal {
  return {
    heading: 'Review page action',
    content: <Pairs pairs={pairsOf(fields)} />,
    note: 'Nothing has been submitted.',
  };
}

function emails(messages: readonly Record<string, unknown>[]): Proposal {
  const count = messages.length === 1 ? '' : ` ${messages.length} emails`;
  return {
    heading: count ? `Review${count}` : 'Review email',
    content: messages.map(({ recipient, subject, body }, index) => (
      <section key={index} className="email-review" aria-label={`Email ${index + 1}`}>
        <Pairs
          pairs={[
            ['To', recipient],
            ['Subject', subject],
          ]}
        />
        <p className="action-review-text">{textOf(body)}</p>
      </section>
    )),
    namesRecipients: true,
    note: 'Nothing has been sent.',
    label: `Approve and send${count}`,
  };
}

function requests(
  { document, summary, fields, isCut, requests: list }: Preview,
  toWhom: readonly string[],
): Proposal {
  const { title, html } = membersOf(document);
  return {
    heading: document ? 'Review document' : 'Review connected action',
    content: (
      <>
        <p className="approval-summary">
          {textOf(summary) || 'Review the proposed changes before approving.'}
        </p>
        <Pairs pairs={pairsOf(fields).filter((pair) => !standsAbove(pair, toWhom))} />
        {Boolean(html) && (
          <details open>
            <summary>Document preview</summary>
            <IsolatedPreview title={textOf(title) || 'Document preview'} html={textOf(html)} />
          </details>
        )}
        {/* What is too long to stand above is here to its end. */}
        <details open={isCut === true}>
          <summary>Technical details</summary>
          {listOf(list)
            .map(membersOf)
            .map(({ method, path, body }, index) => (
              <div key={index}>
                <code>
                  {textOf(method) || 'ACTION'} {textOf(path) || 'Provider action'}
                </code>
                {body !== undefined && body !== null && <pre>{JSON.stringify(body, null, 2)}</pre>}
              </div>
            ))}
        </details>
      </>
    ),
  };
}

/** Whether a field says no more than the card's "To". An address in any other field has a role that must be seen. */
const standsAbove = ([label, value]: Pair, people: readonly string[]) =>
  /^(?:to|recipients?)$/i.test(label) &&
  textOf(value)
    .split(', ')
    .every((one) => people.includes(one) || /^and \d+ more$/.test(one));

type Pair = readonly [label: string, value: unknown];

const pairsOf = (fields: unknown): Pair[] =>
  listOf(fields)
    .map(membersOf)
    .map(({ label, value }) => [textOf(label), value]);

function Pairs({ pairs }: { readonly pairs: readonly Pair[] }) {
  if (pairs.length === 0) return null;
  return (
    <dl>
      {pairs.map(([label, value], index) => (
        <div key={index}>
          <dt>{label}</dt>
          <dd>{textOf(value)}</dd>
        </div>
      ))}
    </dl>
  );
}
