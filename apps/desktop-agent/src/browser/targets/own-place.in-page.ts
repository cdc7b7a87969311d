interface Place {
  /** Undefined until they write in one. */
  readonly field?: HTMLElement;
  /** In a rich text: other fields remember it themselves. */
  caret?: Range | undefined;
  isTasksTurn: boolean;
  /** The letters that the task has yet to press. Undefined where it doesn't say which: then all that come are its own. */
  keys?: string[] | undefined;
  /** What the person has typed while the task had the caret. */
  readonly held: string[];
  patience?: ReturnType<typeof setTimeout>;
  isOver?: boolean;
  until: number;
  /** Gives the keys back to the person, with what they have typed meanwhile. */
  readonly giveBack: () => void;
  readonly end: () => void;
}

export interface PlaceTaking {
  /** When the task had its hands on the page. */
  readonly ownInputs: readonly { readonly from: number; readonly to: number }[];
  /**
   * With what it comes. "keys" are its own from the start. Else they stay the person's until it takes the caret for a text, or
   * says that it presses some: an earlier step may have left the caret in its field, and what they wrote there would be lost.
   */
  readonly hands: 'keys' | 'others';
}

/**
 * Keeps the person's place while the task writes in the document and takes the caret along. Whoever was in another
 * field then goes on there as soon as they write, and not in the task's.
 */
