import { isEmailAddress } from '#shared/text/email-address.ts';
import type { DialogDraft, DialogResult } from '../../contracts/core/orvan-dialog.ts';
import { isColor } from './dialog-color.tsx';

type Field = HTMLInputElement | HTMLTextAreaElement;

/** The parts of a card that hold the answer: it is read from the page when it is needed. */
const answerParts = (card: Element) => ({
  input: card.querySelector<HTMLInputElement>('[data-dialog-input]'),
  fields: [...card.querySelectorAll<Field>('[data-orvan-dialog-field]')],
  choices: [...card.querySelectorAll<HTMLInputElement>('[data-dialog-choice]')],
  option: card.querySelector<HTMLInputElement>('[data-dialog-option]'),
  color: card.querySelector<HTMLInputElement>('[data-dialog-color]'),
  colorCode: card.querySelector<HTMLInputElement>('[data-dialog-color-code]'),
});

const textOf = (input: HTMLInputElement | null) => (input && input.type !== 'file' ? input.value : '');

const tickedValues = (choices: readonly HTMLInputElement[]) =>
  choices.filter(({ checked }) => checked).map(({ value }) => value);

const fieldTexts = (fields: readonly Field[]) =>
  Object.fromEntries(fields.map((field) => [field.dataset.orvanDialogField ?? '', field.value]));

export function readResult(card: Element): DialogResult {
  const { input, fields, choices, option, color } = answerParts(card);
  const { left, top, width, height } = (color ?? input)?.getBoundingClientRect() ?? {};
  const file = input?.files?.[0];
  return {
    confirmed: true,
    value: textOf(input),
    ...(file && { file }),
    values: fieldTexts(fields),
    choices: tickedValues(choices),
    optionChecked: option?.checked ?? false,
    color: color?.value.toLowerCase() ?? '',
    originRect:
      left === undefined || top === undefined || width === undefined || height === undefined
        ? null
        : { left, top, width, height },
  };
}

export function readDraft(card: Element): DialogDraft {
  const { input, fields, choices, option, color } = answerParts(card);
  return {
    inputValue: textOf(input),
    values: fieldTexts(fields.filter(({ type }) => type !== 'file')),
    selectedChoices: tickedValues(choices),
    optionChecked: option?.checked ?? false,
    colorValue: color?.value ?? '',
  };
}

/** What is wrong with the address in the card's field; empty when nothing is, or the card asks for none. */
export function emailProblem(card: Element): string {
  const { input } = answerParts(card);
  const isWrong = input?.type === 'email' && input.value.trim() !== '' && !isEmailAddress(input.value.trim());
  return isWrong ? 'Enter a valid email address.' : '';
}

/** The first part that must be filled or mended before the answer counts. */
export function findUnfinished(card: Element): HTMLElement | null {
  const { input, fields, colorCode } = answerParts(card);
  const isMissing = (field: Field) => field.required && field.value.trim() === '';
  if (input && (isMissing(input) || emailProblem(card))) return input;
  if (colorCode && !colorCode.hidden && !isColor(colorCode.value.trim())) return colorCode;
  return fields.find(isMissing) ?? null;
}

export function hasTickedChoice(card: Element): boolean {
  return answerParts(card).choices.some(({ checked }) => checked);
}
