import type { PageConnection } from '#shell/types/index.ts';

/** Says that the person has begun to write in the document, and that it is being left with a text that they would miss. */
export type UnsentTextChannel = 'orvan-browser-page:typed-into' | 'orvan-browser-page:loses-text';

/**
 * How the document ends. `closed`: for good, as when it is loaded anew. `left`: Back leads to it again. `saved`: it comes
 * back with the application. `moved`: the person keeps it, and only has it load in another window. `replaced`: the
 * person keeps the tab, but whatever loads there next may be another document, as after an answer to a form.
 */
export type DocumentEnd = 'closed' | 'left' | 'saved' | 'moved' | 'replaced';

export interface UnsentTextWorld {
  /** Kept in the isolated world of a document, where the page's scripts can't see it. */
  __orvantaHoldsUnsentText?: (end: DocumentEnd) => boolean;
  /** For whoever is about to write there in the person's place. */
  __orvantaNoteWriting?: (element: HTMLElement) => void;
  /** For whoever has seen that the page has put another text there. */
  __orvantaForgetWriting?: (element: HTMLElement) => void;
  /** For whoever has seen that the site has taken what stands there now. */
  __orvantaNoteSaved?: (element: HTMLElement) => void;
}

/**
 * Notes in which fields and editors the person writes, by whatever means, so that it can be said whether this document
 * holds a text of theirs that is still there and not sent. What the page or a program filled in doesn't count.
 *
 * Who closes a page means to be done with it, and would miss only a message, however short, or single lines of some
 * length: no search, and no single word such as a login's name. Who keeps the page, and only has it load again, misses
 * anything.
 *
 * Returns where they write, with what stood there before.
 */