export function keepPlace({ ownInputs, hands }: PlaceTaking): void {
  const PLACE = Symbol.for('orvan.place');
  const SEEN = [Symbol.for('orvan.writtenAt'), Symbol.for('orvan.enteredAt')];
  /** A page that asks something has nobody who would end the task's turn. */
  const LONGEST_TURN_MS = 5_000;
  const PERSONS = Symbol.for('orvan.personsField');
  type Scope = Window & { [PLACE]?: Place; [PERSONS]?: HTMLElement | undefined };
  // Many editors write in a frame of their own. Whoever goes on from one to the other has one place in all of them.
  if (window.frameElement) return;
  const scopes: Scope[] = [window];
  for (const scope of scopes)
    for (const { contentDocument } of scope.document.querySelectorAll('iframe'))
      if (contentDocument?.defaultView) scopes.push(contentDocument.defaultView);
  const last = scopes[0]?.[PLACE];
  /** The step before has left the caret in its field for this one, which chooses from the list there. */
  const goesOn = last?.isTasksTurn && last.keys !== undefined && !last.isOver;
  if (!goesOn) last?.giveBack();
  last?.end();
  for (const scope of scopes) scope[PERSONS] = undefined;

  const innerFocus = (element: Element) =>
    (element.shadowRoot ?? (element as Partial<HTMLIFrameElement>).contentDocument)?.activeElement;
  const focused = () => {
    let active = document.activeElement;
    for (let inner = active; inner; inner = innerFocus(inner) ?? null) active = inner;
    return active as HTMLElement | null;
  };
  const isPersons = (at: unknown) =>
    typeof at === 'number' && !ownInputs.some(({ from, to }) => at >= from && at <= to);
  const active = focused();
  const times = SEEN.map((key) => (active as object as Record<symbol, unknown> | null)?.[key]);
  // Whoever was in it before the task began was not seen to enter it.
  const isTasks = !active || Symbol.for('orvan.taken') in active;
  // No text goes on in them, and the next key is rarely meant for them.
  const isPressed = active?.matches(
    'input:is([type=checkbox], [type=radio], [type=button], [type=submit], [type=reset], [type=image], [type=file])',
  );
  const isField = !isPressed && (active?.isContentEditable || active?.matches('input, textarea'));
  const isHere =
    !goesOn && (times.some(isPersons) || (!isTasks && isField && navigator.userActivation.hasBeenActive));
  const persons = isHere ? active : last?.field;
  const over = new AbortController();
  const end = () => {
    over.abort();
    clearTimeout(scopes[0]?.[PLACE]?.patience);
    for (const scope of scopes) delete scope[PLACE];
  };
  const hear = (type: string, listener: (event: Event) => void) => {
    for (const scope of scopes)
      scope.addEventListener(type, (event) => event.isTrusted && listener(event), {
        capture: true,
        signal: over.signal,
      });
  };
  if (isHere && isPressed) return;
  if (!persons?.isConnected) {
    // They may begin to write before the task gets to its own field.
    const none: Place = { isTasksTurn: hands === 'keys', held: [], until: 0, giveBack() {}, end };
    for (const scope of scopes) scope[PLACE] = none;
    hear('keydown', (event) => {
      const isFree = !none.isTasksTurn && !none.isOver && /^.$/u.test((event as KeyboardEvent).key);
      const at = focused();
      if (isFree && (at?.isContentEditable || at?.matches('input, textarea')))
        keepPlace({ ownInputs, hands });
    });
    return;
  }
  const field: HTMLElement = persons;
  for (const scope of scopes) scope[PERSONS] = field;
  const selection = field.ownerDocument.getSelection();
  const isMarked = isHere && field.isContentEditable && selection?.rangeCount;
  const caret = isMarked ? selection.getRangeAt(0).cloneRange() : !isHere && last?.caret;

  const place: Place = {
    field,
    caret: caret || undefined,
    isTasksTurn: hands === 'keys' || goesOn === true,
    keys: goesOn && hands === 'others' ? [] : undefined,
    held: (goesOn && last?.held) || [],
    until: Number.POSITIVE_INFINITY,
    giveBack,
    end,
  };
  for (const scope of scopes) scope[PLACE] = place;
  const noteCaret = () => {
    if (field.isContentEditable && focused() === field && selection?.rangeCount)
      place.caret = selection.getRangeAt(0).cloneRange();
  };
  // Later somebody else has put the caret there, such as an automation, or the person has come back and sees it.
  for (const type of ['focusin', 'pointerdown']) hear(type, () => place.isOver && end());
  hear('input', noteCaret);
  hear('keydown', hearKey);

  function hearKey(event: Event): void {
    const { key, ctrlKey, altKey, metaKey, shiftKey } = event as KeyboardEvent;
    const isShortcut =
      (ctrlKey || metaKey || altKey) && !(event as KeyboardEvent).getModifierState('AltGraph');
    if (place.isTasksTurn) {
      // What fills in a field may press others than letters, but never these two.
      const isTyped = /^(?:.|Backspace)$/su.test(key) || (key === 'Enter' && !shiftKey);
      if (!place.keys || isShortcut || !isTyped) return;
      clearTimeout(place.patience);
      place.patience = setTimeout(() => place.keys?.length === 0 && giveBack(), LONGEST_TURN_MS);
      if (place.keys[0] === key) {
        place.keys.shift();
        return;
      }
      event.preventDefault();
      event.stopImmediatePropagation();
      place.held.push(key);
      return;
    }
    const writes = isShortcut
      ? key.toLowerCase() === 'v' && !altKey
      : /^(.|Enter|Backspace|Delete|Dead|Process)$/su.test(key);
    if (!writes && key !== 'Tab') return;
    const isElsewhere = writes && focused() !== field && Date.now() < place.until;
    // Until the task has done its work, it may still take the caret.
    if (place.isOver) end();
    if (!isElsewhere) return;
    goBack();
    // The task's field must not take it for a key of its own.
    if (focused() !== field) return;
    event.stopImmediatePropagation();
    // The engine takes it along only within a document.
    if (field.ownerDocument === (event as KeyboardEvent).view?.document || isShortcut || key.length > 1)
      return;
    event.preventDefault();
    write(key);
  }

  function goBack(): void {
    field.focus();
    const { caret } = place;
    if (caret)
      selection?.setBaseAndExtent(
        caret.startContainer,
        caret.startOffset,
        caret.endContainer,
        caret.endOffset,
      );
  }

  function giveBack(): void {
    clearTimeout(place.patience);
    place.isTasksTurn = false;
    const keys = place.held.splice(0);
    if (keys.length === 0 || !field.isConnected) return;
    goBack();
    if (focused() === field) keys.forEach(write);
  }

  /** Does in the person's field what a key does there. */
  function write(key: string): void {
    const isLine = key === 'Enter';
    const [inputType, command] = isLine
      ? ['insertParagraph', 'insertParagraph']
      : key === 'Backspace'
        ? ['deleteContentBackward', 'delete']
        : ['insertText', 'insertText'];
    const how = { bubbles: true, cancelable: true, composed: true };
    // Chats send at this key.
    if (isLine && !field.dispatchEvent(new KeyboardEvent('keydown', { ...how, key, code: key, keyCode: 13 })))
      return;
    // Editors that keep their text themselves hear only of this, which no command tells them.
    const data = key.length > 2 ? null : key;
    if (!field.dispatchEvent(new InputEvent('beforeinput', { ...how, inputType, data }))) return;
    field.ownerDocument.execCommand(command, false, data ?? undefined);
  }
}

