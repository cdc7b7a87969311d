import { h, type TargetedSubmitEvent } from 'preact';
import { useEffect, useId, useRef, useState } from 'preact/hooks';
import type {
  ApprovalField,
  ApprovalValue,
  ApprovalValues,
} from '../../../../contracts/tasks/conversation/task-inline-approval.ts';
import { ActionButtons } from '../../../core/controls/action-buttons.tsx';
import { classNames } from '../../../core/controls/class-names.ts';

export interface ApprovalFieldEditorProps {
  readonly fields: readonly ApprovalField[];
  readonly onSave: (values: ApprovalValues) => void;
  readonly onCancel: () => void;
  /** While the changes are being worked into the proposal. */
  readonly busy?: boolean;
  /** Why the changes could not be worked in. */
  readonly error?: string;
  /** The values as far as they were changed before, when the form is shown again. */
  readonly draft?: ApprovalValues;
  /** `sound` are those that could be reviewed as they stand: half an address is none. */
  readonly onDraft?: (values: ApprovalValues, sound: ApprovalValues) => void;
}

const WIDE_FIELDS = ['title', 'attendees', 'description'];
const ROWS = 3;

/** Changes the details of a proposal, which is then shown once more. */
export function ApprovalFieldEditor(props: ApprovalFieldEditorProps) {
  const { fields, onSave, onCancel, busy = false, error = '', draft, onDraft } = props;
  const form = useRef<HTMLFormElement>(null);
  const [invalid, setInvalid] = useState('');
  const controlOf = ({ name }: ApprovalField) => form.current?.elements.namedItem(name) as HTMLInputElement;

  useEffect(() => {
    if (!fields[0] || draft) return;
    controlOf(fields[0]).focus();
    form.current?.scrollIntoView?.({ block: 'nearest' });
  }, []);

  function keep(): void {
    setInvalid('');
    const sound = fields.flatMap((field) => {
      const control = controlOf(field);
      const value = readValue(field, control);
      return control.validity.valid && field.validate?.(value) !== false ? [[field.name, value]] : [];
    });
    const shown = fields.map((field) => [field.name, shownValue(controlOf(field))]);
    onDraft?.(Object.fromEntries(shown), Object.fromEntries(sound));
  }

  function save(event: TargetedSubmitEvent<HTMLFormElement>): void {
    event.preventDefault();
    if (busy) return;
    const read = fields.map((field) => ({ field, value: readValue(field, controlOf(field)) }));
    const refused = read.find(({ field, value }) => field.validate?.(value) === false);
    if (refused) {
      setInvalid(refused.field.error ?? '');
      controlOf(refused.field).focus();
      return;
    }
    onSave(Object.fromEntries(read.map(({ field, value }) => [field.name, value])));
  }

  const shownError = invalid || error;
  return (
    <form ref={form} className="task-approval-editor" onSubmit={save} onInput={keep}>
      <div className="task-approval-editor-fields">
        {fields.map((field) => (
          <EditorField
            key={field.name}
            field={{ ...field, value: draft?.[field.name] ?? field.value }}
            disabled={busy}
          />
        ))}
      </div>
      {shownError && <p role="alert">{shownError}</p>}
      <ActionButtons
        className="ui-actions"
        secondary={{ label: 'Discard changes', disabled: busy, onClick: onCancel }}
        primary={{ label: busy ? 'Updating review…' : 'Review changes', type: 'submit', disabled: busy }}
      />
    </form>
  );
}

function EditorField({ field, disabled }: { readonly field: ApprovalField; readonly disabled: boolean }) {
  const { name, label, type = 'text', value, required, min, max } = field;
  const id = useId();
  const shared = { id, name, required, disabled };
  if (type === 'checkbox') {
    return (
      <label className="task-approval-editor-check">
        <input {...shared} type="checkbox" defaultChecked={Boolean(value)} />
        {label}
      </label>
    );
  }
  const text = { ...shared, className: 'ui-field', defaultValue: String(value ?? '') };
  return (
    <label htmlFor={id} className={classNames(WIDE_FIELDS.includes(name) && 'task-approval-editor-wide')}>
      {label}
      {type === 'textarea' ? (
        <textarea {...text} rows={ROWS} />
      ) : (
        h('input', { ...text, type: type as 'text', min, max })
      )}
    </label>
  );
}

const shownValue = (control: HTMLInputElement): ApprovalValue =>
  control.type === 'checkbox' ? control.checked : control.value;

function readValue({ type }: ApprovalField, control: HTMLInputElement): ApprovalValue {
  if (type === 'checkbox') return control.checked;
  return type === 'number' ? Number(control.value) : control.value.trim();
}
