export interface FieldReading {
  /** "select", "contenteditable" or the tag's name. */
  readonly control: string;
  /**
   * Of an input: "time", "checkbox" and the like. "select-multiple" of a list with several choices. A slider, box or round
   * button that the page draws itself has that of a real one.
   */
  readonly type?: string;
  readonly readOnly: boolean;
  readonly disabled: boolean;
  /** The labels of a read-only control: a picker may show its choice there, beside a stale value. */
  readonly displayText?: string;
  /** What the page called it before a dialog or menu opened, which hides the rest from screen readers and snapshots. */
  readonly calledBefore?: string;
  /** The reference that the element had first, where it has another one now: that changes with its name. */
  readonly firstTarget?: string;
  readonly value: string;
  /** What the page shows as chosen around a field that only searches the list behind it. */
  readonly chosen?: string;
  /** What is typed there only searches the list for which the page draws it. That list is sent, and not this text. */
  readonly onlySearches?: true;
  /** The value is the person's secret. */
  readonly secret?: true;
  readonly checked: boolean | null;
  readonly options: readonly { readonly label: string; readonly value: string }[] | null;
  /** The texts of the selected options. */
  readonly selected: readonly string[] | null;
  /** The words that are marked in it: the next letter takes their place. */
  readonly selection?: string;
  /** When keys last wrote in it, while that is noted. */
  readonly writtenAt?: number;
  /** What it held before they first did. */
  readonly unwritten?: string;
  /** The field in whose place the page has made this one, with what was written there. */
  readonly writtenIn?: string;
}

