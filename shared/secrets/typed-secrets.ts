// What counts as a secret in a text. Whoever stores, logs or exports a text asks here.

import { maskAccountNumbers, maskCardNumbers } from './card-and-account-numbers.ts';
import { maskMadeInText } from './made-secrets.ts';
import { maskMany } from './many-secrets.ts';
import type { Mask } from './mask.ts';
import { maskLists, maskNamed, maskSearched } from './named-secrets.ts';
import { maskPlainWords } from './plain-secrets.ts';
import { maskRandomKeys } from './random-keys.ts';
import { maskBesideAddresses } from './secrets-beside-addresses.ts';
import { maskSettings, maskShaped } from './shaped-secrets.ts';
import { maskSpoken, maskSurelySpoken, maskToldOfLocks } from './spoken-secrets.ts';
import { maskTables } from './tabled-secrets.ts';
import { maskWholeWords } from './whole-secrets.ts';

export const MASK = '[redacted]';
/** What stands in a secret's place. Some marks also tell its kind: "[redacted GitHub token]" */
export const ANY_MASK = /\[redacted\b/;

type FindSecrets = (text: string, mask: Mask) => string;

/** What is a secret in any text, whoever wrote it. Each rule sees what those before it have left. */
const IN_ANY_TEXT: readonly FindSecrets[] = [
  maskShaped,
  // Before the cards: a part of one may pass as a card's number.
  maskAccountNumbers,
  maskCardNumbers,
  maskSettings,
  maskBesideAddresses,
  maskMany,
  maskWholeWords,
  maskTables,
  maskRandomKeys,
  maskLists,
  maskPlainWords,
];

/**
 * Masks passwords, codes, keys, tokens, card and account numbers in what the person typed to the agent. Masking twice
 * changes nothing more. The task itself works with them unmasked: they were typed for it to use.
 */
export const maskMessage = (message: string): string => takeSecrets(message, maskSpoken, () => {});
/** The same in any other text, such as an answer, a page or a file: nothing is hidden there on a guess. */
export const maskText = (text: string): string => takeSecrets(text, maskInText, () => {});
/** The same in words to search the web for. Whoever types so many has typed a task into the address box. */
export const maskSearch = (words: string): string =>
  takeSecrets(words, words.split(/\s+/).length > 12 ? maskSpoken : maskSearched, () => {});

/** The secrets themselves, as they stand in the person's own message. */
export const secretsInMessage = (message: string): string[] => listSecrets(message, maskSpoken);
/**
 * The secrets of a message that are some in any other text, too. Few digits may be anything there, unless they were
 * told as one.
 */
export const sureSecretsInMessage = (message: string): string[] => listSecrets(message, maskSurelySpoken);
/** The secrets in any other text. */
export const secretsInText = (text: string): string[] => listSecrets(text, maskInText);

const maskInText: FindSecrets = (text, mask) =>
  maskMadeInText(maskToldOfLocks(maskNamed(text, mask), mask), mask);

function listSecrets(text: string, findOthers: FindSecrets): string[] {
  const secrets: string[] = [];
  takeSecrets(text, findOthers, (secret) => secrets.push(secret));
  // "Password: x" tells none. What was taken out may have an id in the mask.
  return secrets.filter(
    (secret) => /\S{3}|\d \d/.test(secret) && /[\p{L}\d]/u.test(secret) && !secret.includes('[redacted'),
  );
}

function takeSecrets(text: string, findOthers: FindSecrets, found: (secret: string) => void): string {
  const mask = (secret: string) => {
    found(secret);
    return MASK;
  };
  return [...IN_ANY_TEXT, findOthers].reduce((left, take) => take(left, mask), text);
}
