import { sha256 } from '#common/sha256.ts';
import { namedPdfPage } from '#shared/browser/pdf-excerpt.ts';
import { extractPdfPages, type PdfPages } from '../../documents/contract.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { embedPdfPassages, embedPdfQuery } from './embeddings.ts';
import {
  NEARBY_PAGES,
  type Passage,
  pdfPassages,
  rankPdfPassages,
  selectPdfEvidence,
  type Vector,
} from './retrieval.ts';

const INDEX_LIFETIME_MS = 15 * 60_000;
const MOST_INDEXES = 2;
/** The longest document that is ranked by its words alone. */
const MOST_PAGES_WITHOUT_EMBEDDINGS = 20;
const WAIT_MS = { passages: 1500, query: 3000 };
/** The space left free for the label of each page. */
const LABEL_CHARS = 50;

export interface PdfQuestion {
  /** The page on screen. */
  readonly pageNumber: number;
  readonly query?: string;
  readonly maxChars?: number;
  /** Null ranks by words alone. */
  readonly embedPassages?: ((texts: string[]) => Promise<Vector[]>) | null;
  readonly embedQuery?: ((query: string) => Promise<Vector>) | null;
}

export interface PdfAnswerContext {
  readonly pages: readonly { readonly number: number; readonly text: string }[];
  readonly totalPages: number;
  /** Some page lies far from the visible one. */
  readonly searchedDocument: boolean;
}

interface PdfIndex extends PdfPages {
  readonly createdAt: number;
  readonly passages: readonly Passage[];
  vectors: Vector[] | null;
  vectorsPromise: Promise<void> | null;
}

/** Picks what a question about a PDF needs of it, and keeps the last documents parsed for the next question. */
export function createPdfAnswerContexts({ extractPages = extractPdfPages, now = Date.now } = {}) {
  /** What was found out of documents, by the hash of the bytes, the least recently used first. */
  const indexes = new Map<string, PdfIndex>();

  return async function extractPdfAnswerContext(
    pdf: Uint8Array,
    question: PdfQuestion,
  ): Promise<PdfAnswerContext> {
    const { pageNumber } = question;
    if (!Number.isInteger(pageNumber) || pageNumber < 1) throw new Error('Invalid PDF page number.');
    const index = await indexOf(pdf);
    if (pageNumber > index.total) throw new Error('The selected PDF page no longer exists.');
    const pages = (await choosePassages(index, question)).map(({ page, text }) => ({ number: page, text }));
    const searchedDocument = pages.some(({ number }) => Math.abs(number - pageNumber) > NEARBY_PAGES);
    return { pages, totalPages: index.total, searchedDocument };
  };

  async function indexOf(pdf: Uint8Array): Promise<PdfIndex> {
    const key = sha256(pdf);
    let index = indexes.get(key);
    if (!index || now() - index.createdAt >= INDEX_LIFETIME_MS) {
      const read = await extractPages(pdf);
      index = {
        ...read,
        passages: pdfPassages(read.pages),
        createdAt: now(),
        vectors: null,
        vectorsPromise: null,
      };
    }
    indexes.delete(key);
    indexes.set(key, index);
    for (const old of [...indexes.keys()].slice(0, -MOST_INDEXES)) indexes.delete(old);
    return index;
  }
}

export const extractPdfAnswerContext = createPdfAnswerContexts();

async function choosePassages(index: PdfIndex, question: PdfQuestion): Promise<Passage[]> {
  const { pageNumber, query = '', maxChars = 16_000 } = question;
  const whole = index.pages.map(({ num, text }) => ({ page: num, text: text.replaceAll('\0', '').trim() }));
  // A short document needs no choosing.
  if (sizeOf(whole) <= maxChars) return whole;

  const ranked = rankPdfPassages(index.passages, query, ...(await vectorsFor(index, question)));
  const chosen: Passage[] = selectPdfEvidence(ranked, pageNumber, index.total, maxChars);
  // No ranking finds "page 40" or "this page", and one passage would not do for either.
  const meant = whole[(namedPdfPage(query) ?? pageNumber) - 1];
  const others = chosen.filter(({ page }) => page !== meant?.page);
  const text = meant?.text.slice(0, Math.max(0, maxChars - sizeOf(others) - LABEL_CHARS));
  if (!meant || !text || sizeOf([...others, { ...meant, text }]) <= sizeOf(chosen)) return chosen;
  return [...others, { ...meant, text }].sort((one, other) => one.page - other.page);
}

const sizeOf = (passages: readonly Passage[]) =>
  passages.reduce((sum, { text }) => sum + text.length + LABEL_CHARS, 0);

/**
 * The embeddings for a question, as far as they are there. They never fail one and hardly delay it: a run
 * that takes longer serves the next one.
 */
async function vectorsFor(index: PdfIndex, question: PdfQuestion): Promise<[Vector[]?, (Vector | null)?]> {
  const { query, embedPassages = embedPdfPassages, embedQuery = embedPdfQuery } = question;
  if (!query) return [];
  if (embedPassages && index.total > MOST_PAGES_WITHOUT_EMBEDDINGS && !index.vectors) {
    index.vectorsPromise ??= embedPassages(index.passages.map(({ text }) => text))
      .catch(() => null)
      .then((vectors) => {
        index.vectors = vectors;
        index.vectorsPromise = null;
      });
  }
  await readBrowserContext(() => index.vectorsPromise, { timeoutMs: WAIT_MS.passages });
  if (!index.vectors || !embedQuery) return [];
  const embed = () => embedQuery(query).catch(() => null);
  return [index.vectors, await readBrowserContext(embed, { timeoutMs: WAIT_MS.query })];
}
