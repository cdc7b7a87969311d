import { setDirections } from '../../conversation/message/set-directions.ts';
import { hasWideTable, pdfTitle } from './pdf-rules.ts';
import './export.css';

const EXPORTING = 'is-task-pdf-exporting';

export interface PdfExport {
  readonly ok?: boolean;
  readonly canceled?: boolean;
  readonly filePath?: string;
  readonly fileUrl?: string;
  readonly reason?: 'unavailable' | 'empty' | 'no_response' | (string & {});
}

export interface PdfOptions {
  readonly title?: string;
}

/**
 * Prints one answer: for a moment the page is a document that holds nothing else. Its title only names the file. It is
 * mostly what the person asked for ("Write a letter to …"), which whoever gets the letter must not read above it.
 */
export async function exportTaskResponsePdf(
  message: Element | null | undefined,
  { title }: PdfOptions = {},
): Promise<PdfExport> {
  const print = window.orvanBrowser?.downloadTaskPdf;
  if (!message || !print) return { ok: false, reason: 'unavailable' };
  const text = message.getAttribute('data-message-text')?.trim();
  const shown = message.querySelector('.message-markdown');
  if (!text && !shown) return { ok: false, reason: 'empty' };

  // Not the answer's own, which may be that of the floating Ask panel: the host prints this one.
  const page = document;
  const sheet = page.createElement('div');
  sheet.className = 'task-pdf-export-document';
  sheet.append(shown?.cloneNode(true) ?? renderedAnswer(page, text ?? ''));
  page.body.append(sheet);
  page.documentElement.classList.add(EXPORTING);
  const stopLighting = printLight(page);
  try {
    await page.fonts?.ready;
    await new Promise((resolve) => page.defaultView?.requestAnimationFrame(resolve));
    return (
      (await print({ title: pdfTitle(title), landscape: hasWideTable(message, sheet) })) ?? { ok: false }
    );
  } finally {
    stopLighting();
    page.documentElement.classList.remove(EXPORTING);
    sheet.remove();
  }
}

/**
 * Prints in the light theme. Paper is light, and its margins take the colour of the window's theme: so that changes
 * while it prints.
 */
function printLight({ defaultView, documentElement: { style } }: Document): () => void {
  const theme = style.colorScheme;
  const printing = new AbortController();
  const setTheme = (event: string, scheme: string) =>
    defaultView?.addEventListener(event, () => (style.colorScheme = scheme), { signal: printing.signal });
  setTheme('beforeprint', 'light');
  setTheme('afterprint', theme);
  return () => printing.abort();
}

/** Prints a text that stands nowhere on the page. */
export function exportTextAsPdf(text: unknown, options?: PdfOptions): Promise<PdfExport> {
  const message = document.createElement('article');
  message.dataset.messageText = String(text ?? '');
  return exportTaskResponsePdf(message, options);
}

function renderedAnswer(page: Document, text: string): Element {
  const answer = page.createElement('div');
  answer.className = 'message-markdown';
  answer.innerHTML = window.OrvanMarkdown.render(text);
  setDirections(answer.childNodes);
  return answer;
}
