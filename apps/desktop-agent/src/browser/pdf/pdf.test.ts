import { expect, test, vi } from 'vitest';

import { createPdfAnswerContexts } from './answer-context.ts';
import { pdfPassages, selectPdfEvidence } from './retrieval.ts';

test('pages are cut into overlapping passages, at a late space if there is one', () => {
  const lengths = (text: string) => pdfPassages([{ num: 1, text }]).map((passage) => passage.text.length);
  expect(lengths('x'.repeat(2000))).toEqual([1100, 1050]);
  expect(lengths(`${'x'.repeat(500)} ${'x'.repeat(999)}`)).toEqual([1100, 550]);
  expect(lengths(`${'x'.repeat(900)} ${'x'.repeat(599)}`)).toEqual([900, 750]);
  expect(lengths(' \0 ')).toEqual([]);
});

test('a far page is taken only when it matches nearly as well as a near one', () => {
  const passage = (page: number, lexical: number) => ({ page, lexical, text: 'x', score: 1, semantic: null });
  const ranked = [passage(10, 1), passage(3, 0.6), passage(4, 0.59), passage(8, 0)];
  expect(selectPdfEvidence(ranked, 10, 10).map(({ page }) => page)).toEqual([3, 8, 10]);
});

function openDocuments() {
  const pages = Array.from({ length: 60 }, (_, index) => ({
    num: index + 1,
    text: `${'filler words '.repeat(150)}${index === 49 ? 'automobile' : ''}`,
  }));
  const clock = { time: 0 };
  const extractPages = vi.fn(async () => ({ pages, total: pages.length }));
  return { clock, extractPages, contextOf: createPdfAnswerContexts({ extractPages, now: () => clock.time }) };
}

test('a question finds a page by its words, its meaning or its number, also when embedding fails', async () => {
  const found = async (query: string, embedPassages: (texts: string[]) => Promise<number[][]>) => {
    const question = { pageNumber: 1, query, embedPassages, embedQuery: async () => [1, 0] };
    return (await openDocuments().contextOf(Buffer.from('a'), question)).pages.map(({ number }) => number);
  };
  const failing = () => Promise.reject(new Error('No model.'));
  const byMeaning = async (texts: string[]) =>
    texts.map((text) => (text.includes('automobile') ? [1, 0] : [0, 1]));
  expect(await found('Which automobile?', failing)).toEqual([1, 2, 3, 50]);
  expect(await found('Which car?', failing)).toEqual([1, 2, 3]);
  expect(await found('Which car?', byMeaning)).toEqual([1, 2, 3, 50]);
  expect(await found('Sum up page 40', failing)).toEqual([1, 2, 3, 40]);
});

test('the last two documents stay parsed for a quarter of an hour', async () => {
  const { contextOf, extractPages, clock } = openDocuments();
  const ask = (name: string, pageNumber = 1) => contextOf(Buffer.from(name), { pageNumber });
  for (const name of 'abaca') await ask(name);
  expect(extractPages).toHaveBeenCalledTimes(3);
  await ask('b');
  clock.time = 15 * 60_000;
  await expect(ask('b', 61)).rejects.toThrow('The selected PDF page no longer exists.');
  expect(extractPages).toHaveBeenCalledTimes(5);
});
