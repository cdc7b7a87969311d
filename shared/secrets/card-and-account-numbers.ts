// The numbers of payment cards and bank accounts, told from others by their check digits.
import type { Mask } from './mask.ts';

/**
 * As the card schemes number theirs, whole or in groups, perhaps with the security code behind it; not a piece of a
 * longer number, an id or an address.
 */
const CARD_NUMBER =
  /(?<![\w/#.-]|[A-Z]{2}\d\d |(?<!card|karte|number|nummer)=)([2-6]\d{3}([ -]?)\d{4}\2\d{4}\2\d{4}|3[47]\d\d([ -]?)\d{6}\3\d{5})(?: ?\/ ?\d{3,4})?(?![\w/-]|\.\d)/gi;
/** "Order 4539578763621486", "Bestellnummer: …", but not "Pay my order: 4242…" */
const isNumbered = (number: string, before: string) =>
  /^\d+$/.test(number) &&
  !/\b(?:pay|card|(?:be)?zahl|karte)/i.test(before) &&
  /\b(?:order|invoice|ticket|booking|tracking|parcel|bestell(?:ung)?|rechnungs?|auftrags?|sendungs?)(?:[ -]?(?:no\.?|number|id|nr\.?|nummer))?:? $/i.test(
    before,
  );
const IBAN = /(?<![\w/=#.-])[A-Z]{2}\d\d(?: ?[A-Z\d]{4}){2,7}(?: ?[A-Z\d]{1,3})?(?![\w/-])/gi;

export const maskAccountNumbers = (text: string, mask: Mask): string =>
  text.replace(IBAN, (found) => {
    const number = accountNumberIn(found);
    return number ? mask(number) + found.slice(number.length) : found;
  });

export const maskCardNumbers = (text: string, mask: Mask): string =>
  text.replace(CARD_NUMBER, (whole, number, _blank, _otherBlank, at, all) =>
    hasCheckDigit(number) && !isNumbered(number, all.slice(Math.max(0, at - 30), at)) ? mask(whole) : whole,
  );

function hasCheckDigit(number: string): boolean {
  const digits = [...number.replace(/\D/g, '')].map(Number).reverse();
  const sum = digits.reduce(
    (total, digit, place) => total + (place % 2 ? ((digit * 2) % 10) + Number(digit > 4) : digit),
    0,
  );
  return sum % 10 === 0;
}

/**
 * The account number at the beginning of a text. The next words may look like a part of it: "AT61 1904 3002
 * 3457 3201 ist …"
 */
function accountNumberIn(found: string): string {
  for (let end = found.length; end > 0; end = found.lastIndexOf(' ', end - 1)) {
    const number = found.slice(0, end);
    if (isAccountNumber(number)) return number;
  }
  return '';
}

/** A checksum or an id, of which one in some hundred has the right check digits. No account number like it is so long. */
const HEXADECIMAL_ID = /^[\da-f]{26,}(?: |$)/i;

function isAccountNumber(iban: string): boolean {
  if (HEXADECIMAL_ID.test(iban)) return false;
  const signs = iban.replaceAll(' ', '');
  const digits = [...signs.slice(4), ...signs.slice(0, 4)].map((sign) => Number.parseInt(sign, 36));
  return signs.length >= 15 && signs.length <= 34 && BigInt(digits.join('')) % 97n === 1n;
}
