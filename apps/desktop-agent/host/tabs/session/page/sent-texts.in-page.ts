import type { Changes } from './changes.in-page.ts';
import type { Editor, Field, FieldReader } from './field-reader.in-page.ts';
import type { Presence } from './left-document.ts';
import type { holdsWords } from './words-in-request.in-page.ts';

/** A moment at which the person changed a field, or left a changed one. */
interface Use {
  readonly field: Field;
  readonly time: number;
  readonly isChange: boolean;
  readonly state: string;
  /** It has just been: whoever leaves the page now may do so by it. */
  isLatest: boolean;
}

/** Notes what the site has got of the person's texts and choices. Runs in websites as source text. */
export function createSentTexts(parts: {
  readonly fields: FieldReader;
  readonly changes: Changes;
  readonly typedInto: ReadonlyMap<Field, string>;
  readonly linesInEditor: (editor: HTMLElement) => string;
  readonly holdsWords: typeof holdsWords;
  readonly person: Readonly<Presence>;
  readonly tellSoon: () => void;
}) {
  const { changes, typedInto, linesInEditor, person } = parts;
  const { isChoice, isEditor, stateOf, hasSendButton, isChoiceIn } = parts.fields;
  /** How soon after a change a request of the page counts as sending it. Many send each field by itself. */
  const SENDS_WITHIN_MS = 2_000;
  /**
   * How soon after a choice the page may be left by it. Some lists and forms lead to another page as soon as
   * something is chosen.
   */
  const LEAVES_WITHIN_MS = 300;
  /** What the person has just changed, and which changed fields they have just left. */
  let uses: readonly Use[] = [];
  /** What the page has sent of each field by itself. */
  const sentByPage = new WeakMap<Field, string>();
  /** What the site has taken of each field, by whatever press it was sent. */
  const siteHas = new WeakMap<Field, string>();

  function noteUse(field: Field, isChange: boolean): void {
    const time = Date.now();
    const recent = uses.filter((use) => time < use.time + 2 * SENDS_WITHIN_MS);
    // Reading an editor takes too long for each letter.
    const state = isEditor(field) && isChange ? '' : stateOf(field);
    const use: Use = { field, time, isChange, state, isLatest: true };
    uses = [...recent, use];
    // On a busy machine the page is left late by the clock, but before this timer.
    setTimeout(() => (use.isLatest = false), LEAVES_WITHIN_MS);
  }

  /** Notes that the page has sent something: that is the field that was used last. */
  function pageHasSent(at: number): void {
    changes.noteSent();
    const last = uses.findLast(({ time }) => time <= at);
    if (!last || at > last.time + SENDS_WITHIN_MS) return;
    const { field, state } = last;
    if (!isChoice(field)) sentByPage.set(field, state);
    else if (!hasSendButton(field)) changes.choiceWasSent(field);
    parts.tellSoon();
  }

  /**
   * Notes what the page has saved. What the site has got of a text that it had before, it shows from now on,
   * unless somebody changes it there.
   */
  function pageHasSaved(body: string): void {
    for (const { field } of uses)
      if (changes.chosen.has(field) && !hasSendButton(field) && isChoiceIn(body, field))
        changes.choiceWasSent(field);
    for (const [field, before] of typedInto) {
      if (isEditor(field)) editorMayBeSaved(body, field, before);
      else if (!isChoice(field) && parts.holdsWords(body, stateOf(field))) siteHas.set(field, stateOf(field));
    }
    parts.tellSoon();
  }

  function editorMayBeSaved(body: string, editor: Editor, before: string): void {
    // One that was empty may be for messages, whose page only had them checked.
    if (!before || hasSendButton(editor)) return;
    const lines = linesInEditor(editor);
    const former = changes.linesBeforeIn(editor, before).split('\n');
    // Some pages send only the lines that have changed.
    const fresh = lines.split('\n').filter((line) => !former.includes(line));
    if (parts.holdsWords(body, fresh.join('\n') || lines)) changes.editorWasSaved(editor, before, lines);
  }

  return {
    noteUse,
    pageHasSent,
    pageHasSaved,
    /** Notes that the page is being left, maybe by what was just chosen there. */
    leavesPage() {
      for (const { field, time, isChange, isLatest } of uses) {
        // Whoever has pressed something since, such as a link, leaves by that.
        if (isChange && isChoice(field) && isLatest && person.pressedAt <= time) changes.choiceWasSent(field);
      }
    },
    /** What the site has of a text. */
    sentOf: (field: Field) => (isChoice(field) ? undefined : (siteHas.get(field) ?? sentByPage.get(field))),
    /** Whether the page sends a field's text by itself. */
    isSentByPage: (field: Field) => sentByPage.has(field),
    /** Notes that the page sends by itself what is put back into a field. */
    willBeSentByPage(field: Field) {
      sentByPage.set(field, '');
    },
    forget(field: Field) {
      siteHas.delete(field);
      sentByPage.delete(field);
    },
  };
}

export type SentTexts = ReturnType<typeof createSentTexts>;
