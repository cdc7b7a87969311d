import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import { type ApprovalHandlers, ApprovalModalAction } from './approval-action.tsx';
import { ApprovalDiscardButton } from './approval-discard-button.tsx';
import { approvalPreviewUnavailable, UNAVAILABLE_PROPOSAL_NOTE } from './approvals/approval-preview.ts';
import { DocumentEditsReview } from './document-edits-review.tsx';
import { CalendarInvitationEditor } from './invitations/calendar-invitation-editor.tsx';
import { IsolatedPreview } from './isolated-preview.tsx';
import './review.css';

const IMAGE_ALT = 'Generated image preview awaiting approval';

type Preview = NonNullable<MessageAction['approvalPreview']>;

export interface ConnectedActionReviewProps extends ApprovalHandlers {
  readonly preview: Preview;
  readonly approvalAction?: MessageAction | null;
  readonly onDiscard?: () => void;
  /** The content alone: the buttons stand elsewhere. */
  readonly inline?: boolean;
}

export interface ReviewFooterProps extends ApprovalHandlers {
  readonly approvalAction?: MessageAction | null;
  readonly onDiscard?: () => void;
  /** What is being done can no longer be discarded. */
  readonly isApproving?: boolean;
  readonly note?: string;
  /** What the approving button says, when the proposal has a better word for it. */
  readonly label?: string;
}

/** Shows a proposal whole before anything is sent, published or changed. */
export function ConnectedActionReview({ preview, inline, ...given }: ConnectedActionReviewProps) {
  const [isApproving, setApproving] = useState(false);
  const { onApprove } = given;
  const footer: ReviewFooterProps = {
    ...given,
    isApproving,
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
  if (approvalPreviewUnavailable(preview)) return <p role="status">{UNAVAILABLE_PROPOSAL_NOTE}</p>;
  if (preview.kind === 'wordpress_post') return postReview(preview, inline ? null : footer);
  if (preview.kind === 'calendar_invitation' && isRecord(preview.event)) {
    const { approvalAction, onDiscard, isApproving: _, ...handlers } = footer;
    const send = approvalAction && { ...approvalAction, label: 'Send' };
    return (
      <div className="action-review">
        <CalendarInvitationEditor
          event={preview.event}
          approvalAction={approvalAction}
          messageId={handlers.messageId}
          onApprove={handlers.onApprove}
          discard={onDiscard && <ApprovalDiscardButton onDiscard={onDiscard} disabled={isApproving} />}
          approval={send && <ApprovalModalAction action={send} {...handlers} />}
        />
      </div>
    );
  }
  if (preview.kind === 'text_file') return fileReview(preview, inline ? null : footer);
  if (preview.kind === 'generated_image') return imageReview(preview, footer);
  const messages = listOf(preview.messages);
  if (preview.kind === 'email_messages' && messages.length > 0) return emailReview(messages, footer);
  if (preview.requests) return requestReview(preview, footer);
  return <DocumentEditsReview preview={preview} inline={inline} footer={<ReviewFooter {...footer} />} />;
}

function ReviewFooter({
  approvalAction,
  onDiscard,
  isApproving,
  note,
  label,
  ...handlers
}: ReviewFooterProps) {
  const action = approvalAction && label ? { ...approvalAction, label } : approvalAction;
  return (
    <footer className="action-review-footer">
      {note && !isApproving && <small>{note}</small>}
      <ApprovalDiscardButton onDiscard={onDiscard} disabled={isApproving} />
      <ApprovalModalAction action={action} {...handlers} />
    </footer>
  );
}

function postReview(preview: Preview, footer: ReviewFooterProps | null) {
  const isPublic = preview.status === 'publish';
  return (
    <section className="action-review">
      <h3 aria-level={2}>{textOf(preview.title)}</h3>
      <p>
        {textOf(preview.destinationLabel)} · {textOf(preview.destination)}
      </p>
      <small>{isPublic ? 'Public post' : 'WordPress draft'}</small>
      <IsolatedPreview title="Full post preview" html={textOf(membersOf(preview.document).html)} />
      {footer && <ReviewFooter {...footer} label={isPublic ? 'Publish post' : 'Save draft'} />}
    </section>
  );
}

function fileReview(preview: Preview, footer: ReviewFooterProps | null) {
  return (
    <section className="action-review">
      <h3 aria-level={2}>{textOf(preview.name)}</h3>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls. */}
      <pre className="action-review-text" tabIndex={0}>
        {textOf(preview.text) || 'The file will be empty.'}
      </pre>
      {footer && <ReviewFooter {...footer} note="Nothing has been saved yet." />}
    </section>
  );
}

function imageReview(preview: Preview, { onDiscard: _, ...footer }: ReviewFooterProps) {
  return (
    <Folded title="Review generated image">
      <h3 aria-level={2}>{textOf(preview.documentTitle) || 'Google Doc'}</h3>
      <p>{textOf(preview.summary) || 'Review the generated image before insertion.'}</p>
      <img src={textOf(preview.dataUrl)} alt={IMAGE_ALT} />
      <ReviewFooter {...footer} />
    </Folded>
  );
}

function emailReview(messages: readonly unknown[], footer: ReviewFooterProps) {
  const count = messages.length === 1 ? '' : ` ${messages.length} emails`;
  return (
    <section className="action-review">
      <h3 aria-level={2}>{count ? `Review${count}` : 'Review email'}</h3>
      {messages.map((message, index) => {
        const { recipient, subject, body } = membersOf(message);
        return (
          <section key={index} className="email-review" aria-label={`Email ${index + 1}`}>
            <Pairs
              pairs={[
                ['To', recipient],
                ['Subject', subject],
              ]}
            />
            <p className="action-review-text">{textOf(body)}</p>
          </section>
        );
      })}
      <ReviewFooter {...footer} note="Nothing has been sent." label={`Approve and send${count}`} />
    </section>
  );
}

function requestReview(preview: Preview, footer: ReviewFooterProps) {
  const { title, html } = membersOf(preview.document);
  return (
    <section className="action-review">
      <h3 aria-level={2}>{preview.document ? 'Review document' : 'Review connected action'}</h3>
      <p>{textOf(preview.summary) || 'Review the proposed changes before approving.'}</p>
      <Pairs
        pairs={listOf(preview.fields)
          .map(membersOf)
          .map(({ label, value }) => [textOf(label), value])}
      />
      {Boolean(html) && (
        <details open>
          <summary>Document preview</summary>
          <IsolatedPreview title={textOf(title) || 'Document preview'} html={textOf(html)} />
        </details>
      )}
      <details>
        <summary>Technical details</summary>
        {listOf(preview.requests)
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
      <ReviewFooter {...footer} note="Nothing has changed yet." />
    </section>
  );
}

function Pairs({ pairs }: { readonly pairs: readonly (readonly [label: string, value: unknown])[] }) {
  if (pairs.length === 0) return null;
  return (
    <dl>
      {pairs.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{textOf(value)}</dd>
        </div>
      ))}
    </dl>
  );
}

function Folded({ title, children }: { readonly title: string; readonly children: ComponentChildren }) {
  return (
    <details className="action-review">
      <summary>{title}</summary>
      {children}
    </details>
  );
}
