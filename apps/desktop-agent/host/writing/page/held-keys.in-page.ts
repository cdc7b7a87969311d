import type { EditorInput } from './editor-input.in-page.ts';
import type { FieldPlaces } from './field-places.in-page.ts';
import type { ChangingField, FieldHandle } from './fields.in-page.ts';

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
  { isEditable, elementOf }: FieldPlaces,
  { settled, reactions, tellOfSelection }: EditorInput,
) {
  /** What a person does, in the order in which it comes. */
  const HELD = [
    ...['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'],
    ...['keydown', 'keyup', 'beforeinput', 'paste'],
  ];
  const TYPING: Record<string, string> = {
    Enter: 'insertParagraph',
    Backspace: 'deleteContentBackward',
    Delete: 'deleteContentForward',
  };
  /** Since the last change began. */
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
        // Also for a key that comes before the browser tells the editor.
        if (held) await tellOfSelection(field);
        // Whatever comes meanwhile waits for its turn.
        for (let event = held?.shift(); event; event = held?.shift()) {
          person.hasActed = true;
          const isMove =
            event.type === 'mousedown' || (event.type === 'keydown' && moveOf(event) !== undefined);
          // An editor that is still drawing puts the caret back to where it had it.
          if (isMove) await settled();
          repeat(event);
          await reactions();
          // Else the next letter stands here on the screen, and there in what the editor itself holds.
          if (isMove) await tellOfSelection(field);
        }
        held = undefined;
      },
    };
    function act(event: Event): void {
      if (!event.isTrusted) return;
      hasTyped ||=
        event instanceof KeyboardEvent
          ? event.type === 'keydown' && inputTypeOf(event) !== undefined
          : event.type === 'beforeinput' || event.type === 'paste';
      // What an input method puts together cannot be held back.
      if (!held || !event.cancelable) {
        person.hasActed = true;
        return;
      }
      // Without its pointer event a press would have no mouse event, and without its keys nothing would be pasted.
      if (!event.type.startsWith('pointer') && !isPasteKey(event)) event.preventDefault();
      event.stopImmediatePropagation();
      held.push(event instanceof ClipboardEvent ? withOwnData(event) : event);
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
    const isPress = event instanceof MouseEvent;
    const target = isPress ? event.target : (document.activeElement ?? event.target);
    const again = Reflect.construct(event.constructor, [event.type, event]) as Event;
    if (!target?.dispatchEvent(again)) return;
    if (event instanceof InputEvent) type(event.inputType, event.data);
    else if (event instanceof ClipboardEvent) {
      const { clipboardData: dataTransfer } = event;
      const input = {
        bubbles: true,
        cancelable: true,
        composed: true,
        inputType: 'insertFromPaste',
        dataTransfer,
      };
      if (target.dispatchEvent(new InputEvent('beforeinput', input)))
        type('insertText', dataTransfer?.getData('text/plain') ?? '');
    } else if (event.type === 'mousedown') goTo(event as MouseEvent);
    else if (event instanceof KeyboardEvent && event.type === 'keydown') {
      const { key, ctrlKey, shiftKey } = event;
      const move = moveOf(event);
      if (move) getSelection()?.modify(shiftKey ? 'extend' : 'move', move[0], move[ctrlKey ? 2 : 1]);
      const inputType = inputTypeOf(event);
      const data = inputType === 'insertText' ? key : null;
      const input = { bubbles: true, cancelable: true, composed: true, inputType, data };
      if (inputType && target.dispatchEvent(new InputEvent('beforeinput', input))) type(inputType, data);
    }
  }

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

  /** What is in the clipboard can be read only while the event lasts. */
  function withOwnData({ clipboardData: from }: ClipboardEvent): ClipboardEvent {
    const clipboardData = new DataTransfer();
    for (const type of ['text/plain', 'text/html']) {
      const data = from?.getData(type);
      if (data) clipboardData.setData(type, data);
    }
    for (const file of from?.files ?? []) clipboardData.items.add(file);
    return new ClipboardEvent('paste', { bubbles: true, cancelable: true, composed: true, clipboardData });
  }

  function moveOf(event: Event) {
    const { key, metaKey, altKey } = event as KeyboardEvent;
    return metaKey || altKey ? undefined : MOVES[key];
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

  return { besidePerson, hasTyped: () => hasTyped };
}
