export type TextMeasures = ReturnType<typeof createTextMeasures>;

/**
 * Counts and compares words, in any script.
 *
 * Runs in websites as source text, and as it is in the UI's pages and the host.
 */
export function createTextMeasures() {
  /** Longer texts take too long to compare. */
  const MOST_CELLS = 1_500_000;
  const PREVIEW_CHARS = 40;
  /** Making one is the costly part. */
  const segmenter = 'Segmenter' in Intl ? new Intl.Segmenter(undefined, { granularity: 'word' }) : undefined;

  function countWords(text: string): number {
    if (!segmenter) return text.match(/\S+/g)?.length ?? 0;
    let words = 0;
    for (const { isWordLike } of segmenter.segment(text)) if (isWordLike) words += 1;
    return words;
  }

  /** Words, spaces and punctuation, in order. */
  function tokenize(text: string): string[] {
    if (!segmenter) return text.match(/\s+|\S+/g) ?? [];
    return Array.from(segmenter.segment(text), ({ segment }) => segment);
  }

  /** A replaced word counts once, and so does one that only went or came. Null for texts that are too long. */
  function changedWords(before: string, after: string): number | null {
    const [old, fresh] = [tokenize(before), tokenize(after)];
    if (old.length * fresh.length > MOST_CELLS) return null;
    const width = fresh.length + 1;
    /** The length of the longest common subsequence of what begins at each pair of tokens. */
    const common = new Uint16Array((old.length + 1) * width);
    const at = (row: number, column: number) => common[row * width + column] ?? 0;
    for (let row = old.length - 1; row >= 0; row--)
      for (let column = fresh.length - 1; column >= 0; column--)
        common[row * width + column] =
          old[row] === fresh[column]
            ? at(row + 1, column + 1) + 1
            : Math.max(at(row + 1, column), at(row, column + 1));

    const weight = (token = '') => (token.trim() === '' ? 0 : Math.max(1, countWords(token)));
    let [row, column, removed, added] = [0, 0, 0, 0];
    while (row < old.length || column < fresh.length) {
      if (row < old.length && column < fresh.length && old[row] === fresh[column]) {
        row += 1;
        column += 1;
      } else if (
        column === fresh.length ||
        (row < old.length && at(row + 1, column) >= at(row, column + 1))
      ) {
        removed += weight(old[row++]);
      } else added += weight(fresh[column++]);
    }
    return Math.max(removed, added);
  }

  /** An accidental drag over a letter or over punctuation selects nothing. */
  function isMeaningful(text: string): boolean {
    return text.trim().length >= 2 && /[\p{L}\p{N}]/u.test(text);
  }

  function preview(text: string): string {
    const line = text.replace(/\s+/g, ' ').trim();
    return line.length > PREVIEW_CHARS ? `${line.slice(0, PREVIEW_CHARS - 1).trimEnd()}…` : line;
  }

  return { countWords, changedWords, isMeaningful, preview };
}
