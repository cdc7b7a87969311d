// Looks whether a text that is about to leave the device, or that came back, holds secrets of a known shape.
import { onlyText } from '#shared/checks.ts';

export type SecretKind = 'private_key' | 'token' | 'card_number';

export interface SecretScreen {
  readonly sensitive: boolean;
  readonly kinds: readonly SecretKind[];
}

const PRIVATE_KEY = /-----BEGIN (?:[A-Z0-9]+ )*PRIVATE KEY(?: BLOCK)?-----/;

const TOKENS = [
  // JSON Web Token.
  /\beyJ[\w-]{8,}\.eyJ[\w-]{8,}\.[\w-]{8,}/,
  // AI services.
  /\bsk-[\w-]{16,}/,
  // GitHub, classic and fine-grained.
  /\bgh[pousr]_[A-Za-z0-9]{30,}/,
  /\bgithub_pat_\w{40,}/,
  // Slack.
  /\bxox[abprs]-[A-Za-z0-9-]{10,}/,
  // AWS access key, Google API key.
  /\bAKIA[A-Z0-9]{16}/,
  /\bAIza[\w-]{30,}/,
];

/** Numbers with at most one space or hyphen between them. */
const NUMBERS_IN_A_ROW = /\b\d+(?:[ -]\d+)*\b/g;

export function screenTextForSecrets(value: unknown): SecretScreen {
  const text = onlyText(value);
  const kinds: SecretKind[] = [];
  if (PRIVATE_KEY.test(text)) kinds.push('private_key');
  if (TOKENS.some((token) => token.test(text)) || text.split(/\s+/).some(looksLikeOpaqueToken)) {
    kinds.push('token');
  }
  if ([...text.matchAll(NUMBERS_IN_A_ROW)].some(([numbers]) => holdsCardNumber(numbers.split(/\D/)))) {
    kinds.push('card_number');
  }
  return Object.freeze({ sensitive: kinds.length > 0, kinds: Object.freeze(kinds) });
}

function looksLikeOpaqueToken(piece: string): boolean {
  if (piece.length < 32 || !/^[\w\-+/=]+$/.test(piece)) return false;
  const classes = [/[a-z]/, /[A-Z]/, /\d/].filter((letters) => letters.test(piece)).length;
  return classes >= 2 && new Set(piece).size >= 10;
}

/** Whether these hold the number of a card. It may stand among others, such as its code. */
function holdsCardNumber(numbers: readonly string[]): boolean {
  return numbers.some((_, start) => {
    let digits = '';
    for (const number of numbers.slice(start)) {
      digits += number;
      if (digits.length > 19) return false;
      if (digits.length >= 13 && passesLuhn(digits)) return true;
    }
    return false;
  });
}

/** The check digit of card numbers. */
function passesLuhn(digits: string): boolean {
  const sum = [...digits].reverse().reduce((total, digit, index) => {
    const value = Number(digit) * (index % 2 === 0 ? 1 : 2);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}
