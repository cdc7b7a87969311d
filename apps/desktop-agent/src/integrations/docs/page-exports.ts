// Gets the content of a document or a sheet out of the tab that shows it, in the user's own session.
import type { Page } from 'playwright-core';

import { googleDocsExportUrl, isGoogleDocsDocumentUrl } from '#shared/integrations/google-docs-url.ts';
import { type CapturePage, readBrowserContext, whileRendering } from '../../browser/contract.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { fetchExportText, useOwnClipboard } from './editor.in-page.ts';
import {
  googleSheetsSpreadsheetReference,
  googleSheetTextFromRows,
  parseDelimited,
  type SheetRows,
} from './sheet-text.ts';

export const LONGEST_DOCUMENT = 120_000;

const LARGEST_EXPORT = 2 * 1024 * 1024;
const EDITABLE = "[role='textbox'][contenteditable='true']";
/** The least visible text of a document. Less is the editor's own labels. */
const TELLING_TEXT = 80;

const nothing = () => {
  throwIfRequestCancelled();
  return '';
};

/** Loads an address as the page's own frame would, with its cookies. Null for anything but the whole of a 200. */
export async function loadInSession(
  page: Page,
  url: string,
  { timeoutMs = 15_000, maxBytes = LARGEST_EXPORT } = {},
): Promise<Buffer | null> {
  const address = page.url();
  let isOver = false;
  async function load(): Promise<Buffer | null> {
    const session = await page.context().newCDPSession(page);
    let handle: string | undefined;
    try {
      const { frameTree } = await session.send('Page.getFrameTree');
      const options = { disableCache: true, includeCredentials: true };
      const { resource } = await session.send('Network.loadNetworkResource', {
        frameId: frameTree.frame.id,
        url,
        options,
      });
      handle = resource.stream;
      if (!handle || resource.httpStatusCode !== 200) return null;
      const chunks: Buffer[] = [];
      for (let size = 0; !isOver; ) {
        const { data, base64Encoded, eof } = await session.send('IO.read', { handle });
        const chunk = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
        chunks.push(chunk);
        size += chunk.length;
        if (size > maxBytes) break;
        if (eof) return page.url() === address ? Buffer.concat(chunks) : null;
      }
      return null;
    } finally {
      const closing = handle && session.send('IO.close', { handle });
      void Promise.allSettled([closing]).then(() => session.detach().catch(() => {}));
    }
  }
  return readBrowserContext(() => load().catch(() => null), { timeoutMs }).finally(() => {
    isOver = true;
  });
}

/** The exported text. Null where Google refuses the export, or sends a sign-in page in its place. */
async function exportedText(page: Page, url: string, timeoutMs: number): Promise<string | null> {
  const inPage = () => page.evaluate(fetchExportText, { url, timeoutMs }).catch(() => '');
  const text =
    (await loadInSession(page, url, { timeoutMs }))?.toString() ??
    ((await readBrowserContext(inPage, { timeoutMs })) || null);
  return text === null || /<\s*(?:!doctype|html|head|body)\b/i.test(text.slice(0, 500)) ? null : text;
}

/** The whole text of a document; empty for an empty one, null where it cannot be exported. */
export async function exportGoogleDocText(page: Page, timeoutMs = 15_000): Promise<string | null> {
  const url = googleDocsExportUrl(page.url());
  const text = url && (await exportedText(page, url, timeoutMs));
  return text?.replace(/\r\n?/g, '\n').trim() ?? null;
}

/** The export, else what the editor shows, else what it copies. */
export async function readGoogleDocText(
  page: Page,
  { allowClipboard = true, timeoutMs = 15_000 } = {},
): Promise<string> {
  if (!googleDocsExportUrl(page.url())) return '';
  const exported = await exportGoogleDocText(page, timeoutMs);
  if (exported) return exported.slice(0, LONGEST_DOCUMENT);
  const editor = page.locator(`.kix-appview-editor, ${EDITABLE}`).first();
  const visible = (await editor.innerText({ timeout: Math.min(2500, timeoutMs) }).catch(nothing)).trim();
  const copy = () => focusGoogleDocEditor(page).then(() => copyAll(page));
  const copied = allowClipboard && visible.length < TELLING_TEXT ? await copy().catch(nothing) : '';
  return (copied.trim() || visible).slice(0, LONGEST_DOCUMENT);
}

export async function focusGoogleDocEditor(page: Page): Promise<void> {
  for (const selector of ['.kix-page', '.kix-appview-editor', EDITABLE]) {
    const canvas = page.locator(selector).first();
    if (!(await canvas.isVisible())) continue;
    const box = await canvas.boundingBox();
    const within = (size: number, share: number) => Math.max(8, Math.min(size - 8, size * share));
    const position = box ? { x: within(box.width, 0.55), y: within(box.height, 0.3) } : { x: 320, y: 180 };
    return canvas.click({ force: true, timeout: 2500, position });
  }
  throw new Error('The editable Google Docs canvas is not available.');
}

async function copyAll(page: Page): Promise<string> {
  try {
    await page.keyboard.press('ControlOrMeta+a');
    return await page.evaluate(useOwnClipboard, { type: 'copy' } as const);
  } finally {
    await page.keyboard.press('ArrowLeft').catch(() => {});
  }
}

export async function readGoogleSheetRows(
  page: Page,
  { allowClipboard = true } = {},
): Promise<{ rows: SheetRows; source: string | null }> {
  const url = googleSheetsSpreadsheetReference(page.url())?.exportUrl;
  const csv = url && (await exportedText(page, url, 10_000));
  if (typeof csv === 'string') return { rows: parseDelimited(csv, ','), source: 'export' };
  const copied = url && allowClipboard && (await whileRendering(page, copyAll).catch(nothing));
  return copied ? { rows: parseDelimited(copied, '\t'), source: 'clipboard' } : { rows: [], source: null };
}

/**
 * What reads a document or a sheet: both are drawn on a canvas, so the page's own text holds none of them. Where the
 * export is refused, copying would still do, but it moves the caret of whoever works there.
 */
export function drawnPageCapture(address: string, { allowClipboard = false } = {}): CapturePage | undefined {
  const isSheet = googleSheetsSpreadsheetReference(address) !== null;
  if (!isSheet && !isGoogleDocsDocumentUrl(address)) return undefined;
  return async (page) => {
    const url = page.url();
    const content = await (isSheet ? readSheetText : readGoogleDocText)(page, { allowClipboard });
    return { url, title: await page.title(), content, truncated: content.length > 256 * 1024 };
  };
}

async function readSheetText(page: Page, options: { allowClipboard: boolean }): Promise<string> {
  const { rows, source } = await readGoogleSheetRows(page, options);
  return source ? googleSheetTextFromRows(rows, source) : '';
}
