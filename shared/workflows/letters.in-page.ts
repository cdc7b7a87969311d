/** The letters of a text without the blanks: an editor tells blanks and line breaks now so, now otherwise. */
export function lettersOf(text = ''): string {
  return text.replace(/[\s\u200b]/g, '');
}
