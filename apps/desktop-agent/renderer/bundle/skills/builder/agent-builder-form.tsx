import { X } from 'lucide-preact';
import type { ComponentProps, TargetedKeyboardEvent } from 'preact';
import { useEffect, useId, useRef, useState } from 'preact/hooks';
import type { AgentProfile } from '#shared/skills/contract.ts';
import type { AgentBuilderForm as AgentBuilderFormProps } from '../../../contracts/skills/agent-preferences.ts';
import { Button } from '../../core/controls/button.tsx';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { AgentAvatar } from '../agents/agent-icon.tsx';
import './agent-builder.css';

const LONGEST = { name: 160, description: 500, instructions: 16_000, boundaries: 4000 } as const;
const LONGEST_STARTER = 240;
const MOST_STARTERS = 4;
const EMPTY = { name: '', description: '', instructions: '', boundaries: '', starters: [] };
const CHANGED_MEANWHILE = 'Changed elsewhere, too. You see both when you leave the field.';

type TextField = keyof typeof LONGEST;
const TEXT_FIELDS = Object.keys(LONGEST) as TextField[];

const isTextWithin = (text: unknown, longest: number) =>
  typeof text === 'string' && text.trim() !== '' && text.trim().length <= longest;

const NAMES = {
  name: 'a name',
  description: 'a promise',
  instructions: 'instructions',
  boundaries: 'boundaries',
  starters: 'a conversation starter',
};

/** What the agent still needs before it can be saved. */
function missingFrom(profile: Partial<AgentProfile>): string[] {
  const { starters = [] } = profile;
  const hasStarters =
    starters.length > 0 &&
    starters.length <= MOST_STARTERS &&
    starters.every((starter) => isTextWithin(starter, LONGEST_STARTER));
  const missing = TEXT_FIELDS.filter((field) => !isTextWithin(profile[field], LONGEST[field]));
  return [...missing, ...(hasStarters ? [] : (['starters'] as const))].map((field) => NAMES[field]);
}

/** The details of an agent that is being built. What is typed is kept while the user types. */
export function AgentBuilderForm({
  draft,
  busy,
  isSaving = false,
  error,
  changedMeanwhile = [],
  ...actions
}: AgentBuilderFormProps) {
  const { profile } = draft;
  const missing = missingFrom(profile);
  const isReady = missing.length === 0;
  const ignore = () => {};
  const workText = isSaving ? 'Saving changes…' : 'You can save as soon as the Agent Builder is done.';
  const statusText = busy ? workText : 'Saved locally as you work';
  const update = (fields: Partial<AgentProfile>) => void actions.onUpdate(fields, { ...EMPTY, ...profile });

  function save(event: SubmitEvent): void {
    event.preventDefault();
    void actions.onSave().catch(ignore);
  }

  /**
   * Saves a field that is being left. Whoever turns to "Save agent" saves what they see: nothing comes into
   * the field by that. Nor when the pressed button loses the keyboard, as it is out of use while the agent is
   * saved.
   */
  function leave({ target, relatedTarget }: FocusEvent): void {
    const turnsToSave = (relatedTarget as Partial<HTMLButtonElement> | null)?.type === 'submit';
    if (!turnsToSave && !(target as Partial<HTMLButtonElement>).disabled) actions.onLeave();
  }

  const textField = (name: TextField, label: string, placeholder: string, rows?: number) => (
    <AgentBuilderField
      name={name}
      label={label}
      placeholder={placeholder}
      rows={rows}
      value={profile[name] ?? ''}
      isChangedMeanwhile={changedMeanwhile.includes(name)}
      onType={(text) => update({ [name]: text })}
    />
  );

  return (
    <form className="agent-builder-form" onSubmit={save} onFocusOut={leave}>
      <header>
        <div>
          <small>Agent studio</small>
          <span className={`pill ${isReady ? 'is-complete' : ''}`}>
            {isReady ? 'Ready to save' : 'Draft in progress'}
          </span>
        </div>
        <div className="ui-actions">
          <Button
            type="button"
            variant="quiet"
            disabled={busy}
            onClick={() => void actions.onDiscard?.().catch(ignore)}
          >
            Discard
          </Button>
          <Button
            type="button"
            disabled={busy || !isReady}
            onClick={() => void actions.onPreview(profile.starters?.[0] ?? '').catch(ignore)}
          >
            Preview
          </Button>
          <Button type="submit" variant="primary" disabled={busy || !isReady}>
            {isSaving ? 'Saving…' : 'Save agent'}
          </Button>
        </div>
        {error && <p role="alert">{error}</p>}
      </header>
      <div className="agent-builder-identity">
        <AgentAvatar icon={draft.icon || 'spark'} color={draft.color || 'violet'} />
        {textField('name', 'Agent name', 'Name your agent')}
      </div>
      <p>
        Saving stores this agent’s name, description, instructions, boundaries, and starters privately in your
        Orvanta account.
      </p>
      {!error && <p role="status">{statusText}</p>}
      {!isReady && <p>To save this agent, add {new Intl.ListFormat('en').format(missing)}.</p>}

      <Step number="01" title="Define its purpose" text="Give people a crisp reason to choose this agent.">
        {textField('description', 'One-line promise', 'What outcome does this agent create?', 3)}
      </Step>
      <Step
        number="02"
        title="Shape how it works"
        text="Set the approach it should follow and the lines it must respect."
      >
        {textField('instructions', 'Working instructions', 'Describe its process, tone, and standards…', 8)}
        {textField('boundaries', 'Boundaries', 'What should it never assume or do?', 8)}
      </Step>
      <Step
        number="03"
        title="Make the first step easy"
        text="Offer a few strong prompts that show this agent at its best."
      >
        <ConversationStartersEditor
          starters={profile.starters ?? []}
          onType={(starters) => update({ starters })}
          onRemove={actions.onLeave}
        />
        <details>
          <summary>Capabilities and safeguards</summary>
          <p>
            Uses capabilities available in this release. Connections, permissions, and consequential-action
            approvals still apply.
          </p>
        </details>
      </Step>
    </form>
  );
}

