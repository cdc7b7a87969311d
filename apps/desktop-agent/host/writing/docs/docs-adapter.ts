// AI Write in Google Docs, which draws its text on a canvas: the host edits it from outside, with the clipboard and keys.
import { randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';

import type { JsonRecord } from '#shared/checks.ts';
import { googleDocsExportUrl } from '#shared/integrations/google-docs-url.ts';
import { createSequence } from '#shared/sequence.ts';
import { escapeHtml } from '#shared/text/html-text.ts';
import type {
  CaptureKind,
  EditorAnswers,
  EditorCommand,
  EditorRefusal,
  ScopeChoice,
  ScopeMode,
  WritingFieldMetadata,
} from '#shared/writing/editor.ts';
import { createTextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { Clipboard, PageView } from '#shell/types/index.ts';
import type { EditorSession, WritingDocumentAdapter } from '../contract.ts';
import { createClipboardGuard, lineEndings } from './clipboard-guard.ts';
import {
  compare,
  createDocumentReader,
  type FetchExport,
  judgeInsertion,
  judgeReplacement,
} from './document-text.ts';
import {
  type ClipboardFlags,
  createEditorHands,
  type InputWatch,
  WHOLE_DOCUMENT_MAX_CHARS,
} from './editor-hands.ts';

const PASTE_DELAY_MS = 150;
const LONGEST_SUBJECT = 200;

/** The host's own description: the page is asked nothing. */
const DOCS_FIELD: WritingFieldMetadata = Object.freeze({
  tag: 'contenteditable',
  spellcheck: true,
  readOnly: false,
  disabled: false,
  visible: true,
});

interface Capture {
  readonly id: string;
  readonly isNew: boolean;
  readonly mode: ScopeMode;
  readonly text: string;
  readonly watch: InputWatch;
  /** While the answer is awaited. */
  readonly step: Step;
}

/** What is known of one opening of the panel. */
interface SessionState extends ClipboardFlags {
  capture?: Capture | undefined;
  /** In the form for comparing. */
  lastChange?: { readonly binding: string; readonly before: string; readonly after: string } | undefined;
}

/** One command under way. */
interface Step {
  readonly session: EditorSession & { readonly binding: string };
  readonly view: PageView;
  readonly state: SessionState;
  readonly flags: ClipboardFlags;
  /** The view still shows the document. */
  readonly isBound: () => boolean;
  /** The panel is still open for it, too. */
  readonly isCurrent: () => boolean;
  /** Whether something is selected that the person did not select. Their next key would delete it. */
  hasSelected: boolean;
}

type Scope = { readonly ok: true; readonly mode: ScopeMode; readonly text: string };

export function createDocsAdapter(parts: {
  readonly clipboard: Pick<Clipboard, 'read' | 'formats' | 'write' | 'clear'>;
  readonly fetchExport: FetchExport;
  readonly platform?: NodeJS.Platform;
  readonly sleep?: (ms: number) => Promise<unknown>;
  readonly now?: () => number;
  readonly random?: () => string;
}): WritingDocumentAdapter {
  const { platform = process.platform, sleep = pause, now = Date.now } = parts;
  const random = parts.random ?? (() => randomBytes(8).toString('hex'));
  const clipboard = createClipboardGuard(parts.clipboard);
  const reader = createDocumentReader(parts.fetchExport, sleep);
  const hands = createEditorHands({ clipboard, platform, sleep, now, random });
  const states = new WeakMap<EditorSession, SessionState>();
  /** The texts whose answer is awaited, by view. */
  const awaited = new Map<number, Capture>();
  /** Works on one document at a time. All share one clipboard and one keyboard. */
  const inTurn = createSequence();

  const bind = (view: PageView) => (view.state.closed ? null : googleDocsExportUrl(view.state.url));

  async function command(
    session: EditorSession,
    given: EditorCommand,
    { current = () => true }: { readonly current?: () => boolean } = {},
  ): Promise<JsonRecord> {
    const { view, binding } = session;
    const state = states.get(session) ?? { unrestored: false, partial: false };
    states.set(session, state);
    const isBound = () => binding !== undefined && bind(view) === binding;
    if (!binding || !isBound()) return { ...refuse('gone') };

    const flags: ClipboardFlags = { unrestored: false, partial: false };
    const isCurrent = () => current() && isBound();
    const bound = { ...session, binding };
    const step: Step = { session: bound, view, state, flags, isBound, isCurrent, hasSelected: false };
    const answer = await carryOut(step, given).catch(() => refuse('failed'));
    state.unrestored ||= flags.unrestored;
    state.partial ||= flags.partial;
    const note = state.unrestored ? 'not_restored' : state.partial ? 'partial' : undefined;
    return { ...answer, ...(note && { clipboard: note }) };
  }

  async function carryOut(step: Step, given: EditorCommand): Promise<object> {
    switch (given.type) {
      case 'summary':
        return summarize(step, given.choice);
      case 'focus':
        await step.view.focus();
        return { ok: true };
      case 'capture':
        return inTurn(() => capture(step, given.choice, given.kind));
      case 'apply':
        return inTurn(() => apply(step, given));
      case 'undo':
        return inTurn(() => undo(step));
      default:
        return refuse('invalid');
    }
  }

  /** Reads nothing: that would take the clipboard each time the panel looks. */
  function summarize({ session, state }: Step, choice: ScopeChoice): EditorAnswers['summary'] {
    const mode = choice === 'draft' || choice === 'paragraph' ? choice : 'selection';
    const canUndo = state.lastChange?.binding === session.binding;
    return { ok: true, mode, words: 0, chars: 0, preview: '', hasSelection: true, hasDraft: false, canUndo };
  }

  async function capture(
    step: Step,
    choice: ScopeChoice,
    kind: CaptureKind,
  ): Promise<EditorAnswers['capture'] | EditorRefusal> {
    const { view, state, isCurrent } = step;
    const earlier = awaited.get(view.id);
    awaited.delete(view.id);
    step.hasSelected = earlier?.step.hasSelected === true && !earlier.watch.touched();
    const watch = hands.hold(view);
    try {
      const scope = await scopeOf(step, choice, kind);
      if (!scope.ok) return scope;
      if (watch.touched()) return refuse('stale');
      if (!isCurrent()) return refuse('gone');
      const { mode, text } = scope;
      state.capture = { id: random(), isNew: kind === 'brief', mode, text, watch, step };
      awaited.set(view.id, state.capture);
      return { ok: true, id: state.capture.id, mode, text, field: { ...DOCS_FIELD } };
    } finally {
      if (!awaited.has(view.id)) await letGo(step, watch);
    }
  }

  /** Leaves the person with a caret where we had selected something, and with their keys to themselves. */
  async function letGo({ view, isBound, hasSelected }: Step, watch: InputWatch): Promise<void> {
    if (hasSelected && isBound() && !watch.touched()) await hands.collapseToEnd(view).catch(() => {});
    hands.drop(view.id);
  }

  /** Ends the waiting for an answer. A change that is going in already is seen to its end. */
  function release(viewId: number): void {
    const waiting = awaited.get(viewId);
    awaited.delete(viewId);
    if (waiting) void inTurn(() => letGo(waiting.step, waiting.watch));
  }

  async function scopeOf(step: Step, choice: ScopeChoice, kind: CaptureKind): Promise<Scope | EditorRefusal> {
    if (kind === 'insert') return refuse('replace_only');
    if (kind === 'brief') {
      // Only whether something is selected; its text goes nowhere.
      const read = await readSelection(step);
      return read.ok ? { ok: true, mode: read.text ? 'selection' : 'draft', text: '' } : read;
    }
    if (choice === 'auto' || choice === 'selection') {
      const read = await readSelection(step);
      if (!read.ok) return read;
      if (read.text) return read.text.trim() ? { ...read, mode: 'selection' } : refuse('empty');
      if (choice === 'selection') return refuse('no_selection');
    }
    if (choice !== 'paragraph') {
      const whole = await wholeDocument(step);
      if (!whole.ok) return whole;
      if (whole.text.length <= WHOLE_DOCUMENT_MAX_CHARS) return whole;
      if (choice === 'draft') return refuse('too_long');
    }
    return pageAtCaret(step);
  }

  async function wholeDocument(step: Step): Promise<Scope | EditorRefusal> {
    const { session, view, isCurrent } = step;
    const exported = await reader.read(view, session.binding);
    if (exported === undefined) return refuse('export_unavailable');
    let text = withoutLastBreaks(exported);
    // Without a tab in its address the export joins all tabs, and only says that this one might be short enough.
    if (!namesTab(session.binding) && text.length <= WHOLE_DOCUMENT_MAX_CHARS) {
      if (!isCurrent()) return refuse('gone');
      step.hasSelected = true;
      await hands.selectAll(view);
      const read = await readSelection(step);
      if (!read.ok) return read;
      if (!read.text) return refuse('export_unavailable');
      text = withoutLastBreaks(read.text);
    }
    if (!isCurrent()) return refuse('gone');
    return text.trim() ? { ok: true, mode: 'draft', text } : refuse('empty');
  }

  async function pageAtCaret(step: Step): Promise<Scope | EditorRefusal> {
    const { session, view, flags, isCurrent } = step;
    async function readParagraphs(): Promise<Scope | EditorRefusal> {
      const read = await readSelection(step);
      if (!read.ok) return read;
      if (!read.text.trim()) return refuse('no_paragraph');
      if (read.text.length > WHOLE_DOCUMENT_MAX_CHARS) return refuse('too_long');
      return { ...read, mode: 'paragraph' };
    }
    step.hasSelected = true;
    const failure = await hands.selectParagraphAtCaret(view, flags);
    if (failure) return refuse(failure);
    const paragraph = await readParagraphs();
    if (!paragraph.ok) return paragraph;
    const exported = await reader.read(view, session.binding);
    if (!isCurrent()) return refuse('gone');
    return (await hands.widenToPage(view, exported, paragraph.text)) ? readParagraphs() : paragraph;
  }

  async function readSelection({
    view,
    flags,
    isCurrent,
  }: Step): Promise<Omit<Scope, 'mode'> | EditorRefusal> {
    const read = await hands.readSelection(view, flags);
    if (!read.ok) return refuse(read.reason);
    return isCurrent() ? { ok: true, text: hands.selectedText(read.text) } : refuse('gone');
  }

  async function apply(
    step: Step,
    given: Extract<EditorCommand, { type: 'apply' }>,
  ): Promise<EditorAnswers['apply'] | EditorRefusal> {
    const { state, view } = step;
    const captured = state.capture;
    state.capture = undefined;
    if (captured?.id !== given.captureId || typeof given.text !== 'string') return refuse('stale');
    if (!awaited.delete(view.id)) return refuse('gone');
    step.hasSelected = captured.step.hasSelected;
    try {
      const body = leadOf(given.subject) + given.text;
      const replacement = lineEndings(captured.isNew ? body.trim() : body);
      if (!replacement.trim()) return refuse('empty');
      if (!captured.isNew && compare(replacement) === compare(captured.text))
        return refuse('whitespace_only');
      return await replace(step, captured, replacement);
    } finally {
      await letGo(step, captured.watch);
    }
  }

  async function replace(
    step: Step,
    captured: Capture,
    replacement: string,
  ): Promise<EditorAnswers['apply'] | EditorRefusal> {
    const { session, view, state, flags, isCurrent } = step;
    const { watch, isNew, mode } = captured;
    if (watch.touched()) return refuse('stale');
    // Can take seconds, so it comes before everything that must still hold when the text goes in.
    const before = await reader.read(view, session.binding);
    if (before === undefined) return refuse('export_unavailable');
    if (!isCurrent()) return refuse('gone');
    const target = isNew
      ? await placeForNew(step, before, replacement)
      : await selectCaptured(step, captured, before);
    if (!target.ok) return target;
    if (watch.touched()) return refuse('stale');

    const saved = await clipboard.snapshot();
    if (!saved.ok) return refuse('clipboard_unsupported');
    if (saved.lossy) flags.partial = true;
    const pasted = isNew ? target.text : replacement;
    try {
      await clipboard.put(pasted, htmlOf(pasted));
      await sleep(PASTE_DELAY_MS);
      if (!isCurrent()) return refuse('gone');
      if (!(await clipboard.holds(pasted)) || watch.touched()) return refuse('stale');
      // What is typed from here on comes after the paste.
      watch.rearm();
      await hands.paste(view);
      const judge = isNew ? judgeInsertion(pasted) : judgeReplacement(target.text, replacement);
      const { verdict, after = '' } = await reader.verify(view, session.binding, before, judge);
      if (verdict === 'applied') {
        step.hasSelected = false;
        state.lastChange = { binding: session.binding, before: compare(before), after: compare(after) };
        const words = isNew ? createTextMeasures().countWords(pasted) : null;
        return { ok: true, mode, insert: isNew, words };
      }
      if (verdict === 'unchanged') return refuse('not_applied');
      if (verdict === 'different') return refuse('unverified');
      return refuse((await recover(step, before, watch)) ? 'reverted' : 'removed');
    } finally {
      if (!(await clipboard.restore(saved.saved, pasted))) flags.unrestored = true;
    }
  }

  /** Finds the place for a new text: at the caret, or in a paragraph of its own after what is selected. */
  async function placeForNew(
    step: Step,
    before: string,
    replacement: string,
  ): Promise<Omit<Scope, 'mode'> | EditorRefusal> {
    const { view, flags, isCurrent } = step;
    let read = await readSelection(step);
    if (!read.ok) return read;
    const isAfterSelection = read.text !== '';
    if (isAfterSelection) {
      await hands.collapseToEnd(view);
      read = await readSelection(step);
      if (!read.ok) return read;
      if (read.text) return refuse('unsafe');
    }
    const failure = await hands.findCaret(view, flags, compare(before) === '');
    if (failure) return refuse(failure);
    if (!isCurrent()) return refuse('gone');
    return { ok: true, text: isAfterSelection ? `\n\n${replacement}` : replacement };
  }

  /** Selects the captured text once more, and gives it as the document now has it. */
  async function selectCaptured(
    step: Step,
    { mode, text }: Capture,
    before: string,
  ): Promise<Omit<Scope, 'mode'> | EditorRefusal> {
    if (mode === 'draft') {
      step.hasSelected = true;
      await hands.selectAll(step.view);
    }
    const read = await readSelection(step);
    if (!read.ok) return read;
    if (mode !== 'draft') return read.text && read.text === text ? read : refuse('stale');
    if (!read.text) return refuse('stale');
    const selected = compare(read.text);
    if (!namesTab(step.session.binding)) return selected === compare(text) ? read : refuse('stale');
    const whole = withoutLastBreaks(before);
    if (compare(whole) !== compare(text)) return refuse('stale');
    return selected === compare(whole) ? { ok: true, text: whole } : refuse('unsafe');
  }

  /**
   * Brings back what a paste has taken away without putting anything there. What was typed since then is
   * never undone.
   */
  async function recover(step: Step, before: string, watch: InputWatch) {
    const { session, view, isBound } = step;
    if (!isBound() || watch.touched()) return false;
    step.hasSelected = false;
    await undoIn(view);
    return reader.becomes(view, session.binding, compare(before));
  }

  /** Undoes one step, and deselects what the editor has brought back with it. */
  async function undoIn(view: PageView): Promise<void> {
    await hands.undo(view);
    await hands.collapseToEnd(view);
  }

  async function undo({
    session,
    view,
    state,
    isCurrent,
  }: Step): Promise<EditorAnswers['undo'] | EditorRefusal> {
    const change = state.lastChange;
    if (change?.binding !== session.binding) return refuse('nothing');
    const watch = hands.watch(view);
    try {
      const text = await reader.read(view, session.binding);
      if (text === undefined) return refuse('failed');
      if (compare(text) !== change.after || watch.touched()) return refuse('changed');
      if (!isCurrent()) return refuse('gone');
    } finally {
      watch.stop();
    }
    await undoIn(view);
    if (!(await reader.becomes(view, session.binding, change.before))) return refuse('failed');
    state.lastChange = undefined;
    return { ok: true };
  }

  return Object.freeze({
    kind: 'docs',
    paragraph: true,
    limits: 'document',
    acceptsPageEvents: false,
    field: DOCS_FIELD,
    handles: (view) => bind(view) !== null,
    matches: async (view) => bind(view) !== null,
    bind,
    command,
    reply: () => ({ ok: false }),
    release,
    announce: () => {},
  } satisfies WritingDocumentAdapter);
}

const refuse = (reason: EditorRefusal['reason']): EditorRefusal => ({ ok: false, reason });

const namesTab = (binding: string) => new URL(binding).searchParams.has('tab');

const withoutLastBreaks = (text: string) => lineEndings(text).replace(/\n+$/, '');

/** The subject as the beginning of the text. A document has no field for it. */
function leadOf(subject: unknown): string {
  const isUsable =
    typeof subject === 'string' &&
    subject.trim() !== '' &&
    subject.length <= LONGEST_SUBJECT &&
    !/[\r\n]/.test(subject);
  return isUsable ? `${subject.trim()}\n\n` : '';
}

/** A text as HTML. Plain line breaks would be pasted as empty paragraphs. */
function htmlOf(text: string): string {
  if (!text.includes('\n')) return '';
  return `<meta charset="utf-8">${escapeHtml(text).replaceAll('\n', '<br>')}`;
}
