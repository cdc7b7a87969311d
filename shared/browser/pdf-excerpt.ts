// The form in which pages of a PDF travel to whoever answers a question about them.

export interface ExcerptPage {
  readonly number: number;
  readonly text: string;
}

/** Each page under a label, so that an answer can cite it. */
export function labelPdfPages(pages: readonly ExcerptPage[], total: number): string {
  return pages.map(({ number, text }) => `[Page ${number} of ${total}]\n${text}`).join('\n\n');
}

/** The labelled pages in a text. None in any other text. */
export function labelledPdfPages(excerpt: string): ExcerptPage[] {
  const [, ...parts] = excerpt.split(/^\[Page (?=\d+ of \d+\]$)/m);
  return parts.map((part) => ({ number: Number.parseInt(part, 10), text: part.replace(/.*/, '').trim() }));
}

/** The page that a question names, as in "What does page 40 say?". */
export function namedPdfPage(question: string): number | null {
  const named = /\b(?:page|p\.|seite|p[aá]gina)\s*(\d{1,5})\b/i.exec(question);
  return named && Number(named[1]);
}
