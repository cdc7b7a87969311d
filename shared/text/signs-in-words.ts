import type { StateInline } from 'markdown-it';

/** A letter or digit of a script whose words are set apart by blanks. In others, emphasis begins within a sentence. */
export const SPACED_LETTER = String.raw`(?![\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{scx=Thai}])[\p{L}\p{N}]`;

const STAR = 0x2a;
const STAR_IN_WORD = new RegExp(String.raw`^${SPACED_LETTER}\*${SPACED_LETTER}`, 'u');

/**
 * A rule for the Markdown parser: a star within a word stays a star. "2*3*4" is a product, and would else be a slanted
 * 3 between 2 and 4: another number.
 */
export function keepStarInWord(state: StateInline, silent: boolean): boolean {
  const { pos, src, delimiters } = state;
  if (src.charCodeAt(pos) !== STAR || !STAR_IN_WORD.test(src.slice(pos - 1, pos + 3))) return false;
  // The second star of "the *n*th". A star within a word can both open and close.
  const isOpen = delimiters
    .filter(({ marker, length }) => marker === STAR && length === 1)
    .reduce((wasOpen, { open, close }) => !(wasOpen && close) && (wasOpen || open), false);
  if (isOpen) return false;
  if (!silent) state.pending += '*';
  state.pos += 1;
  return true;
}
