// Which fields on pages are for secrets.
import { SECRET_NAMES } from '../secrets/secret-names.ts';
import { isSecretName, judgeField } from './secret-field.in-page.ts';

/** The attribute that the shell sets on a field that was for a password before the site showed its text. */
export const WAS_PASSWORD = 'data-was-password';

/** What may stand between the words of an attribute, as CSS escapes. */
const BLANKS = ['\\20', '\\9', '\\a', '\\c', '\\d'];

/**
 * The CSS selector of fields whose content is the user's alone: passwords, one-time codes and payment cards. An
 * `autocomplete` attribute is a list of words, so "billing cc-number" marks a card field as "cc-number" does.
 */
export const SENSITIVE_FIELDS = [
  '[type="password" i]',
  // Sites let the person see what they type.
  `[${WAS_PASSWORD}]`,
  '[autocomplete~="current-password" i]',
  // Many lists with a search ask for a new password there, only to keep the browser's suggestions away.
  '[autocomplete~="new-password" i]:not([role="combobox" i])',
  '[autocomplete~="one-time-code" i]',
  '[autocomplete^="cc-" i]',
  ...BLANKS.map((blank) => `[autocomplete*="${blank} cc-" i]`),
].join(', ');

/** The CSS selector of inputs that stop the agent on a page. In doubt it counts one as a card field. */
export const PROTECTED_INPUTS = `input[type="password" i], input[${WAS_PASSWORD}], input[autocomplete~="one-time-code" i], input[autocomplete*="cc-" i]`;

const RULES = { fields: SENSITIVE_FIELDS, names: SECRET_NAMES };

/** Whether somebody who stores or tells what stands in fields must leave this one out. Also runs in pages, by its text. */
export const isSecretField = Object.assign((field: Element) => judgeField(field, RULES, isSecretName), {
  toString: () => `(field) => (${judgeField})(field, ${JSON.stringify(RULES)}, ${isSecretName})`,
});

/** Whether a field of this name, label or selector is for a secret. */
export const isSecretFieldName = (name: string) => isSecretName(name, SECRET_NAMES);
