// Two changes of one record that were made at the same time: nobody's may take the other's back.

/** Both changes of one list. The first one's items stay before what the other has added. */
export function mergeItems<Item>(
  before: readonly Item[],
  first: readonly Item[],
  other: readonly Item[],
): readonly Item[] {
  if (first.length === before.length && first.every((item, at) => item === before[at])) return other;
  const kept = first.filter((item) => other.includes(item) || !before.includes(item));
  return [...kept, ...other.filter((item) => !before.includes(item) && !first.includes(item))];
}

/** A sentence or a line, with the space before it. */
const PASSAGE = /\s*\S.*?(?:[.!?;](?=\s)|[。！？；]|(?=\n)|$)/gu;
const passagesOf = (text: string): readonly string[] => text.trimEnd().match(PASSAGE) ?? [];
const wordsOf = (passage: string) => passage.trim().replace(/[.!?;。！？；]+$/u, '');

/** Both changes of one text, by sentences and lines. What both have written anew stands side by side. */
export function mergeText(before: string, first: string, other: string): string {
  if (first === other || other.trim() === before.trim()) return first;
  if (first.trim() === before.trim()) return other;
  const [known, own, others] = [before, first, other].map((text) => passagesOf(text).map(wordsOf)) as [
    string[],
    string[],
    string[],
  ];
  const isNew = (words: string) => !known.includes(words) && !own.some((one) => one.startsWith(words));
  const merged = passagesOf(first).filter((_, at) => others.includes(own[at]!) || !known.includes(own[at]!));
  const added = passagesOf(other);
  // From the end, so that each finds the one that comes after it.
  for (let at = added.length - 1; at >= 0; at -= 1) {
    if (!isNew(others[at]!)) continue;
    const next = merged.findIndex((passage) => wordsOf(passage) === others[at + 1]);
    if (next < 0) merged.push(added[at]!);
    else merged.splice(next, 1, added[at]!, added[at + 1]!);
  }
  return merged.reduce(joined, '');
}

function joined(text: string, passage: string): string {
  if (text === '') return passage.trimStart();
  if (/^\s*\n/.test(passage) || /[。！？；]$/u.test(text)) return text + passage;
  return `${text}${/\p{P}$/u.test(text) ? '' : ';'} ${passage.trimStart()}`;
}
