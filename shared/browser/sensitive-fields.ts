/** Set by the shell on a field that was for a password before the site showed its text. */
export const WAS_PASSWORD = 'data-was-password';

/** What stands in the name or label of a field for secrets. Such a field is not recorded, and no question tells its value. */
export const SECRET_FIELD_NAME =
  /pass(?:word|wort|wd|code|phrase)|kennwort|secret|token|otp|one.?time|credit|card|cvv|cvc|csc|iban|routing|(?:api|access|private).?key|(?:security|verification|social).?(?:code|number|security)|(?:^|[^a-z])(?:pin|puk|tan|ssn)(?:[^a-z]|$)|pin.?code/i;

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
  '[autocomplete~="new-password" i]',
  '[autocomplete~="one-time-code" i]',
  '[autocomplete^="cc-" i]',
  ...BLANKS.map((blank) => `[autocomplete*="${blank} cc-" i]`),
].join(', ');

/** The CSS selector of inputs that stop the agent on a page. In doubt it counts one as a card field. */
export const PROTECTED_INPUTS = `input[type="password" i], input[${WAS_PASSWORD}], input[autocomplete~="one-time-code" i], input[autocomplete*="cc-" i]`;
