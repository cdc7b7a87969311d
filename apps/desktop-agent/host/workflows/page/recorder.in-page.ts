import type { elementLabel } from '#shared/workflows/element-label.in-page.ts';
import type { lettersOf } from '#shared/workflows/letters.in-page.ts';
import type { listOptions } from '#shared/workflows/list-options.in-page.ts';
import type { HeldKey, RecordedStep } from '#shared/workflows/recording.ts';
import type { isSwitchedOn } from '#shared/workflows/switched-on.in-page.ts';
import type { tellApart } from '#shared/workflows/tell-apart.in-page.ts';
import type { textFormats } from '#shared/workflows/text-formats.in-page.ts';
import type { describeElement } from './describe-element.in-page.ts';
import type { createDrags } from './drags.in-page.ts';
import type { createElements } from './elements.in-page.ts';
import type { createEnterKey } from './enter-key.in-page.ts';
import type { createKeyedLists } from './keyed-lists.in-page.ts';
import type { createWrittenFields } from './written-fields.in-page.ts';

/** What the recorder keeps in the isolated world of a document, where the page's scripts can't see it. */
interface RecorderGlobals {
  /** Begins each console line that reports a step. Empty while nothing is recorded. */
  __orvanWorkflowRecorderPrefix?: string;
  __orvanWorkflowRecorderFlush?: () => void;
}

/** Functions that run beside this one. */
export interface RecorderParts {
  readonly createElements: typeof createElements;
  readonly createWrittenFields: typeof createWrittenFields;
  readonly createEnterKey: typeof createEnterKey;
  readonly createKeyedLists: typeof createKeyedLists;
  readonly createDrags: typeof createDrags;
  readonly isSecret: (element: Element) => boolean;
  readonly describeElement: typeof describeElement;
  readonly elementLabel: typeof elementLabel;
  readonly tellApart: typeof tellApart;
  readonly textFormats: typeof textFormats;
  readonly isSwitchedOn: typeof isSwitchedOn;
  readonly listOptions: typeof listOptions;
  readonly lettersOf: typeof lettersOf;
}

