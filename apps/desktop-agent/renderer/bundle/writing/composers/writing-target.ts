import type { EditorAnswers, EditorRefusal, ScopeChoice } from '#shared/writing/editor.ts';
import { createTextMeasures } from '#shared/writing/text-measures.in-page.ts';

interface Scope {
  readonly mode: 'selection' | 'draft';
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** The text of one composer, as AI Write's panel reads and changes it. */
export interface WritingTarget {
  summary(choice: ScopeChoice): EditorAnswers['summary'];
  capture(choice: ScopeChoice, kind: unknown): EditorAnswers['capture'] | EditorRefusal;
  apply(captureId: unknown, text: unknown): EditorAnswers['apply'] | EditorRefusal;
  undo(): EditorAnswers['undo'] | EditorRefusal;
  focus(): EditorAnswers['focus'];
}

type Selected = readonly [start: number, end: number];

interface Change {
  readonly before: string;
  readonly after: string;
  readonly selected: Selected;
  readonly caretAfter: number;
  /** The one before it, which can be undone next. */
  readonly earlier: Change | undefined;
}

/** The last change in each composer. It can be undone from the panel when that is opened again, too. */
const lastChanges = new WeakMap<HTMLTextAreaElement, Change>();

const keepingCaret = new WeakSet<HTMLTextAreaElement>();

/**
 * Keeps the caret in its place after an undo. The engine's own selects what had been replaced, and the next
 * key would delete that. The caret goes to where the person was writing. It may come long after the change,
 * and again after a redo.
 */
function keepCaretInHistory(element: HTMLTextAreaElement): void {
  if (keepingCaret.has(element)) return;
  keepingCaret.add(element);
  let text = element.value;
  element.addEventListener('input', (event) => {
    const [was, now] = [text, element.value];
    text = now;
    const { inputType } = event as InputEvent;
    if (inputType !== 'historyUndo' && inputType !== 'historyRedo') return;
    // The engine selects it after the event.
    setTimeout(() => {
      const caret = caretOfChange(lastChanges.get(element), was, now) ?? element.selectionEnd;
      element.setSelectionRange(caret, caret);
    });
  });
}

/**
 * Where the caret belongs after an undo or redo of this change. Undefined where something else was undone or
 * redone.
 */
function caretOfChange(change: Change | undefined, was: string, now: string): number | undefined {
  if (!change) return undefined;
  const { before, after, selected, caretAfter, earlier } = change;
  if (was === after && now === before) return selected[1];
  if (was === before && now === after) return caretAfter;
  return caretOfChange(earlier, was, now);
}

/** What measures the text. Making that takes a moment, so it waits until somebody asks. */
let measures: ReturnType<typeof createTextMeasures> | undefined;

export function createWritingTarget(element: HTMLTextAreaElement, newId: () => string): WritingTarget {
  measures ??= createTextMeasures();
  const { countWords, changedWords, difference, movedCaret, isMeaningful, preview } = measures;
  let pending: (Scope & { readonly id: string; readonly whole: string }) | undefined;
  /** What was selected before a change or its undo. The next change is for it, as long as the caret stays there. */
  let chosen: { readonly range: Selected; readonly caret: number; readonly whole: string } | undefined;

  const refuse = (reason: EditorRefusal['reason']): EditorRefusal => ({ ok: false, reason });

  function selected(): Scope | undefined {
    const { selectionStart, selectionEnd, value } = element;
    const isCaret = selectionStart === selectionEnd;
    const isChosen = isCaret && selectionEnd === chosen?.caret && value === chosen.whole;
    const [start, end] = (isChosen && chosen?.range) || [selectionStart, selectionEnd];
    const text = value.slice(start, end);
    return isMeaningful(text) ? { mode: 'selection', start, end, text } : undefined;
  }

  /** Puts the caret somewhere and selects nothing: the next key would delete it. */
  function leaveCaret(caret: number, range: Selected): void {
    element.setSelectionRange(caret, caret);
    chosen = { range, caret, whole: element.value };
  }

  /** Writes only what differs. False when the composer doesn't take it. */
  function turnInto(text: string): boolean {
    const changed = difference(element.value, text);
    if (!changed) return true;
    const { start, end, newStart, newEnd } = changed;
    return replaceFieldText(element, start, end, text.slice(newStart, newEnd)) === text;
  }

  /** The text that a change is for. A prompt has no paragraphs to choose from. */
  function scopeOf(choice: ScopeChoice): Scope {
    const { value: text } = element;
    const selection = choice === 'auto' || choice === 'selection' ? selected() : undefined;
    return selection ?? { mode: 'draft', start: 0, end: text.length, text };
  }

  return {
    summary(choice) {
      const { mode, text } = scopeOf(choice);
      return {
        ok: true,
        mode,
        words: countWords(text),
        chars: text.length,
        preview: preview(text),
        hasSelection: selected() !== undefined,
        hasDraft: element.value.trim() !== '',
        canUndo: lastChanges.get(element)?.after === element.value,
      };
    },
    capture(choice, kind) {
      if (kind !== 'replace') return refuse('replace_only');
      const scope = scopeOf(choice);
      if (!scope.text.trim()) return refuse('empty');
      pending = { ...scope, id: newId(), whole: element.value };
      return { ok: true, id: pending.id, mode: scope.mode, text: scope.text, field: {} };
    },
    apply(captureId, text) {
      const captured = pending;
      pending = undefined;
      const isCurrent =
        captured?.id === captureId && element.isConnected && element.value === captured?.whole;
      if (!captured || !isCurrent || typeof text !== 'string') return refuse('stale');
      const replacement = text.replace(/\r\n?/g, '\n');
      const before = captured.whole;
      // Where they are now: while the model worked they may have gone elsewhere in the text.
      const selection: Selected = [element.selectionStart, element.selectionEnd];
      const after = before.slice(0, captured.start) + replacement + before.slice(captured.end);
      if (!turnInto(after)) return refuse('unsafe');
      const caret = movedCaret(selection[1], before, after);
      const { start, mode } = captured;
      leaveCaret(caret, mode === 'selection' ? [start, start + replacement.length] : [caret, caret]);
      keepCaretInHistory(element);
      const earlier = lastChanges.get(element);
      lastChanges.set(element, { before, after, selected: selection, caretAfter: caret, earlier });
      const words = changedWords(captured.text, replacement);
      return { ok: true, mode: captured.mode, insert: false, words };
    },
    undo() {
      const applied = lastChanges.get(element);
      if (!applied) return refuse('nothing');
      if (element.value !== applied.after) return refuse('changed');
      if (!turnInto(applied.before)) return refuse('failed');
      leaveCaret(applied.selected[1], applied.selected);
      const { earlier } = applied;
      if (earlier) lastChanges.set(element, earlier);
      else lastChanges.delete(element);
      return { ok: true, ...(earlier && { isRewritten: true }) };
    },
    focus() {
      element.focus();
      return { ok: true };
    },
  };
}

/** Replaces part of a field as typing would, so that it can be undone there. Gives what the field holds then. */
function replaceFieldText(element: HTMLTextAreaElement, start: number, end: number, text: string): string {
  const page = element.ownerDocument;
  const before = element.value;
  const expected = before.slice(0, start) + text + before.slice(end);
  if (page.activeElement !== element) element.focus({ preventScroll: true });
  element.setSelectionRange(start, end);
  const isTyped = text ? page.execCommand('insertText', false, text) : page.execCommand('delete');
  if (isTyped && element.value === expected) return expected;

  element.value = expected;
  element.setSelectionRange(start + text.length, start + text.length);
  element.dispatchEvent(new InputEvent('input', { bubbles: true }));
  return element.value;
}