/** Notes from now on when somebody writes in a field, or presses anything else. What a script does doesn't count. */
export function noteWriting(): void {
  const KEY = Symbol.for('orvan.writtenAt');
  const UNWRITTEN = Symbol.for('orvan.unwritten');
  const STANDING = Symbol.for('orvan.standing');
  const PRESSED = Symbol.for('orvan.pressedAt');
  const EMPTIED = Symbol.for('orvan.emptied');
  const ENTERED = Symbol.for('orvan.enteredAt');
  const REPLAYED = Symbol.for('orvan.replayed');
  const DEEDS = Symbol.for('orvan.deeds');
  const TARGET = Symbol.for('orvan.target');
  const WRITTEN_IN = Symbol.for('orvan.writtenIn');
  const MOST_DEEDS = 200;
  const deeds: { at: number; isPress: boolean }[] = [];
  const scope: { [KEY]?: number; [PRESSED]?: number; [DEEDS]?: typeof deeds } = window as object;
  /** What was last written in each field, by what the field is called. */
  const writings = new Map<
    string,
    { field: WeakRef<Element>; text: string; writtenIn?: string; noted: object }
  >();
  // Editors fill their frames by `document.open()`, which takes the listeners away and leaves all marks.
  const ASKED = 'orvan.isHeard';
  const isNoting = !window.dispatchEvent(new Event(ASKED, { cancelable: true }));
  if (isNoting) return;
  window.addEventListener(ASKED, (event) => event.preventDefault());
  scope[KEY] ??= 0;
  scope[DEEDS] = deeds;
  const noteDeed = (isPress: boolean) => {
    deeds.push({ at: Date.now(), isPress });
    if (deeds.length > MOST_DEEDS) deeds.shift();
  };
  const textOf = (field: HTMLElement & { value?: string }) => field.value ?? field.innerText;
  const answerOf = (field: HTMLElement & { checked?: boolean }) => `${field.checked} ${textOf(field)}`;
  const nameOf = (field: HTMLElement & Partial<HTMLInputElement>) =>
    [
      [field.localName, field.type, field.name || field.id],
      [field.ariaLabel ?? field.labels?.[0]?.textContent ?? field.placeholder],
    ].join('\n');
  // Forms in steps make their fields anew, with what was written in them.
  const takeOver = (field: HTMLElement) => {
    const last = KEY in field ? null : writings.get(nameOf(field));
    if (last && !last.field.deref()?.isConnected && last.text === answerOf(field))
      Object.assign(field, last.noted);
  };
  Object.assign(scope, { [Symbol.for('orvan.takeOver')]: takeOver });
  const noteUnwritten = (event: Event) => {
    const [field] = event.composedPath() as (HTMLElement & { [UNWRITTEN]?: string })[];
    if (event.isTrusted && field instanceof HTMLElement) field[UNWRITTEN] ??= textOf(field);
  };
  window.addEventListener('beforeinput', noteUnwritten, true);
  // What stood there when somebody came to it, or had it saved last.
  const noteStanding = (event: Event) => {
    const [field] = event.composedPath() as (HTMLElement & { [STANDING]?: string })[];
    if (!event.isTrusted || !(field instanceof HTMLElement)) return;
    if (event.type === 'change' || field[STANDING] === undefined) field[STANDING] = textOf(field);
  };
  for (const type of ['focusin', 'change']) window.addEventListener(type, noteStanding, true);
  const note = (event: Event) => {
    const [field] = event.composedPath();
    if (!event.isTrusted || !(field instanceof HTMLElement)) return;
    scope[KEY] = Date.now();
    noteDeed(false);
    const noted = { [KEY]: scope[KEY], [EMPTIED]: textOf(field) === '' } as object;
    Object.assign(field, noted, { [WRITTEN_IN]: undefined });
    const { [TARGET]: own, [REPLAYED]: replayed } = field as { [TARGET]?: string; [REPLAYED]?: boolean };
    const name = nameOf(field);
    const writtenIn = own ?? writings.get(name)?.writtenIn;
    const kept = { ...noted, [WRITTEN_IN]: writtenIn, [REPLAYED]: replayed };
    writings.set(name, { field: new WeakRef(field), text: answerOf(field), writtenIn, noted: kept });
    if (!(field instanceof HTMLInputElement) || field.type !== 'radio' || !field.name) return;
    // Who chooses one decides about all of them.
    for (const other of (field.getRootNode() as ParentNode).querySelectorAll<HTMLInputElement>(
      '[type="radio"]',
    ))
      if (other.name === field.name && other.form === field.form)
        Object.assign(other, noted, { [REPLAYED]: (field as { [REPLAYED]?: boolean })[REPLAYED] === true });
  };
  window.addEventListener('input', note, true);

  // A slider that the page draws itself tells nobody that it was moved.
  let sliders: readonly (readonly [slider: Element, value: string | null])[] = [];
  function noteSliders(event: Event): void {
    const [target] = event.composedPath();
    if (!event.isTrusted || !(target instanceof Element)) return;
    const found = (target.getRootNode() as ParentNode).querySelectorAll(
      '[role="slider"], [role="spinbutton"]',
    );
    sliders = [...found].map((slider) => [slider, slider.ariaValueNow]);
    if (event.type === 'keydown') setTimeout(noteMoved);
  }
  function noteMoved(): void {
    for (const [slider, value] of sliders) {
      if (slider.ariaValueNow === value) continue;
      scope[KEY] = Date.now();
      noteDeed(false);
      Object.assign(slider, { [KEY]: scope[KEY] });
    }
  }
  for (const type of ['pointerdown', 'keydown']) window.addEventListener(type, noteSliders, true);
  window.addEventListener('pointerup', () => setTimeout(noteMoved), true);

  const FIELDS =
    'label, select, textarea, [contenteditable], input:not([type="submit"], [type="image"], [type="button"])';
  const notePress = (event: Event) => {
    const [target] = event.composedPath();
    const field = event.type === 'click' && target instanceof Element && target.closest(FIELDS);
    const isPress = event instanceof KeyboardEvent ? event.key === 'Enter' : !field;
    if (!event.isTrusted) return;
    if (event.type === 'click' && !field && target instanceof Element) noteChoice(target);
    if (isPress) scope[PRESSED] = Date.now();
    if (isPress) noteDeed(true);
    if (field) Object.assign(field, { [ENTERED]: Date.now() });
  };
  for (const type of ['click', 'keydown']) window.addEventListener(type, notePress, true);

  /** A box or round button that the page draws itself tells nobody that it was chosen. */
  function noteChoice(target: Element): void {
    const choice = target.closest('[role="checkbox"], [role="switch"], [role="radio"]');
    const group = choice?.role === 'radio' && choice.closest('[role="radiogroup"]');
    for (const one of [choice, ...(group ? group.querySelectorAll('[role="radio"]') : [])])
      if (one) Object.assign(one, { [KEY]: Date.now(), [EMPTIED]: true });
  }
}

