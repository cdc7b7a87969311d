import { X } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { textOf } from '#shared/checks.ts';
import { ActionButtons } from '../../core/controls/action-buttons.tsx';
import { Button } from '../../core/controls/button.tsx';
import type { FieldProps } from './panel-updates.ts';

const LONGEST_TEXT = 30_000;
const LONGEST_TOKEN = 120;
const MOST_TOKENS = 8;
const RESUME_FILES = '.pdf,.docx,.txt';

const EDITORS = { 'token-list': TokenListField, resume: ResumeField };

/** One preference of an agent, with the editor that it asks for. */
export function PanelField(props: FieldProps) {
  const { editor } = props.field;
  const Editor = (editor && EDITORS[editor]) || TextField;
  return (
    <section className="agent-field" aria-label={props.field.label}>
      <Editor {...props} />
    </section>
  );
}

function TextField({ field, panel, updates }: FieldProps) {
  const { id, label, value, emptyLabel, maxLength = LONGEST_TEXT } = field;
  const [draft, setDraft] = useState<string | null>(null);
  const text = textOf(value);
  const canBeEmptied = field.canBeEmptied === true && text !== '';

  function edit(next: string | null): void {
    updates.clearError();
    setDraft(next);
  }

  async function apply(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    const typed = draft?.trim();
    if (typed === undefined || (typed === '' && !canBeEmptied)) return;
    if (await updates.run(() => panel.onSave?.(id, typed))) setDraft(null);
  }

  return (
    <>
      <div className="agent-field-heading">
        <h3>{label}</h3>
        {field.editable && panel.onSave && draft === null && (
          <Button
            type="button"
            variant="quiet"
            size="compact"
            aria-label={`Edit ${label}`}
            disabled={updates.isBlocked}
            onClick={() => edit(text)}
          >
            Edit
          </Button>
        )}
      </div>
      {draft === null ? (
        <p className="agent-field-value">{text || emptyLabel || 'Not set yet'}</p>
      ) : (
        <form onSubmit={apply}>
          <FocusedText
            label={label}
            value={draft}
            maxLength={maxLength}
            required={!canBeEmptied}
            onInput={setDraft}
          />
          <ActionButtons
            className="ui-actions"
            size="compact"
            secondary={{ label: 'Cancel', disabled: updates.isBusy, onClick: () => edit(null) }}
            primary={{
              label: updates.isBusy ? 'Updating…' : 'Apply changes',
              type: 'submit',
              disabled: updates.isBlocked || (draft.trim() === '' && !canBeEmptied),
            }}
          />
        </form>
      )}
      <FieldAction {...{ field, panel, updates }} />
    </>
  );
}

interface FocusedTextProps {
  readonly label: string;
  readonly value: string;
  readonly maxLength: number;
  readonly required: boolean;
  readonly onInput: (text: string) => void;
}

function FocusedText({ label, value, maxLength, required, onInput }: FocusedTextProps) {
  const own = useRef<HTMLTextAreaElement>(null);
  useEffect(() => own.current?.focus(), []);
  return (
    <textarea
      ref={own}
      className="ui-field"
      rows={6}
      required={required}
      aria-label={label}
      value={value}
      maxLength={maxLength}
      onInput={(event) => onInput(event.currentTarget.value)}
    />
  );
}

function TokenListField({ field, panel, updates }: FieldProps) {
  const { id, label, maxItems = MOST_TOKENS, itemMaxLength = LONGEST_TOKEN } = field;
  const tokens = Array.isArray(field.value) ? (field.value as readonly string[]) : [];
  const [typed, setTyped] = useState('');
  const isFull = tokens.length >= maxItems;
  const save = (next: readonly string[]) => updates.run(() => panel.onSave?.(id, next));

  async function add(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    const token = typed.trim().replace(/\s+/g, ' ');
    const isKnown = tokens.some((known) => known.toLocaleLowerCase() === token.toLocaleLowerCase());
    if (!token || isKnown || isFull || updates.isBlocked) return;
    setTyped('');
    if (!(await save([...tokens, token]))) setTyped(token);
  }

  return (
    <>
      <h3>{label}</h3>
      {tokens.length === 0 ? (
        <p className="agent-field-value">None added</p>
      ) : (
        <ul className="agent-tokens" aria-label={`${label} selected`}>
          {tokens.map((token) => (
            <li key={token} className="pill">
              {token}
              <button
                type="button"
                aria-label={`Remove ${token}`}
                disabled={updates.isBlocked}
                onClick={() => save(tokens.filter((other) => other !== token))}
              >
                <X size={12} aria-hidden="true" />
              </button>
            </li>
          ))}
        </ul>
      )}
      <form className="agent-token-entry" onSubmit={add}>
        <input
          className="ui-field"
          aria-label={`Add ${label}`}
          placeholder={field.placeholder || `Add ${label.toLowerCase()}`}
          maxLength={itemMaxLength}
          // Whoever adds several keeps the focus while one is saved.
          readOnly={updates.isBusy}
          disabled={(updates.isBlocked && !updates.isBusy) || isFull}
          value={typed}
          onInput={(event) => setTyped(event.currentTarget.value)}
        />
        <Button type="submit" disabled={updates.isBlocked || isFull || typed.trim() === ''}>
          Add
        </Button>
      </form>
    </>
  );
}

function ResumeField({ field, panel, updates }: FieldProps) {
  const { label, emptyLabel } = field;
  const value = textOf(field.value);
  const isGiven = value !== '' && value !== emptyLabel;
  const { onAction, onResumeUpload } = panel;

  function upload(input: HTMLInputElement): void {
    const file = input.files?.[0];
    // The same file can then be chosen once more.
    input.value = '';
    if (file) void updates.run(() => onResumeUpload?.(file));
  }

  return (
    <>
      <h3>{label}</h3>
      {isGiven && onAction ? (
        <Button
          type="button"
          variant="quiet"
          className="agent-resume"
          disabled={updates.isBlocked}
          onClick={() => updates.run(() => onAction('view_resume'))}
        >
          {value}
        </Button>
      ) : (
        <p className="agent-field-value">{value || emptyLabel || 'No resume uploaded'}</p>
      )}
      {onResumeUpload && (
        <label className="ui-button ui-button--secondary ui-button--compact agent-upload">
          {isGiven ? 'Replace resume' : 'Upload resume'}
          <input
            type="file"
            className="visually-hidden"
            accept={RESUME_FILES}
            disabled={updates.isBlocked}
            onChange={(event) => upload(event.currentTarget)}
          />
        </label>
      )}
      <FieldAction {...{ field, panel, updates }} />
    </>
  );
}

function FieldAction({ field: { action }, panel: { onAction }, updates }: FieldProps) {
  if (!action || !onAction) return null;
  return (
    <Button
      type="button"
      variant="primary"
      size="compact"
      disabled={updates.isBlocked}
      onClick={() => updates.run(() => onAction(action.id))}
    >
      {action.label}
    </Button>
  );
}
