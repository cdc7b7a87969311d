import type { EditorInput } from './editor-input.in-page.ts';
import type { FieldPlaces } from './field-places.in-page.ts';
import type { ChangingField, FieldHandle, Fields } from './fields.in-page.ts';

/** Somebody who may go on writing while a change is made. */
export interface Person {
  /** Though their keys are held back, or since they no longer are. */
  hasActed: boolean;
  /** Keys or presses of theirs are held back. */
  isWaiting: () => boolean;
  /** From now on they find the text as it will stay, beginning with the keys and presses that were held back. */
  letGoOn: () => Promise<void>;
  holdBack: () => void;
}

export type HeldKeys = ReturnType<typeof createHeldKeys>;

/**
 * Holds back what a person types and presses while a change is made in a field, and does it afterwards.
 *
 * Runs in websites as source text.
 */
export function createHeldKeys(
  { keyboardHolder }: Fields,
  { isEditable, elementOf }: FieldPlaces,
  { settled, reactions, tellOfSelection }: EditorInput,
) {
  /** What a person does, in the order in which it comes. */
  const HELD = [
    ...['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'],
    ...['keydown', 'keyup', 'beforeinput', 'paste'],
    ...['compositionstart', 'compositionupdate'],
  ];
  const TYPING: Record<string, string> = {
    Enter: 'insertParagraph',
    Backspace: 'deleteContentBackward',
    Delete: 'deleteContentForward',
  };
  /** Keys of which a letter is composed: it comes by itself. */
  const COMPOSING = /^(Dead|Process)$/;
  /** An accent that waits for its letter, and what makes one of both. */
  const ACCENTS: Record<string, string> = {
    '`': '\u0300',
    '´': '\u0301',
    '^': '\u0302',
    '~': '\u0303',
    '¨': '\u0308',
  };
  const MOST_WAITS_FOR_LETTER = 20;
  /** What the browser does by itself for a key with Control, or Command. */
  const COMMANDS: Record<string, string> = {
    a: 'selectAll',
    b: 'bold',
    c: 'copy',
    i: 'italic',
    u: 'underline',
    x: 'cut',
  };
  /** Whether the person has typed since the last change began. */
  let hasTyped = false;
  /** Where a key takes the caret, and how far with Control held. */
  const MOVES: Record<string, readonly [direction: string, by: string, byFar: string]> = {
    ArrowLeft: ['left', 'character', 'word'],
    ArrowRight: ['right', 'character', 'word'],
    ArrowUp: ['backward', 'line', 'paragraph'],
    ArrowDown: ['forward', 'line', 'paragraph'],
    Home: ['backward', 'lineboundary', 'documentboundary'],
    End: ['forward', 'lineboundary', 'documentboundary'],
  };

  /**
   * Does the work while the person's keys and presses wait, and enters those afterwards: they go where the person is,
   * and not over a selection of ours. Most editors are done before any key can come.
   */
  async function besidePerson<Result>(
    field: ChangingField,
    work: (person: Person) => Promise<Result>,
  ): Promise<Result> {
    let held: Event[] | undefined = [];
    hasTyped = false;
    let goBack = wayBack(field);
    let accent = '';
    let lastKey = '';
    let lastCode = '';
    /** Selects again what was selected before a composition that was kept out of the text. */
    let reselect = () => {};
    const person: Person = {
      hasActed: false,
      isWaiting: () => Boolean(held?.length),
      holdBack() {
        held ??= [];
        goBack ??= wayBack(field);
      },
      async letGoOn() {
        reselect();
        goBack?.();
        goBack = undefined;
        // Also for a key that comes before the browser tells the editor.
        if (held) await tellOfSelection(field);
        // Whatever comes meanwhile waits for its turn.
        for (let event = await next(); event; event = await next()) {
          person.hasActed = true;
          const isMove =
            event.type === 'mousedown' || (event.type === 'keydown' && moveOf(event) !== undefined);
          // An editor that is still drawing puts the caret back to where it had it.
          if (isMove) await settled();
          reselect();
          repeat(event);
          await reactions();
          // Else the next letter stands here on the screen, and there in what the editor itself holds.
          if (isMove) await tellOfSelection(field);
        }
        held = undefined;
      },
    };
    async function next(): Promise<Event | undefined> {
      for (let wait = 0; accent && !held?.length && wait < MOST_WAITS_FOR_LETTER; wait++) await settled();
      if (accent && !held?.length) write('');
      return held?.shift();
    }
    /** Holds back a text that came without a key of its own, or whose accent did. */
    function write(text: string): void {
      const data = accent ? withAccent(text, accent) : text;
      accent = '';
      const input = { bubbles: true, cancelable: true, composed: true, inputType: 'insertText', data };
      held?.push(new InputEvent('beforeinput', input));
    }
    /**
     * Keeps a composition out of the text. Without a selection the browser has no place for what an input
     * method puts together, and gives it up.
     */
    function keepOut({ data }: InputEvent): void {
      const selection = keyboardHolder()?.ownerDocument.getSelection();
      const putBack = placeOfKeyboard();
      selection?.removeAllRanges();
      reselect = () => {
        reselect = () => {};
        if (selection?.rangeCount === 0) putBack?.();
      };
      setTimeout(() => reselect());
      if (data && ACCENTS[data] && !accent) accent = data;
      else if (data) write(data);
    }
    function act(event: Event): void {
      if (!event.isTrusted) return;
      // The letter may follow its accent before any timer.
      reselect();
      const { key = '', code = '' } = event as KeyboardEvent;
      hasTyped ||=
        event.type === 'keydown'
          ? inputTypeOf(event as KeyboardEvent) !== undefined
          : event.type === 'beforeinput' || event.type === 'paste';
      if (!held) {
        person.hasActed = true;
        return;
      }
      event.stopImmediatePropagation();
      if (event.type === 'beforeinput' && !event.cancelable) keepOut(event as InputEvent);
      // The editor hears of no composition that won't end.
      if (!event.cancelable || event.type.startsWith('composition')) return;
      const isLetter = event.type === 'keydown' && inputTypeOf(event as KeyboardEvent) === 'insertText';
      // The letter comes with its accent, when its key is left to the browser.
      const isAccented = isLetter && lastKey === 'Dead';
      if (event.type === 'keydown' && key !== 'Shift') [lastKey, lastCode] = [key, code];
      // The input method had given up, and brings no letter for a key that it took.
      const isLost = event.type === 'keyup' && code === lastCode;
      if (isLost && accent && key.length === 1) write(key);
      // Without its pointer event a press would have no mouse event, and without its keys nothing would be pasted.
      if (!event.type.startsWith('pointer') && !isPasteKey(event) && !isAccented) event.preventDefault();
      if (isAccented || COMPOSING.test(key)) return;
      const text = isLetter ? key : (event as InputEvent).data;
      if (accent && text) write(text);
      else held.push(event.type === 'paste' ? withOwnData(event as ClipboardEvent) : event);
    }
    const listening = new AbortController();
    for (const place of windowsIn(window.top ?? window))
      for (const name of HELD)
        place.addEventListener(name, act, { capture: true, passive: false, signal: listening.signal });
    field.applying = true;
    try {
      return await work(person);
    } finally {
      await person.letGoOn();
      field.applying = false;
      listening.abort();
    }
  }

  /** A letter with its accent, as the keyboard would have made it of both. */
  function withAccent(text: string, accent: string): string {
    const mark = ACCENTS[accent] ?? '';
    if (text.normalize('NFD').includes(mark)) return text;
    const both = (text + mark).normalize();
    return both.length === text.length ? both : accent + text.trim();
  }

  /** A window and all frames in it, as far as they are of this site: the person may go on in any of them. */
  function windowsIn(place: Window): Window[] {
    const inner = Array.from({ length: place.length }, (_, at) => place[at] as Window);
    return [place, ...inner.filter(isOfThisSite).flatMap(windowsIn)];
  }

  function isOfThisSite(place: Window): boolean {
    try {
      return Boolean(place.document);
    } catch {
      return false;
    }
  }

  /**
   * The way back to where the person writes, when that is another field: a change needs the keyboard for a
   * moment.
   */
  function wayBack({ element }: FieldHandle): (() => void) | undefined {
    const focused = keyboardHolder();
    if (!focused || element.contains(focused)) return undefined;
    for (let at: Element | null = element; at; at = at.ownerDocument.defaultView?.frameElement ?? null)
      if (focused.contains(at)) return undefined;
    return placeOfKeyboard();
  }

  /** Gives the keyboard back to what has it now, with the same selection. */
  function placeOfKeyboard(): (() => void) | undefined {
    const place = keyboardHolder() as (HTMLInputElement & Partial<HTMLIFrameElement>) | null;
    if (!place) return undefined;
    const { ownerDocument, selectionStart: start, selectionEnd: end } = place;
    const selection = ownerDocument.getSelection();
    const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = selection ?? {};
    return () => {
      // An element in another frame would get it only there.
      if (keyboardHolder()?.ownerDocument !== ownerDocument) ownerDocument.defaultView?.focus();
      // An editor of another site keeps its own place.
      (place.contentWindow ?? place).focus();
      // Some fields select all of their text when they get the keyboard, for the next key to delete.
      if (typeof start === 'number') place.setSelectionRange(start, end);
      else if (place.isContentEditable && anchorNode && focusNode)
        selection?.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
    };
  }

  /** Lets the page have an event that was held back, and does what the browser would have done. */
  function repeat(event: Event): void {
    const isPress = 'clientX' in event;
    const target = isPress ? event.target : (keyboardHolder() ?? event.target);
    const again = Reflect.construct(event.constructor, [event.type, event]) as Event;
    if (!target?.dispatchEvent(again)) return;
    const init = { bubbles: true, cancelable: true, composed: true };
    if (event.type === 'beforeinput') {
      const { inputType, data } = event as InputEvent;
      type(inputType, data);
    } else if (event.type === 'paste') {
      const { clipboardData: dataTransfer } = event as ClipboardEvent;
      const input = { ...init, inputType: 'insertFromPaste', dataTransfer };
      if (target.dispatchEvent(new InputEvent('beforeinput', input)))
        type('insertText', dataTransfer?.getData('text/plain') ?? '');
    } else if (event.type === 'mousedown') goTo(event as MouseEvent);
    else if (event.type === 'keydown') {
      const { key, ctrlKey, metaKey, shiftKey } = event as KeyboardEvent;
      const isCommand = !shiftKey && (navigator.platform.startsWith('Mac') ? metaKey : ctrlKey);
      const command = isCommand ? COMMANDS[key.toLowerCase()] : undefined;
      if (command) documentInUse().execCommand(command);
      const move = moveOf(event);
      if (move)
        documentInUse()
          .getSelection()
          ?.modify(shiftKey ? 'extend' : 'move', move[0], move[ctrlKey ? 2 : 1]);
      const inputType = inputTypeOf(event as KeyboardEvent);
      const data = inputType === 'insertText' ? key : null;
      const input = { ...init, inputType, data };
      if (inputType && target.dispatchEvent(new InputEvent('beforeinput', input))) type(inputType, data);
    }
  }

  const documentInUse = () => keyboardHolder()?.ownerDocument ?? document;

  /** What a key writes or deletes. */
  function inputTypeOf({ key, ctrlKey, metaKey }: KeyboardEvent): string | undefined {
    return TYPING[key] ?? (key.length === 1 && !ctrlKey && !metaKey ? 'insertText' : undefined);
  }

  function isPasteKey(event: Event): boolean {
    const { key, ctrlKey, metaKey, shiftKey } = event as KeyboardEvent;
    return (
      event.type === 'keydown' &&
      (((ctrlKey || metaKey) && key.toLowerCase() === 'v') || (shiftKey && key === 'Insert'))
    );
  }

  /** The event with a copy of what is in the clipboard, which can be read only while the event lasts. */
  function withOwnData({ clipboardData: from }: ClipboardEvent): ClipboardEvent {
    const clipboardData = new DataTransfer();
    for (const format of ['text/plain', 'text/html']) {
      const data = from?.getData(format);
      if (data) clipboardData.setData(format, data);
    }
    for (const file of from?.files ?? []) clipboardData.items.add(file);
    return new ClipboardEvent('paste', { bubbles: true, cancelable: true, composed: true, clipboardData });
  }

  function moveOf(event: Event) {
    const { key, metaKey, altKey } = event as KeyboardEvent;
    return metaKey || altKey ? undefined : MOVES[key];
  }

  function type(inputType: string, data: string | null): void {
    const place = documentInUse();
    if (data) place.execCommand('insertText', false, data);
    else if (inputType === 'deleteContentBackward') place.execCommand('delete');
    else if (inputType === 'deleteContentForward') place.execCommand('forwardDelete');
    else place.execCommand(inputType);
  }

  /** Puts the caret where somebody pressed. */
  function goTo({ target, clientX, clientY }: MouseEvent): void {
    const { ownerDocument } = target as Element;
    const place = ownerDocument.caretPositionFromPoint(clientX, clientY);
    const focusable = (target as Element).closest<HTMLElement>(
      'input, textarea, select, button, a[href], [tabindex], [contenteditable]',
    );
    if (documentInUse() !== ownerDocument) ownerDocument.defaultView?.focus();
    focusable?.focus({ preventScroll: true });
    if (!place) return;
    const { offsetNode: node, offset } = place;
    if (node.nodeName === 'TEXTAREA') (node as HTMLTextAreaElement).setSelectionRange(offset, offset);
    else if (isEditable(elementOf(node))) ownerDocument.getSelection()?.collapse(node, offset);
  }

  return { besidePerson, hasTyped: () => hasTyped };
}