/** Reports what the person does in this document as recorded steps. A second call only changes the prefix. */
export function installWorkflowRecorder(prefix: string, longestText: number, parts: RecorderParts): void {
  const own = globalThis as RecorderGlobals;
  own.__orvanWorkflowRecorderPrefix = prefix;
  if (own.__orvanWorkflowRecorderFlush) return;
  own.__orvanWorkflowRecorderFlush = flush;

  const KEYS = ['Enter', 'Escape', 'Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', ' '];
  const CELL = 'td, [role="gridcell"]';
  /** What has the keyboard while the entries of its list are marked. */
  const OWN_LIST =
    '[aria-activedescendant], [role="combobox"], [role="listbox"], [role="menu"], [aria-haspopup]';

  const { isSwitchedOn: isOn } = parts;
  const elements = parts.createElements({
    ...parts,
    describeAlone: (element) => parts.describeElement(parts.elementLabel, element),
  });
  const { describe, fieldOf, textIn, typeOf, isSensitive, isToggle, takesText, clickedAt } = elements;
  const fields = parts.createWrittenFields({ ...parts, elements, emit, longestText });
  const enterKey = parts.createEnterKey(elements, emit);
  const lists = parts.createKeyedLists({ elements, emit, typedInto: fields.typedInto });
  const drags = parts.createDrags({ elements, emit, flush });

  /** The last click on something without a name, while nothing was typed after it. */
  let unnamedClick: RecordedStep | null = null;
  /** The last click on something that can be on or off, or key, with what it was before. */
  let switched: { readonly step: RecordedStep; readonly target: Element; readonly was: boolean } | null =
    null;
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
  /** The form that a click is about to send, if the browser doesn't refuse that. */
  let sending: { readonly form: HTMLFormElement; readonly event: MouseEvent } | null = null;
  let isAfterKey = false;

  function emit(step: RecordedStep): void {
    if (step.action === 'click' || step.action === 'press') lastUse = step;
    const line = own.__orvanWorkflowRecorderPrefix;
    if (line) console.info(line + JSON.stringify({ recordedAt: Date.now(), ...step }));
  }

  /** Reports all that the person has done and that is still waited with. */
  function flush(): void {
    noteGone();
    lists.noteLed();
    fields.noteWritten();
    fields.noteTaken();
    noteSwitched();
    noteSent();
    enterKey.noteEntered();
    fields.emitPending();
  }

  /**
   * Notes that a click has sent a text. One on a nameless icon that emptied the field did so, by whatever
   * way: it is reported again as that.
   */
  function noteSent(): void {
    const typedInto = fields.typedInto();
    if (!unnamedClick || !typedInto || textIn(typedInto.field).trim()) return;
    const control = { ...unnamedClick.control, submit: true, formMethod: 'post' } as const;
    emit({ ...unnamedClick, control });
    unnamedClick = null;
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

  // Writing and choosing

  on('beforeinput', ({ inputType }, at) => {
    noteGone();
    noteSent();
    enterKey.noteNextLine(at);
    // That is Enter itself, which has done nothing yet.
    if (inputType !== 'insertLineBreak') enterKey.noteEntered();
    unnamedClick = null;
    lists.forgetMarked();
    const field = fieldOf(at);
    if (field) fields.beforeInput(field);
  });
  on('input', (_event, at) => fields.input(fieldOf(at)));
  on('change', (event, at) => {
    const field = fieldOf(at);
    if (field) fields.changed(field);
    enterKey.changed(event, field);
  });
  on('blur', (_event, at) => enterKey.left(at));

  // Clicks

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
    const { form, formNoValidate } = elements.sendButtonAt(at) ?? {};
    if (!form || form.noValidate || formNoValidate) return;
    sending = { form, event };
    setTimeout(() => (sending = null));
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
    if (isToggle(at)) fields.tick(at, held);
    // The browser follows Enter and Space with a click of its own, which their replay brings about again.
    if (drags.isAfterDrag() || (isAfterKey && detail === 0) || noteGone()) return;
    awaitedClick = null;
    flush();
    const target = clickedAt(detail === 0 ? at : pressedAt(event, at));
    // What is chosen so has a step of its own. A click as well would switch a box twice, and move a slider elsewhere.
    const isChoice =
      isToggle(target) || target.localName === 'select' || /^(range|color|file)$/.test(typeOf(target));
    const isBeside = detail > 0 && lastPress?.isBeside;
    if (isChoice || isBeside || target.matches('html, body') || isSensitive(target)) return;
    const position = elements.isPlaceless(target) ? undefined : drags.placeIn(target, event);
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
    const typedInto = fields.typedInto();
    const hadText = typedInto && !fieldOf(target) && textIn(typedInto.field).trim();
    unnamedClick = hadText && !step.label ? step : null;
  });

  // Keys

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

  /** Whether Enter or a blank takes the entry of a list that is marked. */
  function takesEntry({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent, at: Element): boolean {
    if (ctrlKey || metaKey || shiftKey) return false;
    const isOnList = at.matches(OWN_LIST);
    return key === 'Enter' ? fieldOf(at) !== null || isOnList : key === ' ' && !fieldOf(at) && isOnList;
  }

  function keyStep({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent, at: Element): RecordedStep {
    const field = fieldOf(at);
    const target = describe(field ?? at);
    const sends = key === 'Enter' && field instanceof HTMLInputElement && field.form;
    const control = sends ? { ...target.control, submit: true as const } : target.control;
    // In a chat Enter sends, and with Shift it begins a new line. So does Shift turn Tab and the arrows round.
    const held = [ctrlKey && 'Control', metaKey && 'Meta', shiftKey && 'Shift'].filter(Boolean);
    const name = held.length > 0 ? [...held, key === ' ' ? 'Space' : key].join('+') : key;
    return { action: 'press', ...target, control, key: name, recordedAt: Date.now() };
  }

  on('keydown', (event, at) => {
    const { key, repeat, isComposing, ctrlKey, metaKey } = event;
    isAfterKey = false;
    lists.noteLed();
    fields.noteWritten();
    fields.noteTaken();
    const field = fieldOf(at);
    fields.press(event, field);
    // The first letter that is typed on a cell opens the field in it.
    const opensCell = !field && /^[!-~]$/.test(key) && !ctrlKey && !metaKey && at.matches(CELL);
    const isStep = KEYS.includes(key) || erasesMore(key, repeat, field) || opensCell;
    if (!isStep || isComposing || fields.takesKey(key, field)) return;
    flush();
    if (isSensitive(field ?? at)) return;

    isAfterKey = true;
    const suggestion = takesEntry(event, at) && lists.suggestionFor(field ?? (at as HTMLElement));
    if (suggestion) {
      const chosen = { ...describe(suggestion), role: 'option', recordedAt: Date.now() };
      emit({ action: 'click', ...chosen, suggested: true });
      lists.forgetMarked();
      return;
    }
    // Typed once more, a text makes many sites begin their list of suggestions anew.
    const entersLine = key === 'Enter' && field instanceof HTMLInputElement && takesText(field);
    if (entersLine && !fields.isReported(field)) fields.emitField(field);
    const step = keyStep(event, at);
    // Where nothing has the keyboard such a key only scrolls or moves on, unless the page takes it for itself.
    if (!field && at.matches('html, body') && /^( |Tab|Arrow.*)$/.test(key))
      setTimeout(() => event.defaultPrevented && emit(step));
    else emit(step);
    if (key.startsWith('Arrow')) lists.press(step, at);
    else lists.forgetMarked();
    const was = !field && /^(Enter| )$/.test(key) ? isOn(at) : null;
    if (was !== null) switched = { step, target: at, was };
    if (key === 'Enter' && field && textIn(field).trim()) enterKey.press(step, field);
  });

  on('keyup', () => {
    lists.noteLed();
    fields.noteWritten();
    setTimeout(fields.noteTaken);
  });

  // The pointer

  on('pointerdown', (event, at) => {
    isAfterKey = false;
    lists.noteLed();
    lists.forgetMarked();
    fields.forgetKey();
    noteGone();
    const target = clickedAt(at);
    const isBeside = elements.isBesideAll(target);
    lastPress = { at, box: at.getBoundingClientRect(), wasOn: isOn(target), isBeside };
    awaitedClick = null;
    // In a field the pointer marks text, or moves the handle of a slider. What that holds then has a step of its own.
    if (event.button !== 0 || fieldOf(at)) return;
    drags.press(event, at);
    if (isBeside || isSensitive(target)) return;
    // The entry that is pressed may write itself into the field.
    fields.emitPending();
    awaitedClick = { at, step: { action: 'click', ...describe(target) } };
  });
  on('pointermove', drags.move);
  on('pointercancel', () => {
    drags.cancel();
    awaitedClick = null;
  });
  on('pointerup', (event) => {
    const press = drags.release(event);
    if (!press) return;
    if (!drags.isDrag(press, event)) {
      setTimeout(noteGone);
      return;
    }
    awaitedClick = null;
    drags.finish(press, event);
  });
  on('dragstart', drags.beginNative);
  on('drop', drags.drop);
  on('dragend', drags.endNative);
}

/** Reports what is still being typed, if asked to, and then nothing more of the recording with this prefix. */
export function stopWorkflowRecorder(prefix: string, flush: boolean): void {
  const own = globalThis as RecorderGlobals;
  if (own.__orvanWorkflowRecorderPrefix !== prefix) return;
  if (flush) own.__orvanWorkflowRecorderFlush?.();
  own.__orvanWorkflowRecorderPrefix = '';
}
