import type { isByAutomation } from '#shared/browser/automation-input.ts';

/** Where the person writes in a page while a task works there, too. One for all documents that it shows from its own site. */
interface Place {
  /** The person's field, once they have written in one or clicked into it. */
  readonly persons: () => HTMLElement | undefined;
  /** Where the task has written last. */
  readonly tasks: () => HTMLElement | undefined;
  /** The element that has the caret, also in a frame. */
  readonly focused: () => HTMLElement | null;
  /** Takes the caret to where it last was in the field. */
  readonly goTo: (field: HTMLElement) => void;
  /** The task needs the caret in its field now: what the person types waits. Where that is their own, `note` keeps it. */
  readonly takeKeys: (field: HTMLElement, note?: NoteCaret) => void;
  /** Every key is the person's again, and what has waited is written in their field. */
  readonly giveBack: () => Promise<void>;
  readonly begin: () => void;
  readonly end: (limitMs: number) => void;
  readonly listeners: readonly (readonly [type: string, hear: (event: Event) => void])[];
}

/** Gives what puts the caret of a field back where it is now, for as long as that is wanted. */
type NoteCaret = (field: HTMLElement) => ((isWanted: () => boolean) => Promise<void>) | undefined;

interface Stroke {
  readonly key: string;
  readonly shiftKey: boolean;
  readonly ctrlKey: boolean;
}

/**
 * Keeps the person's place while the task writes in the document and takes the caret along. Whoever was in another
 * field then goes on there as soon as they write, and not in the task's.
 */
