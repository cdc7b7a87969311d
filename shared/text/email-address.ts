/** One address that mail can reach, as the `pattern` of a field. Pages also take one without a dot in its host. */
export const EMAIL_PATTERN = '[^\\s@]+@[^\\s@]+\\.[^\\s@]+';

const WHOLE = new RegExp(`^${EMAIL_PATTERN}$`);

export function isEmailAddress(text: string): boolean {
  return WHOLE.test(text);
}
