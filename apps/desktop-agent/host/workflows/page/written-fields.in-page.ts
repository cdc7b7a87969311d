import type { lettersOf } from '#shared/workflows/letters.in-page.ts';
import type { listOptions } from '#shared/workflows/list-options.in-page.ts';
import type { HeldKey, RecordedStep } from '#shared/workflows/recording.ts';
import type { textFormats } from '#shared/workflows/text-formats.in-page.ts';
import type { Elements } from './elements.in-page.ts';

/** The field into which the person last typed, with what was reported of it. */
export interface TypedText {
  readonly field: HTMLElement;
  readonly text?: string;
  readonly formats?: string;
}

/** Records what the person writes and chooses in fields, once they pause. Runs in websites as source text. */
export function createWrittenFields(parts: {
  readonly elements: Elements;
  readonly emit: (step: RecordedStep) => void;
  readonly textFormats: typeof textFormats;
  readonly listOptions: typeof listOptions;
  readonly lettersOf: typeof lettersOf;
  readonly longestText: number;
}) {
  const { emit, textFormats: formatsOf, longestText } = parts;
  const { describe, describeAlone, textIn, typeOf, isSensitive, isToggle, takesText } = parts.elements;
  const FILL_DEBOUNCE_MS = 350;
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
  let typedInto: TypedText | null = null;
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

  function emitField(field: HTMLElement): void {
    clearTimeout(pending.get(field));
    pending.delete(field);
    const value = textIn(field);
    const { checked } = field as HTMLInputElement;
    // No replay can choose a file again.
    if (isSensitive(field) || typeOf(field) === 'file')
      emit({ action: 'fill', ...describe(field), sensitive: true });
    else if (field instanceof HTMLSelectElement) {
      const chosen = parts.listOptions(field).filter(({ selected }) => selected);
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
    const isSameText = field && formats && parts.lettersOf(text) === parts.lettersOf(textIn(field));
    if (isSameText && formats !== JSON.stringify(formatsOf(field))) emitSoon(field);
  });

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

  const isKeyOfList = (key: string, field: HTMLElement | null) =>
    field?.localName === 'select' || (field !== null && typeOf(field) === 'radio' && key.startsWith('Arrow'));

  return {
    typedInto: () => typedInto,
    /** Whether a text was reported as it stands in the field now. */
    isReported: (field: HTMLElement) => typedInto?.field === field && typedInto.text === textIn(field),
    emitField,
    emitPending() {
      for (const field of [...pending.keys()]) emitField(field);
    },
    noteTaken,
    noteWritten,
    /** Notes what a field is before it is written in. */
    beforeInput(field: HTMLElement) {
      if (!takesText(field) || pending.has(field)) return;
      const { label } = describeAlone(field);
      const beside = field.isContentEditable ? {} : { beside: describe(field).beside };
      const was = field.localName === 'input' ? undefined : textIn(field).slice(0, longestText);
      unwritten.set(field, { label, ...beside, was });
    },
    input(field: HTMLElement | null) {
      unheard = null;
      if (field) noteTyped(field);
    },
    changed(field: HTMLElement) {
      if (!reported.has(field)) emitField(field);
    },
    tick(at: Element, held: HeldKey[] | undefined) {
      const box = { field: at, target: describe(at), held };
      const { checked, offsetWidth } = at as HTMLInputElement;
      ticked = box;
      // Some lists draw an entry anew at the click. No news of a change comes from a box that is gone.
      setTimeout(() => {
        if (ticked !== box || at.isConnected) return;
        ticked = null;
        if (offsetWidth > 1) emit({ action: 'check', ...box.target, checked, held });
      });
    },
    /** Notes what a key may do to a field. */
    press({ key, ctrlKey, metaKey }: KeyboardEvent, field: HTMLElement | null) {
      const isWithControl = ctrlKey || metaKey;
      const isList = field?.localName === 'select';
      keyedList =
        field && isKeyOfList(key, field)
          ? { field, was: (isList ? textIn(field) : describeAlone(field).selector) ?? '' }
          : null;
      const writes = /^([^\s,;]|Backspace|Delete)$/u.test(key) && !isWithControl;
      if (writes && field instanceof HTMLInputElement && !field.readOnly && takesText(field))
        unheard = { field, was: textIn(field) };
      if (field?.localName !== 'input' || !takesText(field) || isSensitive(field)) return;
      const text = textIn(field);
      if (!text.trim() || !/^[\s,;]$/.test(key) || isWithControl) return;
      const target = describe(field);
      const value = text.slice(0, longestText + 1);
      separator = {
        field,
        steps: [
          { action: 'fill', ...target, value },
          { action: 'press', ...target, key },
        ],
      };
    },
    forgetKey() {
      keyedList = null;
    },
    /**
     * Whether a key only does something within its field. A blank between words is part of the text. What is chosen by an
     * arrow has a step of its own, and another entry may be next to it tomorrow.
     */
    takesKey(key: string, field: HTMLElement | null): boolean {
      if (!field) return false;
      if (field.localName === 'select') return /^( |Arrow.*)$/.test(key);
      return isKeyOfList(key, field) || (key === ' ' && takesText(field));
    },
  };
}
