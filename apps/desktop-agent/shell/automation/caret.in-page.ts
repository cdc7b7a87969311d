interface CaretScope {
  restoreCaret?: () => void;
  letTabLeave?: () => void;
}

/** What has the focus in this document: one of its own elements, a frame, or nothing. */
export function focusedPart(): 'element' | 'frame' | null {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (!active || (active === document.body && !document.body.isContentEditable)) return null;
  return active.matches('iframe, frame, object, embed') ? 'frame' : 'element';
}

/** Whether a list or calendar of this document is open. It closes as soon as the keyboard is elsewhere. */
export function hasListOpen(): boolean {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  return active?.matches('select:open, input:open') === true;
}

/**
 * Inserts a text at the caret. False where another document has that, and in an editor: many hear only of what the
 * engine itself types.
 */
export function insertText(text: string): boolean {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (!active || active.matches('iframe, frame, object, embed')) return false;
  if ((active as HTMLElement).isContentEditable) return false;
  return document.execCommand('insertText', false, text);
}

/** Notes the focused element, which is about to lose the focus for a moment. The page is not to act on that. */
export function holdCaret(): void {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  const held = active as HTMLElement | null;
  const signal = AbortSignal.timeout(1000);
  const over = new AbortController();
  const options = { capture: true, signal: AbortSignal.any([signal, over.signal]) };
  for (const type of ['blur', 'focusout', 'focus', 'focusin'])
    addEventListener(type, (event) => event.stopImmediatePropagation(), options);
  (globalThis as CaretScope).restoreCaret = () => {
    held?.focus({ preventScroll: true });
    over.abort();
  };
}

export function restoreCaret(): void {
  (globalThis as CaretScope).restoreCaret?.();
}

/**
 * Keeps the next Tab of automation inside the page. From the last field, or with Shift from the first, the engine would
 * go on into what surrounds the page, where the person is. Here it ends in nothing, and the one after that begins at
 * the other end.
 */
export function keepTabInside(isBack: boolean, limitMs: number): void {
  const scope = globalThis as CaretScope;
  scope.letTabLeave?.();
  const over = new AbortController();
  const ends = new Set<EventTarget | null>();
  const dialog = [...document.querySelectorAll('dialog:modal')].at(-1);

  function addEnd(parent: Element, atStart: boolean, tabIndex: number): HTMLElement {
    const end = document.createElement('span');
    Object.assign(end, { tabIndex, ariaHidden: 'true' });
    end.style.cssText = 'position: fixed; width: 0; height: 0; outline: 0';
    ends.add(end);
    parent[atStart ? 'prepend' : 'append'](end);
    return end;
  }
  function hide(event: Event): void {
    if (!ends.has(event.target)) return;
    event.stopImmediatePropagation();
    if (event.type === 'focusin' && event.target === end) letTabLeave();
  }
  const options = { capture: true, signal: over.signal };
  for (const type of ['focus', 'focusin', 'blur', 'focusout']) addEventListener(type, hide, options);

  // What has a number comes before everything else.
  const end = addEnd(dialog ?? document.documentElement, isBack, isBack ? 1 : 0);
  const timer = setTimeout(letTabLeave, limitMs);
  scope.letTabLeave = letTabLeave;
  function letTabLeave(): void {
    clearTimeout(timer);
    if (document.activeElement === end) {
      const other = addEnd(dialog ?? document.body, !isBack, -1);
      other.focus({ preventScroll: true });
      other.remove();
    }
    end.remove();
    over.abort();
  }
}
