// Which passages of a PDF a question needs: those around the page on screen, and better matches elsewhere.

const PASSAGE_CHARS = 1100;
const OVERLAP_CHARS = 150;
const BM25 = { k1: 1.2, b: 0.75 };
const FUSION_K = 60;
const MOST_REMOTE_PASSAGES = 3;

/** How many pages on either side of the visible one count as near it. */
export const NEARBY_PAGES = 2;

export type Vector = ArrayLike<number>;

export interface Passage {
  readonly page: number;
  readonly text: string;
}

export interface RankedPassage extends Passage {
  /** Both rankings fused. */
  readonly score: number;
  readonly lexical: number;
  /** Null without embeddings. */
  readonly semantic: number | null;
}

/** Cuts pages into overlapping passages, at a space where there is one in the second half. */
export function pdfPassages(pages: readonly { readonly num: number; readonly text: string }[]): Passage[] {
  const passages: Passage[] = [];
  for (const page of pages) {
    const whole = page.text.replaceAll('\0', '').trim();
    for (let start = 0, end = 0; end < whole.length; start = Math.max(start + 1, end - OVERLAP_CHARS)) {
      end = Math.min(start + PASSAGE_CHARS, whole.length);
      const space = end < whole.length ? whole.slice(start, end + 1).lastIndexOf(' ') : -1;
      if (space > PASSAGE_CHARS / 2) end = start + space;
      const text = whole.slice(start, end).trim();
      if (text) passages.push({ page: page.num, text });
    }
  }
  return passages;
}

/** All passages, the best first: by their words, and by their meaning where there are vectors. */
export function rankPdfPassages(
  passages: readonly Passage[],
  query: string,
  vectors?: readonly Vector[] | null,
  queryVector?: Vector | null,
): RankedPassage[] {
  const lexical = lexicalScores(passages, query);
  const hasMeaning = queryVector && vectors?.length === passages.length;
  const ranked = passages.map((passage, index) => ({
    ...passage,
    score: 0,
    lexical: lexical[index]!,
    semantic: hasMeaning ? cosine(vectors[index]!, queryVector) : null,
  }));
  const orders = [
    ranked.filter((passage) => passage.lexical > 0).sort((one, other) => other.lexical - one.lexical),
    hasMeaning ? ranked.toSorted((one, other) => other.semantic! - one.semantic!) : [],
  ];
  for (const order of orders) {
    for (const [place, passage] of order.entries()) passage.score += 1 / (FUSION_K + place);
  }
  return ranked.sort((one, other) => other.score - one.score);
}

const wordsOf = (text: string) => text.toLocaleLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/** How well each passage fits the words of a query, by BM25. */
function lexicalScores(passages: readonly Passage[], query: string): number[] {
  const terms = new Set(wordsOf(query));
  const passagesWith = new Map<string, number>();
  const counted = passages.map(({ text }) => {
    const words = wordsOf(text);
    const counts = new Map<string, number>();
    for (const word of words) if (terms.has(word)) counts.set(word, (counts.get(word) ?? 0) + 1);
    for (const term of counts.keys()) passagesWith.set(term, (passagesWith.get(term) ?? 0) + 1);
    return { counts, length: words.length };
  });
  const average = Math.max(1, counted.reduce((sum, { length }) => sum + length, 0) / counted.length);
  const { k1, b } = BM25;
  return counted.map(({ counts, length }) => {
    let score = 0;
    for (const [term, count] of counts) {
      const frequency = passagesWith.get(term)!;
      const rarity = Math.log(1 + (passages.length - frequency + 0.5) / (frequency + 0.5));
      score += (rarity * count * (k1 + 1)) / (count + k1 * (1 - b + (b * Math.max(1, length)) / average));
    }
    return score;
  });
}

function cosine(one: Vector, other: Vector): number {
  if (one.length !== other.length) return 0;
  const dot = (left: Vector, right: Vector) => {
    let sum = 0;
    for (let index = 0; index < left.length; index++) sum += left[index]! * right[index]!;
    return sum;
  };
  return dot(one, other) / Math.sqrt(dot(one, one) * dot(other, other)) || 0;
}

/** The best passage of each nearby page and of up to three others, in page order and within the budget. */
export function selectPdfEvidence(
  ranked: readonly RankedPassage[],
  visiblePage: number,
  totalPages: number,
  maxChars = 16_000,
): RankedPassage[] {
  const chosen = new Map<number, RankedPassage>();
  for (const passage of ranked) {
    const isNear = Math.abs(passage.page - visiblePage) <= NEARBY_PAGES && passage.page <= totalPages;
    if (isNear && !chosen.has(passage.page)) chosen.set(passage.page, passage);
  }
  const nearby = [...chosen.values()];
  const bestLexical = Math.max(0, ...nearby.map(({ lexical }) => lexical));
  const bestSemantic = Math.max(-1, ...nearby.map(({ semantic }) => semantic ?? -1));
  for (const passage of ranked) {
    if (chosen.size === nearby.length + MOST_REMOTE_PASSAGES) break;
    const { page, score, lexical, semantic } = passage;
    const matches = (lexical > 0 && lexical >= 0.6 * bestLexical) || (semantic ?? -1) > bestSemantic + 0.03;
    if (score > 0 && matches && !chosen.has(page)) chosen.set(page, passage);
  }
  const longest = Math.max(400, Math.floor(maxChars / chosen.size) - 50);
  return [...chosen.values()]
    .map((passage) => ({ ...passage, text: passage.text.slice(0, longest) }))
    .sort((one, other) => one.page - other.page);
}
