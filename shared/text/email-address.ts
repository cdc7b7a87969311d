/** One address that mail can reach, as the `pattern` of a field. Pages also take one without a dot in its host. */
export const EMAIL_PATTERN = '[^\\s@]+@[^\\s@]+\\.[^\\s@]+';

const WHOLE = new RegExp(`^${EMAIL_PATTERN}$`);

export function isEmailAddress(text: string): boolean {
  return WHOLE.test(text);
}

/** A name with its address, as mail programs copy them. */
const NAMED = /(?:"[^"]*"|[^,;<>@"])*<([^<>]*)>/g;

/** The addresses of a list such as "a@b.example, Cy <c@d.example>"; none at all when one of them is no address. */
export function listedEmailAddresses(text: string): string[] {
  const pieces = text.replace(NAMED, ' $1 ').match(/[^\s,;]+/g) ?? [];
  return pieces.every((piece) => isEmailAddress(piece) && !/[<>]/.test(piece)) ? pieces : [];
}
