import type { UnsentTextWorld } from '../../closing/unsent-text.in-page.ts';
import type { FieldFinder, FieldSurroundings } from './field-finder.in-page.ts';
import type { Editor, Field, FieldReader } from './field-reader.in-page.ts';
import type { Presence } from './left-document.ts';

/**
 * Notes which fields the person has changed, what stood there before, and by what each is found again. Runs in websites
 * as source text.
 */
export function createChanges(parts: {
  readonly fields: FieldReader;
  readonly finder: FieldFinder<Field>;
  /** Where the person has written, with what stood there before. */
  readonly typedInto: ReadonlyMap<Field, string>;
  readonly linesInEditor: (editor: HTMLElement) => string;
  readonly person: Readonly<Presence>;
  /** Hears of a choice of the person's that the page has put into a field for them. */
  readonly choseBeside: (field: Field) => void;
  /** Hears of a field that the page has taken for its next view. */
  readonly noteTaken: (field: Field) => void;
}) {
  const { fields, finder, typedInto, linesInEditor, person } = parts;
  const { isTick, isChoice, isEditor, isOutOfReach, stateOf, signsOf } = fields;
  const world = globalThis as UnsentTextWorld;
  /** How soon after a press a change of the page's own counts as the person's choice. */
  const ANSWERS_WITHIN_MS = 1_000;
  /** What the person has chosen, with what was chosen before. */
  const chosen = new Map<Field, string | undefined>();
  /** What was chosen in a list when the person came to it, and what stood in hidden fields before their last press. */
  const found = new WeakMap<Field, string>();
  /** The fields that were out of reach when the person came to the page. */
  let hidden: readonly (HTMLInputElement | HTMLSelectElement)[] = [];
  /** Whether it is still to be looked at what the last press has chosen. */
  let isFresh = false;
  const surroundings = new WeakMap<Field, FieldSurroundings | undefined>();
  /** What told whose each field was when the person began to write there. */
  const titles = new WeakMap<Field, readonly string[]>();
  /** The text before in an editor as `linesInEditor` gives it. */
  const linesBefore = new WeakMap<Field, { readonly before: string; readonly lines: string }>();
  /** All that the person has changed, also what they have sent since, with the text before. */
  const changedFields = new Map<Field, string | undefined>();
  /**
   * The fields that the person wanted to send while the page has sent nothing since, as when something is
   * missing there.
   */
  let heldBack = new WeakSet<Field>();
  /**
   * What stood in the changed fields when somebody went on within the document. Until the next press only the page
   * changes that, for what it shows now.
   */
  const atStep = new Map<Field, string>();

  const isChanged = (field: Field) => (isChoice(field) ? chosen : typedInto).has(field);

  /** Forgets the fields that the page has taken for its next view: what stands there is no longer the person's. */
  function forgetTaken(): void {
    for (const [field, state] of atStep) {
      if (signsOf(field) === state) continue;
      for (const known of [atStep, chosen, changedFields, titles, surroundings]) known.delete(field);
      parts.noteTaken(field);
      world.__orvantaForgetWriting?.(field);
    }
  }

  /** Brings the changed fields up to date. What is sent after this still counts as changed. */
  function remember(): void {
    forgetTaken();
    for (const field of changedFields.keys()) if (!field.isConnected) changedFields.delete(field);
    for (const [field, before] of chosen) changedFields.set(field, before);
    for (const [field, before] of typedInto)
      if (!isChoice(field) && !(heldBack.has(field) && changedFields.has(field)))
        changedFields.set(field, linesBeforeIn(field, before));
  }

  const linesBeforeIn = (field: Field, before: string) => linesBefore.get(field)?.lines ?? before;

  /** Notes the lines of an editor when the first event of a change comes: nothing has been written yet. */
  function noteLines(element: unknown): void {
    if (!(element instanceof HTMLElement) || !isEditor(element)) return;
    const before = typedInto.get(element);
    if (before === undefined || linesBefore.get(element)?.before === before) return;
    const lines = linesInEditor(element);
    const isBefore = lines.replace(/\s/g, '') === before.replace(/\s/g, '');
    linesBefore.set(element, { before, lines: isBefore ? lines : before });
  }

  function noteSurroundings(field: Field): void {
    if (!surroundings.has(field)) surroundings.set(field, finder.surroundingsOf(field));
    if (!titles.has(field)) titles.set(field, finder.titleOf(field));
  }

  /**
   * The words that tell whose a field is. Some pages add to a heading that the text isn't saved, or repeat
   * there what is written.
   */
  function titleFor(field: Field, text: string): readonly string[] {
    const now = finder.titleOf(field);
    const former = titles.get(field) ?? [];
    const title = former.length > 0 && former.every((word) => now.includes(word)) ? former : now;
    titles.set(field, title);
    return finder.withoutEcho(title, text);
  }

  function noteChange(field: Field, isAboutToWrite: boolean): void {
    if (atStep.has(field) && isAboutToWrite) {
      forgetTaken();
      world.__orvantaNoteWriting?.(field);
    }
    atStep.delete(field);
    noteSurroundings(field);
    if (isChoice(field) && !chosen.has(field))
      chosen.set(field, isTick(field) ? String(!(field as HTMLInputElement).checked) : found.get(field));
    remember();
  }

  /** Notes what a press may change, and what the one before it has chosen. */
  function notePress(isFirst: boolean): void {
    if (isFirst)
      hidden = [...document.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')].filter(
        (field) => !isTick(field) && isOutOfReach(field),
      );
    // Whoever types fast, or on a busy page, has pressed the next key before any timer is due.
    if (isFresh) findChosenBeside();
    for (const field of hidden) if (!chosen.has(field)) found.set(field, stateOf(field));
    isFresh = true;
  }

  /**
   * Finds what was chosen beside a field. Many pages tell only their own scripts of what was chosen in place of a list.
   */
  function findChosenBeside(): void {
    isFresh = false;
    for (const field of hidden)
      if (field instanceof HTMLSelectElement && !chosen.has(field) && stateOf(field) !== found.get(field))
        noteChosenBeside(field);
  }

  /** Notes a change that the page itself has made. */
  function changedByPage(event: Event): void {
    const [field] = event.composedPath();
    if (event.isTrusted || Date.now() > person.pressedAt + ANSWERS_WITHIN_MS) return;
    if (field instanceof HTMLSelectElement || field instanceof HTMLInputElement) noteChosenBeside(field);
  }

  function noteChosenBeside(field: HTMLInputElement | HTMLSelectElement): void {
    // What they have chosen or written there by hand comes back as such.
    const isTheirs = isChanged(field) && !fields.replaced.has(field);
    if (isTheirs || isTick(field) || !isOutOfReach(field)) return;
    // A closed dialog is filled in by its page.
    if (fields.isInClosedPart(field)) return;
    // Among fields without a name it couldn't be told from others before the page's scripts have run.
    if (!field.name && !field.id) return;
    noteSurroundings(field);
    fields.replaced.add(field);
    if (!chosen.has(field))
      chosen.set(field, found.get(field) ?? (field instanceof HTMLSelectElement ? undefined : ''));
    remember();
    parts.choseBeside(field);
  }

  return {
    /** What the person has chosen and not sent, with what was chosen before. */
    chosen: chosen as ReadonlyMap<Field, string | undefined>,
    changedFields: changedFields as ReadonlyMap<Field, string | undefined>,
    isChanged,
    forgetTaken,
    remember,
    linesBeforeIn,
    noteLines,
    noteSurroundings,
    surroundingsOf: (field: Field) => surroundings.get(field),
    titleFor,
    noteChange,
    notePress,
    findChosenBeside,
    changedByPage,
    /** Notes what is chosen in a list to which the person comes. */
    cameTo(field: HTMLSelectElement) {
      found.set(field, stateOf(field));
    },
    /** Notes that a choice was put back, with what was chosen before it. */
    choose(field: Field, before: string | undefined) {
      chosen.set(field, before);
    },
    /** The same in a page whose scripts have yet to run. */
    chooseInNewPage(field: Field, before: string | undefined, around: FieldSurroundings | undefined) {
      surroundings.set(field, around);
      fields.replaced.add(field);
      chosen.set(field, before);
    },
    /** Notes that the page has taken a choice back. */
    unchoose(field: Field) {
      chosen.delete(field);
    },
    /** Notes that a field says again what it did before the person wrote there. */
    noteAsBefore(field: Field) {
      titles.delete(field);
    },
    /** Notes that the site has a choice. It shows that from now on, unless somebody changes it there. */
    choiceWasSent(field: Field) {
      found.set(field, stateOf(field));
      chosen.delete(field);
      changedFields.delete(field);
    },
    /** Notes that the site has what stands in an editor now. */
    editorWasSaved(editor: Editor, before: string, lines: string) {
      linesBefore.set(editor, { before, lines });
      world.__orvantaNoteSaved?.(editor);
    },
    isHeldBack: (field: Field) => heldBack.has(field),
    holdBack(field: Field) {
      heldBack.add(field);
    },
    /** Notes that the page has sent something, so nothing is missing there. */
    noteSent() {
      heldBack = new WeakSet();
    },
    /** Notes that the person has sent a form. */
    formWasSent(event: Event) {
      const form = event.target as HTMLFormElement;
      const sent = [...changedFields.keys()].filter((field) => form.contains(field));
      for (const field of sent) heldBack.delete(field);
      // The page decides after this.
      setTimeout(() => {
        if (event.defaultPrevented) for (const field of sent) heldBack.add(field);
      });
      for (const field of chosen.keys()) if (field.form === form) chosen.delete(field);
    },
    /** Notes that the person goes on within the document: the page may take the fields for something else. */
    beginStep() {
      atStep.clear();
      for (const field of changedFields.keys()) atStep.set(field, signsOf(field));
    },
    endStep() {
      forgetTaken();
      atStep.clear();
    },
    isAtStep: (field: Field) => atStep.has(field),
  };
}

export type Changes = ReturnType<typeof createChanges>;
