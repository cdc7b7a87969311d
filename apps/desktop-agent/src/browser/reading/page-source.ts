// Reads a page that the user has open as the material of a task that writes elsewhere. It never opens or moves a page.
import type { Page } from 'playwright-core';

import type { JsonRecord } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { reasonFrom } from '#shared/turns/reasons.ts';
import { pageContextUrl, shownPageUrl } from '#shared/web/page-context-url.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { hasFailedToLoad } from '../locks/target-binding.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import type { WithBrowserPageLock } from '../types.ts';
import { readRenderedText } from './open-document.in-page.ts';
import { type PolicyReader, readOpenPageDocument } from './open-document.ts';

const ACTION = 'read_page_content';
const LONGEST_TEXT = 256 * 1024;
const CAPTURE_TIMEOUT_MS = 30_000;

const REFUSALS = {
  source_page_required: 'Open the source page and choose it before continuing.',
  source_page_unavailable: 'The source page is no longer available. Open the original item and try again.',
  source_page_changed: 'The source page changed. Choose the item to use and try again.',
  source_page_read_failed: 'The source page could not be read. Keep it open and try again.',
  source_page_too_large:
    'This page is too large to capture completely. Open the specific message or document to use.',
  source_document_no_text:
    'The open document has no readable text. Open a text-based document or attach the file to your question.',
  source_page_empty:
    'The page has no readable content yet. Finish signing in or open the item, then try again.',
};
const NOT_LOADED = 'This page could not be loaded, so nothing on it can be read. Reload it first.';
const PAGE_CHANGED = 'The source page changed while it was being read. Try again on the intended item.';
const DOCUMENT_CHANGED =
  'The source document changed while it was being read. Try again on the intended item.';

export interface PageCapture {
  readonly url: string;
  readonly title?: string;
  readonly content: string;
  readonly truncated?: boolean;
  readonly captureScope?: 'document_text';
  readonly metadata?: JsonRecord;
}

export type CapturePage = (page: Page) => Promise<PageCapture | null>;

export interface SourceDocument {
  readonly kind: 'document';
  readonly title: string;
  readonly content: string;
  readonly format: 'text';
  readonly sourceUrl: string;
  readonly captureScope: 'document_text' | 'rendered_page';
  readonly metadata?: JsonRecord;
  readonly sources: readonly { readonly url: string; readonly title: string }[];
}

export type PageSourceResult = TaskExecution & { readonly output?: SourceDocument };

export interface PageSourceRequest {
  /** The open pages that the source may be among. */
  readonly pages?: readonly Page[];
  /** The page whose lock the caller holds. */
  readonly lockedPage?: Page | null;
  readonly requestedUrl?: string | null;
  readonly sourceContextUrl?: string | null;
  readonly withPageLock?: WithBrowserPageLock;
}

/** The address of a page with its fragment, which in a mail application names the message. */
const contextUrlOf = (address?: string | null) => pageContextUrl(shownPageUrl(address ?? ''));

export function sourceAddress({ requestedUrl, sourceContextUrl, lockedPage }: PageSourceRequest): string {
  return contextUrlOf(requestedUrl || sourceContextUrl || lockedPage?.url());
}

/**
 * Reads the open page as a source. Every refusal is a result that asks the user. Fails only when the request
 * is cancelled or the lock fails.
 */
export async function readOpenPageSource(
  request: PageSourceRequest,
  capturePage: CapturePage,
): Promise<PageSourceResult> {
  const { pages = [], lockedPage, withPageLock = (_page, work) => work() } = request;
  const sourceUrl = sourceAddress(request);
  if (!sourceUrl) return refusal('source_page_required');
  const matches = (page: Page) => !page.isClosed() && contextUrlOf(page.url()) === sourceUrl;
  if (lockedPage && matches(lockedPage)) return read(lockedPage);
  const [page, another] = pages.filter(matches);
  return page && !another ? withPageLock(page, () => read(page)) : refusal('source_page_unavailable');

  async function read(page: Page): Promise<PageSourceResult> {
    if (!matches(page)) return refusal('source_page_changed');
    try {
      const capture = await readBrowserContext(() => capturePage(page), { timeoutMs: CAPTURE_TIMEOUT_MS });
      if (!capture) return refusal('source_page_read_failed');
      const isSame = matches(page) && contextUrlOf(capture.url) === sourceUrl;
      return isSame ? resultOf(capture, sourceUrl) : refusal('source_page_changed', PAGE_CHANGED);
    } catch (error) {
      throwIfRequestCancelled();
      const code = errorCode(error);
      if (code === 'REQUEST_CANCELLED') throw error;
      if (code === 'SOURCE_DOCUMENT_CHANGED') return refusal('source_page_changed', DOCUMENT_CHANGED);
      return documentRefusal(error) ?? refusal('source_page_read_failed');
    }
  }
}

function resultOf(capture: PageCapture, sourceUrl: string): PageSourceResult {
  const { title = '', content, truncated, captureScope = 'rendered_page', metadata } = capture;
  if (truncated) return refusal('source_page_too_large');
  if (!content.trim())
    return refusal(captureScope === 'document_text' ? 'source_document_no_text' : 'source_page_empty');
  const sources = [{ url: sourceUrl, title }];
  return {
    ok: true,
    action: ACTION,
    output: {
      kind: 'document',
      title,
      content,
      format: 'text',
      sourceUrl,
      captureScope,
      ...(metadata && { metadata }),
      sources,
    },
    message: 'Read the source page without changing it.',
  };
}

type PageRefusal = TaskExecution & { readonly ok: false; readonly output?: never };

export function refusal(reason: keyof typeof REFUSALS, message = REFUSALS[reason]): PageRefusal {
  return { ok: false, action: ACTION, reason, needsUserInput: true, message };
}

/** Why nothing can be read on a page that the browser could not load. Null for any other page. */
export const notLoaded = (page: Page): PageRefusal | null =>
  hasFailedToLoad(page) ? refusal('source_page_unavailable', NOT_LOADED) : null;

/** The refusal for a failure of the document reader, in the reader's words. Null for any other failure. */
export function documentRefusal(error: unknown): PageRefusal | null {
  const code = errorCode(error);
  if (!code.startsWith('SOURCE_DOCUMENT_')) return null;
  return {
    ...refusal('source_page_read_failed', errorMessage(error)),
    reason: reasonFrom(code.toLowerCase()),
  };
}

/** The text of the document that the page shows, else of the page itself. */
export async function captureRenderedPage(page: Page, productPolicy: PolicyReader): Promise<PageCapture> {
  const url = page.url();
  const document = await readOpenPageDocument(page, { productPolicy });
  if (!document) return page.evaluate(readRenderedText, LONGEST_TEXT);
  const { filename, mimeType } = document;
  return {
    url,
    title: (await page.title().catch(() => '')) || filename,
    content: 'text' in document ? document.text : '',
    truncated: false,
    captureScope: 'document_text',
    metadata: { filename, mimeType },
  };
}
