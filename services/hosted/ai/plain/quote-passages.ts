import { labelledPdfPages, namedPdfPage } from '#shared/browser/pdf-excerpt.ts';
import { oneLine } from '#shared/text/one-line.ts';

const MOST_PASSAGES = 3;
const LONGEST_PASSAGE = 600;
const LONGEST_HEADING = 80;
/** Words of a question. They are rare in a text and in most questions, so they would pass for telling. */
const ASKING_WORDS = /^(?:what|when|where|which|who|why|how|does|about|says?)$/;

/** The passages that answer a question best. Those of a PDF end with the number of their page. */
export function quoteWithPages(question: string, text: string): string[] {
  // The lines of a PDF end where the paper does, in the middle of a sentence.
  const pages = labelledPdfPages(text).map((page) => ({ ...page, text: page.text.replace(/\s+/g, ' ') }));
  if (pages.length === 0) return quotePassages(question, text);
  const named = pages.find(({ number }) => number === namedPdfPage(question));
  const searched = named ? [named] : pages;
  const found = quotePassages(question, searched.map((page) => page.text).join('\n'));
  const passages = named && found.length === 0 ? splitPassages(named.text).slice(0, MOST_PASSAGES) : found;
  return passages.map(
    (passage) => `${passage} (page ${searched.find((page) => page.text.includes(passage))?.number})`,
  );
}

/**
 * The passages of a text that share the most telling words with a question, or none. `isForEach`: a question may have
 * several parts, so those with its other telling words follow.
 */
export function quotePassages(
  question: string,
  text: string,
  most = MOST_PASSAGES,
  isForEach = false,
): string[] {
  const all = splitPassages(text);
  const passages = [...new Set(all)].map((passage) => ({
    passage,
    words: new Set(wordsOf(passage).map(stemOf)),
  }));
  const asked = wordsOf(question).filter((word) => !ASKING_WORDS.test(word));
  // A word tells little when much of the text has it, whatever the language.
  const telling = [...new Set(asked.map(stemOf))].filter((word) => {
    const places = passages.filter(({ words }) => words.has(word)).length;
    return places > 0 && places <= Math.max(1, passages.length / 5);
  });
  const scored = passages.map(({ passage, words }) => ({
    passage,
    words,
    score: telling.filter((word) => words.has(word)).length,
  }));
  const best = Math.max(1, ...scored.map(({ score }) => score));
  const found = scored.filter(({ score }) => score === best).slice(0, most);
  for (const word of isForEach ? telling : []) {
    const having = scored.filter(({ words }) => words.has(word));
    if (found.length === most || having.some((one) => found.includes(one))) continue;
    found.push(having.reduce((one, other) => (other.score > one.score ? other : one)));
  }
  return found.map(({ passage }) => withTextBelow(passage, all));
}

/** A passage, and for a heading what stands below it, which the question is about. */
function withTextBelow(passage: string, all: readonly string[]): string {
  if (passage.length > LONGEST_HEADING || /[.!?:;,…]$/.test(passage)) return passage;
  let whole = passage;
  for (const next of all.slice(all.indexOf(passage) + 1)) {
    if (whole.length + next.length > LONGEST_PASSAGE) break;
    whole = `${whole} ${next}`.trimEnd();
  }
  return whole;
}

function splitPassages(text: string): string[] {
  return text.split(/\n+|(?<=[.!?])\s+(?=\p{Lu})/u).map((passage) => oneLine(passage, LONGEST_PASSAGE));
}

function wordsOf(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{N}]{3,}/gu) ?? [];
}

/** A word without its ending. Who asks when it will "close" means the line that says "closed". */
const stemOf = (word: string) => word.replace(/(?<=\p{L}{3})(?:ing|ed|es?|s)$/u, '');
