/** Whether each word of a search occurs in the text, in any order and as a part of longer words. */
export function hasEveryWord(text: string, search: string): boolean {
  const searched = text.toLocaleLowerCase();
  return search
    .toLocaleLowerCase()
    .split(/\s+/)
    .every((word) => searched.includes(word));
}
