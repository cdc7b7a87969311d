// The card: what to do, where, how, and what came of it.
import {
  AlignLeft,
  Briefcase,
  Check,
  ChevronDown,
  FileText,
  Heart,
  HeartHandshake,
  Info,
  Leaf,
  Mail,
  Megaphone,
  Mic,
  PenLine,
  Scale,
  Scan,
  Smile,
  Square,
  Undo2,
  X,
  Zap,
} from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { ScopeMode } from '#shared/writing/editor.ts';
import { ListBox, type ListOption } from './list-box.tsx';
import {
  effectiveScope,
  isEmptyEditor,
  type ListName,
  MAX_INSTRUCTION_CHARS,
  type PanelController,
  type PanelState,
} from './panel-state.ts';
import type { SpokenInstruction } from './spoken-instruction.ts';
import {
  countedWords,
  DESTINATIONS,
  DOCUMENT_NOTE,
  doneDetail,
  ERROR_TITLE,
  editorOf,
  FIX_MISTAKES,
  modeWords,
  type PanelMode,
  QUOTE_NOTE,
  scopeLabel,
  scopeWord,
} from './words.ts';
import { WritingMark } from './writing-mark.tsx';

const SCOPE_ICONS = { selection: Scan, paragraph: AlignLeft, draft: FileText } as const;

const FORMATS: readonly ListOption<PanelMode>[] = [
  { value: 'ai_write', label: 'Text', icon: PenLine },
  { value: 'draft_email', label: 'Email', icon: Mail },
];

const TONES: readonly ListOption<PanelState['tone']>[] = [
  { value: 'neutral', label: 'Neutral', icon: Scale },
  { value: 'professional', label: 'Professional', icon: Briefcase },
  { value: 'polite', label: 'Polite', icon: HeartHandshake },
  { value: 'casual', label: 'Casual', icon: Smile },
  { value: 'friendly', label: 'Friendly', icon: Heart },
  { value: 'confident', label: 'Confident', icon: Zap },
  { value: 'persuasive', label: 'Persuasive', icon: Megaphone },
  { value: 'natural', label: 'Natural', icon: Leaf },
];

const LENGTHS = [
  { value: 'short', label: 'Short', hint: 'Concise and to the point' },
  { value: 'medium', label: 'Medium', hint: 'Balanced and clear' },
  { value: 'long', label: 'Long', hint: 'More detailed with context' },
] as const;

interface PanelProps {
  readonly state: PanelState;
  readonly panel: PanelController;
  readonly spoken: SpokenInstruction | undefined;
  /** The card wants this height. */
  readonly resize: (height: number) => void;
}

export function PanelCard({ state, panel, spoken, resize }: PanelProps) {
  const { mode, summary, menu, status } = state;
  const editor = editorOf(summary);
  const writes = mode !== 'rewrite';
  const words = modeWords(mode, editor);
  const content = useRef<HTMLDivElement>(null);
  const footer = useRef<HTMLElement>(null);
  const isLoading = status.phase === 'loading';
  const isTooLong = state.instruction.length > MAX_INSTRUCTION_CHARS;

  useLayoutEffect(() => {
    const control = state.focus && content.current?.parentElement?.parentElement;
    if (control)
      control.querySelector<HTMLElement>(`[data-key="${state.focus}"]`)?.focus({ preventScroll: true });
  });
  useLayoutEffect(() => {
    const [inner, below] = [content.current, footer.current];
    if (inner && below && !menu) resize(Math.ceil(inner.offsetHeight + below.offsetHeight + 2));
  });

  return (
    <section className="panel-card">
      <div className="panel-scroll">
        <div className="panel-content" ref={content}>
          <header>
            <span className="panel-tile">
              <WritingMark />
            </span>
            <h1>{`${BRAND_NAME} AI Write`}</h1>
            <button
              type="button"
              className="ui-icon-button"
              data-key="close"
              aria-label="Close AI Write"
              title="Close (Esc)"
              onClick={panel.close}
            >
              <X aria-hidden="true" />
            </button>
          </header>
          {writes && !isEmptyEditor(summary) && (
            <button
              type="button"
              className="panel-back"
              data-key="back"
              onClick={() => panel.setMode('rewrite')}
            >
              ← Back to editing
            </button>
          )}
          {words.help && <p className="panel-note">{words.help}</p>}
          <ScopeRow state={state} panel={panel} />
          {editor === 'document' && <p className="panel-note">{DOCUMENT_NOTE}</p>}
          {summary?.endsAtQuote && <p className="panel-note">{QUOTE_NOTE}</p>}
          <StatusCard state={state} panel={panel} />
          <Instruction state={state} panel={panel} spoken={spoken} />
          <Options state={state} panel={panel} />
        </div>
      </div>
      <footer ref={footer}>
        {editor !== 'document' && <span className="panel-count">{countedWords(summary?.words ?? 0)}</span>}
        {summary?.canUndo && status.phase !== 'done' && <UndoButton panel={panel} disabled={isLoading} />}
        {!writes && (
          <button
            type="button"
            className="ui-button ui-button--secondary ui-button--compact"
            data-key="fix"
            disabled={isLoading}
            onClick={panel.fixMistakes}
          >
            {FIX_MISTAKES.action}
          </button>
        )}
        <button
          type="button"
          className="ui-button ui-button--primary ui-button--compact"
          data-key="run"
          disabled={isLoading || isTooLong}
          onClick={panel.run}
        >
          {words.action}
        </button>
      </footer>
    </section>
  );
}

