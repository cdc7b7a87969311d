import { FileText } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { textOf } from '#shared/checks.ts';
import type { InlineApproval } from '../../../../contracts/tasks/conversation/task-inline-approval.ts';
import { ActionButtons } from '../../../core/controls/action-buttons.tsx';
import { Button } from '../../../core/controls/button.tsx';
import { classNames } from '../../../core/controls/class-names.ts';
import { useReturnedFocus } from '../../../core/keep-focus.ts';
import { useNewQuestion } from '../../answers/approvals/use-new-question.ts';
import { approvalDrafts, changedValues } from './approval-drafts.ts';
import { ApprovalFieldEditor } from './approval-field-editor.tsx';
import './inline-approval.css';

/** The label of the row with which each step begins, where several are approved at once. */
const STEP = 'Action';

/** Shows what is about to happen. Only the first answer counts. */
export function InlineApprovalCard(approval: InlineApproval) {
  const { id, title = 'Final confirmation', tone, editFields = [], onEdit, onDraft } = approval;
  const card = useRef<HTMLElement>(null);
  const isAnswered = useRef(false);
  const [isEditing, setOpen] = useState(approvalDrafts.has(id));
  const isDanger = tone === 'danger';

  function once<Args extends readonly unknown[]>(answer: (...args: Args) => void) {
    return (...args: Args): void => {
      if (isAnswered.current) return;
      isAnswered.current = true;
      answer(...args);
    };
  }

  function setEditing(isOn: boolean): void {
    setOpen(isOn);
    if (isOn) return;
    approvalDrafts.delete(id);
    onDraft?.({});
  }

  useReturnedFocus(true, card);
  useNewQuestion(card);
  useEffect(() => {
    // The keyboard never stands on the answer that approves: the next blank or Enter may be meant for a text.
    const focused = card.current?.ownerDocument.activeElement;
    const isElsewhere = focused?.matches('input, textarea, select, [contenteditable]');
    if (!isEditing && !isElsewhere) card.current?.focus({ preventScroll: true });
  }, [isEditing]);

  return (
    // biome-ignore lint/a11y/useSemanticElements: the fields in it are a form of their own.
    <section
      ref={card}
      role="group"
      tabIndex={-1}
      className={classNames('task-inline-approval', isDanger && 'is-danger')}
      aria-labelledby="task-inline-approval-title"
    >
      <header>
        <span className="task-inline-approval-icon" aria-hidden="true">
          {isDanger ? '!' : <FileText size={16} />}
        </span>
        <small>{isEditing ? 'Invitation details' : isDanger ? 'Approval required' : 'Review required'}</small>
        <h3 aria-level={2} id="task-inline-approval-title">
          {isEditing ? 'Edit invitation details' : title}
        </h3>
      </header>
      {isEditing && onEdit ? (
        <ApprovalFieldEditor
          fields={editFields}
          draft={approvalDrafts.get(id)?.values}
          onDraft={(values, sound) => {
            approvalDrafts.set(id, { values });
            onDraft?.(changedValues(editFields, sound));
          }}
          onSave={once((values) => {
            approvalDrafts.delete(id);
            onEdit(values);
          })}
          onCancel={() => setEditing(false)}
        />
      ) : (
        <Review approval={approval} once={once} onStartEditing={() => setEditing(true)} />
      )}
    </section>
  );
}

interface ReviewProps {
  readonly approval: InlineApproval;
  readonly once: (answer: () => void) => () => void;
  readonly onStartEditing: () => void;
}

function Review({ approval, once, onStartEditing }: ReviewProps) {
  const { detail = 'Review this action before continuing.', confirmLabel = 'Approve', tone } = approval;
  const { review = [], editFields = [], onEdit, alternateLabel, onAlternate } = approval;
  const items = review.filter(({ value }) => textOf(value) !== '');
  const canEdit = editFields.length > 0 && onEdit;
  const hasAlternate = alternateLabel && onAlternate;
  return (
    <>
      <p id="task-inline-approval-detail">{detail}</p>
      {items.length > 0 && (
        <dl className="task-inline-approval-review">
          {items.map(({ label, value }, index) => (
            <div key={index} className={index > 0 && label === STEP ? 'is-next-step' : undefined}>
              <dt>{label || 'Detail'}</dt>
              <dd>{textOf(value)}</dd>
            </div>
          ))}
        </dl>
      )}
      {(canEdit || hasAlternate) && (
        <div className="task-inline-approval-options">
          {canEdit && (
            <Button type="button" variant="quiet" size="compact" onClick={onStartEditing}>
              Edit details
            </Button>
          )}
          {hasAlternate && (
            <Button type="button" variant="quiet" size="compact" onClick={once(onAlternate)}>
              {alternateLabel}
            </Button>
          )}
        </div>
      )}
      <ActionButtons
        className="task-inline-approval-actions ui-actions"
        tone={tone === 'danger' ? 'danger' : undefined}
        secondary={{ label: 'Cancel', onClick: once(approval.onCancel) }}
        primary={{
          label: confirmLabel,
          className: classNames('primary task-inline-approval-confirm', tone === 'danger' && 'is-danger'),
          'aria-describedby': 'task-inline-approval-detail',
          onClick: once(approval.onConfirm),
        }}
      />
    </>
  );
}
