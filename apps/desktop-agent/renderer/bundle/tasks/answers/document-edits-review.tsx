import type { ComponentChildren } from 'preact';
import { useRef } from 'preact/hooks';
import type { DocumentEditType } from '#shared/ai/replies/forms.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ApprovalPreview, ShownEdit } from '#shared/turns/proposal.ts';
import { Button } from '../../core/controls/button.tsx';

const LONGEST_IN_PLACE = 2400;

interface Edit {
  readonly label: string;
  readonly current: string;
  /** What stands beside it, and stays. */
  readonly before: string;
  readonly after: string;
  readonly proposed: string;
}

const EDITS: Readonly<Record<string, string>> = {
  replace_text: 'Replace text',
  append_text: 'Add at the end',
  prepend_text: 'Add at the beginning',
  replace_document: 'Replace the whole document. Its formatting, pictures and comments are lost.',
} satisfies Record<DocumentEditType, string>;

const editsOf = ({ edits }: ApprovalPreview) => listOf(edits).map(membersOf).map(toEdit);
const lengthOf = (preview: ApprovalPreview) =>
  editsOf(preview).reduce((sum, { proposed }) => sum + proposed.length, 0);

/** Whether the new texts of all edits together are too long for the card. They get a dialog of their own. */
export const isLongEdit = (preview: ApprovalPreview): boolean => lengthOf(preview) > LONGEST_IN_PLACE;

/** Changes to a document, each beside what it replaces. */
export function DocumentEdits({ preview }: { readonly preview: ApprovalPreview }) {
  return (
    <>
      <p>{summaryOf(preview)}</p>
      {editsOf(preview).map(editSection)}
    </>
  );
}

/** Tells how much there is to read, and opens it in a dialog. `footer`: the buttons that decide, which stand only there. */
export function LongDocumentEdits({
  preview,
  footer,
}: {
  readonly preview: ApprovalPreview;
  readonly footer: ComponentChildren;
}) {
  return (
    <>
      <p>{summaryOf(preview)}</p>
      <small>{lengthOf(preview).toLocaleString()} characters proposed · The document is unchanged</small>
      <FullReview
        title={textOf(preview.documentTitle) || 'Google Doc'}
        content={<DocumentEdits preview={preview} />}
        footer={footer}
      />
    </>
  );
}

const summaryOf = ({ summary }: ApprovalPreview) =>
  textOf(summary) || 'Review the proposed document changes.';

function FullReview({
  title,
  content,
  footer,
}: { title: string } & Record<'content' | 'footer', ComponentChildren>) {
  const dialog = useRef<HTMLDialogElement>(null);
  const close = () => dialog.current?.close();
  return (
    <>
      <Button type="button" onClick={() => dialog.current?.showModal()}>
        Open full review
      </Button>
      <dialog
        ref={dialog}
        className="full-review"
        aria-label={title}
        onMouseDown={(event) => event.target === event.currentTarget && close()}
      >
        <header>
          <small>Review before changing the document</small>
          <h3 aria-level={2}>{title}</h3>
          <button type="button" className="ui-icon-button" aria-label="Close full review" onClick={close}>
            ×
          </button>
        </header>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls. */}
        <section className="full-review-content" aria-label="Proposed changes" tabIndex={0}>
          {content}
        </section>
        <div className="full-review-footer">
          <Button type="button" onClick={close}>
            Close review
          </Button>
          {footer}
        </div>
      </dialog>
    </>
  );
}

function kindOf({ edit_type, replace_all }: ShownEdit): string | undefined {
  return edit_type === 'replace_text' && replace_all === true
    ? 'Replace everywhere'
    : EDITS[textOf(edit_type)];
}

function toEdit(edit: ShownEdit): Edit {
  const current = textOf(edit.find_text);
  const written = textOf(edit.replacement_text ?? edit.replacementText);
  const isDeletion = current !== '' && written === '';
  return {
    label: textOf(edit.description) || kindOf(edit) || 'Edit',
    current,
    before: textOf(edit.before),
    after: textOf(edit.after),
    proposed: isDeletion ? 'Nothing. This text is deleted.' : written.trim(),
  };
}

function editSection({ label, current, before, after, proposed }: Edit, index: number) {
  return (
    <section key={index} className="document-edit">
      <h4 aria-level={3}>{label}</h4>
      {current && (
        <>
          <small>Current</small>
          <p className="document-edit-place" dir="auto">
            {before}
            <del>{current}</del>
            {after}
          </p>
        </>
      )}
      <small>Proposed</small>
      <ins>{proposed || 'No proposed text preview was provided.'}</ins>
    </section>
  );
}
