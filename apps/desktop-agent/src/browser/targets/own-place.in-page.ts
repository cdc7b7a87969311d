interface Place {
  readonly field: HTMLElement;
  /** In a rich text: other fields remember it themselves. */
  caret?: Range | undefined;
  /** Whose keys come now can only be told while the task presses none. */
  isTasksTurn: boolean;
  isOver?: boolean;
  until: number;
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
  const PERSONS = Symbol.for('orvan.personsField');
  const scope: { [PLACE]?: Place; [PERSONS]?: HTMLElement | undefined } = window as object;
  const last = scope[PLACE];
  last?.end();
  scope[PERSONS] = undefined;

  // Many editors write in a frame of their own.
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
  const isHere = times.some(isPersons) || (!isTasks && isField && navigator.userActivation.hasBeenActive);
  const field = isHere ? active : last?.field;
  if (!field?.isConnected || (isHere && isPressed)) return;
  scope[PERSONS] = field;
  const selection = field.ownerDocument.getSelection();
  const isMarked = isHere && field.isContentEditable && selection?.rangeCount;
  const caret = isMarked ? selection.getRangeAt(0).cloneRange() : !isHere && last?.caret;

  const over = new AbortController();
  const end = () => {
    over.abort();
    delete scope[PLACE];
  };
  const place: Place = {
    field,
    caret: caret || undefined,
    isTasksTurn: hands === 'keys',
    until: Number.POSITIVE_INFINITY,
    end,
  };
  scope[PLACE] = place;
  const hear = (type: string, listener: (event: Event) => void) =>
    addEventListener(type, (event) => event.isTrusted && listener(event), {
      capture: true,
      signal: over.signal,
    });
  const noteCaret = () => {
    if (field.isContentEditable && focused() === field && selection?.rangeCount)
      place.caret = selection.getRangeAt(0).cloneRange();
  };
  // Later somebody else has put the caret there, such as an automation, or the person has come back and sees it.
  for (const type of ['focusin', 'pointerdown']) hear(type, () => place.isOver && end());
  hear('input', noteCaret);
  hear('keydown', (event) => {
    if (place.isTasksTurn || !(event instanceof KeyboardEvent)) return;
    const { key, ctrlKey, altKey, metaKey } = event;
    const isShortcut = (ctrlKey || metaKey || altKey) && !event.getModifierState('AltGraph');
    const writes = isShortcut
      ? key.toLowerCase() === 'v' && !altKey
      : /^(.|Enter|Backspace|Delete|Dead|Process)$/su.test(key);
    if (!writes && key !== 'Tab') return;
    const isElsewhere = writes && focused() !== field && Date.now() < place.until;
    // Until the task has done its work, it may still take the caret.
    if (place.isOver) end();
    if (!isElsewhere) return;
    field.focus();
    const { caret } = place;
    if (caret)
      selection?.setBaseAndExtent(
        caret.startContainer,
        caret.startOffset,
        caret.endContainer,
        caret.endOffset,
      );
    // The task's field must not take it for a key of its own.
    if (focused() !== field) return;
    event.stopImmediatePropagation();
    // The engine takes it along only within a document.
    if (field.ownerDocument === document || isShortcut || key.length > 1) return;
    event.preventDefault();
    field.ownerDocument.execCommand('insertText', false, key);
  });
}

/**
 * Gives the person's place back once the task has written: every key is theirs again. `since` is when it began, where
 * it has pressed no field itself: who was clicked into then is the person's.
 */
export function returnPlace({ limitMs, since }: { readonly limitMs: number; readonly since: number }): void {
  const PLACE = Symbol.for('orvan.place');
  const { [PLACE]: place }: { [PLACE]?: Place } = window as object;
  if (place) Object.assign(place, { isTasksTurn: false, isOver: true, until: Date.now() + limitMs });
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (!active || active === place?.field) return;
  const { [Symbol.for('orvan.enteredAt')]: entered = 0 } = active as object as Record<
    symbol,
    number | undefined
  >;
  if (entered < since) Object.assign(active, { [Symbol.for('orvan.taken')]: true });
}

/** Says that the task presses keys from now on: until it has done its work, all that come are taken for its own. */
export function takeKeys(): void {
  const PLACE = Symbol.for('orvan.place');
  const { [PLACE]: place }: { [PLACE]?: Place } = window as object;
  if (place) place.isTasksTurn = true;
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
    if (kept) kept.isTasksTurn = !isDone;
    return isDone;
  };
  // Many editors write in a frame of their own.
  const innerFocus = (element: Element) =>
    (element.shadowRoot ?? (element as Partial<HTMLIFrameElement>).contentDocument)?.activeElement;
  let active = document.activeElement;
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
