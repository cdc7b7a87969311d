import { labelledPdfPages, namedPdfPage } from '#shared/browser/pdf-excerpt.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { stemsIn, tellingWords } from '#shared/text/telling-words.ts';

const MOST_PASSAGES = 3;
const LONGEST_PASSAGE = 600;
const LONGEST_HEADING = 80;

/** The passages that answer a question best. Those of a PDF end with the number of their page. */
export function quoteWithPages(question: string, text: string): string[] {
  // The lines of a PDF end where the paper does, in the middle of a sentence.
  const pages = labelledPdfPages(text).map((page) => ({ ...page, text: page.text.replace(/\s+/g, ' ') }));
  if (pages.length === 0) return quotePassages(question, text);
  const named = pages.find(({ number }) => number === namedPdfPage(question));
  const searched = named ? [named] : pages;
  const found = quotePassages(question, searched.map((page) => page.text).join('\n'));
  const passages =
    named && found.length === 0
      ? splitPassages(named.text)
          .map(({ passage }) => passage)
          .slice(0, MOST_PASSAGES)
      : found;
  return passages.map(
    (passage) => `${passage} (page ${searched.find((page) => page.text.includes(passage))?.number})`,
  );
}

/**
 * The passages of a text that share the most telling words with a question, or none. `isForEach`: a question may have
 * several parts, so those with its other telling words follow, and of a table come all rows that fit it best: who asks for
 * their payments to somebody means each of them.
 */
export function quotePassages(
  question: string,
  text: string,
  most = MOST_PASSAGES,
  isForEach = false,
): string[] {
  const all = splitPassages(text);
  const different = new Map(all.map((one) => [one.passage, one])).values();
  const passages = [...different].map((one) => ({ ...one, words: stemsIn(one.passage) }));
  const telling = tellingWords(
    question,
    passages.map(({ words }) => words),
  );
  const scored = passages.map((one) => ({
    ...one,
    score: telling.filter((word) => one.words.has(word)).length,
  }));
  const bestOf = (some: typeof scored) => {
    const best = Math.max(1, ...some.map(({ score }) => score));
    return some.filter(({ score }) => score === best);
  };
  const rows = isForEach ? bestOf(scored.filter(({ isRow }) => isRow)) : [];
  const others = isForEach ? scored.filter(({ isRow }) => !isRow) : scored;
  const found = bestOf(others).slice(0, most);
  for (const word of isForEach ? telling : []) {
    const having = others.filter(({ words }) => words.has(word));
    if (found.length >= most || having.length === 0 || having.some((one) => found.includes(one))) continue;
    found.push(having.reduce((one, other) => (other.score > one.score ? other : one)));
  }
  const isOfRows = (rows[0]?.score ?? 0) >= (found[0]?.score ?? 0);
  const inOrder = isOfRows ? [...rows, ...found] : [...found, ...rows];
  const quoted: string[] = [];
  for (const { passage, isRow } of inOrder) {
    const whole = isRow ? passage : withTextBelow(passage, all);
    // Below one heading another may stand, with its own text.
    const beginning = whole.slice(0, 2 * LONGEST_HEADING);
    if (isRow || !quoted.some((earlier) => earlier.includes(beginning))) quoted.push(whole);
  }
  return quoted;
}

interface Passage {
  readonly passage: string;
  /** It stands among others of its kind, as in a table or list, and says all by itself. */
  readonly isRow: boolean;
}

/** A passage, and for a heading what stands below it, which the question is about. */
function withTextBelow(passage: string, all: readonly Passage[]): string {
  if (passage.length > LONGEST_HEADING || /[.!?:;,…]$/.test(passage)) return passage;
  let whole = passage;
  const at = all.findIndex((one) => one.passage === passage);
  for (const { passage: next } of all.slice(at + 1)) {
    if (whole.length + next.length > LONGEST_PASSAGE) break;
    whole = `${whole} ${next}`.trimEnd();
  }
  return whole;
}

function splitPassages(text: string): Passage[] {
  const lines = text.split(/\n+/);
  const kinds = lines.map(kindOfRow);
  return lines.flatMap((line, at) => {
    const isRow = kinds[at] !== -1 && [kinds[at - 1], kinds[at + 1]].includes(kinds[at]);
    const parts = isRow ? [line] : line.split(/(?<=[.!?])\s+(?=\p{Lu})/u);
    return parts.map((part) => ({ passage: oneLine(part, LONGEST_PASSAGE), isRow }));
  });
}

/** What parts the cells of a table's rows, or begins the options of a list. In a sentence a blank follows such signs. */
const ROWS = [/\t/, /;(?! )/, / \| /, /,(?! ).*,(?! )/, /^\s*- '?option\b/];
const kindOfRow = (line: string) => ROWS.findIndex((kind) => kind.test(line));
