// biome-ignore-all lint/performance/useDomNodeTextContent: a step is about the text as the person sees it
import type { lettersOf } from '#shared/workflows/letters.in-page.ts';
import type { listOptions } from '#shared/workflows/list-options.in-page.ts';
import type { HeldKey, RecordedStep } from '#shared/workflows/recording.ts';
import type { isSwitchedOn } from '#shared/workflows/switched-on.in-page.ts';
import type { tellApart } from '#shared/workflows/tell-apart.in-page.ts';
import type { textFormats } from '#shared/workflows/text-formats.in-page.ts';
import type { describeElement } from './describe-element.in-page.ts';

/** What the recorder keeps in the isolated world of a document, where the page's scripts can't see it. */
interface RecorderGlobals {
  /** Begins each console line that reports a step. Empty while nothing is recorded. */
  __orvanWorkflowRecorderPrefix?: string;
  __orvanWorkflowRecorderFlush?: () => void;
}

/** Reports what the person does in this document as recorded steps. A second call only changes the prefix. */
export function installWorkflowRecorder(
  prefix: string,
  isSecret: (element: Element) => boolean,
  describeAlone: (element: Element) => ReturnType<typeof describeElement>,
  toTellApart: typeof tellApart,
  formatsOf: typeof textFormats,
  isOn: typeof isSwitchedOn,
  optionsOf: typeof listOptions,
  onlyLetters: typeof lettersOf,
  longestText: number,
): void {
  const own = globalThis as RecorderGlobals;
  own.__orvanWorkflowRecorderPrefix = prefix;
  if (own.__orvanWorkflowRecorderFlush) return;
  own.__orvanWorkflowRecorderFlush = flush;

  const FILL_DEBOUNCE_MS = 350;
  const DRAG_THRESHOLD_PX = 8;
  const KEYS = ['Enter', 'Escape', 'Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', ' '];
  const CONTROLS = 'a, button, input, select, textarea, summary';
  const SENDING =
    'button:not([type="button" i], [type="reset" i]), input:is([type="submit" i], [type="image" i])';
  const CLICKABLE = `${CONTROLS}, [role], [tabindex]:not([tabindex="-1"])`;
  const PANELS =
    /^(alert|alertdialog|application|article|banner|complementary|contentinfo|dialog|document|feed|figure|form|grid|group|list|listbox|log|main|menu|menubar|navigation|none|presentation|radiogroup|region|rowgroup|search|status|table|tablist|tabpanel|toolbar|tree|treegrid)$/;
  const CELL = 'td, [role="gridcell"]';
  const ENTRIES = 'li, [role="option"], [role^="menuitem"], [role="tab"], [role="radio"], [role="treeitem"]';
  /** What has the keyboard while the entries of its list are marked. */
  const OWN_LIST =
    '[aria-activedescendant], [role="combobox"], [role="listbox"], [role="menu"], [aria-haspopup]';
  const SWITCHES =
    'button, [role="button"], [role="switch"], [role$="checkbox"], [role$="radio"], input:is([type="checkbox" i], [type="radio" i])';
  const LARGEST_ICON_PX = 64;
  /**
   * Elements for which it doesn't matter where they are clicked. Where the browser draws no control, it may
   * count: on a bar, a row of stars or a map.
   */
  const PLACELESS = `${CONTROLS}, label, [role]:not([role="slider"], [role="img"], [role="application"])`;

  const pending = new Map<HTMLElement, ReturnType<typeof setTimeout>>();
  /**
   * What a field was called before it was written in, and what stood beside it, as a replay finds it. Some editors name
   * an empty paragraph otherwise, and typing opens lists and hides hints. And what stood in it, as others write there, too.
   */
  const unwritten = new WeakMap<Element, Pick<RecordedStep, 'label' | 'beside' | 'was'>>();
  /** The list or radio button for which the last key was meant, with what was chosen there before. */
  let keyedList: { readonly field: HTMLElement; readonly was: string } | null = null;
  /** Fields into which nothing was typed since their text was reported. */
  const reported = new WeakSet<Element>();
  /** The field into which the person last typed, with what was reported of it. */
  let typedInto: { readonly field: HTMLElement; text?: string; formats?: string } | null = null;
  /** The last click on something without a name, while nothing was typed after it. */
  let unnamedClick: RecordedStep | null = null;
  /** The last Enter in a field with a text, while nothing was typed after it. */
  let enter: { step: RecordedStep; readonly field: HTMLElement } | null = null;
  /** The last click on something that can be on or off, or key, with what it was before. */
  let switched: { readonly step: RecordedStep; readonly target: Element; readonly was: boolean } | null =
    null;
  /** The last box that was ticked, as it was before: some sites then call it, or its row, something else. */
  let ticked:
    | (Pick<RecordedStep, 'held'> & {
        readonly field: Element;
        readonly target: ReturnType<typeof describe>;
      })
    | null = null;
  /** The last blank, comma or the like that was typed after some text, with the steps that it then turns out to be. */
  let separator: { readonly field: HTMLElement; readonly steps: readonly RecordedStep[] } | null = null;
  /** The field for which the last key was meant, with its text from before, until the browser tells of an input. */
  let unheard: { readonly field: HTMLElement; readonly was: string } | null = null;
  let lastPress: {
    readonly at: Element;
    readonly box: DOMRect;
    readonly wasOn: boolean | null;
    readonly isBeside: boolean;
  } | null = null;
  /** The click that is to follow a press. What was pressed may be gone before. */
  let awaitedClick: { readonly at: Element; readonly step: RecordedStep } | null = null;
  /** Whether the key that is held erases something other than letters. */
  let takesBack = false;
  let lastUse: RecordedStep | null = null;
  /** The last arrow key, with the entries of lists that were shown before it, and how each was marked. */
  let arrow: {
    readonly step: RecordedStep;
    readonly at: Element;
    readonly shown: ReadonlyMap<string, string>;
  } | null = null;
  /** The entry to which the arrow keys have led, with the step that it is where that has chosen it already. */
  let marked: { readonly entry: HTMLElement; readonly step?: RecordedStep | undefined } | null = null;
  /** The form that a click is about to send, if the browser doesn't refuse that. */
  let sending: { readonly form: HTMLFormElement; readonly event: MouseEvent } | null = null;
  let isAfterKey = false;
  let isInKey = false;
  let isAfterDrag = false;
  let pointerStart: { readonly event: PointerEvent; readonly end: DragEnd; drag?: Drag } | null = null;
  let nativeDrag: { readonly drag: Drag } | null = null;

  /** The field that the element belongs to, or the whole of the text that can be edited there. */
  function fieldOf(element: Element): HTMLElement | null {
    const field = element.closest<HTMLElement>('input, textarea, select');
    if (field || !(element as HTMLElement).isContentEditable) return field;
    let text = element as HTMLElement;
    while (text !== document.body && text.parentElement?.isContentEditable) text = text.parentElement;
    return text;
  }

  /**
   * Whether a field takes a one-time code, though it doesn't say so: a field for digits named "code", or a
   * row of small boxes.
   */
  const takesCode = (element: Element) =>
    element.matches('input[inputmode="numeric"]:is([name="code" i], [id="code" i])') ||
    (element.matches('input[maxlength="1"]') &&
      (element.getRootNode() as ParentNode).querySelectorAll('input[maxlength="1"]').length >= 4);
  const isSensitive = (element: Element) => isSecret(element) || takesCode(element);
  const typeOf = (element: Element) => (element instanceof HTMLInputElement ? element.type : '');
  const isToggle = (element: Element) => /^(checkbox|radio)$/.test(typeOf(element));
  const takesText = (element: Element) =>
    element.localName !== 'select' &&
    !/^(checkbox|radio|button|submit|reset|image|file)$/.test(typeOf(element));

  function emit(step: RecordedStep): void {
    if (step.action === 'click' || step.action === 'press') lastUse = step;
    const line = own.__orvanWorkflowRecorderPrefix;
    if (line) console.info(line + JSON.stringify({ recordedAt: Date.now(), ...step }));
  }

  function allIn(root: ParentNode, tag: string): Element[] {
    const inner = [...root.querySelectorAll('*')].flatMap(({ shadowRoot }) => shadowRoot ?? []);
    return [...root.querySelectorAll(tag), ...inner.flatMap((one) => allIn(one, tag))];
  }

  /** Whether it looks as any other switch does. What is drawn on a button tells what that does. */
  function isPlainSwitch(element: Element): boolean {
    const box = element.closest('label')?.control;
    if (!element.matches(SWITCHES) && !(box && isToggle(box))) return false;
    const isDrawnBy = (part?: string) => {
      const { content, backgroundImage } = getComputedStyle(element, part);
      return /url\(/.test(backgroundImage + content) || (part && /^"./.test(content) && content !== '""');
    };
    return (
      !element.querySelector('svg, img, canvas, i') && ![undefined, '::before', '::after'].some(isDrawnBy)
    );
  }

  function describe(element: Element) {
    const all = allIn(document, element.localName);
    const target = describeAlone(element);
    // Of links to other pages the place counts, as in a list of news.
    const leadsOn = element.matches('a[href]:not([role], [href*="?"], [href*="#"], [href^="javascript:" i])');
    // Rows are told by themselves, and an id soon leads to nothing else.
    const isButtonOfCard =
      element.matches('button, [role="button"], input:is([type="submit"], [type="button"])') &&
      !element.closest('li, tr, [role="listitem"], [role="row"]') &&
      !target.selectors.some((selector) => selector.startsWith('#'));
    const mayBeAlone = target.label ? isButtonOfCard : isPlainSwitch(element);
    const beside = leadsOn ? undefined : toTellApart(all, element, mayBeAlone);
    return { ...target, beside };
  }

  const textIn = (field: HTMLElement) => (field as HTMLInputElement).value ?? field.innerText;

  function emitField(field: HTMLElement): void {
    clearTimeout(pending.get(field));
    pending.delete(field);
    const value = textIn(field);
    const { checked } = field as HTMLInputElement;
    // No replay can choose a file again.
    if (isSensitive(field) || typeOf(field) === 'file')
      emit({ action: 'fill', ...describe(field), sensitive: true });
    else if (field instanceof HTMLSelectElement) {
      const chosen = optionsOf(field).filter(({ selected }) => selected);
      const values = chosen.map((option) => option.value);
      const options = chosen.map(({ name }) => name);
      const was = keyedList?.field === field ? keyedList.was : undefined;
      emit({ action: 'select', ...describe(field), value, ...(field.multiple && { values }), options, was });
    }
    // One character too many tells that the text is too long.
    else if (takesText(field)) {
      const formats = field.isContentEditable ? formatsOf(field) : undefined;
      const target = { ...describe(field), ...unwritten.get(field) };
      emit({ action: 'fill', ...target, value: value.slice(0, longestText + 1), formats });
      if (target.was !== undefined) unwritten.set(field, { ...unwritten.get(field), was: value });
      if (field === typedInto?.field) typedInto = { field, text: value, formats: JSON.stringify(formats) };
    }
    // A box that is hidden behind its label is replayed by the click on that.
    else if (isToggle(field) && field.offsetWidth > 1) {
      const { target = describe(field), held } = ticked?.field === field ? ticked : {};
      ticked = null;
      emit({ action: 'check', ...target, checked, held, was: keyedList?.was });
    } else if (isToggle(field) && keyedList) {
      const [label] = (field as HTMLInputElement).labels ?? [];
      if (label) emit({ action: 'click', ...describe(label) });
    }
    if (takesText(field)) reported.add(field);
  }

  function flush(): void {
    noteGone();
    noteLed();
    noteWritten();
    noteTaken();
    noteSwitched();
    noteSent();
    noteEntered();
    for (const field of [...pending.keys()]) emitField(field);
  }

  function emitSoon(field: HTMLElement): void {
    clearTimeout(pending.get(field));
    pending.set(field, setTimeout(emitField, FILL_DEBOUNCE_MS, field));
  }

  /**
   * Watches an editor for changes of its formats. Words are made bold without any typing, often by a button
   * outside the frame of the editor.
   */
  const editorChanges = new MutationObserver(() => {
    const { field, text = '', formats } = typedInto ?? {};
    const isSameText = field && formats && onlyLetters(text) === onlyLetters(textIn(field));
    if (isSameText && formats !== JSON.stringify(formatsOf(field))) emitSoon(field);
  });

  /**
   * Notes what Enter has done. If it emptied its field it may have sent the text. So may have been a new
   * entry of a list, which stays here. What still stands in a field without a button to send it may be saved
   * by Enter, and as well when the field is left.
   */
  function noteEntered(): void {
    const { step, field } = enter ?? {};
    enter = null;
    if (!step || !field) return;
    if (!textIn(field).trim()) emit({ ...step, emptied: true });
    else if (field instanceof HTMLInputElement && !field.form?.querySelector(SENDING))
      emit({ ...step, leaves: true });
  }

  /**
   * Notes an entry that its field has taken. Those for several entries take what stands in them at a comma or
   * blank, and are empty then.
   */
  function noteTaken(): void {
    const { field, steps = [] } = separator ?? {};
    separator = null;
    if (field?.isConnected && !textIn(field).trim()) for (const step of steps) emit(step);
  }

  /**
   * Notes that Enter has led to the next line. In some editors each paragraph is a field of its own, and the text stays
   * in it.
   */
  function noteNextLine(at: Element): void {
    const { step, field } = enter ?? {};
    const isLeft = field?.isConnected && field.localName !== 'input' && fieldOf(at) !== field;
    if (step && isLeft && textIn(field).trim()) emit({ ...step, nextLine: true });
  }

  /**
   * Notes a text that a page has written itself. Many fields for amounts take each key themselves, and the browser then
   * tells of no input.
   */
  function noteWritten(): void {
    const { field, was } = unheard ?? {};
    unheard = null;
    if (field?.isConnected && textIn(field) !== was) noteTyped(field);
  }

  function noteTyped(field: HTMLElement): void {
    reported.delete(field);
    if (isSensitive(field) || !takesText(field)) return;
    typedInto = { field };
    editorChanges.disconnect();
    if (field.isContentEditable)
      editorChanges.observe(field, { subtree: true, childList: true, attributeFilter: ['style'] });
    emitSoon(field);
  }

  /**
   * Notes that a click has sent a text. One on a nameless icon that emptied the field did so, by whatever
   * way: it is reported again as that.
   */
  function noteSent(): void {
    if (!unnamedClick || !typedInto || textIn(typedInto.field).trim()) return;
    const control = { ...unnamedClick.control, submit: true, formMethod: 'post' } as const;
    emit({ ...unnamedClick, control });
    unnamedClick = null;
  }

  /** The entries of lists that are shown, and how each is marked: by the focus, by a class, or for screen readers. */
  function entriesShown(at: Element): Map<HTMLElement, string> {
    const root = at.getRootNode() as Document | ShadowRoot;
    const active = at.getAttribute('aria-activedescendant');
    const entries = [...root.querySelectorAll<HTMLElement>(ENTRIES)].filter((one) =>
      one.checkVisibility({ visibilityProperty: true }),
    );
    return new Map(
      entries.map((one) => {
        const isChosen = one.matches('[aria-selected="true"], [aria-checked="true"]');
        const marks = [one.className, isChosen, one.id === active, one === root.activeElement];
        return [one, marks.filter(Boolean).join(' ')];
      }),
    );
  }

  /**
   * Notes that an arrow key has only led to the next entry of a list. Another one may be there tomorrow, so the entry
   * counts that is taken in the end. Some lists choose each on the way.
   */
  function noteLed(): void {
    const { step, at, shown } = arrow ?? {};
    arrow = null;
    if (!step || !at?.isConnected || !shown) return;
    const led = [...entriesShown(at)].flatMap(([one, mark]) =>
      mark.length > (shown.get(one.innerText) ?? mark).length ? one : [],
    );
    const [entry, other] = led.filter((one) => !led.some((inner) => inner !== one && one.contains(inner)));
    if (!entry || other) return;
    emit({ ...step, refused: true });
    if (marked?.step) emit({ ...marked.step, refused: true });
    const isChosen =
      !fieldOf(at) &&
      !at.matches('[role="combobox"]') &&
      entry.matches('[aria-selected="true"], [aria-checked="true"]');
    const chosen: RecordedStep | undefined = isChosen
      ? { action: 'click', ...describe(entry), recordedAt: Date.now() }
      : undefined;
    if (chosen) emit(chosen);
    marked = { entry, step: chosen };
  }

  /** Notes how a switch stands. Sites keep that: pressed once more at the next run, it would be off again. */
  function noteSwitched(): void {
    const { step, target, was } = switched ?? {};
    switched = null;
    if (!step || !target?.isConnected || isOn(target) !== !was) return;
    const unfolds = target.matches('[aria-expanded]:not([aria-pressed], [aria-checked])') || undefined;
    emit({ ...step, checked: !was, unfolds });
  }

  /**
   * Notes a press whose element has gone. Many lists take an entry and close as soon as it is pressed or let go, and no
   * click follows then.
   */
  function noteGone(): boolean {
    if (!awaitedClick || awaitedClick.at.isConnected) return false;
    const { step } = awaitedClick;
    awaitedClick = null;
    flush();
    emit(step);
    return true;
  }

  /** Hears the person, before the page can stop the event, and never what a script dispatches. */
  function on<Name extends keyof DocumentEventMap>(
    name: Name,
    hear: (event: DocumentEventMap[Name], at: Element) => void,
  ) {
    const listener = (event: DocumentEventMap[Name]) => {
      const at = event.composedPath().find((target) => target instanceof Element);
      if (event.isTrusted && at && own.__orvanWorkflowRecorderPrefix) hear(event, at);
    };
    const listen = () => document.addEventListener(name, listener, true);
    listen();
    // A document that is written anew, as that of an editor's frame, loses all listeners and keeps its observers.
    new MutationObserver(listen).observe(document, { childList: true });
  }

  on('beforeinput', ({ inputType }, at) => {
    noteGone();
    noteSent();
    noteNextLine(at);
    // That is Enter itself, which has done nothing yet.
    if (inputType !== 'insertLineBreak') noteEntered();
    unnamedClick = null;
    marked = null;
    const field = fieldOf(at);
    if (!field || !takesText(field) || pending.has(field)) return;
    const { label } = describeAlone(field);
    const beside = field.isContentEditable ? {} : { beside: describe(field).beside };
    const was = field.localName === 'input' ? undefined : textIn(field).slice(0, longestText);
    unwritten.set(field, { label, ...beside, was });
  });

  on('input', (_event, at) => {
    unheard = null;
    const field = fieldOf(at);
    if (field) noteTyped(field);
  });

  on('change', (event, at) => {
    const field = fieldOf(at);
    if (field && !reported.has(field)) emitField(field);
    if (enter && field === enter.field && textIn(field).trim()) noteTakenWhenLeft(event, enter);
  });

  /** Notes that a field has taken its text at the news of a change. That comes at Enter, and as well when it is left. */
  function noteTakenWhenLeft(news: Event, taken: NonNullable<typeof enter>): void {
    const { step, field } = taken;
    // The last who hears of it.
    const look = (event: Event) => {
      if (event !== news || textIn(field).trim()) return;
      taken.step = { ...step, leaves: true };
      emit(taken.step);
    };
    window.addEventListener('change', look, { once: true });
  }

  /** A form with an empty field that has to be filled in sends nothing. The person presses its button once more. */
  on('invalid', (_event, at) => {
    const { form, event } = sending ?? {};
    if (!form || (at as HTMLInputElement).form !== form || event?.defaultPrevented) return;
    sending = null;
    if (lastUse?.recordedAt && !lastUse.suggested) emit({ ...lastUse, refused: true });
  });
  on('submit', () => (sending = null));

  /**
   * Notes for a moment which form a click sends, as the browser may refuse that. Pages check their fields
   * themselves at any time. The browser does it right after the click.
   */
  function awaitRefusal(event: MouseEvent, at: Element): void {
    const { form, formNoValidate } = at.closest<HTMLButtonElement>(SENDING) ?? {};
    if (!form || form.noValidate || formNoValidate) return;
    sending = { form, event };
    setTimeout(() => (sending = null));
  }

  /** What a click was meant for: no part of an icon, and no panel that only holds it. */
  function clickedAt(at: Element): Element {
    const picture = at.closest('svg');
    const isIcon = picture && picture.getBoundingClientRect().width <= LARGEST_ICON_PX;
    const from = (isIcon && picture.parentElement) || at;
    const control = from.closest(CLICKABLE);
    if (!control || control === from || control.matches(CONTROLS)) return control ?? from;
    const role = control.getAttribute('role');
    const isPanel = role ? PANELS.test(role) : control.querySelector(`${CONTROLS}, li, tr, [tabindex]`);
    return isPanel ? from : control;
  }

  /** Whether a press there does no more than close a list that is open: on the page, or what holds the whole form. */
  function isBesideAll(target: Element): boolean {
    const open = document.querySelector('[role="combobox"][aria-expanded="true"]');
    const dialog = open?.closest('dialog, [role="dialog"]');
    // Beside a dialog, a click may close that as well.
    const isInside = !dialog || (dialog !== target && dialog.contains(target));
    const holdsForm =
      isInside && open && target.contains(open) && target.querySelectorAll(CONTROLS).length > 1;
    return target.matches('html, body') || Boolean(holdsForm);
  }

  /**
   * The element that was pressed for a click. A calendar that opens under the pointer takes the release. The
   * browser then tells of what holds both.
   */
  function pressedAt({ clientX: x, clientY: y }: MouseEvent, at: Element): Element {
    const { at: pressed, box } = lastPress ?? {};
    const isOnIt = box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
    return isOnIt && pressed && at.contains(pressed) ? pressed : at;
  }

  /**
   * The keys that were held during a click. A link that is clicked so opens in a tab or window of its own,
   * which is noted by itself.
   */
  function heldDuring({ shiftKey, ctrlKey, metaKey }: MouseEvent, at: Element): HeldKey[] | undefined {
    const held = [shiftKey && 'Shift', (ctrlKey || metaKey) && 'ControlOrMeta'] as const;
    const keys = held.filter((key) => key !== false);
    return keys.length > 0 && !at.closest('a[href]') ? keys : undefined;
  }

  on('click', (event, at) => {
    const { detail } = event;
    awaitRefusal(event, at);
    const held = heldDuring(event, at);
    if (isToggle(at)) {
      const box = { field: at, target: describe(at), held };
      const { checked, offsetWidth } = at as HTMLInputElement;
      ticked = box;
      // Some lists draw an entry anew at the click. No news of a change comes from a box that is gone.
      setTimeout(() => {
        if (ticked !== box || at.isConnected) return;
        ticked = null;
        if (offsetWidth > 1) emit({ action: 'check', ...box.target, checked, held });
      });
    }
    // The browser follows Enter and Space with a click of its own, which their replay brings about again.
    if (isAfterDrag || (isAfterKey && detail === 0) || noteGone()) return;
    awaitedClick = null;
    flush();
    const target = clickedAt(detail === 0 ? at : pressedAt(event, at));
    // What is chosen so has a step of its own. A click as well would switch a box twice, and move a slider elsewhere.
    const isChoice =
      isToggle(target) || target.localName === 'select' || /^(range|color|file)$/.test(typeOf(target));
    const isBeside = detail > 0 && lastPress?.isBeside;
    if (isChoice || isBeside || target.matches('html, body') || isSensitive(target)) return;
    const position = target.matches(PLACELESS) ? undefined : dragEnd(target, event)?.position;
    const step: RecordedStep = {
      action: 'click',
      ...describe(target),
      position,
      held,
      recordedAt: Date.now(),
    };
    emit(step);
    // Some open already when they are pressed.
    const was =
      detail > 0 && lastPress && clickedAt(lastPress.at) === target ? lastPress.wasOn : isOn(target);
    if (was !== null) switched = { step, target, was };
    const hadText = typedInto && !fieldOf(target) && textIn(typedInto.field).trim();
    unnamedClick = hadText && !step.label ? step : null;
  });

  /**
   * What Enter takes from the suggestions under a field, or from a list that a page draws itself. It is recorded by its words: by the number of arrow keys a
   * replay would take another one, as soon as the list is late or has changed.
   */
  function suggestionFor(field: HTMLElement): HTMLElement | undefined {
    if (marked && !marked.step && marked.entry.checkVisibility() && !marked.entry.contains(field))
      return marked.entry;
    const root = field.getRootNode() as Document | ShadowRoot;
    const active = root.getElementById(field.getAttribute('aria-activedescendant') ?? '');
    const text = textIn(field).trim();
    const { field: written, text: typed } = typedInto ?? {};
    // Some lists only write it into the field.
    const isFromList = written === field && typed !== undefined && typed.trim() !== text;
    const entries = !active && isFromList ? root.querySelectorAll<HTMLElement>('li, [role="option"]') : [];
    const all = active ? [active] : [...entries].filter((one) => one.innerText.trim() === text);
    return all.find((one) => one.checkVisibility() && one.innerText.trim());
  }

  /**
   * Whether a key deletes something else than typed text. In an empty field Backspace takes back the last of
   * several choices. Outside of fields it empties or deletes what is marked. Who holds it to empty a field
   * goes on for a while, which is no step.
   */
  function erasesMore(key: string, repeat: boolean, field: HTMLElement | null): boolean {
    const isErasing = /^(Backspace|Delete)$/.test(key);
    const isEmpty = !field || (field.localName === 'input' && takesText(field) && !textIn(field));
    if (!repeat) takesBack = isErasing && isEmpty;
    return isErasing && isEmpty && takesBack;
  }

  on('keydown', (event, at) => {
    const { key, repeat, isComposing, ctrlKey, metaKey, shiftKey } = event;
    isAfterKey = false;
    noteLed();
    noteWritten();
    noteTaken();
    const field = fieldOf(at);
    const isRadio = field && typeOf(field) === 'radio' && key.startsWith('Arrow');
    const isList = field?.localName === 'select';
    keyedList =
      isList || isRadio
        ? { field, was: (isList ? textIn(field) : describeAlone(field).selector) ?? '' }
        : null;
    const writes = /^([^\s,;]|Backspace|Delete)$/u.test(key) && !ctrlKey && !metaKey;
    if (writes && field instanceof HTMLInputElement && !field.readOnly && takesText(field))
      unheard = { field, was: textIn(field) };
    const text = field?.localName === 'input' && takesText(field) && !isSensitive(field) ? textIn(field) : '';
    if (field && text.trim() && /^[\s,;]$/.test(key) && !ctrlKey && !metaKey) {
      const target = describe(field);
      const value = text.slice(0, longestText + 1);
      separator = {
        field,
        steps: [
          { action: 'fill', ...target, value },
          { action: 'press', ...target, key },
        ],
      };
    }
    // A blank between words is part of the text. What is chosen by an arrow has a step of its own, and another entry may
    // be next to it tomorrow.
    const isWithinField =
      (key === ' ' && field && takesText(field)) || (/^( |Arrow.*)$/.test(key) && isList) || isRadio;
    // The first letter that is typed on a cell opens the field in it.
    const opensCell = !field && /^[!-~]$/.test(key) && !ctrlKey && !metaKey && at.matches(CELL);
    const isStep = KEYS.includes(key) || erasesMore(key, repeat, field) || opensCell;
    if (!isStep || isComposing || isWithinField) return;
    flush();
    if (isSensitive(field ?? at)) return;
    const shown = new Map(
      key.startsWith('Arrow') ? [...entriesShown(at)].map(([one, mark]) => [one.innerText, mark]) : [],
    );
    const isPlain = !ctrlKey && !metaKey && !shiftKey;
    const takes =
      key === 'Enter' ? field || at.matches(OWN_LIST) : key === ' ' && !field && at.matches(OWN_LIST);
    const suggestion = takes && isPlain ? suggestionFor(field ?? (at as HTMLElement)) : undefined;
    if (suggestion) {
      const chosen = { ...describe(suggestion), role: 'option', recordedAt: Date.now() };
      emit({ action: 'click', ...chosen, suggested: true });
      marked = null;
      isAfterKey = true;
      return;
    }
    const entersLine = key === 'Enter' && field instanceof HTMLInputElement;
    // Typed once more, a text makes many sites begin their list of suggestions anew.
    const isTold = typedInto?.field === field && typedInto?.text === (field && textIn(field));
    if (entersLine && takesText(field) && !isTold) emitField(field);
    const target = describe(field ?? at);
    const control = entersLine && field.form ? { ...target.control, submit: true as const } : target.control;
    // In a chat Enter sends, and with Shift it begins a new line. So does Shift turn Tab and the arrows round.
    const held = [ctrlKey && 'Control', metaKey && 'Meta', shiftKey && 'Shift'].filter(Boolean);
    const name = held.length > 0 ? [...held, key === ' ' ? 'Space' : key].join('+') : key;
    const step: RecordedStep = { action: 'press', ...target, control, key: name, recordedAt: Date.now() };
    // Where nothing has the keyboard such a key only scrolls or moves on, unless the page takes it for itself.
    if (!field && at.matches('html, body') && /^( |Tab|Arrow.*)$/.test(key))
      setTimeout(() => event.defaultPrevented && emit(step));
    else emit(step);
    if (key.startsWith('Arrow')) arrow = { step, at, shown };
    else marked = null;
    const was = !field && /^(Enter| )$/.test(key) ? isOn(at) : null;
    if (was !== null) switched = { step, target: at, was };
    if (key === 'Enter' && field && textIn(field).trim()) enter = { step, field };
    isAfterKey = true;
    isInKey = true;
    setTimeout(() => (isInKey = false));
  });

  on('keyup', () => {
    noteLed();
    noteWritten();
    setTimeout(noteTaken);
  });

  on('blur', (_event, at) => {
    if (isInKey && enter && at === enter.field && at.localName === 'input')
      emit({ ...enter.step, leaves: true });
  });

  /**
   * Where a drag ended. Describing an element walks the whole document, so it waits until a press has turned
   * out to be a drag.
   */
  type DragEnd = { readonly element: Element; readonly position: { x: number; y: number } } | null;

  /** A drag as it begins. Many lists make room for what is dragged, and move it there, before it is dropped. */
  type Drag = {
    readonly from: NonNullable<DragEnd>;
    readonly source: ReturnType<typeof describe>;
    readonly box: DOMRect;
    /** Of what stands in lists like its own, and of those lists. */
    readonly others: readonly Standing[];
    /** What holds it, from the inside. */
    readonly around: readonly Standing[];
  } | null;
  type Standing = { readonly element: Element; readonly box: DOMRect };

  function beginDrag(from: DragEnd): Drag {
    if (!from) return null;
    const { element } = from;
    const kindOf = (one: Element) => `${one.localName} in ${one.parentElement?.localName}`;
    const kinds = new Set<string>();
    const around: Element[] = [];
    for (let at = element; at.parentElement && at !== document.body; at = at.parentElement) {
      kinds.add(kindOf(at));
      around.push(at.parentElement);
    }
    const standing = (one: Element) => ({ element: one, box: one.getBoundingClientRect() });
    const all = [...(element.getRootNode() as ParentNode).querySelectorAll('*')];
    const others = all.filter((one) => kinds.has(kindOf(one)) && !one.contains(element));
    return {
      from,
      source: describe(from.element),
      box: from.element.getBoundingClientRect(),
      others: others.map(standing),
      around: around.map(standing),
    };
  }

  function isMoved({ element, box }: Standing): boolean {
    const { left, top } = element.getBoundingClientRect();
    return Math.hypot(left - box.left, top - box.top) >= DRAG_THRESHOLD_PX;
  }

  /**
   * Where it was dropped. What was moved there already lies under the pointer itself: then what stood there counts, or
   * the place in what holds it, as of a slider's handle on its track.
   */
  function dropEnd(drag: Drag, at: Element | null, event: MouseEvent): DragEnd {
    if (!drag || !at) return null;
    const { element } = drag.from;
    const { clientX: x, clientY: y } = event;
    const isOnItself = element.contains(at) || at.contains(element);
    const holds = (box: DOMRect) => x >= box.left && x < box.right && y >= box.top && y < box.bottom;
    if (!isOnItself || !isMoved({ element, box: drag.box })) return dragEnd(at, event);
    const stood = drag.others.filter(({ box }) => holds(box));
    const sizeOf = ({ box }: Standing) => box.width * box.height;
    const [inner] = stood.toSorted((one, other) => sizeOf(one) - sizeOf(other));
    const { element: end, box } = inner ??
      drag.around.find((one) => holds(one.box) && !isMoved(one)) ?? { element: at, box: undefined };
    return dragEnd(end, event, box);
  }

  function dragEnd(
    element: Element | null,
    { clientX, clientY }: MouseEvent,
    box = element?.getBoundingClientRect(),
  ): DragEnd {
    if (!element || !box || element.matches('html, body') || isSensitive(element)) return null;
    const { left, top, width, height } = box;
    const position = { x: (clientX - left) / width, y: (clientY - top) / height };
    return Object.values(position).every((part) => part >= 0 && part < 1) ? { element, position } : null;
  }

  function marksText(from: DragEnd): boolean {
    const selection = getSelection();
    return selection?.isCollapsed === false && from?.element.contains(selection.anchorNode) === true;
  }

  function emitDrag(drag: Drag, to: DragEnd): void {
    if (!drag || !to) return;
    const source = { ...drag.source, position: drag.from.position };
    const destination = { ...describe(to.element), position: to.position };
    // The words of a list are others before the entry is in it.
    if (to.element.contains(drag.from.element)) destination.label = undefined;
    flush();
    emit({ action: 'drag', ...source, destination });
    isAfterDrag = true;
    setTimeout(() => (isAfterDrag = false));
  }

  function topmostAt(
    { clientX, clientY }: MouseEvent,
    root: Document | ShadowRoot = document,
  ): Element | null {
    const element = root.elementFromPoint(clientX, clientY);
    const inner = element?.shadowRoot;
    return (inner && inner !== root && topmostAt({ clientX, clientY } as MouseEvent, inner)) || element;
  }

  on('pointerdown', (event, at) => {
    isAfterKey = false;
    noteLed();
    marked = null;
    keyedList = null;
    noteGone();
    const target = clickedAt(at);
    lastPress = { at, box: at.getBoundingClientRect(), wasOn: isOn(target), isBeside: isBesideAll(target) };
    awaitedClick = null;
    // In a field the pointer marks text, or moves the handle of a slider. What that holds then has a step of its own.
    if (event.button !== 0 || fieldOf(at)) return;
    pointerStart = { event, end: dragEnd(at, event) };
    if (lastPress.isBeside || isSensitive(target)) return;
    // The entry that is pressed may write itself into the field.
    for (const field of [...pending.keys()]) emitField(field);
    awaitedClick = { at, step: { action: 'click', ...describe(target) } };
  });
  const isFar = (from: PointerEvent, to: PointerEvent) =>
    Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY) >= DRAG_THRESHOLD_PX;
  on('pointermove', (event) => {
    if (pointerStart && pointerStart.drag === undefined && isFar(pointerStart.event, event))
      pointerStart.drag = beginDrag(pointerStart.end);
  });
  on('pointercancel', () => {
    pointerStart = null;
    awaitedClick = null;
  });
  on('pointerup', (event) => {
    const start = pointerStart;
    pointerStart = null;
    if (!start || nativeDrag || start.event.pointerId !== event.pointerId) return;
    if (!isFar(start.event, event)) {
      setTimeout(noteGone);
      return;
    }
    awaitedClick = null;
    if (marksText(start.end)) return;
    const drag = start.drag ?? beginDrag(start.end);
    emitDrag(drag, dropEnd(drag, topmostAt(event), event));
  });
  on('dragstart', (event, at) => {
    nativeDrag = { drag: beginDrag(dragEnd(at, event)) };
    pointerStart = null;
  });
  on('drop', (event, at) => {
    const drag = nativeDrag?.drag ?? null;
    emitDrag(drag, dropEnd(drag, at, event));
    nativeDrag = null;
  });
  on('dragend', (event) => {
    const drag = nativeDrag?.drag;
    nativeDrag = null;
    // Between two entries such a list is told of no drop.
    if (drag && isMoved({ element: drag.from.element, box: drag.box }))
      emitDrag(drag, dropEnd(drag, topmostAt(event), event));
  });
}

/** Reports what is still being typed, if asked to, and then nothing more of the recording with this prefix. */
export function stopWorkflowRecorder(prefix: string, flush: boolean): void {
  const own = globalThis as RecorderGlobals;
  if (own.__orvanWorkflowRecorderPrefix !== prefix) return;
  if (flush) own.__orvanWorkflowRecorderFlush?.();
  own.__orvanWorkflowRecorderPrefix = '';
}
