import { X } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { textOf } from '#shared/checks.ts';
import { ActionButtons } from '../../core/controls/action-buttons.tsx';
import { Button } from '../../core/controls/button.tsx';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { usePanelDraft } from './panel-drafts.ts';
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
  const [draft, change] = usePanelDraft<string>(panel, id);
  const [shown, keepShown] = usePanelDraft<string>(panel, `${id}: shown`);
  const box = useRef<HTMLTextAreaElement>(null);
  const text = textOf(value);
  const canBeEmptied = field.canBeEmptied === true && text !== '';

  function open(): void {
    updates.clearError();
    keepShown(() => text);
    flushSync(() => change(() => text));
    box.current?.focus();
  }

  function cancel(): void {
    updates.clearError();
    change(() => undefined);
    keepShown(() => undefined);
  }

  async function apply(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    const typed = draft?.trim();
    if (typed === undefined || (typed === '' && !canBeEmptied)) return;
    const isApplied = await updates.run(() => panel.onSave?.(id, typed, shown));
    // What was written meanwhile is still to be applied.
    if (!isApplied) return;
    const newer = change((newest) => (newest === draft ? undefined : newest));
    keepShown(() => (newer === undefined ? undefined : typed));
  }

  return (
    <>
      <div className="agent-field-heading">
        <h3>{label}</h3>
        {field.editable && panel.onSave && draft === undefined && (
          <Button
            type="button"
            variant="quiet"
            size="compact"
            aria-label={`Edit ${label}`}
            disabled={updates.isBlocked}
            onClick={open}
          >
            Edit
          </Button>
        )}
      </div>
      {draft === undefined ? (
        <p className="agent-field-value">{text || emptyLabel || 'Not set yet'}</p>
      ) : (
        <form onSubmit={apply}>
          <textarea
            ref={box}
            name={id}
            className="ui-field"
            rows={6}
            required={!canBeEmptied}
            aria-label={label}
            value={draft}
            maxLength={maxLength}
            onInput={({ currentTarget }) => change(() => currentTarget.value)}
          />
          <ActionButtons
            className="ui-actions"
            size="compact"
            secondary={{ label: 'Cancel', disabled: updates.isBusy, onClick: cancel }}
            primary={{
              label: updates.isBusy ? 'Updating…' : 'Apply changes',
              type: 'submit',
              disabled: updates.isBlocked || (draft.trim() === '' && !canBeEmptied),
            }}
          />
        </form>
      )}
      <FieldAction field={field} panel={panel} updates={updates} />
    </>
  );
}

const NONE: readonly string[] = [];
const isSameToken = (one: string, other: string) => one.toLocaleLowerCase() === other.toLocaleLowerCase();

function TokenListField({ field, panel, updates }: FieldProps) {
  const { id, label, maxItems = MOST_TOKENS, itemMaxLength = LONGEST_TOKEN } = field;
  const saved = Array.isArray(field.value) ? (field.value as readonly string[]) : [];
  const [typed = '', changeTyped] = usePanelDraft<string>(panel, `${id}: typed`);
  const [added = NONE, changeAdded] = usePanelDraft<readonly string[]>(panel, `${id}: added`);
  const [tried, setTried] = useState(NONE);
  const box = useRef<HTMLInputElement>(null);
  const waiting = added.filter((token) => !saved.some((known) => isSameToken(known, token)));
  const tokens = [...saved, ...waiting];
  const isFull = tokens.length >= maxItems;
  const isRefused = added.length > 0 && added === tried && !updates.isBusy;

  // Whoever adds several need not wait: all that came meanwhile is saved together.
  useEffect(() => {
    if (added.length === 0 || added === tried || updates.isBlocked) return;
    void updates.run(async () => {
      setTried(added);
      await panel.onSave?.(id, tokens);
      changeAdded((newest) => newest?.filter((token) => !added.includes(token)));
    });
  }, [added, tried, updates.isBlocked]);

  function add(event: SubmitEvent): void {
    event.preventDefault();
    const token = typed.trim().replace(/\s+/g, ' ');
    if (!token) setTried(NONE);
    if (!token || isFull || tokens.some((known) => isSameToken(known, token))) return;
    changeTyped(() => undefined);
    changeAdded((newest = NONE) => [...newest, token]);
    // A pressed button is disabled from now on, and would take the next letters along.
    box.current?.focus();
  }

  function remove(token: string): void {
    const others = (list: readonly string[] = NONE) => list.filter((other) => other !== token);
    if (waiting.includes(token)) changeAdded(others);
    else void updates.run(() => panel.onSave?.(id, others(saved)));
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
              {isRefused && waiting.includes(token) && ' (not saved)'}
              <button
                type="button"
                aria-label={`Remove ${token}`}
                onClickCapture={dropSecondPress}
                disabled={updates.isBlocked}
                onClick={() => remove(token)}
              >
                <X size={12} aria-hidden="true" />
              </button>
            </li>
          ))}
        </ul>
      )}
      <form className="agent-token-entry" onSubmit={add}>
        <input
          ref={box}
          name={id}
          className="ui-field"
          aria-label={`Add ${label}`}
          placeholder={field.placeholder || `Add ${label.toLowerCase()}`}
          maxLength={itemMaxLength}
          disabled={isFull}
          value={typed}
          onInput={({ currentTarget }) => changeTyped(() => currentTarget.value || undefined)}
        />
        {isRefused && typed.trim() === '' ? (
          <Button type="submit">Retry</Button>
        ) : (
          <Button type="submit" disabled={isFull || typed.trim() === ''}>
            Add
          </Button>
        )}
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
      <FieldAction field={field} panel={panel} updates={updates} />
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
