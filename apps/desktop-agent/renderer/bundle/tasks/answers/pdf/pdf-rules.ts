const DEFAULT_TITLE = 'Task response';
const LONGEST_TITLE = 120;
const WIDE_TABLE_COLUMNS = 6;

export type PdfSource = 'self' | 'previous';

/** The file is mostly for somebody else. Where the request had a secret, its name has nothing. */
export function pdfTitle(title: unknown): string {
  return (
    String(title || DEFAULT_TITLE)
      .replace(/\s*\[redacted[^\]]*\]/g, '')
      .trim()
      .slice(0, LONGEST_TITLE) || DEFAULT_TITLE
  );
}

/** Whether a table wants the paper lying down. */
export function hasWideTable(...elements: readonly (Element | null | undefined)[]): boolean {
  const tables = elements.flatMap((element) => [...(element?.querySelectorAll('table') ?? [])]);
  return tables.some(
    (table) =>
      table.querySelectorAll('thead th').length >= WIDE_TABLE_COLUMNS ||
      table.scrollWidth > table.clientWidth + 1,
  );
}

/** The answer that the PDF shows. One that only hands the PDF over stands below it. */
export function pdfSourceMessage(message: Element, source: PdfSource): Element | null {
  if (source !== 'previous') return message;
  let earlier = message.previousElementSibling;
  while (earlier && !isExportable(earlier)) earlier = earlier.previousElementSibling;
  return earlier;
}

export function latestExportable(answers: Iterable<Element>): Element | undefined {
  return [...answers].findLast(isExportable);
}

function isExportable(message: Element): boolean {
  return message.getAttribute('data-pdf-exportable') === 'true';
}
