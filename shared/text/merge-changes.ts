// Two changes of one record that were made at the same time: nobody's may take the other's back.

/** A list with both changes that were made to it. The first one's items stay before what the other has added. */
export function mergeItems<Item>(
  before: readonly Item[],
  first: readonly Item[],
  other: readonly Item[],
): readonly Item[] {
  if (first.length === before.length && first.every((item, at) => item === before[at])) return other;
  const kept = first.filter((item) => other.includes(item) || !before.includes(item));
  return [...kept, ...other.filter((item) => !before.includes(item) && !first.includes(item))];
}

/** The number or the dash of a list's item. */
const MARK = String.raw`(?:(?:[\p{L}\d]{1,2}[.)]|[-*•])\s+)?`;
/** A sentence or a line, with the space before it. No sentence begins with a small letter, as what follows "e.g." does. */
const PASSAGE = new RegExp(
  String.raw`\s*${MARK}\S.*?(?:[.!?](?=\s+[^\s\p{Ll}])|;(?=\s)|[。！？；]|(?=\n)|$)`,
  'gu',
);
const passagesOf = (text: string): readonly string[] => text.trimEnd().match(PASSAGE) ?? [];
const FRAME = new RegExp(`^${MARK}|[.!?;。！？；]+$`, 'gu');
const beginsLine = (passage: string) => /^\s*\n/.test(passage);
const wordsOf = (passage: string) => passage.trim().replace(FRAME, '');

/**
 * A text with both changes that were made to it, by sentences and lines. What both have written anew stands side by
 * side.
 */
export function mergeText(before: string, first: string, other: string): string {
  if (first === other || other.trim() === before.trim()) return first;
  if (first.trim() === before.trim()) return other;
  const known = passagesOf(before).map(wordsOf);
  const others = passagesOf(other).map(wordsOf);
  const own = passagesOf(first).map(wordsOf);
  const merged = passagesOf(first).filter((_, at) => others.includes(own[at]!) || !known.includes(own[at]!));
  for (const [at, passage] of passagesOf(other).entries()) {
    const words = others[at]!;
    if (known.includes(words) || own.some((one) => one.startsWith(words))) continue;
    const placeOf = (neighbour: string | undefined) => merged.findIndex((one) => wordsOf(one) === neighbour);
    const last = placeOf(others[at - 1]);
    const next = placeOf(others[at + 1]);
    let place = last >= 0 ? last + 1 : next >= 0 ? next : merged.length;
    // A new line parts no other one, and nothing comes between what the first has written in one go.
    const isWhole = (one: string) =>
      (beginsLine(passage) && !beginsLine(one)) ||
      !(known.includes(wordsOf(one)) || others.includes(wordsOf(one)));
    while (last >= 0 && place < merged.length && isWhole(merged[place]!)) place += 1;
    merged.splice(place, 0, passage);
  }
  return merged.reduce(joined, '');
}

function joined(text: string, passage: string): string {
  if (text === '') return passage.trimStart();
  if (beginsLine(passage) || /[。！？；]$/u.test(text)) return text + passage;
  return `${text}${/\p{P}$/u.test(text) ? '' : ';'} ${passage.trimStart()}`;
}
