import type { ComponentChildren } from 'preact';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { EmailMessage } from '#shared/integrations/contract.ts';
import type { ApprovalPreview, PreviewKind, ProposalSubject } from '#shared/turns/proposal.ts';
import { DocumentEdits } from './document-edits-review.tsx';
import { FileChanges } from './file-changes.tsx';
import { IsolatedPreview } from './isolated-preview.tsx';

const IMAGE_ALT = 'Generated image preview awaiting approval';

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

/** Kinds of proposals without a name. They are told by what they hold, or have a card of their own. */
type KnownByContent = 'calendar_invitation' | 'email_messages' | 'google_doc_edit';

export function describe(preview: ApprovalPreview, toWhom: readonly string[]): Proposal {
  const kinds: Readonly<Record<string, (preview: ApprovalPreview) => Proposal>> = {
    wordpress_post: post,
    text_file: file,
    generated_image: image,
    page_action: pageAction,
  } satisfies Record<Exclude<PreviewKind, KnownByContent>, (preview: ApprovalPreview) => Proposal>;
  const { kind = '' } = preview;
  const messages = listOf(preview.messages).map(membersOf);
  if (kind === 'email_messages' && messages.length > 0) return emails(messages);
  if (preview.requests) return requests(preview, toWhom);
  if (preview.edits) return { heading: 'Review proposed edit', content: <DocumentEdits preview={preview} /> };
  return (
    kinds[kind]?.(preview) ?? {
      heading: 'Review action',
      content: <Pairs pairs={pairsOf(preview.fields)} />,
    }
  );
}

function post(preview: ApprovalPreview): Proposal {
  const { title, status, document, destination, destinationLabel, mayBeThere, isAnother } = preview;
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
    ...(isAnother === true && { note: 'The earlier post stays on the blog beside it.' }),
  };
}

function file({ name, text, changes }: ApprovalPreview): Proposal {
  return {
    heading: typeof changes === 'string' ? 'Review changes' : 'Review file',
    subject: { what: textOf(name), where: '', toWhom: [] },
    content: <FileChanges text={textOf(text)} changes={changes} />,
    note: 'Nothing has been saved yet.',
  };
}

function image({ documentTitle, summary, dataUrl }: ApprovalPreview): Proposal {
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

/** The proposal to press something in a page, whose fields are sent along with that. */
function pageAction({ fields, mayGoAlong }: ApprovalPreview): Proposal {
  return {
    heading: 'Review page action',
    content: <Pairs pairs={pairsOf(fields)} />,
    note: mayGoAlong
      ? 'Nothing has been submitted. Decide before you save anything else on this page: it may send this along.'
      : 'Nothing has been submitted.',
  };
}

function emails(messages: readonly { readonly [Name in keyof EmailMessage]?: unknown }[]): Proposal {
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
        <p className="action-review-text" dir="auto">
          {textOf(body)}
        </p>
      </section>
    )),
    namesRecipients: true,
    note: 'Nothing has been sent.',
    label: `Approve and send${count}`,
  };
}

function requests(
  { document, summary, fields, isCut, requests: list }: ApprovalPreview,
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
          <dd dir="auto">{textOf(value)}</dd>
        </div>
      ))}
    </dl>
  );
}