/** Whether somebody has pressed something in the document since anybody wrote there. */
export function wasPressedLast(): boolean {
  const { [Symbol.for('orvan.pressedAt')]: pressed = 0, [Symbol.for('orvan.writtenAt')]: written = 0 } =
    window as object as Readonly<Record<symbol, number | undefined>>;
  return pressed > written;
}

/** Whether somebody has written in a field since then, or clicked into it. */
export function wasEnteredSince(field: Element, time: number): boolean {
  const noted = field as object as Readonly<Record<symbol, number | undefined>>;
  return ['orvan.writtenAt', 'orvan.enteredAt'].some((key) => (noted[Symbol.for(key)] ?? 0) > time);
}

/**
 * Whether the person has written or chosen in a field what the next text or choice would replace. If not, an automation
 * takes it as its own. `taskInputs`: when an agent's task had its hands on the page, and on which fields.
 */
export function losesWriting(
  element: Element,
  {
    next,
    taskInputs,
  }: {
    readonly next: readonly string[] | null;
    readonly taskInputs: readonly {
      readonly from: number;
      readonly to: number;
      readonly targets: readonly string[];
    }[];
  },
): boolean {
  const REPLAYED = Symbol.for('orvan.replayed');
  const WRITTEN = Symbol.for('orvan.writtenAt');
  const TARGET = Symbol.for('orvan.target');
  const WRITTEN_IN = Symbol.for('orvan.writtenIn');
  const field = element as HTMLInputElement & {
    [REPLAYED]?: boolean;
    [WRITTEN]?: number;
    [TARGET]?: string;
    [WRITTEN_IN]?: string;
  };
  const { [WRITTEN]: writtenAt = 0, [TARGET]: target = '', [WRITTEN_IN]: reference = target } = field;
  const { selectedOptions } = element as Partial<HTMLSelectElement>;
  const isTyped = field.isContentEditable || /^(?:textarea|text|search|email|tel|url)$/.test(field.type);
  const isTicked = /^(?:checkbox|radio)$/.test(field.type) && String(field.checked);
  const chosen = selectedOptions && [...selectedOptions].map(({ value }) => value);
  const lettersOf = (text: string) => text.replace(/\s/g, '');
  const stays = (now: string) =>
    next?.some((one) => (isTyped ? lettersOf(one).startsWith(lettersOf(now)) : one === now));
  // A box is also ticked by its label.
  const isTasks = taskInputs.some(
    ({ from, to, targets }) =>
      writtenAt >= from &&
      writtenAt <= to &&
      (targets.length === 0 || targets.includes(reference) || Boolean(isTicked)),
  );
  const isLost =
    next !== null &&
    writtenAt > 0 &&
    !isTasks &&
    !field[REPLAYED] &&
    !(chosen ?? [isTicked || (field.value ?? field.innerText)]).every(stays);
  if (!isLost) field[REPLAYED] = true;
  return isLost;
}

