/** Whether a request holds the words of a text in their order, whatever the page's format has between them. */
export function holdsWords(body: string, text: string): boolean {
  const wordsIn = (some: string) => some.match(/[\p{L}\p{N}]+/gu) ?? [];
  const words = wordsIn(text);
  let held = 0;
  const plain = body.replace(/\\+(?:u[\da-f]{4}|.)|%[\da-f]{2}/gi, ' ');
  for (const word of wordsIn(plain)) if (word === words[held]) held += 1;
  return held > 0 && held === words.length;
}