type PartProps = Pick<PanelProps, 'state' | 'panel'>;

function listProps({ state, panel }: PartProps, name: ListName) {
  const open = state.menu === name;
  const toggle = () => panel.change({ menu: open ? undefined : name, focus: open ? name : undefined });
  return { name, open, toggle, disabled: state.status.phase === 'loading' };
}

function ScopeRow({ state, panel }: PartProps) {
  const { mode, summary } = state;
  const editor = editorOf(summary);
  const scope = effectiveScope(state);
  if (mode === 'rewrite') {
    const Icon = SCOPE_ICONS[scope];
    return (
      <p className="panel-scope">
        <Icon aria-hidden="true" />
        {scopeLabel(scope, editor)}
      </p>
    );
  }
  const hasParagraph = summary?.hasDraft === true && summary.paragraph !== false;
  return (
    <div className="panel-row">
      <span>Format</span>
      <ListBox
        {...listProps({ state, panel }, 'Format')}
        value={mode}
        options={FORMATS}
        choose={panel.setMode}
      />
      {editor === 'document' ? (
        <span>{summary?.hasSelection ? DESTINATIONS.selection : 'At your cursor'}</span>
      ) : (
        <ListBox
          {...listProps({ state, panel }, 'Destination')}
          value={scope}
          options={scopeOptions(DESTINATIONS, summary?.hasSelection === true, hasParagraph)}
          choose={panel.chooseScope}
        />
      )}
    </div>
  );
}

function scopeOptions(
  labels: Readonly<Record<ScopeMode, string>>,
  hasSelection: boolean,
  hasParagraph: boolean,
): readonly ListOption<ScopeMode>[] {
  const enabled = { selection: hasSelection, paragraph: hasParagraph, draft: true };
  return (['selection', 'paragraph', 'draft'] as const).map((value) => ({
    value,
    label: labels[value],
    icon: SCOPE_ICONS[value],
    disabled: !enabled[value],
  }));
}

function Instruction({ state, panel, spoken }: Omit<PanelProps, 'resize'>) {
  const { instruction, mode, summary } = state;
  const isOver = instruction.length > MAX_INSTRUCTION_CHARS;
  return (
    <div className="panel-instruction">
      <textarea
        className="ui-field"
        rows={2}
        data-key="instruction"
        aria-label="Instruction"
        aria-describedby="instruction-count"
        aria-invalid={isOver}
        placeholder={modeWords(mode, editorOf(summary)).placeholder}
        value={instruction}
        onInput={({ currentTarget }) => panel.change({ instruction: currentTarget.value })}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.isComposing) return;
          event.preventDefault();
          panel.run();
        }}
      />
      {spoken && <MicrophoneButton state={state} press={spoken.toggle} />}
      <span id="instruction-count" className={isOver ? 'panel-counter is-over' : 'panel-counter'}>
        {isOver && `Shorten it to ${MAX_INSTRUCTION_CHARS} characters · `}
        {instruction && `${instruction.length}/${MAX_INSTRUCTION_CHARS}`}
      </span>
    </div>
  );
}

function MicrophoneButton({ state, press }: { readonly state: PanelState; readonly press: () => void }) {
  const { voice, status } = state;
  const isListening = voice === 'listening';
  const isBusy = voice === 'starting' || voice === 'transcribing';
  return (
    <button
      type="button"
      className="ui-icon-button panel-microphone"
      data-key="microphone"
      aria-label={isListening ? 'Stop and use what you said' : 'Speak your instruction'}
      title={isListening ? 'Stop' : 'Speak your instruction'}
      aria-pressed={isListening}
      disabled={isBusy || status.phase === 'loading'}
      onClick={press}
    >
      {isBusy ? <span className="panel-spinner" /> : isListening ? <Square /> : <Mic />}
    </button>
  );
}