/** What the person has written, chosen or pressed in the document since then, in its order. */
export function deedsSince({
  since,
  ownInputs,
}: {
  readonly since: number;
  readonly ownInputs: readonly { readonly from: number; readonly to: number }[];
}): readonly { readonly isPress: boolean }[] {
  const { [Symbol.for('orvan.deeds')]: deeds = [] } = window as object as Readonly<
    Record<symbol, readonly { readonly at: number; readonly isPress: boolean }[] | undefined>
  >;
  return deeds.filter(({ at }) => at >= since && !ownInputs.some(({ from, to }) => at >= from && at <= to));
}

/** When somebody last wrote in any field of the document. */
export function lastWriting(): number {
  const KEY = Symbol.for('orvan.writtenAt');
  return (window as { [KEY]?: number })[KEY] ?? 0;
}

/**
 * What a field holds. Null for a sensitive one, and for one that has left the page. `name` and `target` are what the
 * snapshot calls it.
 */
export function readField(
  linesInEditor: (editor: HTMLElement) => string,
  isSecretField: (field: Element) => boolean,
  element: Element,
  { sensitive, name, target }: Record<'sensitive' | 'name' | 'target', string>,
): FieldReading | null {
  if (!element.isConnected || element.matches(sensitive)) return null;
  const field = element as Element & Partial<HTMLInputElement>;
  const select = element instanceof HTMLSelectElement ? element : null;
  const displayText = () =>
    [...(field.labels ?? [])]
      .filter((label) => label.checkVisibility({ opacityProperty: true, visibilityProperty: true }))
      .map((label) => label.innerText)
      .join('\n')
      .slice(0, 2000);
  const selectedIn = (list: HTMLSelectElement) =>
    [...list.selectedOptions].map((option) => option.textContent);
  const noted = element as object as Record<symbol, unknown>;
  Reflect.get(window, Symbol.for('orvan.takeOver'))?.(element);
  // Its reference changes with its name, so only the element itself can tell.
  const CALLED = Symbol.for('orvan.called');
  const isCovered = element.closest('[aria-hidden="true"], [inert]') !== null;
  if (!isCovered) noted[CALLED] = name;
  const calledBefore = isCovered && noted[CALLED];
  const FIRST = Symbol.for('orvan.target');
  noted[FIRST] ??= target;
  const firstTarget = noted[FIRST];
  const writtenAt = noted[Symbol.for('orvan.writtenAt')];
  const unwritten = noted[Symbol.for('orvan.unwritten')];
  const writtenIn = noted[Symbol.for('orvan.writtenIn')];
  const { activeElement } = element.getRootNode() as Document | ShadowRoot;
  const selection = activeElement === element && String(getSelection());
  const files = field.files && [...field.files].map(({ name }) => name).join(', ');
  // A list that the page draws around a real one has all its options in its text.
  const drawnFor = select ? null : element.querySelector('select');
  const shown = () => (drawnFor ? selectedIn(drawnFor).join(', ') : field.textContent);
  const isDrawnSlider =
    element.matches('[role="slider"], [role="spinbutton"]') &&
    field.value === undefined &&
    !field.isContentEditable;
  const drawnBox =
    typeof field.checked !== 'boolean' &&
    element.matches('[role="checkbox"], [role="switch"], [role="radio"]');
  const value =
    files ??
    (field.isContentEditable
      ? linesInEditor(field as HTMLElement)
      : isDrawnSlider
        ? setBySlider()
        : (field.value ?? shown()));
  /** Where a slider stands that the page draws itself. What moves by itself, such as the place in a film, nobody has set. */
  function setBySlider(): string {
    const LAST = Symbol.for('orvan.lastSet');
    const now = element.ariaValueText || element.ariaValueNow || '';
    const touched = ['orvan.writtenAt', 'orvan.pressedAt'].map(
      (key) => Reflect.get(window, Symbol.for(key)) ?? 0,
    );
    const last = (noted[LAST] ?? { now, at: 0, runs: false }) as { now: string; at: number; runs: boolean };
    const runs = last.runs || (last.now !== now && last.at > Math.max(...touched));
    noted[LAST] = { now, at: Date.now(), runs };
    return runs ? '' : now;
  }
  /**
   * Whether a field only searches a list. Such a box has no name to be sent by, and the real list is hidden
   * before it.
   */
  function isSearchOfList(text: string): boolean {
    if (!text || field.name || !element.matches('input[role="combobox"], [type="search"]')) return false;
    const around = element.getRootNode() as Document | ShadowRoot;
    const fields = [...around.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')];
    const list = fields[fields.indexOf(field as HTMLInputElement) - 1];
    if (!list?.matches('[tabindex="-1"]')) return false;
    const whole = element.parentElement?.closest('[role="combobox"]');
    if (!list.nextElementSibling?.contains(element) && !whole?.contains(list)) return false;
    const chosen = list instanceof HTMLSelectElement ? selectedIn(list) : [list.value];
    return !chosen.some((one) => one.trim() === text.trim());
  }
  /**
   * What is chosen in a list that the page draws itself: words between the field and the frame around it. Those that only
   * ask for a choice are paler than what is typed.
   */
  function chosenAround(): string {
    if (field.value || !element.matches('input[role="combobox"]')) return '';
    const hasFrame = (one: Element) => {
      const { borderTopWidth, boxShadow } = getComputedStyle(one);
      return borderTopWidth !== '0px' || boxShadow !== 'none';
    };
    let frame: Element | null = element;
    while (frame && !hasFrame(frame)) frame = frame.parentElement;
    const inside = [...(frame?.querySelectorAll('*') ?? [])];
    const isOther = (one: Element) =>
      one.matches('input, select, textarea, label, a[href], p, li, h1, h2, h3');
    if (inside.some((one) => one !== element && isOther(one))) return '';
    const { color } = getComputedStyle(element);
    const isPrompt = (one: Element) =>
      /placeholder/i.test(`${one.className} ${one.parentElement?.className}`) &&
      getComputedStyle(one).color !== color;
    return inside
      .flatMap((one) => {
        const words = [...one.childNodes].map((node) => (node instanceof Text ? node.data : '')).join('');
        const isSeen = one.checkVisibility({ opacityProperty: true, visibilityProperty: true });
        const isTold = /[\p{L}\d]/u.test(words) && isSeen && !one.closest('[aria-hidden="true"]');
        return isTold && !isPrompt(one) ? words.trim() : [];
      })
      .join(', ')
      .slice(0, 2000);
  }
  const chosen = chosenAround();
  return {
    control: field.isContentEditable && !select ? 'contenteditable' : element.localName,
    ...((element instanceof HTMLInputElement || select?.multiple) && { type: field.type }),
    ...(isDrawnSlider && { type: 'range' }),
    ...(drawnBox && { type: element.role === 'radio' ? 'radio' : 'checkbox' }),
    readOnly: field.readOnly === true || element.getAttribute('aria-readonly') === 'true',
    disabled: element.matches(':disabled, [aria-disabled="true"]'),
    ...(field.readOnly === true && { displayText: displayText() }),
    ...(typeof calledBefore === 'string' && calledBefore && { calledBefore }),
    ...(typeof firstTarget === 'string' && firstTarget !== target && { firstTarget }),
    value: String(value ?? '').slice(0, 16_000),
    ...(chosen && { chosen }),
    ...(isSearchOfList(field.value ?? '') && { onlySearches: true }),
    ...(value && isSecretField(element) && { secret: true }),
    checked: drawnBox ? element.ariaChecked === 'true' : (field.checked ?? null),
    options:
      select && [...select.options].map((option) => ({ label: option.textContent, value: option.value })),
    selected: select && selectedIn(select),
    ...(selection && { selection }),
    ...(typeof unwritten === 'string' && { unwritten }),
    ...(typeof writtenIn === 'string' && { writtenIn }),
    // Once a chat has taken the words from its field, nothing there is theirs.
    ...(typeof writtenAt === 'number' &&
      Boolean(value || noted[Symbol.for('orvan.emptied')]) && { writtenAt }),
  };
}
