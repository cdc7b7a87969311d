import { textOf } from '#shared/checks.ts';
import { isEmailAddress } from '#shared/text/email-address.ts';

const LONGEST_EMAIL = 254;

/** The form in which addresses are compared and sent; the empty text for what is none. */
export function normalizeEmail(value: unknown): string {
  const email = textOf(value).normalize('NFKC').trim().toLowerCase();
  return email.length <= LONGEST_EMAIL && isEmailAddress(email) ? email : '';
}

/**
 * An address as the account shows it. Null also for the placeholder that an account has before the user gives it one.
 */
export function publicAccountEmail(value: unknown): string | null {
  const email = normalizeEmail(value);
  return email && !email.includes('@install.') ? email : null;
}
