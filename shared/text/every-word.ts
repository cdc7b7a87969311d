import { readableAddresses } from '../web/readable-addresses.ts';

/** The text as people search for it: "Käse" by "kase", "Groß" by "gross", "Anna’s" by "anna's" and "annas". */
export function plainLetters(text: string): string {
  return (
    text
      // The other way round, "ß" would stay.
      .toUpperCase()
      .toLowerCase()
      .replace(/(?<=[\p{L}\p{N}])['‘’ʼ`´]/gu, '')
      // Titles have dashes and hyphens that no key has.
      .replace(/\p{Pd}/gu, '-')
      .normalize('NFKD')
      // й is a letter of its own, and no и.
      .replace(/(?<!и)[\u0300-\u036f]+/g, '')
      .normalize('NFC')
  );
}

/**
 * Whether each word of a search occurs in the text, in any order and as a part of longer words. Addresses are found in
 * either writing.
 */
export function hasEveryWord(text: string, search: string): boolean {
  const readable = readableAddresses(text);
  const searched = plainLetters(readable === text ? text : `${text} ${readable}`);
  return plainLetters(search)
    .split(/\s+/)
    .every((word) => searched.includes(word));
}
