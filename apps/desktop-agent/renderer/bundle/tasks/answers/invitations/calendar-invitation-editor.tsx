import type { ComponentChildren } from 'preact';
import { useContext, useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { JsonRecord } from '#shared/checks.ts';
import type { RevisionOutcome } from '../../../../contracts/tasks/answers/chat-action-approval.ts';
import type { ActionButton, MessageAction } from '../../../../contracts/tasks/conversation/conversation.ts';
import type { ApprovalValues } from '../../../../contracts/tasks/conversation/task-inline-approval.ts';
import { calendarInviteEditFields } from '../../../../page/utilities/invitation-fields.ts';
import { Button } from '../../../core/controls/button.tsx';
import { approvalDrafts, changedValues, keepProposalDraft } from '../../turns/approval/approval-drafts.ts';
import { ApprovalFieldEditor } from '../../turns/approval/approval-field-editor.tsx';
import { encodedPermission } from '../action-attributes.ts';
import { CalendarInvitationCard, type InvitationField } from './calendar-invitation-card.tsx';
import { IsAnswering } from './is-answering.ts';

const NOT_UPDATED = 'I couldn’t update this review. Your changes are still here. Try again.';
const HELD = 'You can go on here once your last message is answered, for it may change this.';
const FIELD_WORDS: Readonly<Record<InvitationField, string>> = {
  title: 'meeting title',
  startsAt: 'date and time',
  durationMinutes: 'duration',
  attendees: 'guests',
  description: 'description',
  addGoogleMeet: 'Google Meet option',
};

export interface CalendarInvitationEditorProps {
  readonly event: JsonRecord;
  readonly approvalAction?: MessageAction | null;
  readonly messageId?: string;
  readonly onApprove?: (control: ActionButton) => unknown;
  readonly onRevise?: (values: ApprovalValues) => Promise<RevisionOutcome>;
  readonly onEditingChange?: (isEditing: boolean) => void;
  /** For a card around it that decides when it is edited. */
  readonly editing?: boolean;
  readonly showEditControl?: boolean;
  readonly discard?: ComponentChildren;
  readonly approval?: ComponentChildren;
}

/** An invitation under review, whose details can be changed one by one or all together before it is sent. */
export function CalendarInvitationEditor(props: CalendarInvitationEditorProps) {
  const { event, approvalAction, onApprove, onRevise, showEditControl = true, discard, approval } = props;
  const token = approvalAction?.permission?.approvalToken ?? '';
  const draft = approvalDrafts.get(token);
  const [isOwnEditing, setOwnEditing] = useState(draft !== undefined);
  const [field, setField] = useState(draft?.field as InvitationField | undefined);
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const isEditing = props.editing ?? isOwnEditing;
  // A new card may take the form's place, and whoever types in it would go on in the message field.
  const isHeld = useContext(IsAnswering) && isEditing;
  const isEditable = Boolean(token && (onApprove || onRevise));
  const fields = calendarInviteEditFields(event);
  const root = useFocusAfterEditing(isEditing, field);

  // The runtime may tell of earlier changes only once the card is drawn.
  useEffect(() => {
    if (!draft || isOwnEditing) return;
    setOwnEditing(true);
    setField(draft.field as InvitationField | undefined);
  }, [draft]);

  function setEditing(isOn: boolean, inline?: InvitationField): void {
    setOwnEditing(isOn);
    setField(inline);
    setError('');
    if (!isOn) keepProposalDraft(token);
    props.onEditingChange?.(isOn);
  }

  async function save(edited: ApprovalValues): Promise<void> {
    setSaving(true);
    setError('');
    const values = { ...Object.fromEntries(fields.map(({ name, value = '' }) => [name, value])), ...edited };
    const revising = onRevise ? onRevise(values) : reviseByApproval(props, values);
    const outcome = await revising.catch(() => null);
    setSaving(false);
    if (outcome?.ok) setEditing(false);
    else setError(outcome?.error || NOT_UPDATED);
  }

  const editor = (only?: InvitationField) => (
    <ApprovalFieldEditor
      fields={fields.filter(
        ({ name }) => !only || name === only || (only === 'startsAt' && name === 'timeZone'),
      )}
      draft={draft?.values}
      onDraft={(values) =>
        keepProposalDraft(token, { ...(field && { field }), values: changedValues(fields, values) })
      }
      busy={isSaving || isHeld}
      error={error}
      onSave={save}
      onCancel={() => setEditing(false)}
    />
  );
  const valueButton = (name: InvitationField, content: ComponentChildren) => (
    <button
      type="button"
      className="calendar-event-edit-value"
      title="Click to edit"
      data-edits={name}
      disabled={isEditing}
      onClick={() => setEditing(true, name)}
    >
      <span className="visually-hidden">{`Edit ${FIELD_WORDS[name]}: `}</span>
      {content}
    </button>
  );
  const offersEdit = showEditControl && isEditable;

  return (
    <div ref={root} className="calendar-invitation-editor">
      {isEditing && !field ? (
        <>
          <h3 aria-level={2}>Edit invitation details</h3>
          {editor()}
        </>
      ) : (
        <CalendarInvitationCard
          event={event}
          renderValue={isEditable ? valueButton : undefined}
          editingField={isEditing ? field : undefined}
          renderEditor={editor}
        />
      )}
      {!isEditing && (discard || approval || offersEdit) && (
        <footer className="action-review-footer">
          {discard}
          {offersEdit && (
            <Button type="button" data-edits="all" onClick={() => setEditing(true)}>
              Edit details
            </Button>
          )}
          {approval}
        </footer>
      )}
      {isHeld && <small role="status">{HELD}</small>}
    </div>
  );
}

/** The form takes the focus away with it: this gives it back to the button that opened the form. */
function useFocusAfterEditing(isEditing: boolean, field: InvitationField | undefined) {
  const root = useRef<HTMLDivElement>(null);
  const edited = useRef('');
  useLayoutEffect(() => {
    if (!isEditing) root.current?.querySelector<HTMLElement>(`[data-edits="${edited.current}"]`)?.focus();
    edited.current = isEditing ? (field ?? 'all') : '';
  }, [isEditing, field]);
  return root;
}

/** Changes an invitation in a conversation, where the handler of approvals also takes revisions. */
async function reviseByApproval(
  { approvalAction, messageId, onApprove }: CalendarInvitationEditorProps,
  values: ApprovalValues,
): Promise<RevisionOutcome> {
  const control: ActionButton = {
    disabled: false,
    textContent: 'Review changes',
    dataset: {
      reviewOperation: 'revise_calendar',
      calendarRevision: JSON.stringify(values),
      permission: encodedPermission(approvalAction ?? {}),
      command: approvalAction?.command ?? '',
      ownerMessageId: messageId,
    },
  };
  const ok = (await onApprove?.(control)) === true;
  return { ok, error: control.reviewError };
}
