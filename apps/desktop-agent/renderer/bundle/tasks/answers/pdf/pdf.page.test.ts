import { afterEach, expect, test, vi } from 'vitest';
import { exportTaskResponsePdf, exportTextAsPdf } from './export-response.ts';
import { hasWideTable, latestExportable, pdfSourceMessage, pdfTitle } from './pdf-rules.ts';

afterEach(() => {
  document.body.replaceChildren();
  vi.unstubAllGlobals();
});

/** Answers in their order; those that can be printed are marked with a star. */
function answers(...names: string[]): Element[] {
  const elements = names.map((name) => {
    const answer = document.createElement('article');
    answer.id = name;
    answer.dataset.messageText = name;
    if (name.endsWith('*')) answer.dataset.pdfExportable = 'true';
    return answer;
  });
  document.body.append(...elements);
  return elements;
}

test.each([
  ['a '.repeat(100), 'a '.repeat(60)],
  ['  ', 'Task response'],
  ['Letter with the door code [redacted], for Ben', 'Letter with the door code, for Ben'],
  [undefined, 'Task response'],
])('the title of %j', (title, expected) => expect(pdfTitle(title)).toBe(expected));

test('an answer that only hands over a PDF prints the nearest one before it that can be printed', () => {
  const [first, , third] = answers('a*', 'b', 'c');
  expect(pdfSourceMessage(third as Element, 'previous')).toBe(first);
  expect(pdfSourceMessage(third as Element, 'self')).toBe(third);
  expect(pdfSourceMessage(first as Element, 'previous')).toBeNull();
  expect(latestExportable(document.querySelectorAll('article'))).toBe(first);
});

test('six columns want the paper lying down', () => {
  const table = (columns: number) => {
    const element = document.createElement('div');
    element.innerHTML = `<table><thead><tr>${'<th></th>'.repeat(columns)}</tr></thead></table>`;
    return element;
  };
  expect(hasWideTable(null, table(5))).toBe(false);
  expect(hasWideTable(table(5), table(6))).toBe(true);
});

test('while it prints, the page holds the answer alone, without what was asked; afterwards nothing is left of it', async () => {
  const [answer] = answers('Hello');
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => draw());
  vi.stubGlobal('OrvanMarkdown', { render: (text: string) => `<p>${text}</p>` });
  const downloadTaskPdf = vi.fn(async () => {
    const sheet = document.querySelector('.is-task-pdf-exporting .task-pdf-export-document');
    expect(sheet?.innerHTML).toBe('<div class="message-markdown"><p dir="auto">Hello</p></div>');
    throw new Error('no printer');
  });
  expect(await exportTaskResponsePdf(answer)).toEqual({ ok: false, reason: 'unavailable' });
  vi.stubGlobal('orvanBrowser', { downloadTaskPdf });
  expect(await exportTextAsPdf('')).toEqual({ ok: false, reason: 'empty' });
  await expect(exportTaskResponsePdf(answer, { title: 'Write a greeting' })).rejects.toThrow('no printer');
  expect(downloadTaskPdf).toHaveBeenCalledWith({ title: 'Write a greeting', landscape: false });
  expect(document.querySelector('.task-pdf-export-document, .is-task-pdf-exporting')).toBeNull();
});