/**
 * Gives the person's place back once the task has written: every key is theirs again. `since` is when it began, where
 * it has pressed no field itself: who was clicked into then is the person's.
 */
export function returnPlace({ limitMs, since }: { readonly limitMs: number; readonly since: number }): void {
  const PLACE = Symbol.for('orvan.place');
  const { [PLACE]: place }: { [PLACE]?: Place } = window as object;
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  const { [Symbol.for('orvan.enteredAt')]: entered = 0 } = (active ?? {}) as Record<
    symbol,
    number | undefined
  >;
  if (active && active !== place?.field && entered < since)
    Object.assign(active, { [Symbol.for('orvan.taken')]: true });
  // A frame may answer late, when the next step has begun.
  if (!place || window.frameElement) return;
  place.giveBack();
  Object.assign(place, { isOver: true, until: Date.now() + limitMs });
}

/**
 * Says that the task has the caret from now on, and presses these keys one after the other. What the person types until
 * its work is done waits, and is written in their own field then.
 */
export function takeKeys(_field: Element, pressed: readonly string[]): void {
  const PLACE = Symbol.for('orvan.place');
  const { [PLACE]: place }: { [PLACE]?: Place } = window as object;
  if (!place) return;
  // The library presses no other letters: the rest it puts there as a text.
  const names: Readonly<Record<string, string>> = { '\n': 'Enter', Space: ' ' };
  const keys = pressed
    .map((key) => names[key] ?? key)
    .filter((key) => /^(?:[ -~]|Enter|Backspace)$/.test(key));
  Object.assign(place, { isTasksTurn: true, keys });
}

/** Whether the caret stands where the person writes. `leave` takes it out of there. */
export function isInPersonsField(leave: boolean): boolean {
  const { [Symbol.for('orvan.personsField')]: field } = window as object as Readonly<
    Record<symbol, HTMLElement | undefined>
  >;
  const { activeElement } = (field?.getRootNode() ?? document) as Document | ShadowRoot;
  const isThere = field !== undefined && activeElement === field;
  if (isThere && leave) field.blur();
  return isThere;
}

/**
 * Replaces the text of a field without a moment in which the person, who writes in another one, could write there. False
 * where nobody does, or where it can't be done: then the task takes the caret, and the keys are its own. `leaves`: a click
 * of the task that has taken the caret to the field was only for this text.
 */
export function fillBeside(
  field: Element,
  { text, leaves = false }: { readonly text: string; readonly leaves?: boolean },
): boolean {
  const PLACE = Symbol.for('orvan.place');
  const PERSONS = Symbol.for('orvan.personsField');
  const { [PLACE]: kept, [PERSONS]: own }: { [PLACE]?: Place; [PERSONS]?: HTMLElement } = window as object;
  const saysDone = (isDone: boolean) => {
    if (isDone) kept?.giveBack();
    else if (kept) Object.assign(kept, { isTasksTurn: true, keys: [] });
    return isDone;
  };
  // Many editors write in a frame of their own.
  const innerFocus = (element: Element) =>
    (element.shadowRoot ?? (element as Partial<HTMLIFrameElement>).contentDocument)?.activeElement;
  let active = (own?.ownerDocument ?? document).activeElement;
  for (let inner = active; inner; inner = innerFocus(inner) ?? null) active = inner;
  const isText =
    field instanceof HTMLTextAreaElement ||
    (field instanceof HTMLInputElement && /^(?:email|number|search|tel|text|url)$/.test(field.type));
  const isLeft = leaves && field === active && (!own?.isContentEditable || kept?.caret);
  if (!own || own === field || !isText || !(own === active || isLeft)) return saysDone(false);
  if (field.readOnly || field.matches(':disabled') || !field.checkVisibility()) return saysDone(false);
  const selection = own.ownerDocument.getSelection();
  const marked = own === active && selection?.rangeCount ? selection.getRangeAt(0) : kept?.caret;
  const range = own.isContentEditable ? marked : undefined;
  const place =
    range && ([range.startContainer, range.startOffset, range.endContainer, range.endOffset] as const);
  const before = field.value;
  field.focus({ preventScroll: true });
  field.select();
  if (text) document.execCommand('insertText', false, text);
  else if (before) document.execCommand('delete');
  const isTaken = field.value !== before || before === text;
  own.focus({ preventScroll: true });
  if (place) selection?.setBaseAndExtent(...place);
  return saysDone(isTaken);
}
