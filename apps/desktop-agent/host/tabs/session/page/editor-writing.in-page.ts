import type { EditorContent } from './editor-content.in-page.ts';
import type { Editor, Field, FieldReader } from './field-reader.in-page.ts';
import type { LeftField, Presence } from './left-document.ts';
import type { ScrolledPlace } from './scrolled-place.in-page.ts';

/**
 * Writes texts back into editors, which take them only as from a hand: with the keyboard there, by the clipboard, and
 * some of them change by change. Runs in websites as source text.
 */
export function createEditorWriting(parts: {
  readonly fields: FieldReader;
  readonly editors: EditorContent;
  readonly scrolledPlace: ScrolledPlace;
  readonly person: Readonly<Presence>;
  /** Hears of an editor that has not taken the text. The page isn't told that it is being left. */
  readonly staysEntered: (editor: Editor, left: LeftField) => void;
}) {
  const { person, scrolledPlace } = parts;
  const { hasKeyboard, signsOf } = parts.fields;
  const { paste, select, goBehindSelection } = parts.editors;
  /** Editors that take in several changes in one go. Others hear of the next selection only when they have drawn. */
  const TAKES_WORDS = '.ProseMirror, .ql-editor, .ck-editor__editable, .jodit-wysiwyg';
  /** Editors in which only a blank line parts two paragraphs. */
  const PARTED_BY_BLANK_LINES = '.ck-editor__editable';
  const LOOKS_AFTER_MS = 60;
  const MOST_LOOKS = 20;
  /** For how long whoever presses something has the keyboard at least. */
  const KEYBOARD_MS = 1_000;
  /** The editor that is getting its text back. */
  let current: { readonly editor: Editor; readonly left: LeftField } | undefined;
  /** Texts that an editor has taken, and may show only with the next picture. A tab out of sight has none. */
  const unseen = new Map<Field, LeftField>();
  let returnKeyboard = () => {};
  let leavesUnnoticed = false;

  async function write(editor: Editor, left: LeftField): Promise<void> {
    const { value, markup, before = '', words } = left;
    const isQuick = editor.matches(TAKES_WORDS);
    let [focused, isTaken, wanted] = [document.activeElement, false, before];
    // The page around a frame may be in use, so it is held only for the moment that one paste takes.
    const scrollBack = scrolledPlace.hold(editor, words ? null : frameElement);
    current = { editor, left };
    returnKeyboard = leaveEditor;
    editor.focus({ preventScroll: true });
    if (!words) {
      getSelection()?.selectAllChildren(editor);
      isTaken = paste(editor, value, markup);
    }
    // From the end, so that the letters before are still the same.
    for (const { start, end, text } of words?.toReversed() ?? []) {
      if (!isQuick && !(await isReady())) break;
      select(editor, before.slice(0, start), before.slice(0, end));
      const pasted = editor.matches(PARTED_BY_BLANK_LINES) ? text.replaceAll('\n', '\n\n') : text;
      isTaken = paste(editor, pasted) || isTaken;
      wanted = `${wanted.slice(0, start)}${text}${wanted.slice(end)}`;
    }
    if (words && !isQuick) await comesToShow(editor, wanted);
    else goBehindSelection();
    leaveEditor();
    returnKeyboard = () => {};
    current = undefined;
    unseen.set(editor, left);
    requestAnimationFrame(() => unseen.delete(editor));
    scrollBack();
    // Some take in a text only now.
    setTimeout(scrollBack, LOOKS_AFTER_MS);

    async function isReady(): Promise<boolean> {
      for (;;) {
        const since = person.pressedAt;
        if (!hasKeyboard(editor)) {
          focused = document.activeElement;
          editor.focus({ preventScroll: true });
        }
        if (!(await comesToShow(editor, wanted))) return false;
        // Some put their own selection back when the keyboard comes to them.
        if (since === person.pressedAt) return true;
      }
    }

    function leaveEditor(): void {
      if (focused === editor || !hasKeyboard(editor)) return;
      // An editor that keeps a text of its own has to know where the keyboard is.
      leavesUnnoticed = !isTaken;
      if (leavesUnnoticed) parts.staysEntered(editor, left);
      editor.blur();
      leavesUnnoticed = false;
      if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
    }
  }

  /**
   * Whether an editor comes to show a text, and for good: one that has just drawn may still put its own
   * selection back.
   */
  async function comesToShow(editor: Editor, text: string): Promise<boolean> {
    const wanted = text.replace(/\s/g, '');
    let isShown = false;
    for (let look = 0; look < MOST_LOOKS; ) {
      await new Promise((resolve) => setTimeout(resolve, LOOKS_AFTER_MS));
      const wasShown = isShown;
      isShown = signsOf(editor) === wanted;
      const isWrittenIn = hasKeyboard(editor) && !isShown;
      if (!isWrittenIn && Date.now() < person.pressedAt + KEYBOARD_MS) continue;
      if (wasShown && isShown) return true;
      look += 1;
    }
    return false;
  }

  return {
    write,
    current: () => current,
    /** Whether an editor is being left just now without the page's knowledge. */
    leavesUnnoticed: () => leavesUnnoticed,
    /** Gives the keyboard back to where the person had it: they have pressed something. */
    returnKeyboard: () => returnKeyboard(),
    /** What the page doesn't show yet of these editors' texts. */
    unseenIn: (editors: ReadonlySet<Field>) =>
      [...unseen].flatMap(([editor, left]) => (editors.has(editor) ? [left] : [])),
    isUnseen: () => [...unseen.keys()].some(({ isConnected }) => isConnected),
  };
}

export type EditorWriting = ReturnType<typeof createEditorWriting>;
