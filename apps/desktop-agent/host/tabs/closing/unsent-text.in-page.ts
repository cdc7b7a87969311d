interface UnsentTextWorld {
  /** Kept in the isolated world of a document, where the page's scripts can't see it. */
  __orvantaHoldsUnsentText?: (isAnythingMissed: boolean) => boolean;
}

/**
 * Notes in which fields and editors the person types, so that it can be said whether this document holds a text of
 * theirs that is still there and not sent. What the page or a program filled in doesn't count.
 *
 * Who closes a page means to be done with it, and would miss only a text of some length: no search, no single word such
 * as a login's name, and nothing in an editor, for those that don't save by themselves object. Who keeps the page, and
 * only has it load again, misses anything.
 */
export function noteUnsentText(): void {
  const SHORTEST = 15;
  const SEARCHES = '[type=search], [role=searchbox], [role=combobox], [role=search] *, search *';
  /** With what stood there before the person typed. Pages may keep `defaultValue` at what is there now. */
  const typedInto = new Map<HTMLElement, string>();

  function textIn(field: HTMLElement): string {
    const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
    return (isField ? field.value : (field.textContent ?? '')).trim();
  }

  function isMissedWhenClosed(field: HTMLElement): boolean {
    if (field.matches(SEARCHES)) return false;
    const isLine = field instanceof HTMLInputElement && field.type === 'text';
    return field instanceof HTMLTextAreaElement || (isLine && /\s/.test(textIn(field)));
  }

  /** Editors that write by themselves let no `input` follow. */
  function beforeinput(event: Event): void {
    const [field] = event.composedPath();
    if (!event.isTrusted || !(field instanceof HTMLElement) || typedInto.has(field)) return;
    for (const earlier of typedInto.keys()) if (!earlier.isConnected) typedInto.delete(earlier);
    typedInto.set(field, textIn(field));
  }

  /** Also without a form: Enter in a single line sends it. */
  function keydown(event: KeyboardEvent): void {
    const [field] = event.composedPath();
    if (event.key === 'Enter' && !event.isComposing && field instanceof HTMLInputElement)
      typedInto.delete(field);
  }

  function submit({ target }: Event): void {
    for (const field of typedInto.keys()) {
      const form = 'form' in field ? field.form : field.closest('form');
      if (form === target) typedInto.delete(field);
    }
  }

  addEventListener('beforeinput', beforeinput, { capture: true, passive: true });
  addEventListener('keydown', keydown, { capture: true, passive: true });
  addEventListener('submit', submit, { capture: true, passive: true });
  (globalThis as UnsentTextWorld).__orvantaHoldsUnsentText = (isAnythingMissed) => {
    const unsent = [...typedInto]
      .filter(([field, before]) => field.isConnected && textIn(field) !== before)
      .filter(([field]) => isAnythingMissed || isMissedWhenClosed(field));
    const length = unsent.reduce((sum, [field]) => sum + textIn(field).length, 0);
    return length >= (isAnythingMissed ? 1 : SHORTEST);
  };
}

export function holdsUnsentText(isAnythingMissed: boolean): boolean {
  return (globalThis as UnsentTextWorld).__orvantaHoldsUnsentText?.(isAnythingMissed) === true;
}
