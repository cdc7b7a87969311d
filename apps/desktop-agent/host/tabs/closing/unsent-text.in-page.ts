interface UnsentTextWorld {
  /** Kept in the isolated world of a document, where the page's scripts can't see it. */
  __orvantaHoldsUnsentText?: () => boolean;
}

/**
 * Notes in which fields the person types, so that it can be said whether closing this document would lose a text worth
 * asking about: some length of it, still there, and not sent. What the page or a program filled in doesn't count, nor
 * does a search, a single word such as a login's name, or an editor: those that don't save by themselves object.
 */
export function noteUnsentText(): void {
  const SHORTEST = 15;
  const SEARCHES = '[type=search], [role=searchbox], [role=combobox], [role=search] *, search *';
  const LINES = ['text'];
  const typedInto = new Set<HTMLInputElement | HTMLTextAreaElement>();

  function textIn(field: HTMLInputElement | HTMLTextAreaElement): string {
    const text = field.value.trim();
    if (!field.isConnected || field.matches(SEARCHES) || text === field.defaultValue.trim()) return '';
    return field instanceof HTMLTextAreaElement || /\s/.test(text) ? text : '';
  }

  function input(event: Event): void {
    const [field] = event.composedPath();
    const isLine = field instanceof HTMLInputElement && LINES.includes(field.type);
    if (!event.isTrusted || !(isLine || field instanceof HTMLTextAreaElement) || typedInto.has(field)) return;
    for (const earlier of typedInto) if (!earlier.isConnected) typedInto.delete(earlier);
    typedInto.add(field);
  }

  /** Also without a form: Enter in a single line sends it. */
  function keydown(event: KeyboardEvent): void {
    const [field] = event.composedPath();
    if (event.key === 'Enter' && !event.isComposing && field instanceof HTMLInputElement)
      typedInto.delete(field);
  }

  function submit({ target }: Event): void {
    for (const field of typedInto) if (field.form === target) typedInto.delete(field);
  }

  addEventListener('input', input, { capture: true, passive: true });
  addEventListener('keydown', keydown, { capture: true, passive: true });
  addEventListener('submit', submit, { capture: true, passive: true });
  (globalThis as UnsentTextWorld).__orvantaHoldsUnsentText = () =>
    [...typedInto].reduce((length, field) => length + textIn(field).length, 0) >= SHORTEST;
}

export function holdsUnsentText(): boolean {
  return (globalThis as UnsentTextWorld).__orvantaHoldsUnsentText?.() === true;
}
