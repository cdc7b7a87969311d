// What the panel's card shows, and what its buttons do. It never learns the text that it works on.
import type { ScopeChoice, ScopeMode } from '#shared/writing/editor.ts';
import type {
  PanelOpening,
  WritingPanelApi,
  WritingRunResult,
  WritingRunSpec,
  WritingScopeSummary,
} from '#shared/writing/panel.ts';
import {
  type DoneResult,
  ERROR_TITLE,
  editorOf,
  FIX_MISTAKES,
  modeWords,
  type PanelMode,
  problemFor,
  TOO_LONG_INSTRUCTION,
  undoneDetail,
  undoProblem,
} from './words.ts';

export const MAX_INSTRUCTION_CHARS = 200;
/** A burst of edits asks for one summary. */
const REFRESH_DELAY_MS = 80;

export type ListName = 'Format' | 'Destination' | 'Scope' | 'Tone';
export type VoiceState = 'idle' | 'starting' | 'listening' | 'transcribing';

/** The card below the choices. */
export type PanelStatus =
  | { readonly phase: 'idle' | 'loading' }
  | { readonly phase: 'undone'; readonly detail: string }
  | { readonly phase: 'done'; readonly result: DoneResult }
  | { readonly phase: 'same'; readonly mode: ScopeMode; readonly corrected: boolean }
  | { readonly phase: 'error'; readonly message: string };

export interface PanelState {
  readonly open: boolean;
  /** The small button over a document is to be shown while no panel is. */
  readonly launcher: boolean;
  readonly mode: PanelMode;
  /** From then on the mode changes only when the person says so. */
  readonly modeSelected: boolean;
  readonly status: PanelStatus;
  readonly scopeChoice: ScopeChoice;
  readonly optionsOpen: boolean;
  readonly instruction: string;
  readonly summary: WritingScopeSummary | undefined;
  /** The one list that is open. */
  readonly menu: ListName | undefined;
  readonly voice: VoiceState;
  /** These two stay from one opening to the next. */
  readonly tone: NonNullable<WritingRunSpec['tone']>;
  readonly length: NonNullable<WritingRunSpec['length']>;
  /** The control that gets the keyboard with the next drawing. */
  readonly focus: string | undefined;
  /** For screen readers. */
  readonly announcement: string;
}

const FRESH = {
  open: false,
  launcher: false,
  mode: 'rewrite',
  modeSelected: false,
  status: { phase: 'idle' },
  scopeChoice: 'auto',
  optionsOpen: false,
  instruction: '',
  summary: undefined,
  menu: undefined,
  voice: 'idle',
  focus: undefined,
  announcement: '',
} as const satisfies Partial<PanelState>;

export type PanelController = ReturnType<typeof createPanelController>;

