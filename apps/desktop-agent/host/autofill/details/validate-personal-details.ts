import {
  type PersonalDetailField,
  type PersonalDetailKey,
  type PersonalDetails,
  personalDetailsOf,
  profileFieldCatalog,
} from '#shared/autofill/personal-details-fields.ts';
import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import { isEmailAddress } from '#shared/text/email-address.ts';
import { hasUserInfo, isWithinDomain } from '#shared/web/web-url.ts';

const LONGEST_VALUE = 1_000;
/** A control character. Line breaks and tabs are allowed. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/;
const MONTH = /^(0?[1-9]|1[0-2])$/;
const MONTH_OF_YEAR = /^(0?[1-9]|1[0-2])\/\d{4}$/;

/** The complete record of what a person wants saved. Fails with words for them. */
export function validatePersonalDetails(input: unknown): PersonalDetails {
  const isKnown = (key: string) => profileFieldCatalog.some((field) => field.key === key);
  if (!isPlainRecord(input) || !Object.keys(input).every(isKnown))
    throw new Error('Invalid personal details.');

  const details = { ...personalDetailsOf((field) => validText(field, input[field.key] ?? '')) };
  details.cardNumber = details.cardNumber.replace(/[\s-]/g, '');
  const refuse = (key: PersonalDetailKey, isValid: (value: string) => boolean, message: string) => {
    if (details[key] && !isValid(details[key])) throw new Error(message);
  };
  refuse('cardNumber', isCardNumber, 'Enter a valid card number.');
  refuse(
    'cardSecurityCode',
    (code) => /^\d{3,4}$/.test(code) && details.cardNumber !== '',
    'Save a valid card number with its three- or four-digit security code.',
  );
  refuse('cardExpiry', (text) => MONTH_OF_YEAR.test(text), 'Use MM/YYYY for card expiration.');
  refuse('cardExpiryMonth', (text) => MONTH.test(text), 'Enter a card expiration month from 1 to 12.');
  refuse('cardExpiryYear', (text) => /^\d{4}$/.test(text), 'Enter a four-digit card expiration year.');
  for (const { key, label, type } of profileFieldCatalog)
    if (type === 'date') refuse(key, isCalendarDay, `Use YYYY-MM-DD for ${label.toLowerCase()}.`);
  return details;
}

function validText({ key, label, type }: PersonalDetailField, given: unknown): string {
  const name = label.toLowerCase();
  if (typeof given !== 'string' || given.length > LONGEST_VALUE || CONTROL_CHARACTERS.test(given))
    throw new Error(`Check ${name}.`);
  const value = given.trim();
  if (value && type === 'url') checkAddress(key, name, value);
  if (value && type === 'email' && !isEmailAddress(value)) throw new Error('Enter a valid email address.');
  return value;
}

function checkAddress(key: PersonalDetailKey, name: string, value: string): void {
  const url = URL.parse(value);
  if (!url) throw new Error(`Enter a complete ${name} URL.`);
  if (url.protocol !== 'https:' || hasUserInfo(url)) throw new Error(`Use an HTTPS URL for ${name}.`);
  const isProfile =
    isWithinDomain(url.hostname, 'linkedin.com') && /^\/(in|pub)\/[^/]+\/?$/.test(url.pathname);
  if (key === 'linkedin' && !isProfile) throw new Error('Enter your LinkedIn profile URL.');
}

/** Whether a number can be a card's, by its check digit. */
function isCardNumber(number: string): boolean {
  if (!/^\d{12,19}$/.test(number) || /^0+$/.test(number)) return false;
  const sum = [...number].reverse().reduce((total, text, index) => {
    const digit = Number(text) * (index % 2 === 0 ? 1 : 2);
    return total + (digit > 9 ? digit - 9 : digit);
  }, 0);
  return sum % 10 === 0;
}

function isCalendarDay(text: string): boolean {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return false;
  const day = new Date(`${text}T00:00:00Z`);
  return !Number.isNaN(day.getTime()) && day.toISOString().startsWith(text);
}
