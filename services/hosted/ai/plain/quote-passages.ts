const MOST_PASSAGES = 3;
const LONGEST_PASSAGE = 600;

/** The passages of a text that share the most telling words with a question, or none. */
export function quotePassages(question: string, text: string): string[] {
  const passages = [...new Set(splitPassages(text))].map((passage) => ({ passage, words: wordsOf(passage) }));
  // A word tells little when much of the text has it, whatever the language.
  const telling = [...wordsOf(question)].filter((word) => {
    const places = passages.filter(({ words }) => words.has(word)).length;
    return places > 0 && places <= Math.max(1, passages.length / 5);
  });
  const scored = passages.map(({ passage, words }) => ({
    passage,
    score: telling.filter((word) => words.has(word)).length,
  }));
  const best = Math.max(1, ...scored.map(({ score }) => score));
  return scored
    .filter(({ score }) => score === best)
    .slice(0, MOST_PASSAGES)
    .map(({ passage }) => passage);
}

function splitPassages(text: string): string[] {
  return text
    .split(/\n+|(?<=[.!?])\s+(?=\p{Lu})/u)
    .map((passage) => passage.replace(/\s+/g, ' ').trim().slice(0, LONGEST_PASSAGE));
}

function wordsOf(text: string): Set<string> {
  return new Set(text.toLowerCase().match(/[\p{L}\p{N}]{3,}/gu));
}