function Options({ state, panel }: PartProps) {
  const { mode, summary, tone, length, optionsOpen } = state;
  const editor = editorOf(summary);
  const isPlain = tone === 'neutral' && length === 'medium';
  const toneLabel = TONES.find(({ value }) => value === tone)?.label;
  const lengthLabel =
    length === 'medium' ? 'Standard length' : LENGTHS.find(({ value }) => value === length)?.label;
  const hasParagraph =
    summary !== undefined && summary.paragraph !== false && (summary.paragraph === true || summary.hasDraft);
  const labels = {
    selection: scopeLabel('selection', editor),
    paragraph: scopeLabel('paragraph', editor),
    draft: scopeLabel('draft', editor),
  };
  return (
    <div className="panel-options-part">
      <button
        type="button"
        className="panel-disclosure"
        data-key="options"
        aria-expanded={optionsOpen}
        onClick={() => panel.change({ optionsOpen: !optionsOpen, menu: undefined })}
      >
        {isPlain ? 'Options' : `Options · ${toneLabel} · ${lengthLabel}`}
        <ChevronDown className="panel-chevron" aria-hidden="true" />
      </button>
      {optionsOpen && (
        <div className="panel-grid">
          {mode === 'rewrite' && (
            <>
              <span>Apply to</span>
              <ListBox
                {...listProps({ state, panel }, 'Scope')}
                value={effectiveScope(state)}
                options={scopeOptions(labels, summary?.hasSelection === true, hasParagraph)}
                choose={panel.chooseScope}
              />
            </>
          )}
          <span>Tone</span>
          <ListBox
            {...listProps({ state, panel }, 'Tone')}
            value={tone}
            options={TONES}
            choose={(chosen) => panel.change({ tone: chosen, menu: undefined, focus: 'Tone' })}
          />
          <span>Length</span>
          <fieldset aria-label="Length" className="panel-lengths">
            {LENGTHS.map(({ value, label, hint }) => (
              <button
                key={value}
                type="button"
                className="ui-button ui-button--tab ui-button--compact"
                title={hint}
                aria-pressed={value === length}
                onClick={() => panel.change({ length: value })}
              >
                {label}
              </button>
            ))}
          </fieldset>
        </div>
      )}
    </div>
  );
}

function StatusCard({ state, panel }: PartProps) {
  const { status, summary } = state;
  const editor = editorOf(summary);
  switch (status.phase) {
    case 'loading':
      return (
        <Status
          icon={<span className="panel-spinner" />}
          title={`Working on your ${scopeWord(summary?.mode, editor)}…`}
        />
      );
    case 'done':
      return (
        <Status icon={<WritingMark />} title={status.result.title} detail={doneDetail(status.result, editor)}>
          <UndoButton panel={panel} disabled={summary?.canUndo !== true} />
        </Status>
      );
    case 'same': {
      const detail = status.corrected
        ? `Your ${scopeWord(status.mode, editor)} looks good.`
        : 'Nothing needed to change for this.';
      return <Status look="success" icon={<Check />} title="No changes needed" detail={detail} />;
    }
    case 'undone':
      return <Status icon={<Undo2 />} title="Undone" detail={status.detail} />;
    case 'error':
      return <Status look="danger" icon={<Info />} title={ERROR_TITLE} detail={status.message} />;
    default:
      return null;
  }
}

function Status(props: {
  readonly look?: 'success' | 'danger';
  readonly icon: ComponentChildren;
  readonly title: string;
  readonly detail?: string;
  readonly children?: ComponentChildren;
}) {
  const { look = 'plain', icon, title, detail, children } = props;
  return (
    <div className={`panel-status is-${look}`}>
      {icon}
      <div>
        <strong>{title}</strong>
        {detail && <p>{detail}</p>}
      </div>
      {children}
    </div>
  );
}

function UndoButton({ panel, disabled }: { readonly panel: PanelController; readonly disabled: boolean }) {
  return (
    <button
      type="button"
      className="ui-button ui-button--quiet ui-button--compact"
      data-key="undo"
      disabled={disabled}
      onClick={panel.undo}
    >
      <Undo2 aria-hidden="true" />
      Undo
    </button>
  );
}