function Step({
  number,
  title,
  text,
  children,
}: ComponentProps<'section'> & { readonly number: string; readonly title: string; readonly text: string }) {
  return (
    <section>
      <span aria-hidden="true">{number}</span>
      <div>
        <h2>{title}</h2>
        <p>{text}</p>
        {children}
      </div>
    </section>
  );
}

interface FieldProps {
  readonly name: TextField;
  readonly label: string;
  readonly placeholder: string;
  /** One line that cannot grow, when left out. */
  readonly rows: number | undefined;
  readonly value: string;
  readonly isChangedMeanwhile: boolean;
  readonly onType: (text: string) => void;
}

function AgentBuilderField({ name, label, placeholder, rows, value, ...props }: FieldProps) {
  const id = useId();
  const [text, setText] = useState(value);
  const given = useRef(value);
  // What is typed may be ahead of what has come back.
  useEffect(() => {
    setText((typed) => (typed === given.current ? value : typed));
    given.current = value;
  }, [value]);

  const field = {
    id,
    name,
    placeholder,
    'aria-label': label,
    value: text,
    maxLength: LONGEST[name],
    className: 'ui-field',
    onInput({ currentTarget: field }: { readonly currentTarget: { readonly value: string } }) {
      setText(field.value);
      props.onType(field.value);
    },
  };
  return (
    <label htmlFor={id}>
      {/* Beside the name: nothing may move under the pointer when it goes. */}
      <span>
        {label} {props.isChangedMeanwhile && <small role="status">{CHANGED_MEANWHILE}</small>}
      </span>
      {rows ? <textarea {...field} rows={rows} /> : <input {...field} type="text" />}
    </label>
  );
}

interface StartersProps {
  readonly starters: readonly string[];
  readonly onType: (starters: readonly string[]) => void;
  /**
   * To be called when the row is removed. Whoever had the keyboard is gone, without having left the field.
   */
  readonly onRemove: () => unknown;
}

/** The rows to show: at least one is always there to type into. */
const rowsFor = (starters: readonly string[]) => (starters.length > 0 ? starters : ['']);
/** The starters as they are stored: the same one twice is one. */
const filled = (rows: readonly string[]) =>
  [...new Set(rows.map((row) => row.trim()))].filter(Boolean).slice(0, MOST_STARTERS);

function ConversationStartersEditor({ starters, onType, onRemove }: StartersProps) {
  const given = JSON.stringify(starters);
  const [rows, setRows] = useState(rowsFor(starters));
  const before = useRef(given);
  useEffect(() => {
    setRows((typed) => (JSON.stringify(filled(typed)) === before.current ? rowsFor(starters) : typed));
    before.current = given;
  }, [given]);

  function change(next: readonly string[]): void {
    setRows(rowsFor(next));
    onType(filled(next));
  }

  const fieldsBeside = (control: HTMLElement) => [
    ...(control.closest('fieldset')?.querySelectorAll('input') ?? []),
  ];

  /** Adds a row, which gets the next keys. */
  function add({ currentTarget: control }: { readonly currentTarget: HTMLElement }): void {
    flushSync(() => setRows([...rows, '']));
    fieldsBeside(control).at(-1)?.focus();
  }

  /**
   * Leads from one starter to the next by Enter. It would save the agent, and take away the form that one
   * goes on writing in.
   */
  function goOn(event: TargetedKeyboardEvent<HTMLInputElement>, index: number): void {
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    const next = fieldsBeside(event.currentTarget)[index + 1];
    if (next) next.focus();
    else if (rows[index]?.trim() && rows.length < MOST_STARTERS) add(event);
  }

  function remove(index: number): void {
    change(rows.toSpliced(index, 1));
    onRemove();
  }

  return (
    <fieldset className="agent-starters">
      <legend>Conversation starters</legend>
      {rows.map((row, index) => (
        <div key={index}>
          <input
            name="starters"
            className="ui-field"
            aria-label={`Conversation starter ${index + 1}`}
            placeholder={index === 0 ? 'What can someone ask this agent?' : 'Another way to begin'}
            maxLength={LONGEST_STARTER}
            value={row}
            onInput={(event) => change(rows.with(index, event.currentTarget.value))}
            onKeyDown={(event) => goOn(event, index)}
          />
          {rows.length > 1 && (
            <button
              type="button"
              className="ui-icon-button"
              aria-label={`Remove conversation starter ${index + 1}`}
              onClickCapture={dropSecondPress}
              onClick={() => remove(index)}
            >
              <X size={14} aria-hidden="true" />
            </button>
          )}
        </div>
      ))}
      {rows.length < MOST_STARTERS && (
        <Button type="button" variant="quiet" size="compact" onClick={add}>
          + Add starter
        </Button>
      )}
    </fieldset>
  );
}