export function keepPlace(isTasks: typeof isByAutomation): void {
  const PLACE = Symbol.for('orvan.place');
  /** After this nobody will end the task's turn any more, as when its next step has failed. */
  const LONGEST_TURN_MS = 5_000;
  type Scope = Window & { [PLACE]?: Place };
  // Many editors write in a frame of their own. Whoever goes on from one to the other has one place in all of them.
  if (window.frameElement) return;
  const scopes: Scope[] = [window];
  const place = scopes[0]?.[PLACE] ?? createPlace();
  for (const scope of scopes) {
    scope[PLACE] = place;
    // A document that a script has written anew hears of nothing any more.
    for (const [type, hear] of place.listeners) scope.addEventListener(type, hear, true);
    for (const { contentDocument } of scope.document.querySelectorAll('iframe'))
      if (contentDocument?.defaultView) scopes.push(contentDocument.defaultView);
  }
  place.begin();

  function createPlace(): Place {
    const MOVES: Readonly<Record<string, readonly [direction: string, granularity: string]>> = {
      ArrowLeft: ['left', 'character'],
      ArrowRight: ['right', 'character'],
      ArrowUp: ['backward', 'line'],
      ArrowDown: ['forward', 'line'],
      Home: ['backward', 'lineboundary'],
      End: ['forward', 'lineboundary'],
    };
    /** How far they go with Control. */
    const FURTHER: Readonly<Record<string, string>> = {
      character: 'word',
      line: 'paragraph',
      lineboundary: 'documentboundary',
    };
    const carets = new WeakMap<Element, Range>();
    const held: (Stroke & { readonly field: HTMLElement })[] = [];
    const focused = () => {
      let active = document.activeElement;
      for (let inner = active; inner; inner = innerFocus(inner) ?? null) active = inner;
      return active as HTMLElement | null;
    };
    let persons = navigator.userActivation.hasBeenActive ? focusedText() : undefined;
    let tasks: HTMLElement | undefined;
    let isTasksTurn = false;
    let turns = 0;
    /** How the caret is noted in the task's field, and what puts it back there when the person writes in it, too. */
    let noteOwnCaret: NoteCaret | undefined;
    let returnCaret: ReturnType<NoteCaret>;
    let returning: Promise<void> | undefined;
    /** Until when the person's next key goes to their field, wherever the caret was left. */
    let until = 0;
    /** They have just pressed something. If that moves the caret, they go along. */
    let isMoving = false;
    let hasPressed = false;
    let patience: ReturnType<typeof setTimeout> | undefined;
    const isAtWork = () => until === Number.POSITIVE_INFINITY;

    function innerFocus(element: Element): Element | null | undefined {
      return (element.shadowRoot ?? (element as Partial<HTMLIFrameElement>).contentDocument)?.activeElement;
    }

    /** What has the keyboard, if a text can go on there. For a button or a box the next key is rarely meant. */
    function focusedText(): HTMLElement | undefined {
      const PRESSED = ['checkbox', 'radio', 'button', 'submit', 'reset', 'image', 'file'];
      const at = focused();
      const isField = at?.matches('input, textarea') && !PRESSED.includes((at as HTMLInputElement).type);
      return at && (at.isContentEditable || isField) ? at : undefined;
    }

    function letMove(): void {
      isMoving = true;
      setTimeout(() => {
        if (isMoving) persons = focusedText();
        isMoving = false;
        if (isTasksTurn) keepCaret();
      });
    }

    function keepCaret(): void {
      if (tasks && persons?.contains(tasks)) returnCaret ??= noteOwnCaret?.(persons);
    }

    function hearPress(event: Event): void {
      hasPressed = !isTasks(event as PointerEvent);
      isMoving = false;
      if (hasPressed) returnCaret = undefined;
      if (hasPressed) letMove();
      else tasks = undefined;
    }

    function hearFocus(): void {
      const at = focused() ?? undefined;
      if (isMoving || (!isAtWork() && at !== tasks)) persons = focusedText();
      else if (at !== persons) tasks = at;
      // Somebody else has put the caret there, or the person has come back and sees it.
      if (!isAtWork()) until = 0;
    }

    /** Notes where the caret is in a rich text, which forgets that itself. */
    function noteCaret({ target }: Event): void {
      const field = target as HTMLElement;
      const selection = field.ownerDocument.getSelection();
      const range = field.isContentEditable && selection?.rangeCount ? selection.getRangeAt(0) : undefined;
      if (range && field.contains(range.startContainer)) carets.set(field, range.cloneRange());
    }

    function hearKey(event: Event): void {
      const { key, shiftKey, ctrlKey, altKey, metaKey } = event as KeyboardEvent;
      const isAltGraph = (event as KeyboardEvent).getModifierState('AltGraph');
      const isShortcut = (ctrlKey || metaKey || altKey) && !isAltGraph;
      const isTyped = !isShortcut && /^(?:.|Enter|Backspace)$/su.test(key);
      const at = focused();
      if (isTasks(event as KeyboardEvent)) {
        isMoving = false;
        if (!isTyped || !isAtWork()) return;
        isTasksTurn = true;
        if (held.length > 0) awaitTurn();
        // They have clicked into their field since.
        if (at === persons && tasks && tasks !== persons) bring(event as KeyboardEvent, tasks);
        return;
      }
      // Tab may have led them to the task's field: they write there when it has done so.
      if (isTasksTurn && persons && (persons !== tasks || returnCaret || held.length > 0)) {
        const isTab = key === 'Tab' && !isShortcut;
        if (isTab) persons = nextTo(persons, shiftKey);
        const isEdit = key === 'Backspace' || key === 'Delete' || key in MOVES;
        const isWritten = isTyped || isTab || (isEdit && !altKey && !metaKey);
        if (isWritten) held.push({ key, shiftKey, ctrlKey, field: persons });
        if (!isWritten && !(isShortcut && /^[avxyz]$/i.test(key))) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        awaitTurn();
        return;
      }
      const writes = isShortcut
        ? key.toLowerCase() === 'v' && !altKey
        : isTyped || /^(?:Delete|Dead|Process)$/.test(key);
      if (!writes && key !== 'Tab') return;
      const isElsewhere = writes && persons?.isConnected && at !== persons && Date.now() < until;
      if (!isAtWork()) until = 0;
      if (isElsewhere && persons) bring(event as KeyboardEvent, persons);
      // The task may have taken the caret there before they were seen anywhere.
      else if (!isAtWork() || at !== tasks) letMove();
    }

    /** Where Tab leads from a field, or with Shift back to. It stays in an editor, which may indent, and at the page's end. */
    function nextTo(field: HTMLElement, isBack: boolean): HTMLElement {
      const CONTROLS = 'a[href], button, input, select, textarea, summary, [contenteditable], [tabindex]';
      const isReached = (one: HTMLElement) =>
        one.tabIndex >= 0 &&
        one.checkVisibility({ visibilityProperty: true }) &&
        !one.matches(':disabled, [inert] *');
      const around = field.getRootNode() as Document | ShadowRoot;
      const controls = [...around.querySelectorAll<HTMLElement>(CONTROLS)].filter(
        (one) => one === field || isReached(one),
      );
      const next = controls[controls.indexOf(field) + (isBack ? -1 : 1)];
      return field.isContentEditable || !next ? field : next;
    }

    /** Takes a key along to the field of whoever has pressed it. */
    function bring(event: KeyboardEvent, field: HTMLElement): void {
      const { key, view } = event;
      goTo(field);
      if (focused() !== field) return;
      // The other one's field must not take it for a key of its own.
      event.stopImmediatePropagation();
      // The engine takes it along only within a document.
      const isTakenAlong = field.ownerDocument === view?.document || !/^(?:.|Enter|Backspace)$/su.test(key);
      if (isTakenAlong && (key !== 'Enter' || pressEnter(event, field))) return;
      event.preventDefault();
      if (!isTakenAlong) write(event, field);
    }

    function goTo(field: HTMLElement): void {
      const before = tasks;
      field.focus({ preventScroll: true });
      tasks = before;
      const caret = carets.get(field);
      const { startContainer, startOffset, endContainer, endOffset } = caret ?? {};
      if (startContainer && endContainer)
        field.ownerDocument
          .getSelection()
          ?.setBaseAndExtent(startContainer, startOffset ?? 0, endContainer, endOffset ?? 0);
    }

    function awaitTurn(): void {
      clearTimeout(patience);
      patience = setTimeout(giveBack, LONGEST_TURN_MS);
    }

    async function giveBack(): Promise<void> {
      clearTimeout(patience);
      const [turn, back] = [turns, returnCaret];
      returning ??= back?.(() => returnCaret === back);
      if (returning) await returning;
      returning = undefined;
      // The task writes there again: what waits comes after that.
      if (turn !== turns) return;
      returnCaret = undefined;
      noteOwnCaret = undefined;
      isTasksTurn = false;
      const strokes = held.splice(0);
      for (const stroke of strokes) {
        if (focused() !== stroke.field) goTo(stroke.field);
        if (focused() === stroke.field) write(stroke, stroke.field);
      }
      if (strokes.length > 0 && persons && focused() !== persons) goTo(persons);
    }

    /** Chats send at this key. False when the page has done something with it. */
    function pressEnter({ shiftKey }: Stroke, field: HTMLElement): boolean {
      const how = { bubbles: true, cancelable: true, composed: true };
      const enter = { key: 'Enter', code: 'Enter', keyCode: 13, shiftKey };
      return field.dispatchEvent(new KeyboardEvent('keydown', { ...how, ...enter }));
    }

    /** Whether some of its text is selected. */
    const isMarked = (field: HTMLElement) =>
      'selectionStart' in field
        ? field.selectionStart !== (field as HTMLInputElement).selectionEnd
        : field.ownerDocument.getSelection()?.isCollapsed === false;

    /** Does in the field what a key does there. */
    function write(stroke: Stroke, field: HTMLElement): void {
      const { key, shiftKey, ctrlKey } = stroke;
      if (key === 'Tab') {
        if (field.matches('input')) (field as HTMLInputElement).select();
        return;
      }
      const selection = field.ownerDocument.getSelection();
      const [direction, distance = ''] = MOVES[key] ?? [];
      if (direction) {
        selection?.modify(shiftKey ? 'extend' : 'move', direction, ctrlKey ? FURTHER[distance] : distance);
        return;
      }
      if (ctrlKey && (key === 'Backspace' || key === 'Delete') && !isMarked(field))
        selection?.modify('extend', key === 'Delete' ? 'forward' : 'backward', 'word');
      const line = shiftKey ? 'insertLineBreak' : 'insertParagraph';
      const [inputType, command] =
        key === 'Enter'
          ? [line, line]
          : key === 'Backspace'
            ? ['deleteContentBackward', 'delete']
            : key === 'Delete'
              ? ['deleteContentForward', 'forwardDelete']
              : ['insertText', 'insertText'];
      if (key === 'Enter' && !pressEnter(stroke, field)) return;
      // Editors that keep their text themselves hear only of this, which no command tells them.
      const data = key.length > 2 ? null : key;
      const how = { bubbles: true, cancelable: true, composed: true };
      if (!field.dispatchEvent(new InputEvent('beforeinput', { ...how, inputType, data }))) return;
      field.ownerDocument.execCommand(command, false, data ?? undefined);
    }

    const trusted = (hear: (event: Event) => void) => (event: Event) => event.isTrusted && hear(event);
    return {
      persons: () => persons,
      tasks: () => tasks,
      focused,
      goTo,
      giveBack,
      takeKeys(field, note) {
        isMoving = false;
        tasks = field;
        isTasksTurn = true;
        turns += 1;
        noteOwnCaret = note ?? noteOwnCaret;
        if (note && persons?.contains(field) && focused() !== persons) goTo(persons);
        keepCaret();
      },
      // The step before may have left the task its turn, as where this one chooses from the list under its field.
      begin() {
        until = Number.POSITIVE_INFINITY;
      },
      end(limitMs) {
        void giveBack();
        until = Date.now() + limitMs;
      },
      listeners: [
        ['pointerdown', trusted(hearPress)],
        // A label passes the caret on only now.
        ['click', trusted(() => hasPressed && letMove())],
        ['keydown', trusted(hearKey)],
        ['focusin', trusted(hearFocus)],
        ['focusout', trusted(noteCaret)],
      ],
    };
  }
}

