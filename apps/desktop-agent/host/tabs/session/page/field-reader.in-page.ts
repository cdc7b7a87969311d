import type { holdsWords } from './words-in-request.in-page.ts';

/** An element in which people write as in a word processor. It has no members of a field. */
export interface Editor extends HTMLElement {
  readonly type?: never;
  readonly name?: never;
  readonly form?: never;
  readonly autocomplete?: never;
}

export type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement | Editor;

/** Reads and sets the fields of a page, whatever kind they are of. Runs in websites as source text. */
export function createFieldReader(parts: {
  readonly isSecret: (field: Element) => boolean;
  readonly linesInEditor: (editor: HTMLElement) => string;
  readonly holdsWords: typeof holdsWords;
}) {
  const { isSecret, linesInEditor } = parts;
  /** The width below which a field counts as hidden. Many pages hide one by leaving it no room. */
  const NARROW = 20;
  /** Fields in whose place the page shows something else, which tells them what was chosen there. */
  const replaced = new WeakSet<Field>();

  const isTick = (field: Field) => /^(?:checkbox|radio)$/.test(field.type ?? '');
  const isChoice = (field: Field) =>
    field instanceof HTMLSelectElement || isTick(field) || replaced.has(field);
  const isEditor = (element: HTMLElement): element is Editor =>
    !element.matches('input, textarea, select') && element.isContentEditable;
  const hasKeyboard = (field: Field) =>
    (field.getRootNode() as Document | ShadowRoot).activeElement === field;

  /** Whether nobody can choose or write anything in a field by hand. */
  const isOutOfReach = (field: Field) =>
    field.hidden || field.offsetWidth < NARROW || (field instanceof HTMLInputElement && field.readOnly);

  /** Whether the field stands in a part of the page that is closed, such as a dialog. */
  const isInClosedPart = ({ parentElement }: Field) => !parentElement || parentElement.offsetWidth < NARROW;

  /** Whether what stands in a field may be kept: it is no secret, and its site doesn't ask to forget it. */
  const isKept = (field: Field) =>
    field.isConnected &&
    (field instanceof HTMLSelectElement ||
      field instanceof HTMLTextAreaElement ||
      isEditor(field) ||
      // A code to sign in with often has a field for each digit.
      (field instanceof HTMLInputElement && field.type !== 'file' && field.maxLength !== 1)) &&
    field.autocomplete !== 'off' &&
    field.form?.autocomplete !== 'off' &&
    !isSecret(field);

  /** What a field holds, as one text: of a list the names of what is chosen, of a box whether it is ticked. */
  function stateOf(field: Field): string {
    if (field instanceof HTMLSelectElement)
      return JSON.stringify([...field.selectedOptions].map(({ text }) => text));
    if (isEditor(field)) return linesInEditor(field);
    return isTick(field) ? String((field as HTMLInputElement).checked) : field.value;
  }

  /** The same without blank space: an editor that is out of sight has no lines. */
  const signsOf = (field: Field) => stateOf(field).replace(/\s/g, '');

  /** The options of a list that were chosen. Nothing until the list offers all of them. */
  function optionsIn(
    { options }: HTMLSelectElement,
    value: string,
  ): readonly HTMLOptionElement[] | undefined {
    // Earlier versions kept their places.
    const wanted = value.startsWith('[')
      ? (JSON.parse(value) as string[]).map((name) => [...options].find(({ text }) => text === name))
      : value.split(',').map((place) => options[Number(place)]);
    return wanted.every((option) => option !== undefined) ? wanted : undefined;
  }

  function setValue(field: Exclude<Field, Editor>, value: string): void {
    if (field instanceof HTMLSelectElement) {
      const wanted = optionsIn(field, value);
      for (const option of field.options) option.selected = wanted?.includes(option) === true;
    } else field.value = value;
  }

  function sendButtonsOf(field: Field): readonly Element[] {
    // An editor may have a frame of its own in the form.
    const form = isEditor(field) ? (field.closest('form') ?? frameElement?.closest('form')) : field.form;
    return [...(form?.elements ?? [])].filter((element) => 'type' in element && element.type === 'submit');
  }

  const hasSendButton = (field: Field) => sendButtonsOf(field).length > 0;

  /**
   * Whether a text is out of sight together with all that could send it. Many lists show the field of an entry only while
   * somebody changes that, and save whatever is left.
   */
  const isPutAway = (field: Field) =>
    !(isChoice(field) || isEditor(field)) &&
    ![field, ...sendButtonsOf(field)].some((one) => one.checkVisibility({ visibilityProperty: true }));

  /** Whether a request tells what is chosen in a field. */
  function isChoiceIn(body: string, field: Field): boolean {
    if (field instanceof HTMLSelectElement) {
      const names = [...field.selectedOptions].map(({ text }) => text);
      return [names.join(' '), field.value].some((words) => parts.holdsWords(body, words));
    }
    const { name, id, type, value } = field as HTMLInputElement;
    const words = type === 'checkbox' ? `${name || id} ${stateOf(field)}` : value;
    return parts.holdsWords(body, words);
  }

  return {
    replaced,
    isTick,
    isChoice,
    isEditor,
    hasKeyboard,
    isOutOfReach,
    isInClosedPart,
    isKept,
    stateOf,
    signsOf,
    optionsIn,
    setValue,
    hasSendButton,
    isPutAway,
    isChoiceIn,
  };
}

export type FieldReader = ReturnType<typeof createFieldReader>;
