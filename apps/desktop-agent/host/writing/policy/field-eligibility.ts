// Which fields the writing assistant leaves alone. It follows from what a field is, never from the words around it.
import { isIntegerWithin, isOneOf, textOf } from '#shared/checks.ts';
import type { WritingFieldMetadata } from '#shared/writing/editor.ts';

/** Why a field is left alone, with the kind of reason. */
const CATEGORIES = Object.freeze({
  unsupported_element: 'unsupported',
  sensitive_field: 'sensitive',
  declared_data_purpose: 'sensitive',
  non_prose_input: 'unsupported',
  credential_form: 'sensitive',
  short_code_field: 'sensitive',
  spellcheck_disabled: 'unsupported',
  not_editable: 'not_editable',
} as const);

export type FieldIneligibility = keyof typeof CATEGORIES;

export type FieldClass =
  | { readonly eligible: true; readonly reason: ''; readonly category: '' }
  | {
      readonly eligible: false;
      readonly reason: FieldIneligibility;
      readonly category: (typeof CATEGORIES)[FieldIneligibility];
    };

const SUPPORTED_TAGS = ['input', 'textarea', 'contenteditable'];
const SECRET_INPUT_TYPES = ['password', 'hidden'];
const PROSE_INPUT_TYPES = ['', 'text'];
const NON_PROSE_INPUT_MODES = ['numeric', 'decimal', 'tel', 'email', 'url'];
/** The longest code. A field that takes no more holds a PIN, a one-time code or a postcode. */
const SHORT_CODE_MAX_LENGTH = 12;

const ELIGIBLE: FieldClass = Object.freeze({ eligible: true, reason: '', category: '' });

/** Whether something may be offered in a field, and if not, why. No setting changes the answer. */
export function classifyField(field: WritingFieldMetadata): FieldClass {
  const reason = ineligibilityOf(field);
  return reason ? Object.freeze({ eligible: false, reason, category: CATEGORIES[reason] }) : ELIGIBLE;
}

/**
 * Why a field is left alone, if it is. The first test that applies decides. Each can only refuse, so a page
 * gains nothing by a false description.
 */
function ineligibilityOf(field: WritingFieldMetadata): FieldIneligibility | undefined {
  const [tag, type, inputMode] = [field.tag, field.type, field.inputMode].map((value) => wordOf(value, 24));
  const purposes = wordOf(field.autocomplete, 200).split(/\s+/).filter(Boolean);

  if (!isOneOf(tag, SUPPORTED_TAGS)) return 'unsupported_element';
  if (tag === 'input' && isOneOf(type, SECRET_INPUT_TYPES)) return 'sensitive_field';
  if (tag === 'input' && !isOneOf(type, PROSE_INPUT_TYPES)) return 'non_prose_input';
  if (field.searchField === true) return 'non_prose_input';
  if (field.masked === true) return 'sensitive_field';
  if (purposes.some((purpose) => purpose !== 'on' && purpose !== 'off')) return 'declared_data_purpose';
  if (isOneOf(inputMode, NON_PROSE_INPUT_MODES)) return 'non_prose_input';
  if (field.hasCredentialSibling === true) return 'credential_form';
  if (isIntegerWithin(field.maxLength, 1, SHORT_CODE_MAX_LENGTH)) return 'short_code_field';
  if (tag === 'input' || field.singleLine === true) return 'non_prose_input';
  // Rich editors often switch the browser's checker off to run their own.
  if (field.spellcheck === false && tag !== 'contenteditable') return 'spellcheck_disabled';
  if (field.readOnly === true || field.disabled === true || field.visible === false) return 'not_editable';
  return undefined;
}

function wordOf(value: unknown, longest: number): string {
  return (typeof value === 'string' ? textOf(value) : '').trim().toLowerCase().slice(0, longest);
}