/** Gives the person's place back once the task has written. For so long their next key still goes there. */
export function returnPlace(limitMs: number): void {
  const { [Symbol.for('orvan.place')]: place } = window as object as Readonly<Record<symbol, Place>>;
  // A frame may answer late, when the next step has begun.
  if (!window.frameElement) place?.end(limitMs);
}

/**
 * Says that the task has the caret in this field from now on. What the person types until its work is done waits, and is
 * written in their own field then.
 */
export function takeKeys(field: Element): void {
  const { [Symbol.for('orvan.place')]: place } = window as object as Readonly<Record<symbol, Place>>;
  place?.takeKeys(field as HTMLElement);
}

/** The same for a field in which the person may be writing, too. Their caret comes back with the keys. */
export function takeText(noteCaret: NoteCaret, field: Element): void {
  const { [Symbol.for('orvan.place')]: place } = window as object as Readonly<Record<symbol, Place>>;
  place?.takeKeys(field as HTMLElement, noteCaret);
}

/** Says that the text in the task's field is complete, and what the person has typed meanwhile can be written in theirs. */
export async function returnKeys(): Promise<void> {
  const { [Symbol.for('orvan.place')]: place } = window as object as Readonly<Record<symbol, Place>>;
  await place?.giveBack();
}

/** Whether the caret stands where the person writes. `leave` takes it out of there. */
export function isInPersonsField(leave: boolean): boolean {
  const { [Symbol.for('orvan.place')]: place } = window as object as Readonly<Record<symbol, Place>>;
  const field = place?.persons();
  const isThere = field !== undefined && place?.focused() === field;
  if (isThere && leave) field.blur();
  return isThere;
}

