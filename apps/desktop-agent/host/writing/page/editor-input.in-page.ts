import type { Edit } from './edit-plans.in-page.ts';
import type { FieldPlaces } from './field-places.in-page.ts';
import type { FieldText, TextRange } from './field-text.in-page.ts';
import type { ChangingField, FieldHandle } from './fields.in-page.ts';
import type { Lists } from './lists.in-page.ts';

export type WayOfItems = 'list' | 'typed';

/** What it takes to undo a change. */
export interface Steps {
  count: number;
  /** The browser knows of them, and not only the editor. */
  areInBrowserHistory: boolean;
  /** What the text was like before, besides its words. */
  readonly shape: string;
}

export type EditorInput = ReturnType<typeof createEditorInput>;

/**
 * Enters edits as a person would, by selecting, pasting and typing, and waits until an editor has taken them in.
 *
 * Runs in websites as source text.
 */
export function createEditorInput(text: FieldText, lists: Lists, { elementOf, select }: FieldPlaces) {
  /**
   * How long to wait after a change. Some editors take back what they didn't do themselves, a moment later.
   */
  const SETTLED_MS = 50;
  const MOST_LOOKS = 6;
  const MOST_ATTEMPTS = 3;
  /**
   * How long to wait after a selection. Editors that draw a change late hear of the next one that late, too.
   */
  const HEARD_MS = 120;
  /** How many turns of the engine an editor's answer to an event may take. No key comes between them. */
  const TURNS = 8;
  /**
   * Editors that begin a new paragraph at each line break. Most do so at a blank line, which stays empty in
   * these.
   */
  const partedByLines = new WeakSet<Element>();
  /**
   * Editors in which a text that is pasted into a link or format is no part of it, unless it brings that
   * along.
   */
  const pastedPlain = new WeakSet<Element>();
  /** Editors that draw a change some time after it. */
  const takingTime = new WeakSet<Element>();

  /** Editors in which a text at a link's end is no part of it. */
  const CLOSES_LINKS = '[data-lexical-editor]';

  const INLINE_FORMATS = 'a[href], b, strong, i, em, u, s, code';

  const settled = () => new Promise((resolve) => setTimeout(resolve, SETTLED_MS));

  async function reactions(): Promise<void> {
    for (let turn = 0; turn < TURNS; turn++) await undefined;
  }

  /** Waits until the field's text is as wanted. An editor draws it in its own time. */
  async function becomes(field: FieldHandle, isWanted: (now: string) => boolean): Promise<boolean> {
    await reactions();
    for (let look = 0; look < MOST_LOOKS; look++) {
      if (isWanted(text.read(field))) return true;
      await settled();
    }
    return isWanted(text.read(field));
  }

  const placeOfSelection = ({ element }: FieldHandle): Element =>
    elementOf(getSelection()?.anchorNode ?? element) ?? element;

  /**
   * Tells an editor what is selected. One with a text of its own would hear of it from the browser, but only
   * after the next key.
   */
  async function tellOfSelection(field: FieldHandle): Promise<void> {
    if (field.kind !== 'contenteditable') return;
    document.dispatchEvent(new Event('selectionchange'));
    await reactions();
    // Some look at the selection only now.
    const event = { bubbles: true, cancelable: true, composed: true, inputType: 'none' };
    placeOfSelection(field).dispatchEvent(new InputEvent('beforeinput', event));
  }

  /** Selects until it stays so. While an editor is still drawing it may put its own selection back. */
  async function selectFirmly(field: FieldHandle, range: TextRange): Promise<boolean> {
    const selection = () => `${text.caret(field)} ${getSelection()}`;
    for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
      if (!select(field, range)) return false;
      const chosen = selection();
      await new Promise((resolve) => setTimeout(resolve, HEARD_MS));
      if (selection() === chosen) break;
    }
    return true;
  }

  /**
   * Whether a text went in as it was meant. Editors may make one new paragraph where a blank line parts two.
   */
  function isWrittenAs(after: string, body: string, rest: string, replacement: string): boolean {
    const start = body.length - replacement.length;
    const joined = (part: string) => part.replace(/\n+/g, '\n');
    return (
      text.isAlike(after, body + rest) ||
      (after.length >= start + rest.length &&
        text.isAlike(after.slice(0, start), body.slice(0, start)) &&
        text.isAlike(after.slice(after.length - rest.length), rest) &&
        text.isAlike(joined(after.slice(start, after.length - rest.length)), joined(replacement)))
    );
  }

  /**
   * Keeps new words in the link that they end. Some editors put what is written at its end behind it. There
   * the new words go in before the link's last letter, which goes when they are there, unless they end with
   * it, too.
   */
  function withinLink(field: FieldHandle, edit: Edit): Edit[] {
    const { start, end, text: old, replacement, markup } = edit;
    const isWord = old && replacement && !replacement.includes('\n') && !markup;
    if (!isWord || !field.element.matches(CLOSES_LINKS)) return [edit];
    const part = text.modelIn(field)?.parts.find(({ from, to }) => from <= start && end === to);
    if (!part?.node.parentElement?.closest('a[href]')) return [edit];
    const last = [...old].at(-1) ?? '';
    const rest = { ...edit, end: end - last.length, text: old.slice(0, -last.length) };
    if (replacement.endsWith(last)) return [{ ...rest, replacement: replacement.slice(0, -last.length) }];
    const at = start + replacement.length;
    const surplus = { start: at, end: at + last.length, text: last, replacement: '' };
    return rest.text === replacement ? [surplus] : [rest, surplus];
  }

  /**
   * Makes spaces ordinary again. Where text goes in or out, those beside the links and formats around it may
   * become ones that don't break. Editors that undo this do so around the caret, when they hear of new text.
   */
  function tidySpaces(field: FieldHandle, wanted: string): void {
    const now = text.read(field);
    for (let at = now.indexOf('\u00a0'); at >= 0; at = now.indexOf('\u00a0', at + 1))
      if (wanted[at] === ' ' && select(field, { start: at + 1, end: at + 1, text: '' }))
        placeOfSelection(field).dispatchEvent(new InputEvent('input', { bubbles: true, composed: true }));
  }

  /**
   * Whether an editor has left a line break behind. Some leave the last one of what is deleted, where a line
   * begins behind it.
   */
  const isLineLeft = (after: string, { text: old, replacement }: Edit, body: string, rest: string) =>
    !replacement && old.endsWith('\n') && text.isAlike(after, `${body}\n${rest}`);

  /**
   * Makes the edits one after the other. False as soon as one has no effect, or no more are wanted. `steps`
   * counts those that were tried.
   */
  async function enterAll(
    field: ChangingField,
    edits: readonly Edit[],
    steps: Steps,
    {
      isLate = false,
      isCalledOff = () => false,
      way,
    }: { isLate?: boolean; isCalledOff?: () => boolean; way?: WayOfItems | undefined } = {},
  ): Promise<boolean> {
    let needsTime = isLate;
    for (const edit of edits.flatMap((each) => withinLink(field, each))) {
      if (isCalledOff()) return false;
      const now = text.read(field);
      const { revision } = field;
      // In plain text there is nothing to bring along.
      const isWithin = isWithinFormat(field, edit) && asCopied(field, edit).startsWith('<');
      if (way && edit.replacement.includes('\n')) await announceTyping(field, edit);
      if (!(needsTime ? await selectFirmly(field, edit) : select(field, edit))) return false;
      await tellOfSelection(field);
      await enter(field, edit, way);
      steps.count += 1;
      const body = now.slice(0, edit.start) + edit.replacement;
      const rest = now.slice(edit.end);
      const isDrawn = (after: string) => isWrittenAs(after, body, rest, edit.replacement);
      await reactions();
      needsTime ||= !isDrawn(text.read(field));
      if (needsTime) takingTime.add(field.element);
      await becomes(field, isDrawn);
      const isPastedOut = isWithin && isDrawn(text.read(field)) && !text.goesOn(field, edit.start);
      if (isPastedOut && !pastedPlain.has(field.element)) {
        // The next attempt brings it along.
        pastedPlain.add(field.element);
        return false;
      }
      if (isLineLeft(text.read(field), edit, body, rest)) {
        // As a person would, from the start of the next line.
        const caret = { start: edit.start + 1, end: edit.start + 1, text: '' };
        if (!select(field, caret)) return false;
        await tellOfSelection(field);
        await enter(field, { ...caret, replacement: '' });
        steps.count += 1;
        await becomes(field, isDrawn);
      }
      steps.areInBrowserHistory ||= field.revision !== revision;
      tidySpaces(field, body + rest);
      // Whether it is right is judged of the whole.
      if (text.read(field) === now) return false;
    }
    return true;
  }

  /**
   * Tells an editor that something will be typed. Some keep a text to go back to only when they hear of that
   * before it happens: here, of none.
   */
  async function announceTyping(field: FieldHandle, { end }: Edit): Promise<void> {
    if (!select(field, { start: end, end, text: '' })) return;
    await tellOfSelection(field);
    const event = { bubbles: true, cancelable: true, composed: true, inputType: 'insertText', data: '' };
    placeOfSelection(field).dispatchEvent(new InputEvent('beforeinput', event));
    await settled();
  }

  /**
   * Enters a text as if it were pasted over the selection: that way editors that keep a text of their own
   * take it in. Where nobody does, the browser types it.
   */
  async function enter(field: FieldHandle, edit: Edit, way?: WayOfItems): Promise<void> {
    const { isParagraphs, markup } = edit;
    let { replacement } = edit;
    if (!replacement && (await isDeletedByKey(field))) return;
    const event = { bubbles: true, cancelable: true, composed: true };
    const items = way && replacement.includes('\n') ? lists.asItems(replacement, field.element) : undefined;
    // What is pasted there may become a block, or lose its format.
    const isInBlock = text.isBlock(field);
    if (field.kind === 'contenteditable' && !(items && way === 'typed') && !isInBlock) {
      const clipboardData = new DataTransfer();
      if (markup) releaseShift(field);
      const isSpaced = isParagraphs && !partedByLines.has(field.element);
      clipboardData.setData('text/plain', isSpaced ? replacement.replaceAll('\n', '\n\n') : replacement);
      if (items) clipboardData.setData('text/html', items);
      else if (markup) clipboardData.setData('text/html', markup);
      else if (pastedPlain.has(field.element) && isWithinFormat(field, edit))
        clipboardData.setData('text/html', asCopied(field, edit));
      const offer = replacement
        ? new ClipboardEvent('paste', { ...event, clipboardData })
        : new InputEvent('beforeinput', { ...event, inputType: 'deleteContentBackward' });
      if (takesIn(field, edit, offer)) return;
    }
    if (markup) {
      // The browser itself types beside it.
      const isBehind = replacement.startsWith(edit.text);
      if (isBehind) getSelection()?.collapseToEnd();
      else getSelection()?.collapseToStart();
      replacement = isBehind ? replacement.slice(edit.text.length) : replacement.slice(0, -edit.text.length);
    }
    // Some editors keep a text to go back to whenever they hear of a replacement, and only then.
    const tellOfStep = () =>
      placeOfSelection(field).dispatchEvent(
        new InputEvent('input', { ...event, inputType: 'insertReplacementText' }),
      );
    if (field.kind === 'contenteditable') tellOfStep();
    // Its lines are parted by line feeds, as the Enter key does it there. Typed with a text they become elements.
    const hasNoElements = field.element.contentEditable === 'plaintext-only';
    const lines = hasNoElements || isInBlock ? replacement.split('\n') : [replacement];
    if (!replacement) document.execCommand('delete');
    const isBeforeLetter = /\s/.test(replacement) && !markup && keepsLinkOpen();
    for (const [index, line] of lines.entries()) {
      if (index > 0 && !(isInBlock && (await isBrokenByKey(field)))) document.execCommand('insertLineBreak');
      if (line) document.execCommand('insertText', false, line);
    }
    if (isBeforeLetter) document.execCommand('forwardDelete');
    if (field.kind === 'contenteditable') tellOfStep();
  }

  /** Whether new words have to be in the same link and format as what stands before them. */
  function isWithinFormat(field: FieldHandle, { start, replacement, markup }: Edit): boolean {
    return Boolean(replacement && !replacement.includes('\n') && !markup) && text.goesOn(field, start);
  }

  /** The new words with the links and formats that stand there, as if they had been copied from them. */
  function asCopied(field: FieldHandle, { start, replacement }: Edit): string {
    const before = text.modelIn(field)?.parts.find(({ from, to }) => from < start && start <= to);
    const place = document.createElement('div');
    place.append(replacement);
    for (
      let around = before?.node.parentElement;
      around && around !== field.element;
      around = around.parentElement
    ) {
      if (!around.matches(INLINE_FORMATS)) continue;
      const shell = around.cloneNode() as Element;
      shell.append(...place.childNodes);
      place.append(shell);
    }
    return place.innerHTML;
  }

  /** Whether the editor does it by itself, within the format that stands there. */
  function takesIn(field: FieldHandle, edit: Edit, offer: Event): boolean {
    const isWithin = isWithinFormat(field, edit);
    let isByBrowser = false;
    const note = (event: Event) => (isByBrowser ||= event.isTrusted);
    field.element.addEventListener('input', note);
    const isTaken = !placeOfSelection(field).dispatchEvent(offer);
    field.element.removeEventListener('input', note);
    if (!isTaken || !isByBrowser || !isWithin) return isTaken;
    // Some let the browser enter it as plain text. What is typed keeps the format.
    return text.goesOn(field, edit.start) || !document.execCommand('undo') || !select(field, edit);
  }

  /**
   * Whether the last letter of a link has to stay for now. Browsers put words with a space behind a link that
   * they would end, unless it is still there.
   */
  function keepsLinkOpen(): boolean {
    const selection = getSelection();
    const { anchorNode, focusNode, focusOffset } = selection ?? {};
    const isAtEnd = focusNode instanceof Text && focusNode === anchorNode && focusOffset === focusNode.length;
    if (!isAtEnd || selection?.isCollapsed || !elementOf(focusNode)?.closest('a[href]')) return false;
    selection?.modify('extend', 'backward', 'character');
    return true;
  }

  /**
   * Whether an editor has deleted the selection itself, by a key. Those that draw their text themselves break
   * when the browser takes away elements of theirs.
   */
  async function isDeletedByKey(field: FieldHandle): Promise<boolean> {
    const { anchorNode, focusNode } = getSelection() ?? {};
    if (field.kind !== 'contenteditable' || anchorNode === focusNode) return false;
    const event = { bubbles: true, cancelable: true, composed: true };
    const key = { key: 'Backspace', code: 'Backspace', keyCode: 8 };
    const before = text.read(field);
    if (placeOfSelection(field).dispatchEvent(new KeyboardEvent('keydown', { ...event, ...key })))
      return false;
    await reactions();
    // Some take the key and do nothing.
    return text.read(field) !== before;
  }

  /**
   * Whether an editor has made a line break itself, by the keys for one. Those that know of none but their
   * own do.
   */
  async function isBrokenByKey(field: FieldHandle): Promise<boolean> {
    const event = { bubbles: true, cancelable: true, composed: true };
    const keys = { key: 'Enter', code: 'Enter', keyCode: 13, shiftKey: true };
    const isTaken = !placeOfSelection(field).dispatchEvent(
      new KeyboardEvent('keydown', { ...event, ...keys }),
    );
    await reactions();
    return isTaken;
  }

  /**
   * Tells the editor that Shift is up. AI Write's own keys open its panel, where the key comes up. With it
   * down, editors paste without formats.
   */
  function releaseShift(field: FieldHandle): void {
    const shift = {
      bubbles: true,
      cancelable: true,
      composed: true,
      key: 'Shift',
      code: 'ShiftLeft',
      keyCode: 16,
    };
    for (const type of ['keydown', 'keyup'])
      placeOfSelection(field).dispatchEvent(new KeyboardEvent(type, shift));
  }

  return {
    SETTLED_MS,
    partedByLines,
    takingTime,
    settled,
    reactions,
    becomes,
    placeOfSelection,
    tellOfSelection,
    selectFirmly,
    isWrittenAs,
    enterAll,
  };
}
