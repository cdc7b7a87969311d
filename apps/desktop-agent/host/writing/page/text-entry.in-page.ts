import type { Difference, Stretch, TextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { UnsentTextWorld } from '../../tabs/contract.ts';
import type { FieldText, TextModel, TextPart, TextRange } from './field-text.in-page.ts';
import type { FieldHandle } from './fields.in-page.ts';
import type { ListPlan, Lists } from './lists.in-page.ts';

/** The field that somebody writes in, as far as changes need it. */
export type ChangingField = FieldHandle & {
  /** Counts its edits, also our own. */
  revision: number;
  /** We change it ourselves. */
  applying: boolean;
};

/** What the person had selected, or where their caret stood. */
export type Selected = Pick<TextRange, 'start' | 'end'>;

/** A stretch of a field's text that is written anew. */
interface Edit extends TextRange {
  readonly replacement: string;
  /** Each of its line breaks begins a paragraph. */
  readonly isParagraphs?: boolean;
  /** For new words beside a link or format at a line's start or end: it and they, as they would be copied. */
  readonly markup?: string;
}

type HistoryWay = 'historyUndo' | 'historyRedo';

type WayOfItems = 'list' | 'typed';

interface Plan {
  readonly edits: readonly Edit[];
  /** A link or format may be on other words afterwards. */
  readonly isFormatMoved: boolean;
}

/** What it takes to undo a change. */
export interface Steps {
  count: number;
  /** The browser knows of them, and not only the editor. */
  areInBrowserHistory: boolean;
  /** What the text was like before, besides its words. */
  readonly shape: string;
}

/** What an undo has brought back: all, or the words without some of their formats. */
export type Restored = 'all' | 'words';

export interface Written {
  readonly text: string;
  readonly steps: Steps;
  /** What the person had selected before. */
  readonly selection: Selected | undefined;
  /** A link or format may now be on other words. */
  readonly isFormatMoved: boolean;
}

/**
 * "left_over": the editor didn't take back what had gone in already. After the others the text is as it was. "in_list":
 * a line would have become an item of a list where it doesn't belong.
 */
type Failure = 'unsafe' | 'in_list' | 'left_over';

/** Somebody who may go on writing while a change is made. */
interface Person {
  /** Though their keys are held back, or since they no longer are. */
  hasActed: boolean;
  /** Keys or presses of theirs are held back. */
  isWaiting: () => boolean;
  /** From now on they find the text as it will stay, beginning with the keys and presses that were held back. */
  letGoOn: () => Promise<void>;
  holdBack: () => void;
}

export type TextEntry = ReturnType<typeof createTextEntry>;

/**
 * Writes into fields and takes it back, as a person would: by selecting, pasting and typing, so that the page notices
 * and its history knows. It is checked afterwards, or nothing stays of it.
 *
 * Runs in websites as source text.
 */
export function createTextEntry(
  text: FieldText,
  lists: Lists,
  { differences, differencesAround, movedCaret }: TextMeasures,
) {
  /** What a replacement by plain text would delete for good. */
  const ATOMIC_CONTENT = new Set(
    'IMG VIDEO AUDIO CANVAS SVG OBJECT EMBED IFRAME INPUT TEXTAREA SELECT BUTTON HR'.split(' '),
  );
  const INLINE_FORMATS = 'a[href], b, strong, i, em, u, s, code';
  /** Some editors take back what they didn't do themselves, a moment later. */
  const SETTLED_MS = 50;
  const MOST_LOOKS = 6;
  const MOST_ATTEMPTS = 3;
  /** Editors that draw a change late hear of the next selection that late, too. */
  const HEARD_MS = 120;
  /** An editor's answer to an event may take that many of the engine's turns, in which no key comes between. */
  const TURNS = 8;
  /** More would take longer than anybody waits. */
  const MOST_EDITS = 20;
  /** An editor may have made more steps of a change than we did. */
  const MOST_STEPS_BESIDES = 4;

  /** What a person does, in the order in which it comes. */
  const HELD = [
    ...['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'],
    ...['keydown', 'keyup', 'beforeinput'],
  ];
  const TYPING: Record<string, string> = {
    Enter: 'insertParagraph',
    Backspace: 'deleteContentBackward',
    Delete: 'deleteContentForward',
  };

  /** How a person takes a line out of a list, besides the Enter key, which sends the text in a chat. */
  const WAYS_OUT: readonly KeyboardEventInit[] = [
    { key: 'Tab', code: 'Tab', keyCode: 9, shiftKey: true },
    { key: 'Backspace', code: 'Backspace', keyCode: 8 },
  ];

  /** Most editors begin a new paragraph at a blank line, these at each line break: a blank line stays empty in them. */
  const partedByLines = new WeakSet<Element>();
  /**
   * How new items come into the lists of editors that make no item of a line in plain text: pasted as a list, or, where
   * that leaves an empty item behind, typed by the browser. Never by the Enter key, which sends the text in a chat.
   */
  const wayOfItems = new WeakMap<Element, WayOfItems>();
  /** These editors undo by themselves, and the browser doesn't. */
  const withOwnHistory = new WeakSet<Element>();
  /** The editor's history has changes of ours for them. */
  const written = new WeakMap<EventTarget, ChangingField>();
  document.addEventListener('input', keepCaretInHistory, true);

  const never = () => false;
  const isEditable = (node: Node | null) => node instanceof HTMLElement && node.isContentEditable;
  const elementOf = (node: Node) => (node instanceof Element ? node : node.parentElement);
  /** Editors often store a space beside a link or a chip as one that doesn't break. */
  const isAlike = (one: string, other: string) =>
    one.replaceAll('\u00a0', ' ') === other.replaceAll('\u00a0', ' ');

  /** Several paragraphs without blank lines between them. */
  const isClose = (lines: string) => lines.includes('\n') && !lines.includes('\n\n');

  /**
   * The outermost element around a node that cannot be edited, such as the name of a person who is mentioned. What can
   * be edited within such an element, such as the cell of a table, is not locked.
   */
  function lockedAround(node: Node, root: Element): Element | undefined {
    let locked: Element | undefined;
    for (
      let element = elementOf(node);
      element && element !== root && !isEditable(element);
      element = element.parentElement
    )
      locked = element;
    return locked;
  }

  function rangeBetween({ parts }: TextModel, start: number, end: number): Range | undefined {
    const isCaret = start === end;
    // A line break belongs to no part: it lies between the end of one and the start of another.
    const first =
      parts.find(({ from, to }) => from <= start && (isCaret ? start <= to : start < to)) ??
      parts.find(({ to }) => to === start);
    const last = isCaret
      ? first
      : (parts.find(({ from, to }) => from < end && end <= to) ?? parts.find(({ from }) => from === end));
    if (!first || !last) return undefined;
    const range = document.createRange();
    range.setStart(first.node, start - first.from);
    range.setEnd(last.node, end - last.from);
    return range;
  }

  /** Some editors put an empty element that cannot be edited where they draw the mark of a list's item. */
  function isContent(node: Node): boolean {
    if (node.textContent?.trim()) return true;
    return (
      node instanceof Element &&
      (node.localName.includes('-') || getComputedStyle(node).backgroundImage !== 'none')
    );
  }

  /** Some editors put one beside a line break, for the caret to have a place. */
  const isEmptyPicture = (element: Element) =>
    element instanceof HTMLImageElement &&
    element.className !== '' &&
    element.offsetWidth === 0 &&
    [...element.attributes].every(({ name, value }) => name === 'class' || !value);

  /** What some editors draw around a table whose cells can be edited. */
  function isTableFrame(node: Node): boolean {
    const own = elementOf(node)?.closest<HTMLElement>('[contenteditable]');
    return own?.contentEditable === 'false' && isEditable(own.querySelector('td, th'));
  }

  /** The cells of such a table are editors of their own. */
  function hostAround(node: Node): Element | null {
    let host = elementOf(node);
    while (host && isEditable(host.parentElement)) host = host.parentElement;
    return host;
  }

  /**
   * Whether a replacement would take away more than the text that the host was given. With `inPieces` it is written
   * within the cells of tables and around those, which stay.
   */
  function crossesExcluded(
    field: FieldHandle,
    { start, end }: Pick<TextRange, 'start' | 'end'>,
    { inPieces = false } = {},
  ): boolean {
    const model = text.modelIn(field);
    if (!model || start === end) return false;
    const range = rangeBetween(model, start, end);
    if (!range) return true;
    const { startContainer, endContainer, commonAncestorContainer: around } = range;
    if (!isEditable(elementOf(startContainer)) || !isEditable(elementOf(endContainer))) return true;
    if (startContainer === endContainer) return false;
    if (!inPieces && hostAround(startContainer) !== hostAround(endContainer)) return true;
    const known = new Set<Node>(model.parts.map(({ node }) => node));
    const walker = document.createTreeWalker(around, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (!range.intersectsNode(node) || text.isTickBox(node, field.element)) continue;
      if (inPieces && isTableFrame(node)) continue;
      if (!isEditable(elementOf(node)) && isContent(node)) return true;
      if (node instanceof Text && !known.has(node) && node.data.trim()) return true;
      if (!(node instanceof Element)) continue;
      if (isEmptyPicture(node)) continue;
      if (ATOMIC_CONTENT.has(node.tagName.toUpperCase()) || !text.isRendered(node, field.element))
        return true;
    }
    return false;
  }

  /**
   * Links and formats with words written anew on both sides of a border: it is a matter of chance which of them will be
   * on it. The last of the edits comes first.
   */
  function looseFormats(field: FieldHandle, edits: readonly Edit[]): Stretch[] {
    const { parts, text: before } = text.modelIn(field) ?? { parts: [], text: '' };
    const loose = new Map<Element, Stretch>();
    for (const [index, { start, end }] of edits.entries()) {
      const next = edits[index - 1];
      const isBeside = next && /^[^\S\n]*$/.test(before.slice(end, next.start));
      const replaced = parts.filter(({ from, to }) => from < (isBeside ? next.end : end) && to > start);
      for (const { node } of replaced) {
        const format = node.parentElement?.closest(INLINE_FORMATS);
        if (!format || replaced.every((other) => format.contains(other.node))) continue;
        const own = parts.filter((part) => format.contains(part.node));
        loose.set(format, { start: own[0]?.from ?? start, end: own.at(-1)?.to ?? end });
      }
    }
    return [...loose.values()].sort((one, other) => one.start - other.start);
  }

  /** Where text can be added in a rich editor. */
  function placeAt(model: TextModel, root: Element, index: number): Range | undefined {
    const at = rangeBetween(model, index, index);
    const locked = at && lockedAround(at.startContainer, root);
    if (at && !locked) return at;
    const place = document.createRange();
    if (locked) {
      const end = Math.max(
        ...model.parts.filter(({ node }) => locked.contains(node)).map((part: TextPart) => part.to),
      );
      if (index !== end || !isEditable(locked.parentElement)) return undefined;
      place.setStartAfter(locked);
    } else {
      // So is a blank line between two line breaks, or below one.
      const isOpen = ([{ parentElement }]: [Element, number]) =>
        isEditable(parentElement) && parentElement && !lockedAround(parentElement, root);
      const breaks = [...model.breaks].filter(isOpen);
      const [below] = breaks.find(([, at]) => at === index) ?? [];
      const [above] = breaks.find(([, at]) => at + 1 === index) ?? [];
      if (above) place.setStartAfter(above);
      else if (below) place.setStartBefore(below);
      if (above ?? below) return place;
      // An empty paragraph has a place in the text, but no text of its own.
      const hasText = (block: Element) => model.parts.some(({ node }) => block.contains(node));
      const empty = [...model.blocks].filter(
        ([block, start]) =>
          start === index && isEditable(block) && !lockedAround(block, root) && !hasText(block),
      );
      const isBlank = model.parts.length === 0 && model.blocks.size === 0 && index === 0;
      const block = empty.length === 1 ? empty[0]?.[0] : isBlank ? root : undefined;
      if (!block) return undefined;
      place.setStart(block, 0);
    }
    place.collapse(true);
    return place;
  }

  function canInsert(field: FieldHandle, index: number): boolean {
    const model = text.modelIn(field);
    return !model || placeAt(model, field.element, index) !== undefined;
  }

  /** Selects what will be replaced; false when the page doesn't let that happen. */
  function select(field: FieldHandle, { start, end, text: expected }: TextRange): boolean {
    const { element } = field;
    if (field.kind !== 'contenteditable') {
      field.element.focus();
      field.element.setSelectionRange(start, end);
      const { selectionStart, selectionEnd, value } = field.element;
      return value.slice(selectionStart ?? 0, selectionEnd ?? 0) === expected;
    }
    if (element.getRootNode() !== document) return false;
    const model = text.modelOf(element);
    const range = start === end ? placeAt(model, element, start) : rangeBetween(model, start, end);
    const selection = getSelection();
    if (!range || !selection) return false;
    element.focus();
    selection.removeAllRanges();
    selection.addRange(range);
    // Over several pieces of text the result is what tells.
    return (
      range.startContainer !== range.endContainer ||
      (selection.rangeCount > 0 && isAlike(String(selection.getRangeAt(0)), expected))
    );
  }

  /** A signature right below the text: browsers may drop the blank line before it, and nothing else. */
  function signatureBelow(field: FieldHandle, end: number) {
    const model = text.modelIn(field);
    const part = model?.parts.find(
      ({ node, from }) => from >= end && text.signatureAround(node, field.element) !== undefined,
    );
    const element = part && text.signatureAround(part.node, field.element);
    if (!model || !element || model.text.slice(end, part.from).trim()) return undefined;
    return { element, markup: element.outerHTML, tail: model.text.slice(part.from) };
  }

  function isOnlyGapGone(field: FieldHandle, after: string, body: string, tail: string): boolean {
    const part = text.modelIn(field)?.parts.find(({ node }) => text.signatureAround(node, field.element));
    return (
      part !== undefined &&
      part.from >= body.length &&
      isAlike(after.slice(0, body.length), body) &&
      after.slice(body.length, part.from).trim() === '' &&
      isAlike(after.slice(part.from), tail)
    );
  }

  /**
   * Does the work while the person's keys and presses wait, and enters those afterwards: they go where the person is,
   * and not over a selection of ours. Most editors are done before any key can come.
   */
  async function besidePerson<Result>(
    field: ChangingField,
    work: (person: Person) => Promise<Result>,
  ): Promise<Result> {
    let held: Event[] | undefined = [];
    let goBack = wayBack(field);
    const person: Person = {
      hasActed: false,
      isWaiting: () => Boolean(held?.length),
      holdBack() {
        held ??= [];
        goBack ??= wayBack(field);
      },
      async letGoOn() {
        goBack?.();
        goBack = undefined;
        const waiting = held;
        held = undefined;
        // Also for a key that comes before the browser tells the editor.
        if (waiting) await tellOfSelection(field);
        for (const event of waiting ?? []) {
          person.hasActed = true;
          repeat(event);
          await reactions();
        }
      },
    };
    function act(event: Event): void {
      if (!event.isTrusted) return;
      // What an input method puts together cannot be held back.
      if (!held || !event.cancelable) {
        person.hasActed = true;
        return;
      }
      // Without its pointer event a press would have no mouse event.
      if (!event.type.startsWith('pointer')) event.preventDefault();
      event.stopImmediatePropagation();
      held.push(event);
    }
    const listening = new AbortController();
    for (const type of HELD)
      addEventListener(type, act, { capture: true, passive: false, signal: listening.signal });
    field.applying = true;
    try {
      return await work(person);
    } finally {
      await person.letGoOn();
      field.applying = false;
      listening.abort();
    }
  }

  /** To where the person writes, when that is another field: a change needs the keyboard for a moment. */
  function wayBack({ element }: FieldHandle): (() => void) | undefined {
    let focused = document.activeElement;
    while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
    if (!(focused instanceof HTMLElement) || focused.contains(element) || element.contains(focused))
      return undefined;
    const place = focused;
    const selection = getSelection();
    const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = selection ?? {};
    const isText = place instanceof HTMLInputElement || place instanceof HTMLTextAreaElement;
    const [start, end] = isText ? [place.selectionStart, place.selectionEnd] : [null, null];
    return () => {
      place.focus();
      // Some fields select all of their text when they get the keyboard, for the next key to delete.
      if (isText && start !== null) place.setSelectionRange(start, end);
      else if (place.isContentEditable && anchorNode && focusNode)
        selection?.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
    };
  }

  /** Lets the page have an event that was held back, and does what the browser would have done. */
  function repeat(event: Event): void {
    const isKey = event instanceof KeyboardEvent || event instanceof InputEvent;
    const target = (isKey && document.activeElement) || event.target;
    const again = Reflect.construct(event.constructor, [event.type, event]) as Event;
    if (!target?.dispatchEvent(again)) return;
    if (event instanceof InputEvent) type(event.inputType, event.data);
    else if (event.type === 'mousedown') goTo(event as MouseEvent);
    else if (event instanceof KeyboardEvent && event.type === 'keydown') {
      const { key, ctrlKey, metaKey } = event;
      const inputType = TYPING[key] ?? (key.length === 1 && !ctrlKey && !metaKey ? 'insertText' : undefined);
      const data = inputType === 'insertText' ? key : null;
      const input = { bubbles: true, cancelable: true, composed: true, inputType, data };
      if (inputType && target.dispatchEvent(new InputEvent('beforeinput', input))) type(inputType, data);
    }
  }

  function type(inputType: string, data: string | null): void {
    if (data) document.execCommand('insertText', false, data);
    else if (inputType === 'deleteContentBackward') document.execCommand('delete');
    else if (inputType === 'deleteContentForward') document.execCommand('forwardDelete');
    else document.execCommand(inputType);
  }

  /** Puts the caret where somebody pressed. */
  function goTo({ target, clientX, clientY }: MouseEvent): void {
    const place = document.caretPositionFromPoint(clientX, clientY);
    const focusable = (target as Element).closest<HTMLElement>(
      'input, textarea, select, button, a[href], [tabindex], [contenteditable]',
    );
    focusable?.focus({ preventScroll: true });
    if (!place) return;
    const { offsetNode: node, offset } = place;
    if (node instanceof HTMLTextAreaElement) node.setSelectionRange(offset, offset);
    else if (isEditable(elementOf(node))) getSelection()?.collapse(node, offset);
  }

  /** A change that cannot be made whole, or is called off meanwhile, is taken back. */
  async function write(
    field: ChangingField,
    range: TextRange,
    replacement: string,
    before: string,
    { keepsCaret = false, isCalledOff = never }: { keepsCaret?: boolean; isCalledOff?: () => boolean } = {},
  ): Promise<Written | Failure> {
    if (before.slice(range.start, range.end) !== range.text) return 'unsafe';
    const list = lists.planFor(field, range, replacement);
    const wanted = planFor(field, range, replacement, { list });
    if (wanted.edits.some((edit) => crossesExcluded(field, edit))) return 'unsafe';
    const signature = signatureBelow(field, range.end);
    const rest = before.slice(range.end);
    const shape = text.shapeOf(field);
    text.forgetScan();

    function isWhole(after: string, entered = replacement): boolean {
      const body = before.slice(0, range.start) + entered;
      const isKept =
        !signature || (signature.element.isConnected && signature.element.outerHTML === signature.markup);
      return (
        isKept &&
        (isWrittenAs(after, body, rest, entered) ||
          (signature !== undefined && isOnlyGapGone(field, after, body, signature.tail)))
      );
    }
    const selection = selectionOf(field);
    const withinItems = lists.linesWithinItems(field);
    written.set(field.element, field);
    // Editors that take a text in by themselves let no event of the browser's follow.
    (globalThis as UnsentTextWorld).__orvantaNoteWriting?.(field.element);
    return besidePerson(field, async (person) => {
      /** Some editors leave it before a text that came in while the keyboard was elsewhere. */
      function placeCaret(after: string): void {
        if (keepsCaret && !selection) return;
        const caret =
          keepsCaret && selection ? movedCaret(selection.end, before, after) : after.length - rest.length;
        reselect(field, { start: caret, end: caret });
      }
      const knownWay = wayOfItems.get(field.element);
      let way = knownWay;
      let [isMisplaced, wasCrowded, areFormatsLost] = [false, false, false];
      for (const attempt of ['first', 'late', 'typed', 'whole'] as const) {
        if (attempt === 'typed') {
          if (way === knownWay) continue;
          way = 'typed';
        } else if (attempt === 'whole') {
          if (isMisplaced) continue;
          way = undefined;
        }
        const isLate = attempt !== 'first';
        const plan = isLate ? otherPlanFor(field, range, replacement, attempt, { list, wasCrowded }) : wanted;
        if (!plan) break;
        const { edits } = plan;
        const isFormatMoved = plan.isFormatMoved || areFormatsLost;
        const steps: Steps = {
          count: 0,
          areInBrowserHistory: field.kind !== 'contenteditable',
          shape,
        };
        const isEntered = await enterAll(field, edits, steps, { isLate, isCalledOff, way });
        let isComplete = isEntered && (await becomes(field, (after) => isWhole(after, list?.text)));
        const isCrowded =
          isComplete && attempt !== 'whole' && !way && lists.linesWithinItems(field) > withinItems;
        if (isCrowded) way = isLate ? 'typed' : 'list';
        wasCrowded = isCrowded;
        const isFirstOfItsWay = attempt === 'first' || (attempt === 'late' && way !== knownWay);
        const hasGaps = (wasClose: boolean) =>
          isFirstOfItsWay && wasClose && hasBlankLines(field, range.start, rest.length);
        let isSpaced = isComplete && hasGaps(list ? !list.text.includes('\n\n') : isClose(range.text));
        if (isComplete && list && !isCrowded && !isSpaced) {
          isMisplaced = !(await placeLines(field, range.start, rest.length, list.areItems, steps));
          isComplete =
            !isMisplaced &&
            (await enterLater(field, range.start, list, steps)) &&
            (await becomes(field, isWhole));
          isSpaced = isComplete && hasGaps(isClose(range.text));
        }
        if (isSpaced && !isLate) partedByLines.add(field.element);
        if (isComplete && !isSpaced && !isCrowded && !isCalledOff()) {
          if (way) wayOfItems.set(field.element, way);
          const [{ revision }, entered] = [field, text.read(field)];
          const depths = list && lists.depthsIn(field);
          placeCaret(entered);
          await person.letGoOn();
          await settled();
          // Whoever goes on typing keeps both.
          if (field.revision !== revision) return { text: entered, steps, selection, isFormatMoved };
          const after = text.read(field);
          // Some draw a line's new place in its list a moment after its words.
          isMisplaced = list !== undefined && depths !== lists.depthsIn(field);
          if (isWhole(after) && !isMisplaced) {
            if (!person.hasActed) {
              placeCaret(after);
              await tellOfSelection(field);
            }
            return { text: after, steps, selection, isFormatMoved };
          }
        }
        person.holdBack();
        // An editor knows what it has to take back only once it has noticed the change.
        await settled();
        // With nothing changed, this would take back what the person typed.
        if (text.read(field) !== before) {
          field.element.focus();
          const restored = await undoTo(field, before, steps);
          if (!restored) return 'left_over';
          areFormatsLost ||= restored === 'words';
        }
        if (isCalledOff()) break;
      }
      if (selection) reselect(field, selection);
      else deselect(field);
      if (areFormatsLost) return 'left_over';
      return isMisplaced ? 'in_list' : 'unsafe';
    });
  }

  /** Whether each new line is in a list, or out of it, as it should be. Those that have to leave one are taken out. */
  async function placeLines(
    field: ChangingField,
    start: number,
    rest: number,
    areItems: readonly boolean[],
    steps: Steps,
  ): Promise<boolean> {
    const lines = () => lists.linesIn(field, start, text.read(field).length - rest);
    for (let line = areItems.length - 1; line >= 0; line--) {
      const depth = () => lines()[line]?.depth ?? 0;
      if (lines().length !== areItems.length || (areItems[line] && !depth())) return false;
      while (!areItems[line] && depth()) {
        const place = start + (lines()[line]?.start ?? 0);
        if (!(await leaveList(field, place, depth, steps))) return false;
      }
    }
    return true;
  }

  /** What follows a line that has left a list, or that stands above one. */
  async function enterLater(
    field: ChangingField,
    start: number,
    { later }: ListPlan,
    steps: Steps,
  ): Promise<boolean> {
    for (const { line, text: replacement } of later.toReversed()) {
      const above = lists.linesIn(field, start, text.read(field).length)[line];
      if (!above) return false;
      // Some editors take in nothing but whole paragraphs.
      const whole = { text: above.text, start: start + above.start, end: start + above.end };
      const edit = { ...whole, replacement: above.text + replacement, isParagraphs: isClose(replacement) };
      if (!(await enterAll(field, [edit], steps, { isLate: true }))) return false;
    }
    return true;
  }

  async function leaveList(
    field: ChangingField,
    place: number,
    depth: () => number,
    steps: Steps,
  ): Promise<boolean> {
    const [before, whole] = [depth(), text.read(field)];
    // Browsers may leave an empty line behind it.
    const isSame = () => isAlike(text.read(field).replace(/\n+/g, '\n'), whole.replace(/\n+/g, '\n'));
    const event = { bubbles: true, cancelable: true, composed: true };
    const isOut = () => depth() < before;
    for (const keys of [...WAYS_OUT, undefined]) {
      if (!(await selectFirmly(field, { start: place, end: place, text: '' }))) return false;
      await tellOfSelection(field);
      const { revision } = field;
      const target = placeOfSelection(field);
      if (keys) {
        const isTaken = !target.dispatchEvent(new KeyboardEvent('keydown', { ...event, ...keys }));
        await reactions();
        if (!isTaken && !isOut()) continue;
      } else if (
        target.dispatchEvent(new InputEvent('beforeinput', { ...event, inputType: 'formatOutdent' }))
      )
        document.execCommand('outdent');
      const isLeft = await becomes(field, isOut);
      steps.areInBrowserHistory ||= field.revision !== revision;
      if (!isLeft && text.read(field) === whole) continue;
      steps.count += 1;
      return isLeft && isSame();
    }
    return false;
  }

  /** Where there were none, they have come between paragraphs or items. */
  function hasBlankLines(field: FieldHandle, start: number, rest: number): boolean {
    const now = text.read(field);
    return now.slice(start, now.length - rest).includes('\n\n');
  }

  /**
   * An editor that is still busy takes the same in the second time, when it is given longer. But some of them part no
   * paragraph in two at a blank line, and some take in nothing but whole ones.
   */
  function otherPlanFor(
    field: FieldHandle,
    range: TextRange,
    replacement: string,
    attempt: 'late' | 'typed' | 'whole',
    { list, wasCrowded }: { list: ListPlan | undefined; wasCrowded: boolean },
  ): Plan | undefined {
    const isRich = field.kind === 'contenteditable';
    if (attempt !== 'whole') {
      const isJoined = isRich && !range.text.includes('\n\n');
      const fresh = isJoined ? replacement.replace(/\n+/g, '\n') : replacement;
      const plan = planFor(field, range, fresh, { list });
      return wasCrowded
        ? plan
        : { ...plan, edits: plan.edits.map((edit) => ({ ...edit, isParagraphs: false })) };
    }
    if (!isRich || range.text.split('\n').length === replacement.split('\n').length) return undefined;
    const plan = planFor(field, range, replacement, { asWhole: true, list });
    return plan.edits.some((edit) => crossesExcluded(field, edit)) ? undefined : plan;
  }

  /** Editors may make one new paragraph where a blank line parts two. */
  function isWrittenAs(after: string, body: string, rest: string, replacement: string): boolean {
    const start = body.length - replacement.length;
    const joined = (part: string) => part.replace(/\n+/g, '\n');
    return (
      isAlike(after, body + rest) ||
      (after.length >= start + rest.length &&
        isAlike(after.slice(0, start), body.slice(0, start)) &&
        isAlike(after.slice(after.length - rest.length), rest) &&
        isAlike(joined(after.slice(start, after.length - rest.length)), joined(replacement)))
    );
  }

  /** Links and formats stay on their words, also where those were translated, as far as they can be made out. */
  function planFor(
    field: FieldHandle,
    range: TextRange,
    replacement: string,
    { asWhole = false, list }: { asWhole?: boolean; list: ListPlan | undefined },
  ): Plan {
    const { start, end, text: old } = range;
    if (!old && (!list || asWhole)) return { edits: [{ ...range, replacement }], isFormatMoved: false };
    // Where the paragraphs of a rich text have no blank lines between them, those of an answer mean nothing.
    const joined = replacement.replace(/\n+/g, '\n');
    const isSpaced =
      field.kind === 'contenteditable' &&
      !old.includes('\n\n') &&
      (list !== undefined || isClose(old) || !/[^\n]\n[^\n]/.test(replacement));
    const fresh = list?.text ?? (isSpaced ? joined : replacement);
    /** Lines that came or went have their places already. */
    function compare(
      measure: (was: string, is: string, offset: number) => readonly Difference[],
    ): Difference[] {
      const whole = { start: 0, end: old.length, newStart: 0, newEnd: fresh.length };
      const kept = (!asWhole && list?.kept) || [whole];
      const found = kept.flatMap((each) =>
        measure(old.slice(each.start, each.end), fresh.slice(each.newStart, each.newEnd), each.start).map(
          (one) => ({
            start: each.start + one.start,
            end: each.start + one.end,
            newStart: each.newStart + one.newStart,
            newEnd: each.newStart + one.newEnd,
          }),
        ),
      );
      const moved = (!asWhole && list?.moved) || [];
      return [...found, ...moved].sort(
        (one, other) => one.newStart - other.newStart || one.start - other.start,
      );
    }
    const plan = (found: readonly Difference[]) =>
      editsFor(field, range, fresh, found).map((edit) => ({ ...edit, isParagraphs: isSpaced }));
    const edits = plan(compare((was, is) => differences(was, is, { asWhole })));
    const loose = looseFormats(field, edits);
    if (loose.length === 0 || asWhole) return { edits, isFormatMoved: loose.length > 0 };
    const phrases = loose
      .filter((phrase) => start <= phrase.start && phrase.end <= end)
      .map((phrase) => ({ start: phrase.start - start, end: phrase.end - start }));
    let missing = 0;
    const found = compare((was, is, offset) => {
      const own = phrases
        .map((phrase) => ({ start: phrase.start - offset, end: phrase.end - offset }))
        .filter((phrase) => phrase.start >= 0 && phrase.end <= was.length);
      const around = differencesAround(was, is, own);
      missing += around.missing;
      return around.found;
    });
    const isParted = old.split('\n').length !== fresh.split('\n').length;
    return {
      edits: missing > 0 && isParted ? edits : plan(found),
      isFormatMoved: missing > 0 || phrases.length < loose.length,
    };
  }

  /**
   * Only what differs is written, so that links, formats and lists in the rest stay what they are. The last comes
   * first: that leaves the places of the others right.
   */
  function editsFor(
    field: FieldHandle,
    { start, text: old }: TextRange,
    replacement: string,
    differing: readonly Difference[],
  ): Edit[] {
    const parts = text.modelIn(field)?.parts;
    function areInOnePiece(one: Difference, other: Difference): boolean {
      if (!parts) return true;
      const [from, to] = [start + one.start, start + other.end];
      const part = parts.find((each) => each.from <= from && to <= each.to);
      // New words on both sides of a link or format are no part of it.
      const isAround =
        from === part?.from && to === part.to && one.end === one.start && other.end === other.start;
      return part !== undefined && !(isAround && part.node.parentElement?.closest(INLINE_FORMATS));
    }
    const found: Difference[] = [];
    for (const each of differing) {
      const last = found.at(-1);
      // A line feed that is written anew may become an element, which is no line break to every website.
      const isInLine = !parts || !old.slice(last?.end, each.start).includes('\n');
      if (last && isInLine && areInOnePiece(last, each))
        found[found.length - 1] = { ...each, start: last.start, newStart: last.newStart };
      else found.push(each);
    }
    while (found.length > MOST_EDITS) joinNearest(found, old);
    return found.reverse().flatMap((each) => {
      const place = belowTable(field, each, old, replacement, start);
      const { start: from, end: to, newStart, newEnd } = betweenParts(field, place, old, start);
      const edit = withLoneSpaces(field, {
        start: start + from,
        end: start + to,
        text: old.slice(from, to),
        replacement: replacement.slice(newStart, newEnd),
      });
      return withinFormat(field, edit).flatMap((one) => besideSpaces(field, one));
    });
  }

  /**
   * Some editors drop white space at the ends of what is pasted, or make it one that doesn't break, so the letters
   * beside it go in with it. Where paragraphs are joined, new words behind a link or format would take that on.
   */
  function besideSpaces(field: FieldHandle, edit: Edit): Edit[] {
    const model = text.modelIn(field);
    if (!model || edit.markup) return [edit];
    let { start, end, text: old, replacement } = edit;
    const isAcrossLines = /\n/.test(old + replacement);
    const isFormatted = (part?: TextPart) => part?.node.parentElement?.closest(INLINE_FORMATS);
    const isPlain = (part: TextPart) =>
      !isFormatted(part) &&
      !lockedAround(part.node, field.element) &&
      // A letter keeps its colour.
      (isAcrossLines || (part.from <= start && end <= part.to));
    const next = model.parts.find(({ from, to }) => from <= end && end < to);
    // Of the spaces around new words the one before a link or format stays where it is.
    if (!old && next && isFormatted(next) && replacement.endsWith(' ') && model.text[start - 1] === ' ')
      [start, end, replacement] = [start - 1, end - 1, ` ${replacement.slice(0, -1)}`];
    const previous = model.parts.find(({ from, to }) => from < start && start <= to);
    if (/^\s/.test(replacement) && previous && isPlain(previous)) {
      const letter = [...model.text.slice(previous.from, start)].at(-1) ?? '';
      const isBeside = start - letter.length === previous.from;
      if (!isBeside || !isFormatted(model.parts.find(({ to }) => to === previous.from)))
        [start, old, replacement] = [start - letter.length, letter + old, letter + replacement];
    }
    if (/\s$/.test(replacement) && next && isPlain(next)) {
      // Some editors part a paragraph that gets another one above it, and take it whole.
      const isNewAbove = !old && end === next.from && /^\n|^$/.test(model.text.slice(next.to));
      const letter = isNewAbove
        ? model.text.slice(end, next.to)
        : ([...model.text.slice(end, next.to)][0] ?? '');
      [end, old, replacement] = [end + letter.length, old + letter, replacement + letter];
    }
    const [breaks = ''] = /^\n*/.exec(old) ?? [];
    if (!breaks || !replacement || replacement.includes('\n') || !isFormatted(previous))
      return [{ start, end, text: old, replacement }];
    const middle = start + breaks.length;
    return [
      { start: middle, end, text: old.slice(breaks.length), replacement },
      { start, end: middle, text: breaks, replacement: '' },
    ];
  }

  /** A line that came between a table and what follows goes to the latter, and not into the last cell. */
  function belowTable(
    field: FieldHandle,
    found: Difference,
    old: string,
    replacement: string,
    offset: number,
  ): Difference {
    let { start, end, newStart, newEnd } = found;
    const parts = text.modelIn(field)?.parts ?? [];
    const table = (part?: TextPart) => part?.node.parentElement?.closest('table');
    const above = table(parts.findLast(({ to }) => to <= offset + start));
    const below = parts.find(({ from }) => from > offset + start);
    if (start < end || !above || !below || above.contains(below.node)) return found;
    while (old[end] === '\n' && replacement[newStart] === '\n' && replacement[newEnd] === '\n')
      [start, end, newStart, newEnd] = [start + 1, end + 1, newStart + 1, newEnd + 1];
    return { start, end, newStart, newEnd };
  }

  /** Blank lines have no text to select, so a change there goes on to the next that has some. */
  function betweenParts(field: FieldHandle, found: Difference, old: string, offset: number): Difference {
    const model = text.modelIn(field);
    let { start, end, newStart, newEnd } = found;
    const hasPlace = () =>
      !model ||
      (start === end
        ? placeAt(model, field.element, offset + start)
        : rangeBetween(model, offset + start, offset + end));
    while (!hasPlace() && old[end] === '\n') [end, newEnd] = [end + 1, newEnd + 1];
    while (!hasPlace() && old[start - 1] === '\n') [start, newStart] = [start - 1, newStart - 1];
    return { start, end, newStart, newEnd };
  }

  /**
   * Editors give a new text the link and format of what stands left of it, or right of it at a line's start. Where those
   * begin or end with the old words, the new ones go in behind its first letter, which goes when they are there, unless
   * they begin with it, too.
   */
  function withinFormat(field: FieldHandle, found: Edit): Edit[] {
    const edit = besideFormat(field, found);
    const { start, end, text: old, replacement } = edit;
    const parts = text.modelIn(field)?.parts ?? [];
    const isFormatted = (part?: TextPart) => Boolean(part?.node.parentElement?.closest(INLINE_FORMATS));
    const part = parts.find(({ from }) => from === start);
    const beside = [part, parts.find(({ to }) => to === start), parts.find(({ from }) => from === end)];
    // A longer text would be on the format that it only begins with.
    const isAtBorder = part && (end <= part.to || !isFormatted(part)) && beside.some(isFormatted);
    if (!old || !replacement || !isAtBorder || edit.markup) return [edit];
    const [first = ''] = old;
    // The first letter keeps a space behind the words in its place.
    const [space = ''] = /[^\S\n]*$/.exec(old.slice(first.length)) ?? [];
    const kept = replacement.trim() && replacement.endsWith(space) ? space.length : 0;
    const fresh = replacement.slice(0, replacement.length - kept);
    const rest = {
      start: start + first.length,
      end: end - kept,
      text: old.slice(first.length, old.length - kept),
    };
    if (fresh.startsWith(first)) return [{ ...rest, replacement: fresh.slice(first.length) }];
    return [
      { ...rest, replacement: fresh },
      { start, end: rest.start, text: first, replacement: '' },
    ];
  }

  /** New words right behind a link or format go in with the letter that follows, which has none. */
  function besideFormat(field: FieldHandle, edit: Edit): Edit {
    const { start, end, text: old, replacement } = edit;
    const model = text.modelIn(field);
    if (!model || old || !replacement || replacement.includes('\n')) return edit;
    const isFormatted = (part: TextPart) => part.node.parentElement?.closest(INLINE_FORMATS);
    const previous = model.parts.find(({ to }) => to === start);
    const next = model.parts.find(({ from }) => from === end);
    if (!previous) return next && isFormatted(next) ? withCopy(field, edit, model, next) : edit;
    if (!isFormatted(previous)) return edit;
    if (!next) return withCopy(field, edit, model, previous);
    if (isFormatted(next) || lockedAround(next.node, field.element)) return edit;
    // A space at the end would get lost in some editors.
    const [letter = ''] = /^\s*\S?/u.exec(model.text.slice(next.from, next.to)) ?? [];
    return { start, end: end + letter.length, text: letter, replacement: replacement + letter };
  }

  /** Where a line begins or ends there is no such letter. The link or format is pasted again, as somebody would copy it. */
  function withCopy(field: FieldHandle, edit: Edit, model: TextModel, { node, from, to }: TextPart): Edit {
    const words = model.text.slice(from, to);
    let copy: Node = new Text(words);
    let format = node.parentElement;
    for (let around = format; around && around !== field.element; around = around.parentElement) {
      if (!around.closest(INLINE_FORMATS)) break;
      const shell = around.cloneNode() as Element;
      shell.append(copy);
      [copy, format] = [shell, around];
    }
    // The rest of it would be parted from these words.
    if (model.parts.some((other) => other.node !== node && format?.contains(other.node))) return edit;
    const isBehind = edit.start === to;
    const place = document.createElement('div');
    place.append(...(isBehind ? [copy, edit.replacement] : [edit.replacement, copy]));
    const replacement = isBehind ? words + edit.replacement : edit.replacement + words;
    return { start: from, end: to, text: words, replacement, markup: place.innerHTML };
  }

  /** What stands between is written anew, too, and may lose its formats: as little as possible, and no line's end. */
  function joinNearest(found: Difference[], old: string): void {
    const gaps = found.slice(1).map(({ start }, index) => {
      const between = old.slice(found[index]?.end, start);
      return between.length + (between.includes('\n') ? old.length : 0);
    });
    const nearest = gaps.indexOf(Math.min(...gaps));
    const [one, next] = found.slice(nearest, nearest + 2) as [Difference, Difference];
    found.splice(nearest, 2, { ...next, start: one.start, newStart: one.newStart });
  }

  /** Browsers drop a space that is left alone between a line's start and a link or bold word: it is written, too. */
  function withLoneSpaces(field: FieldHandle, edit: Edit): Edit {
    const model = text.modelIn(field);
    const part = model?.parts.find(({ from, to }) => from <= edit.start && edit.end <= to);
    if (!model || !part || !edit.text || !edit.replacement) return edit;
    const { from, to } = part;
    const [before, after] = [model.text.slice(from, edit.start), model.text.slice(edit.end, to)];
    const isAtLineStart = from === 0 || model.text[from - 1] === '\n';
    if (!isAtLineStart || (before + after).trim()) return edit;
    return {
      start: from,
      end: to,
      text: before + edit.text + after,
      replacement: before + edit.replacement + after,
    };
  }

  /** False as soon as one has no effect, or no more are wanted. `steps` counts those that were tried. */
  async function enterAll(
    field: ChangingField,
    edits: readonly Edit[],
    steps: Steps,
    {
      isLate = false,
      isCalledOff = never,
      way,
    }: { isLate?: boolean; isCalledOff?: () => boolean; way?: WayOfItems | undefined } = {},
  ): Promise<boolean> {
    let needsTime = isLate;
    for (const edit of edits) {
      if (isCalledOff()) return false;
      const now = text.read(field);
      const { revision } = field;
      if (way && edit.replacement.includes('\n')) await announceTyping(field, edit);
      if (!(needsTime ? await selectFirmly(field, edit) : select(field, edit))) return false;
      await tellOfSelection(field);
      enter(field, edit, way);
      steps.count += 1;
      const body = now.slice(0, edit.start) + edit.replacement;
      const rest = now.slice(edit.end);
      const isDrawn = (after: string) => isWrittenAs(after, body, rest, edit.replacement);
      await reactions();
      needsTime ||= !isDrawn(text.read(field));
      await becomes(field, isDrawn);
      steps.areInBrowserHistory ||= field.revision !== revision;
      // Whether it is right is judged of the whole.
      if (text.read(field) === now) return false;
    }
    return true;
  }

  /** Some editors keep a text to go back to only when they hear of typing before it happens: here, of none. */
  async function announceTyping(field: FieldHandle, { end }: Edit): Promise<void> {
    if (!select(field, { start: end, end, text: '' })) return;
    await tellOfSelection(field);
    const event = { bubbles: true, cancelable: true, composed: true, inputType: 'insertText', data: '' };
    placeOfSelection(field).dispatchEvent(new InputEvent('beforeinput', event));
    await settled();
  }

  /** While an editor is still drawing it may put its own selection back. */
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

  /** Editors with a text of their own would hear of it from the browser, but only after the next key. */
  async function tellOfSelection(field: FieldHandle): Promise<void> {
    if (field.kind !== 'contenteditable') return;
    document.dispatchEvent(new Event('selectionchange'));
    await reactions();
    // Some look at the selection only now.
    const event = { bubbles: true, cancelable: true, composed: true, inputType: 'none' };
    placeOfSelection(field).dispatchEvent(new InputEvent('beforeinput', event));
  }

  async function reactions(): Promise<void> {
    for (let turn = 0; turn < TURNS; turn++) await undefined;
  }

  const placeOfSelection = ({ element }: FieldHandle): Element =>
    elementOf(getSelection()?.anchorNode ?? element) ?? element;

  /** An editor draws its text in its own time. */
  async function becomes(field: FieldHandle, isWanted: (now: string) => boolean): Promise<boolean> {
    await reactions();
    for (let look = 0; look < MOST_LOOKS; look++) {
      if (isWanted(text.read(field))) return true;
      await settled();
    }
    return isWanted(text.read(field));
  }

  /** By the editor's own history, as far as that goes: nothing else brings back what the text was like. */
  async function undoTo(field: ChangingField, before: string, steps: Steps): Promise<Restored | undefined> {
    const hasWords = () => isAlike(text.read(field), before);
    const isBack = () => hasWords() && text.shapeOf(field) === steps.shape;
    const look = () => text.read(field) + text.shapeOf(field);
    async function go(way: HistoryWay): Promise<{ isTaken: boolean } | undefined> {
      const now = look();
      const isTaken = goInHistory(field, way, steps.areInBrowserHistory);
      if (!(await becomes(field, () => look() !== now))) return undefined;
      // Some draw it in more than one go.
      if (!isBack() && isTaken) await settled();
      return { isTaken };
    }

    let step = 0;
    let stepOfWords: number | undefined;
    // The browser counts as we do, and what comes before may be of another field.
    for (let most = steps.count; step < most && !isBack(); step++) {
      const gone = await go('historyUndo');
      if (!gone) break;
      if (gone.isTaken) most = steps.count + MOST_STEPS_BESIDES;
      if (hasWords()) stepOfWords ??= step + 1;
    }
    if (isBack()) return 'all';
    // What the person did before that is theirs.
    for (const last = stepOfWords ?? steps.count; step > last; step--) if (!(await go('historyRedo'))) break;
    if (!hasWords() && !(await putBack(field, before))) return undefined;
    return isBack() ? 'all' : 'words';
  }

  /** As the person would. An editor that keeps a history itself takes the keys, or says that it does: then true. */
  function goInHistory(
    { kind, element }: FieldHandle,
    way: HistoryWay,
    isInBrowserHistory: boolean,
  ): boolean {
    const event = { bubbles: true, cancelable: true, composed: true };
    const isMac = navigator.platform.startsWith('Mac');
    const shiftKey = way === 'historyRedo';
    const keys = { key: shiftKey ? 'Z' : 'z', code: 'KeyZ', keyCode: 90, shiftKey };
    const press = { ...event, ...keys, ctrlKey: !isMac, metaKey: isMac };
    const isTaken =
      kind === 'contenteditable' &&
      (!element.dispatchEvent(new KeyboardEvent('keydown', press)) ||
        !element.dispatchEvent(new InputEvent('beforeinput', { ...event, inputType: way })));
    if (isTaken) withOwnHistory.add(element);
    // The browser has one history for all fields of a page.
    if (!isTaken && isInBrowserHistory) document.execCommand(way === 'historyUndo' ? 'undo' : 'redo');
    return isTaken;
  }

  /** Where no history helps, what differs is written anew, though without its formats. */
  async function putBack(field: ChangingField, before: string): Promise<boolean> {
    for (let attempt = 0; attempt < MOST_ATTEMPTS && !isAlike(text.read(field), before); attempt++) {
      const now = text.read(field);
      const range = { start: 0, end: now.length, text: now };
      const edits = editsFor(field, range, before, differences(now, before));
      if (edits.some((edit) => crossesExcluded(field, edit))) return false;
      await enterAll(field, edits, { count: 0, areInBrowserHistory: true, shape: '' });
      await settled();
    }
    return isAlike(text.read(field), before);
  }

  /**
   * As if it were pasted over the selection: that way editors that keep a text of their own take it in. Where nobody
   * does, the browser types it.
   */
  function enter(field: FieldHandle, edit: Edit, way?: WayOfItems): void {
    const { isParagraphs, markup } = edit;
    let { replacement } = edit;
    const event = { bubbles: true, cancelable: true, composed: true };
    const items = way && replacement.includes('\n') ? lists.asItems(replacement, field.element) : undefined;
    if (field.kind === 'contenteditable' && !(items && way === 'typed')) {
      const clipboardData = new DataTransfer();
      if (markup) releaseShift(field);
      const isSpaced = isParagraphs && !partedByLines.has(field.element);
      clipboardData.setData('text/plain', isSpaced ? replacement.replaceAll('\n', '\n\n') : replacement);
      if (items) clipboardData.setData('text/html', items);
      else if (markup) clipboardData.setData('text/html', markup);
      const offer = replacement
        ? new ClipboardEvent('paste', { ...event, clipboardData })
        : new InputEvent('beforeinput', { ...event, inputType: 'deleteContentBackward' });
      if (!placeOfSelection(field).dispatchEvent(offer)) return;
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
    const lines = hasNoElements ? replacement.split('\n') : [replacement];
    if (!replacement) document.execCommand('delete');
    for (const [index, line] of lines.entries()) {
      if (index > 0) document.execCommand('insertLineBreak');
      if (line) document.execCommand('insertText', false, line);
    }
    if (field.kind === 'contenteditable') tellOfStep();
  }

  /** AI Write's own keys open its panel, where the key comes up. With it down, editors paste without formats. */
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

  function selectionOf(field: FieldHandle): Selected | undefined {
    const at = text.caret(field);
    return text.selected(field) ?? (at === undefined ? undefined : { start: at, end: at });
  }

  /** Nobody's next key may meet a selection of ours. Whoever has gone into another field stays there. */
  function reselect(field: FieldHandle, { start, end }: Selected): void {
    if (field.kind !== 'contenteditable') {
      field.element.setSelectionRange(start, end);
      return;
    }
    const focused = document.activeElement;
    if (focused && !focused.contains(field.element) && !field.element.contains(focused)) return;
    const model = text.modelOf(field.element);
    const range = start === end ? placeAt(model, field.element, start) : rangeBetween(model, start, end);
    const selection = getSelection();
    if (range)
      selection?.setBaseAndExtent(
        range.startContainer,
        range.startOffset,
        range.endContainer,
        range.endOffset,
      );
    else selection?.collapseToEnd();
  }

  /** After an undo, which selects what had been replaced: the next key would delete it. */
  async function returnTo(
    field: FieldHandle,
    person: Person,
    selection: Selected | undefined,
  ): Promise<void> {
    function place(): void {
      if (!selection) deselect(field);
      // What they have typed already isn't meant to replace what they had selected.
      else reselect(field, person.isWaiting() ? { start: selection.end, end: selection.end } : selection);
    }
    place();
    if (!withOwnHistory.has(field.element)) return;
    // They may select it a moment after they have drawn the text.
    await settled();
    if (!person.hasActed) place();
  }

  /** Leaves a caret behind what is selected in the field; whether something was. */
  function deselect({ kind, element }: FieldHandle): boolean {
    if (kind !== 'contenteditable') {
      const { selectionStart, selectionEnd: end } = element;
      if (selectionStart === end) return false;
      element.setSelectionRange(end, end);
      return true;
    }
    const selection = getSelection();
    if (!selection || selection.isCollapsed || !element.contains(selection.anchorNode)) return false;
    selection.collapseToEnd();
    return true;
  }

  /**
   * An undo selects what we had replaced, and the next key would delete it. The engine undoes the last edit of the page,
   * also in a field that the person has left.
   */
  function keepCaretInHistory(event: Event): void {
    const [target] = event.composedPath();
    const field = target && written.get(target);
    const { inputType } = event as InputEvent;
    // The engine selects it after the event.
    if (field && !field.applying && (inputType === 'historyUndo' || inputType === 'historyRedo'))
      setTimeout(() => deselect(field));
  }

  /** To be called when the person undoes or redoes something. Editors with a history of their own tell nobody. */
  async function rewind(field: FieldHandle, changed: () => void): Promise<void> {
    const before = text.read(field);
    let isChanged = false;
    // Some editors select it a moment after they have drawn the text.
    for (const wait of [0, SETTLED_MS, SETTLED_MS]) {
      await new Promise((resolve) => setTimeout(resolve, wait));
      if (!isChanged && text.read(field) !== before) {
        isChanged = true;
        changed();
      }
      if (isChanged && written.has(field.element) && deselect(field)) await tellOfSelection(field);
    }
  }

  const settled = () => new Promise((resolve) => setTimeout(resolve, SETTLED_MS));

  return { isAlike, write, undoTo, besidePerson, canInsert, crossesExcluded, returnTo, rewind };
}
