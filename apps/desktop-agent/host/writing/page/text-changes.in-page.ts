import type {
  CaptureKind,
  DictationCommandMessage,
  EditorAnswers,
  EditorCommand,
  EditorRefusal,
  ScopeChoice,
} from '#shared/writing/editor.ts';
import type { TextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { Steps } from './editor-input.in-page.ts';
import type { FieldPlaces, Selected } from './field-places.in-page.ts';
import type { FieldText, Scope, TextRange } from './field-text.in-page.ts';
import type { ChangingField, FieldHandle, Fields } from './fields.in-page.ts';
import type { HeldKeys } from './held-keys.in-page.ts';
import type { Lists } from './lists.in-page.ts';
import type { TextEntry } from './text-entry.in-page.ts';
import type { TextHistory } from './text-history.in-page.ts';

/** A text as it was when the host was given it, and where the answer will go. */
interface Capture {
  readonly id: string;
  readonly kind: CaptureKind;
  readonly revision: number;
  readonly whole: string;
  readonly scope: Scope;
}

interface Change {
  readonly before: string;
  readonly after: string;
  readonly steps: Steps;
  /** Where the person was. */
  readonly selection: Selected | undefined;
  /** The words that it was meant for, where they had been chosen. */
  readonly scope: Selected | undefined;
  readonly subject?: { readonly field: HTMLInputElement; readonly text: string } | undefined;
}

interface UndoneChange extends Change {
  /** What the text was like with it, besides its words. */
  readonly shape: string;
}

/** Words that the person had selected, though they no longer are, with the text and the caret as that left them. */
interface Chosen extends Selected {
  readonly caret: number;
  readonly whole: string;
}

type SubjectOutcome = NonNullable<EditorAnswers['apply']['subject']>;

/**
 * Carries out what the host asks of a field's text. A change goes to exactly the text that was captured, or nothing
 * stays of it, and the person's caret stays where they were writing.
 *
 * Runs in websites as source text.
 */
export function createTextChanges(
  fields: Fields,
  text: FieldText,
  lists: Lists,
  {
    canInsert,
    crossesExcluded,
    write,
    undoTo,
    redoTo,
    besidePerson,
    hasTyped,
    returnTo,
    rewind,
  }: FieldPlaces & HeldKeys & TextHistory & TextEntry,
  { countWords, changedWords, movedCaret }: TextMeasures,
  newId: () => string,
  mailOrigin: string,
) {
  const LONGEST_SUBJECT = 200;
  const LONGEST_DICTATION = 100_000;
  const DICTATION_LASTS_MS = 180_000;
  /**
   * How long entering an answer may take. The host waits longer, so that it hears whether the old text is
   * back.
   */
  const LONGEST_ENTRY_MS = 20_000;
  const WORD_FORMATS = ['a[href]', 'b, strong', 'i, em', 'u', 's', 'code'];
  const LINE_FORMATS = 'li, h1, h2, h3, h4, h5, h6';

  let capture: Capture | undefined;
  /** The changes that were made, in their order, as far as they still stand. */
  const made: Change[] = [];
  /** The changes that were taken back, the next to be done again at the end. */
  const takenBack: UndoneChange[] = [];
  /**
   * Whether the person has written since the last change. An undo is of their words then, even where those
   * have gone again.
   */
  let isCovered = false;
  let chosen: Chosen | undefined;
  /** The answer that goes in now. */
  let entering: { isCalledOff: boolean; isUndone: boolean } | undefined;
  let dictation:
    | {
        field: ChangingField;
        whole: string;
        range: TextRange;
        facts: string;
        until: number;
      }
    | undefined;

  const refuse = (reason: EditorRefusal['reason']): EditorRefusal => ({ ok: false, reason });

  /** What an undo takes back now. */
  function lastChange(field: FieldHandle): Change | undefined {
    const last = isCovered ? undefined : made.at(-1);
    return last && text.isAlike(last.after, text.read(field)) ? last : undefined;
  }

  /**
   * The text that the next change is meant for. After one to a selection, or its undo, these are the same
   * words, until the person goes elsewhere. They are not selected again, because the next key would delete
   * them.
   */
  function scopeIn(field: FieldHandle, choice: ScopeChoice): Scope {
    const scope = text.scope(field, choice);
    const isOpen = choice !== 'paragraph' && choice !== 'draft' && scope.mode === 'draft';
    if (!chosen || !isOpen) return scope;
    if (text.caret(field) !== chosen.caret || text.read(field) !== chosen.whole) return scope;
    const { start, end, whole } = chosen;
    return { start, end, text: whole.slice(start, end), mode: 'selection' };
  }

  function captureScope(
    field: ChangingField,
    choice: ScopeChoice,
    kind: CaptureKind,
  ): EditorAnswers['capture'] | EditorRefusal {
    const scope = scopeIn(field, choice);
    const { mode, start, end } = scope;
    if (mode === 'unsupported') return refuse('unsupported');
    if (mode === 'unplaced') return refuse('position');
    if (text.isPartlyDrawn(field, scope)) return refuse('partly_drawn');
    const isSigned = text
      .modelIn(field)
      ?.parts.some(
        ({ node, from, to }) => from < end && to > start && text.signatureAround(node, field.element),
      );
    if (isSigned) return refuse('protected_signature');
    if (kind === 'replace') {
      if (!scope.text.trim()) return refuse('empty');
      if (crossesExcluded(field, scope, { inPieces: true })) return refuse('locked');
    } else if (!canInsert(field, end)) return refuse('locked');
    const whole = text.read(field);
    const room =
      kind === 'replace'
        ? roomIn(field, whole, scope.text)
        : roomIn(field, whole, '') - gapAfter(whole.slice(0, end)).length;
    if (room <= 0) return refuse('no_room');
    capture = { id: newId(), kind, revision: field.revision, whole, scope };
    const limit = Number.isFinite(room) && { room };
    return { ok: true, id: capture.id, mode, text: scope.text, field: fields.describe(field), ...limit };
  }

  /** How many characters the field takes in place of some of its own. */
  function roomIn({ kind, element }: FieldHandle, whole: string, replaced: string): number {
    const isLimited = kind !== 'contenteditable' && element.maxLength >= 0;
    return isLimited ? element.maxLength - whole.length + replaced.length : Number.POSITIVE_INFINITY;
  }

  async function apply(
    field: ChangingField,
    command: Extract<EditorCommand, { type: 'apply' }>,
  ): Promise<EditorAnswers['apply'] | EditorRefusal> {
    const taken = capture;
    capture = undefined;
    const isCurrent =
      taken?.id === command.captureId &&
      typeof command.text === 'string' &&
      field.element.isConnected &&
      field.revision === taken.revision &&
      text.read(field) === taken.whole;
    if (!taken || !isCurrent) return refuse('stale');

    const { kind, whole, scope } = taken;
    const subject = usableSubject(command.subject);
    const subjectField = subject ? subjectFieldFor(field) : undefined;
    let replacement = subject && !subjectField ? `${subject}\n\n${command.text}` : command.text;
    if (kind === 'brief') replacement = gapAfter(whole.slice(0, scope.end)) + replacement.trim();
    const isInsertion = kind !== 'replace';
    const range = isInsertion ? { start: scope.end, end: scope.end, text: '' } : scope;
    if (!isInsertion) replacement = lists.withoutMarks(field, scope, replacement);
    if (replacement.length > roomIn(field, whole, range.text)) return refuse('no_room');
    const formatsBefore = formatsOf(field);
    const mine = { isCalledOff: false, isUndone: false };
    entering = mine;
    const until = Date.now() + LONGEST_ENTRY_MS;
    const written = await write(field, range, replacement, whole, {
      keepsCaret: !isInsertion,
      isCalledOff: () => mine.isCalledOff || Date.now() > until,
    });
    entering = undefined;
    if (typeof written === 'string')
      return refuse(mine.isUndone && written !== 'left_over' ? 'undone' : written);
    const { text: after, steps, selection, isFormatMoved } = written;
    // Some editors take in an edit of blank lines, and are as before.
    if (!isInsertion && after === whole && text.shapeOf(field) === steps.shape)
      return {
        ok: true,
        mode: scope.mode as EditorAnswers['apply']['mode'],
        insert: false,
        words: 0,
        isUnchanged: true,
      };

    const isPlaced = subject && subjectField?.value.trim() === '';
    const caret = isInsertion || scope.mode !== 'selection' ? undefined : text.caret(field);
    const end = after.length - (whole.length - scope.end);
    chosen = caret === undefined ? undefined : { start: scope.start, end, caret, whole: after };
    const placed = isPlaced ? { field: subjectField, text: subject } : undefined;
    // A second change of the same words no longer finds them selected.
    const chosenBefore = scope.mode === 'selection' ? scope : undefined;
    made.push({ before: whole, after, steps, selection, scope: chosenBefore, subject: placed });
    takenBack.length = 0;
    isCovered = false;
    if (isPlaced) setValue(subjectField, subject);
    const outcome: SubjectOutcome = isPlaced ? 'placed' : subjectField ? 'kept' : 'in_body';
    return {
      ok: true,
      mode: scope.mode as EditorAnswers['apply']['mode'],
      insert: isInsertion,
      words: isInsertion ? countWords(replacement) : changedWords(scope.text, replacement),
      ...((isFormatMoved || areLost(formatsBefore, formatsOf(field))) && { formatsLost: true }),
      ...(subject && { subject: outcome }),
    };
  }

  function formatsOf(field: FieldHandle) {
    const count = (formats: string) => field.element.querySelectorAll(formats).length;
    const lines = text.read(field).split(/\n+/).length;
    return {
      words: WORD_FORMATS.map(count),
      lines: count(LINE_FORMATS),
      plainLines: lines - count(LINE_FORMATS),
    };
  }

  /**
   * Whether links or formats were lost, other than with their words, as in an item of a list or a heading.
   */
  function areLost(before: ReturnType<typeof formatsOf>, after: ReturnType<typeof formatsOf>): boolean {
    const isFewer = after.words.some((count, format) => count < (before.words[format] ?? 0));
    return isFewer || (after.lines < before.lines && after.plainLines > before.plainLines);
  }

  /** What parts a new text from the one before it: it begins a paragraph of its own. */
  function gapAfter(before: string): string {
    if (!before.trim() || before.endsWith('\n\n')) return '';
    return before.endsWith('\n') ? '\n' : '\n\n';
  }

  function usableSubject(subject: unknown): string {
    const isUsable =
      typeof subject === 'string' && subject.length <= LONGEST_SUBJECT && !/[\r\n]/.test(subject);
    return isUsable ? subject.trim() : '';
  }

  /**
   * The field for the subject of a mail. Only where the site is known: on others a subject is never guessed
   * to belong anywhere.
   */
  function subjectFieldFor({ kind, element }: FieldHandle): HTMLInputElement | undefined {
    if (kind === 'input' || location.origin !== mailOrigin) return undefined;
    const found = element.closest('[role="dialog"]')?.querySelector('input[name="subjectbox"]');
    const isUsable =
      found instanceof HTMLInputElement && !found.readOnly && !found.disabled && fields.hasBox(found);
    return isUsable ? found : undefined;
  }

  /**
   * Sets the value of a field and tells the page. In this world that can't have put a setter of its own before the
   * element's.
   */
  function setValue(field: HTMLInputElement, value: string): void {
    field.value = value;
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  }

  /**
   * Takes back all of a change in one go, when the person undoes it themselves. Left to the browser, it would
   * be one place at a time.
   */
  async function undoByHand(field: ChangingField): Promise<void> {
    // What stands in another field is not the editor's to take back.
    const change = made.pop();
    if (change) made.push({ ...change, subject: undefined });
    const { ok } = await undo(field);
    // Pressed again, it is the editor's.
    if (!ok) made.length = 0;
  }

  async function undo(field: ChangingField): Promise<EditorAnswers['undo'] | EditorRefusal> {
    const change = lastChange(field);
    if (!change) return refuse(made.length === 0 || isCovered ? 'nothing' : 'changed');
    text.forgetScan();
    const { before, steps, selection, scope, subject } = change;
    const shape = text.shapeOf(field);
    const restored = await besidePerson(field, async (person) => {
      field.element.focus();
      const found = await undoTo(field, before, steps);
      await returnTo(field, person, found && selection);
      return found;
    });
    if (!restored) return refuse('failed');
    if (subject?.field.isConnected && subject.field.value === subject.text) setValue(subject.field, '');
    made.pop();
    takenBack.push({ ...change, shape });
    const caret = text.selected(field) ? undefined : text.caret(field);
    chosen = scope && caret !== undefined ? { ...scope, caret, whole: text.read(field) } : undefined;
    return {
      ok: true,
      ...(made.length > 0 && { isRewritten: true }),
      ...(restored === 'words' && { formatsLost: true }),
    };
  }

  /** What the person's own redo does again now. */
  function nextChange(field: FieldHandle): UndoneChange | undefined {
    const next = takenBack.at(-1);
    return next && text.isAlike(next.before, text.read(field)) ? next : undefined;
  }

  /** Does a change again when the person redoes it, in one go, too. */
  async function redoByHand(field: ChangingField): Promise<void> {
    const next = nextChange(field);
    if (!next) return;
    text.forgetScan();
    await besidePerson(field, async (person) => {
      await redoTo(field, next.after, next.shape, next.steps);
      await returnTo(field, person, undefined);
    });
    takenBack.pop();
    if (text.isAlike(next.after, text.read(field))) made.push(next);
  }

  /** Keeps up with the person when they undo or redo something by themselves. */
  function followHistory(field: ChangingField): Promise<void> {
    return rewind(field, () => {
      isCovered = false;
      const next = takenBack.at(-1);
      if (!next || !text.isAlike(next.after, text.read(field))) return;
      takenBack.pop();
      made.push(next);
    });
  }

  /** Pins the place where dictated text will go. */
  function prepareDictation(field: ChangingField): boolean {
    const at = text.caret(field);
    const range = text.selected(field) ?? (at === undefined ? undefined : { start: at, end: at, text: '' });
    if (!range || !canInsert(field, range.start) || crossesExcluded(field, range)) return false;
    const facts = JSON.stringify(fields.describe(field));
    const until = Date.now() + DICTATION_LASTS_MS;
    dictation = { field, whole: text.read(field), range, facts, until };
    return true;
  }

  async function insertDictation(
    field: ChangingField,
    spoken: unknown,
  ): Promise<{ ok: boolean; reason?: string }> {
    const pinned = dictation;
    dictation = undefined;
    const isCurrent =
      pinned?.field === field &&
      Date.now() <= pinned.until &&
      pinned.facts === JSON.stringify(fields.describe(field));
    const isText = typeof spoken === 'string' && spoken.length > 0 && spoken.length <= LONGEST_DICTATION;
    if (!isCurrent || !isText) return refuse('stale');
    const whole = text.read(field);
    if (whole === pinned.whole)
      return { ok: typeof (await write(field, pinned.range, spoken, whole)) === 'object' };
    // What was typed meanwhile stays, also in place of what was selected, and the spoken words come behind it.
    const at = movedCaret(pinned.range.end, pinned.whole, whole);
    const gap = /\S$/.test(whole.slice(0, at)) ? ' ' : '';
    const written = await write(field, { start: at, end: at, text: '' }, gap + spoken, whole, {
      keepsCaret: true,
    });
    return { ok: typeof written === 'object' };
  }

  async function dictate(field: ChangingField, command: DictationCommandMessage) {
    if (command.type === 'insert') return insertDictation(field, command.text);
    return prepareDictation(field) ? { ok: true } : refuse('stale');
  }

  return {
    scope: scopeIn,
    capture: captureScope,
    apply,
    undo,
    undoByHand,
    redoByHand,
    followHistory,
    dictate,
    canUndo: (field: FieldHandle) => lastChange(field) !== undefined,
    canRedo: (field: FieldHandle) => nextChange(field) !== undefined,
    /** Whether a text was captured, and its answer hasn't come. */
    isAwaited: () => capture !== undefined,
    /** Notes that no answer will come any more. */
    settle(): void {
      capture = undefined;
    },
    /** Stops an answer that may be going in: the person wants the old text after all. */
    callOff(): void {
      if (entering) entering.isCalledOff = true;
    },
    /**
     * Takes an undo while an answer goes in as one of all of it, unless they have typed since. Tells whether
     * it was.
     */
    undoEntering(): boolean {
      if (!entering || hasTyped()) return false;
      entering.isCalledOff = true;
      entering.isUndone = true;
      return true;
    },
    /** Notes that somebody else changed the text. */
    edited(): void {
      isCovered = true;
      takenBack.length = 0;
    },
    /**
     * Notes that the person has typed in another field. The browser has one history for all fields of a page,
     * and would now take back what was typed there.
     */
    editedBeside(): void {
      for (const { steps } of made) steps.areInBrowserHistory = false;
    },
    forget(): void {
      capture = undefined;
      made.length = 0;
      takenBack.length = 0;
      chosen = undefined;
      dictation = undefined;
    },
  };
}