export function createPanelController(api: WritingPanelApi, draw: (state: PanelState) => void) {
  let state: PanelState = { ...FRESH, tone: 'neutral', length: 'medium' };
  /** Moves on with every opening and closing: what was asked for one editor never shows for another. */
  let generation = 0;
  let refreshTimer: ReturnType<typeof setTimeout> | undefined;
  let editorId = '';
  /** What the cards held when they closed, by editor. It is back when the same editor is opened again. */
  const unsent = new Map<string, Pick<PanelState, 'instruction' | 'mode' | 'modeSelected'>>();
  const leaving = new Set<() => void>();

  function change(next: Partial<PanelState>): void {
    state = { ...state, ...next };
    draw(state);
    // The next drawing must not fetch the keyboard again.
    state = { ...state, focus: undefined };
  }

  /** Answers undefined when the host gave no answer, and `null` when it came too late. */
  async function ask<Answer>(request: () => Promise<Answer>): Promise<Answer | undefined | null> {
    const mine = generation;
    const answer = await request().catch(() => undefined);
    return mine === generation && state.open ? answer : null;
  }

  function start(next: Partial<PanelState>): void {
    for (const leave of leaving) leave();
    generation += 1;
    clearTimeout(refreshTimer);
    const { tone, length, open, instruction, mode, modeSelected } = state;
    if (open) unsent.delete(editorId);
    if (open && instruction) unsent.set(editorId, { instruction, mode, modeSelected });
    change({ ...FRESH, tone, length, ...next });
  }

  function begin(opening: PanelOpening): void {
    if (state.open) start({});
    editorId = opening.editorId;
    // What is typed next says what to do. On a button, its first blank would press it.
    start({ ...unsent.get(editorId), open: true, focus: 'instruction' });
    void refresh();
  }

  async function refresh(): Promise<void> {
    const answer = await ask(() => api.summary({ choice: state.scopeChoice }));
    if (answer === null) return;
    const summary = answer?.ok ? answer.summary : undefined;
    const { mode, modeSelected } = state;
    const { phase } = state.status;
    // The person has taken the change back, or has brought an undone one back, in the editor itself.
    const isOver =
      (phase === 'done' && summary?.canUndo !== true) ||
      (phase === 'undone' && summary?.canUndo === true && state.summary?.canUndo === false);
    const status = isOver ? ({ phase: 'idle' } as const) : state.status;
    const isAutomatic = summary && !modeSelected && status.phase === 'idle';
    change({
      summary,
      mode: isAutomatic ? (isEmptyEditor(summary) ? 'ai_write' : 'rewrite') : mode,
      status,
    });
  }

  const isLoading = () => state.status.phase === 'loading';

  function fail(message: string, focus?: string): void {
    change({ status: { phase: 'error', message }, focus, announcement: `${ERROR_TITLE}. ${message}` });
  }

  function showUndone(answer: Parameters<typeof undoneDetail>[0]): void {
    const detail = undoneDetail(answer);
    change({ status: { phase: 'undone', detail }, announcement: `Undone. ${detail}` });
  }

  /**
   * Gives the keyboard back to the text after a press of a button. Whoever is in the instruction stays there: the next
   * one that they type must not end up in their text.
   */
  function returnKeyboard(): void {
    const { activeElement: focused } = document;
    if (focused instanceof HTMLTextAreaElement) return;
    // Nothing here may look as if it still had the keyboard.
    if (focused instanceof HTMLElement) focused.blur();
    api.returnKeyboard().catch(() => {});
  }

  async function execute(spec: WritingRunSpec, title: string, prompt?: string): Promise<void> {
    if (isLoading()) return;
    change({ status: { phase: 'loading' }, menu: undefined, announcement: 'AI Write is working.' });
    const answer = await ask<WritingRunResult>(() => api.run(spec));
    if (answer === null) return;
    const asksForInstruction = prompt && answer?.status === 'refused' && answer.reason === 'empty';
    if (answer?.status === 'done') {
      const { status: _status, ...result } = answer;
      // What was used is spent; what the person has typed since is not.
      const isSpent = state.instruction.trim() === (spec.brief ?? spec.instruction);
      change({
        status: { phase: 'done', result: { title, ...result } },
        instruction: isSpent ? '' : state.instruction,
        announcement: `${title}. Undo restores your text.`,
      });
    } else if (answer?.status === 'same') {
      const corrected = spec.action === 'fix_grammar';
      const status = { phase: 'same', mode: answer.mode, corrected } as const;
      change({ status, announcement: 'No changes needed.' });
    } else if (answer?.status === 'error' && answer.reason === 'undone') showUndone({ ok: true });
    else if (asksForInstruction) fail(prompt, 'instruction');
    else fail(problemFor(answer));
    if (!asksForInstruction) returnKeyboard();
    await refresh();
  }

  /** A recording under way is dropped; one that is being written down is waited for. */
  function takesPress(): boolean {
    if (state.voice === 'transcribing' || isLoading()) return false;
    if (state.voice !== 'idle') for (const leave of leaving) leave();
    return true;
  }

  function fixMistakes(): void {
    if (!takesPress()) return;
    void execute({ action: 'fix_grammar', choice: state.scopeChoice }, FIX_MISTAKES.done);
  }

  function run(): void {
    if (!takesPress()) return;
    const { mode, scopeChoice: choice, tone, length, summary } = state;
    const instruction = state.instruction.trim();
    const { done, prompt } = modeWords(mode, editorOf(summary));
    const isTooLong = instruction.length > MAX_INSTRUCTION_CHARS;
    const problem = isTooLong ? TOO_LONG_INSTRUCTION : instruction ? undefined : prompt;
    if (problem) {
      fail(problem, 'instruction');
      return;
    }
    const style = { ...(tone !== 'neutral' && { tone }), ...(length !== 'medium' && { length }) };
    const wanted = {
      rewrite: instruction ? ({ action: 'custom', instruction } as const) : ({ action: 'improve' } as const),
      ai_write: { action: 'generate', brief: instruction } as const,
      draft_email: { action: 'format_email', brief: instruction } as const,
    }[mode];
    void execute({ ...wanted, choice, ...style }, done, prompt);
  }

  async function undo(): Promise<void> {
    if (state.summary?.canUndo !== true || isLoading()) return;
    const answer = await ask(api.undo);
    if (answer === null) return;
    if (answer?.ok) showUndone(answer);
    else fail(undoProblem(answer?.reason));
    returnKeyboard();
    await refresh();
  }

  return Object.freeze({
    get state() {
      return state;
    },
    change,
    fail,
    /** For what has to end when the panel closes, opens anew, or a button is pressed. */
    onLeave: (leave: () => void) => void leaving.add(leave),
    /** Tells at any later moment whether the panel is still open for the same editor. */
    watchOpening() {
      const mine = generation;
      return () => mine === generation && state.open;
    },
    run,
    fixMistakes,
    undo,
    close: () => void api.close().catch(() => {}),
    chooseScope(scopeChoice: ScopeChoice) {
      change({ scopeChoice, menu: undefined, focus: state.menu });
      void refresh();
    },
    setMode(mode: PanelMode) {
      if (isLoading()) return;
      const focus = state.menu ?? 'instruction';
      change({ mode, modeSelected: true, status: { phase: 'idle' }, menu: undefined, focus });
    },
    /** Follows the host. It may have opened the panel before this page was listening. */
    async connect() {
      api.onOpened(begin);
      api.onClosed(() => start({}));
      api.onLauncher(({ show }) => change({ launcher: show === true }));
      api.onChanged(() => {
        clearTimeout(refreshTimer);
        if (state.open) refreshTimer = setTimeout(refresh, REFRESH_DELAY_MS);
      });
      const answer = await api.ready().catch(() => undefined);
      if (state.open || !answer?.ok) return;
      if (answer.open) begin(answer);
      else if (answer.launcher) change({ launcher: true });
    },
  });
}

/** Whether an editor has nothing to rewrite. */
export function isEmptyEditor(summary: WritingScopeSummary | undefined): boolean {
  return summary?.hasDraft === false && !summary.hasSelection && summary.limits !== 'composer';
}

/** What the buttons act on, as far as it is known. */
export function effectiveScope({ summary, scopeChoice }: PanelState): ScopeMode {
  const mode = summary?.mode;
  if (mode && mode !== 'unsupported' && mode !== 'unplaced') return mode;
  return scopeChoice === 'auto' ? 'draft' : scopeChoice;
}