/**
 * Replaces the text of a field without a moment in which the person, who writes in another one, could write there. False
 * where nobody does, or where it can't be done: then the task has the caret in the field, and the keys are its own.
 * `leaves`: a click of the task that has taken the caret to the field was only for this text.
 */
export function fillBeside(
  field: Element,
  { text, leaves = false }: { readonly text: string; readonly leaves?: boolean },
): boolean {
  const { [Symbol.for('orvan.place')]: place } = window as object as Readonly<Record<symbol, Place>>;
  const isFilled = place !== undefined && fill(place);
  // As the one before is left, the page may draw its fields anew, and take back what stands here by the same moment.
  if (!isFilled) (field as HTMLElement).focus({ preventScroll: true });
  return isFilled;

  function fill({ persons, focused, takeKeys, goTo, giveBack }: Place): boolean {
    const own = persons();
    const active = focused();
    const isText =
      field instanceof HTMLTextAreaElement ||
      (field instanceof HTMLInputElement && /^(?:email|number|search|tel|text|url)$/.test(field.type));
    const isFree = active === own || (leaves && active === field);
    takeKeys(field as HTMLElement);
    if (!own?.isConnected || own === field || !isText || !isFree) return false;
    if (field.readOnly || field.matches(':disabled') || !field.checkVisibility()) return false;
    const before = field.value;
    let isTaken = before === text;
    field.focus({ preventScroll: true });
    // A field for several addresses may pass the caret on to the one that it draws.
    if (focused() !== field) return false;
    field.select();
    // Where each entry becomes a box of its own, the field is empty again by now.
    field.addEventListener('input', () => (isTaken = true), { capture: true, once: true });
    if (text) document.execCommand('insertText', false, text);
    else if (before) document.execCommand('delete');
    goTo(own);
    if (isTaken) void giveBack();
    return isTaken;
  }
}