export function noteUnsentText(
  host: PageConnection<UnsentTextChannel>,
  findChange: typeof changeBetween,
  isSecret: (field: Element) => boolean,
  isSetAtOnce: typeof isSetForPerson,
): ReadonlyMap<HTMLElement, string> {
  const SHORTEST = 15;
  const SEARCHES = '[type=search], [role=searchbox], [role=combobox], [role=search] *, search *';
  /**
   * The fields that the person has written in, with what stood there before. Pages may keep `defaultValue` at
   * what is there now.
   */
  const typedInto = new Map<HTMLElement, string>();
  /** The fields that the engine fills in again when somebody comes back to the document, also those for secrets. */
  const keptByEngine = new WeakSet<HTMLElement>();
  /**
   * The editors behind fields that only take the typing for them: where each shows the text, with what stood
   * there before.
   */
  const editors = new WeakMap<HTMLElement, { readonly editor: HTMLElement; readonly before: string }>();
  /** What the site has got of fields without a form. */
  const saved = new WeakMap<HTMLElement, string>();
  /** What stood in a field when the person came to it. */
  const found = new WeakMap<HTMLElement, string>();

  const isField = (element: unknown): element is HTMLInputElement | HTMLTextAreaElement =>
    element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;

  function textIn(element: HTMLElement): string {
    // biome-ignore lint/performance/useDomNodeTextContent: the lines of an editor are elements.
    return (isField(element) ? element.value : element.innerText).trim();
  }

  /** The text with which a field began. The engine gives a slider or a colour a value that its markup doesn't name. */
  function firstTextIn(element: HTMLElement): string {
    if (!isField(element)) return '';
    const form = document.createElement('form');
    const copy = element.cloneNode(true) as typeof element;
    form.append(copy);
    form.reset();
    return textIn(copy);
  }

  /** Notes that the person has used a field. Only writing is announced: a slider, a colour or a date just changes. */
  function touched(event: Event): void {
    const [element] = event.composedPath();
    if (element instanceof HTMLInputElement) found.set(element, textIn(element));
  }

  /** Whether a field is filled in again when somebody comes back to the document, also one that a script draws there. */
  function isKept(element: HTMLElement): boolean {
    if (!isField(element) || element.autocomplete === 'off' || element.form?.autocomplete === 'off')
      return false;
    // An editor doesn't get its text back with the field that took the typing.
    return !editors.has(element) && (keptByEngine.has(element) || !isSecret(element));
  }

  function isMissed(element: HTMLElement, end: DocumentEnd): boolean {
    // Such as that of the volume.
    if (element.matches('[type=range]')) return false;
    if (end !== 'closed' && end !== 'replaced' && isKept(element)) return false;
    if (end === 'moved') return true;
    if (element.matches(SEARCHES)) return false;
    // No page gets a password back.
    if (end === 'replaced') return !element.matches('[type=password]');
    return !(element instanceof HTMLInputElement) || (element.type === 'text' && /\s/.test(textIn(element)));
  }

  function newTextIn(element: HTMLElement, before: string): string {
    const now = textIn(element);
    const { start, end } = findChange(before, now);
    const text = now.slice(start, now.length - end);
    const shown = editors.get(element);
    // Such a field is emptied with each new line.
    return text || !shown ? text : newTextIn(shown.editor, shown.before);
  }

  /**
   * The editor around a field without room for a letter or two. Nobody reads a text there: the editor shows it around
   * the field.
   */
  function editorAround(field: HTMLElement): HTMLElement | undefined {
    const isNarrow = ({ offsetWidth }: HTMLElement) => offsetWidth < 20;
    let around = field.parentElement;
    // As in the next step of a form, or in a tab that nobody has looked at yet.
    if (field.getClientRects().length === 0 || innerWidth === 0) return undefined;
    // A terminal sends each line.
    if (!around || !field.matches('textarea:not([aria-multiline=false])')) return undefined;
    const isCutOff = isNarrow(around) && getComputedStyle(around).overflow === 'hidden';
    if (!isNarrow(field) && !isCutOff) return undefined;
    while (around && isNarrow(around)) around = around.parentElement;
    // In the whole page anything may change.
    return around && around !== document.body ? around : undefined;
  }

  /**
   * Whether the page has saved a text. An editor that saves by itself, in whatever format, finds it there
   * again.
   */
  function isStored(text: string): boolean {
    try {
      const stored = Object.values(localStorage).join('\n');
      return text.split(/[\n\xa0\\"<>&]/).every((part) => stored.includes(part));
    } catch {
      return false;
    }
  }

  function note(element: HTMLElement, before: string): void {
    for (const earlier of typedInto.keys()) if (!earlier.isConnected) typedInto.delete(earlier);
    if (typedInto.size === 0) host.send('orvan-browser-page:typed-into');
    // The engine asks only documents that listen, and waits for them.
    addEventListener('beforeunload', leaving);
    noteEditor(element);
    typedInto.set(element, before);
  }

  function noteEditor(element: HTMLElement): void {
    const editor = editorAround(element);
    if (editor) editors.set(element, { editor, before: textIn(editor) });
  }

  function leaving({ isTrusted }: Event): void {
    if (isTrusted && holds('left')) host.send('orvan-browser-page:loses-text');
  }

  /**
   * Notes that the person has written in a field. Editors that write by themselves let no `input` follow; a
   * text that a program puts in has only that.
   */
  function written(event: Event): void {
    const [element] = event.composedPath();
    if (!(element instanceof HTMLElement) || !(event.isTrusted || isSetAtOnce(event, element))) return;
    if (typedInto.has(element)) {
      // A text that was put back before anybody saw the page was noted where nothing had a width yet.
      if (event.type === 'beforeinput' && !editors.has(element)) noteEditor(element);
      return;
    }
    // All the entries of a list would look like a text.
    if (element instanceof HTMLSelectElement) return;
    // Enter writes nothing into a single line.
    if (element instanceof HTMLInputElement && (event as InputEvent).inputType === 'insertLineBreak') return;
    if (event.type === 'beforeinput') note(element, textIn(element));
    else note(element, found.get(element) ?? firstTextIn(element));
  }

  /** Notes that Enter sends the field, also without a form: Enter in a single line sends it. */
  function keydown(event: KeyboardEvent): void {
    const [field] = event.composedPath();
    if (event.key === 'Enter' && !event.isComposing && field instanceof HTMLInputElement)
      typedInto.delete(field);
  }

  function submit({ target }: Event): void {
    for (const element of typedInto.keys()) {
      const form = 'form' in element ? element.form : element.closest('form');
      if (form === target) typedInto.delete(element);
    }
  }

  function loaded(): void {
    const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
    const fields = document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea');
    for (const field of fields) {
      keptByEngine.add(field);
      // So what stands there now was written before.
      if (navigation?.type !== 'back_forward' || field.value === field.defaultValue) continue;
      const before = firstTextIn(field);
      if (textIn(field) !== before) note(field, before);
    }
  }

  (globalThis as UnsentTextWorld).__orvantaNoteWriting = (element) => {
    if (!typedInto.has(element)) note(element, textIn(element));
  };
  (globalThis as UnsentTextWorld).__orvantaForgetWriting = (element) => typedInto.delete(element);
  (globalThis as UnsentTextWorld).__orvantaNoteSaved = (element) => saved.set(element, textIn(element));

  function holds(end: DocumentEnd): boolean {
    const missed = [...typedInto]
      .filter(([element]) => element.isConnected && isMissed(element, end))
      .filter(([element]) => saved.get(element) !== textIn(element))
      .map(([element, before]) => ({ element, text: newTextIn(element, before) }));
    const length = missed.reduce((sum, { text }) => sum + text.length, 0);
    const hasMessage = missed.some(
      ({ element, text }) => !(element instanceof HTMLInputElement) && /\S\s+\S/.test(text),
    );
    const isEnough = hasMessage || length >= (end === 'moved' || end === 'replaced' ? 1 : SHORTEST);
    return isEnough && !missed.every(({ text }) => isStored(text));
  }

  const early = { capture: true, passive: true };
  addEventListener('beforeinput', written, early);
  addEventListener('input', written, early);
  for (const type of ['pointerdown', 'keydown', 'focusin']) addEventListener(type, touched, early);
  addEventListener('keydown', keydown, early);
  addEventListener('submit', submit, early);
  // The engine fills them in after the event.
  addEventListener('load', () => setTimeout(loaded));
  // Back may lead to the very same document again.
  addEventListener('pageshow', ({ persisted }) => {
    if (persisted && typedInto.size > 0) host.send('orvan-browser-page:typed-into');
  });
  (globalThis as UnsentTextWorld).__orvantaHoldsUnsentText = holds;
  return typedInto;
}

/**
 * Whether the AI, a replay or a saved detail has set a field that takes no letters. That comes with no event of a hand's,
 * unlike their typing. Pages let theirs end at a shadow root.
 */
export function isSetForPerson({ composed, isTrusted }: Event, field: Element): boolean {
  const isSet = field.matches(
    'select, input:is([type^=date], [type=month], [type=week], [type=time], [type=color], [type=range])',
  );
  return isSet && composed && !isTrusted;
}

/** How many letters are still the same at the start, and how many at the end. */
export function changeBetween(before: string, now: string): { readonly start: number; readonly end: number } {
  const shorter = Math.min(now.length, before.length);
  let start = 0;
  while (start < shorter && now[start] === before[start]) start++;
  let end = 0;
  while (end < shorter - start && now.at(-1 - end) === before.at(-1 - end)) end++;
  return { start, end };
}

export function holdsUnsentText(end: DocumentEnd): boolean {
  return (globalThis as UnsentTextWorld).__orvantaHoldsUnsentText?.(end) === true;
}
