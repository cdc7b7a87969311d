// Reads the file that an open page shows: a PDF, a picture, a text. It is fetched through the page itself, and the
// page is looked at again after every wait, so that the result is never that of another document.
import type { Page } from 'playwright-core';

import { labelPdfPages } from '#shared/browser/pdf-excerpt.ts';
import { codedError } from '#shared/coded-error.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import { localPageUrl } from '#shared/web/page-context-url.ts';
import {
  CHAT_ATTACHMENT_MAX_BYTES,
  isPdf,
  prepareChatAttachments,
  requireChatAttachmentPolicy,
  supportedChatAttachmentTypes,
} from '../../documents/contract.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { extractPdfAnswerContext } from '../pdf/answer-context.ts';
import { visiblePdfViewerPage } from '../pdf/viewer-page.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import {
  type DocumentSelection,
  type DocumentSource,
  discoverOpenPageDocument,
  downloadDocument,
} from './open-document.in-page.ts';

export type PolicyReader = Pick<ProductPolicy, 'getDesktopProductPolicy'>;
type VisiblePage = (page: Page) => Promise<number | null>;

/**
 * The largest PDF of which an excerpt is made. That is more than an attachment may have: only an excerpt
 * leaves the runtime.
 */
const LARGEST_EXCERPTED_PDF = 12 * 1024 * 1024;

const MESSAGES = {
  AMBIGUOUS: 'The document preview is ambiguous. Open the specific document and try again.',
  UNAVAILABLE:
    'The open document could not be read. Keep its preview open and try again, open the document directly, or attach a supported file to your question.',
  UNSUPPORTED:
    'This document format is not supported. Open or attach a PDF, DOCX, TXT, CSV, PNG or JPEG version.',
  CHANGED: 'The open document changed while it was being read. Try again on the intended document.',
  TOO_LARGE: 'The selected PDF pages contain more text than the current limit.',
};
const DISCOVERY_FAILURES = {
  ambiguous: 'AMBIGUOUS',
  blocked: 'UNAVAILABLE',
  unsupported: 'UNSUPPORTED',
} as const;

const failure = (kind: keyof typeof MESSAGES) => codedError(`SOURCE_DOCUMENT_${kind}`, MESSAGES[kind]);

function unavailable(): never {
  throwIfRequestCancelled();
  throw failure('UNAVAILABLE');
}

export function isOpenPageDocumentCandidate(url: string): boolean {
  return localPageUrl(url) !== '' || /^(?:https?|blob|data):$/.test(URL.parse(url)?.protocol ?? '');
}

/** Which document the page shows, without fetching it. Null when it shows none. */
export async function inspectOpenPageDocument(
  page: Page | null,
  options: { readonly includeVisiblePage?: boolean; readonly visiblePage?: VisiblePage } = {},
): Promise<DocumentSelection | null> {
  const { includeVisiblePage = false, visiblePage = visiblePdfViewerPage } = options;
  throwIfRequestCancelled();
  if (!page || page.isClosed() || !isOpenPageDocumentCandidate(page.url())) return null;
  const discover = () => page.evaluate(discoverOpenPageDocument, supportedChatAttachmentTypes);
  const found = await readBrowserContext(discover, { timeoutMs: 2000 });
  if (!found || 'error' in found) return found;
  if (!(found.url && found.mimeType && found.filename && found.sourceUrl)) return null;
  const pageNumber = includeVisiblePage && found.mimeType === 'application/pdf' && (await visiblePage(page));
  return pageNumber ? { ...found, pageNumber } : found;
}

/**
 * Whether both are the same place of a document. A viewer that is still loading may find its page late, but a page once
 * chosen must not change.
 */
export function sameDocumentSelection(
  expected: DocumentSelection | null,
  actual: DocumentSelection | null,
): boolean {
  const hasPage = expected !== null && 'pageNumber' in expected;
  const describe = (selection: DocumentSelection | null) =>
    JSON.stringify(selection, (name, value) => (name === 'pageNumber' && !hasPage ? undefined : value));
  return describe(expected) === describe(actual);
}

export interface OpenDocumentRead {
  readonly productPolicy: PolicyReader;
  /** A document that was chosen earlier, and must still be the one. */
  readonly expectedSource?: DocumentSelection;
  /** With `visible_page`, a PDF gives the pages near the one on screen and those that match the query. */
  readonly scope?: 'full_document' | 'visible_page';
  readonly query?: string;
  readonly visiblePage?: VisiblePage;
  readonly prepareAttachments?: typeof prepareChatAttachments;
}

/**
 * Reads the document that a page shows. Null when it shows none. Fails with a code `SOURCE_DOCUMENT_…`, or as the
 * preparation does.
 */
export async function readOpenPageDocument(
  page: Page,
  read: OpenDocumentRead,
): Promise<PreparedChatAttachment | null> {
  const {
    productPolicy,
    expectedSource,
    scope,
    visiblePage,
    prepareAttachments = prepareChatAttachments,
  } = read;
  const inspect = () =>
    inspectOpenPageDocument(page, { includeVisiblePage: scope === 'visible_page', visiblePage });
  const source = await inspect();
  if (expectedSource && !sameDocumentSelection(expectedSource, source)) throw failure('CHANGED');
  if (!source) return null;
  if ('error' in source) throw failure(DISCOVERY_FAILURES[source.error]);
  const { totalBytes, textChars } = requireChatAttachmentPolicy(productPolicy);
  const { filename, mimeType, sourceUrl, pageNumber } = source;

  async function requireCurrent(): Promise<void> {
    throwIfRequestCancelled();
    if (page.url() !== sourceUrl || !sameDocumentSelection(source, await inspect())) throw failure('CHANGED');
  }

  await requireCurrent();
  const limit = pageNumber ? LARGEST_EXCERPTED_PDF : Math.min(CHAT_ATTACHMENT_MAX_BYTES, totalBytes);
  const download = () => page.evaluate(downloadDocument, { source, limit }).catch(() => null);
  const dataUrl = (await readBrowserContext(download, { timeoutMs: 22_000 })) ?? unavailable();
  await requireCurrent();
  const bytes = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
  // The page has run the download, and may have bent it.
  if (bytes.length > limit) unavailable();

  const [document = null] = pageNumber
    ? [await excerptOf(bytes, { ...source, pageNumber }, read.query, textChars)]
    : await prepareAttachments([{ filename, mimeType, size: bytes.length, dataUrl }], productPolicy);
  await requireCurrent();
  return document;
}

async function excerptOf(
  pdf: Buffer,
  { filename, mimeType, pageNumber }: Required<DocumentSource>,
  query: string | undefined,
  textChars: number,
): Promise<PreparedChatAttachment> {
  if (!isPdf(pdf)) unavailable();
  const question = { pageNumber, query, maxChars: Math.min(textChars - 250, 16_000) };
  const { pages, totalPages, searchedDocument } = await extractPdfAnswerContext(pdf, question).catch(
    unavailable,
  );
  const excerpt = labelPdfPages(
    pages.filter(({ text }) => text),
    totalPages,
  );
  if (!excerpt) {
    const message = `Pages near ${pageNumber} have no readable text. Try a text-based PDF or attach an excerpt.`;
    throw codedError('SOURCE_DOCUMENT_NO_TEXT', message);
  }
  if (excerpt.length > textChars) throw failure('TOO_LARGE');
  const elsewhere = searchedDocument ? ', plus locally matched pages elsewhere' : '';
  return {
    filename: `${filename} (near page ${pageNumber} of ${totalPages})`,
    mimeType,
    text: `This is an excerpt from the PDF near visible page ${pageNumber}${elsewhere}. Cite page numbers from the excerpt; do not claim to have read pages not shown.\n\n${excerpt}`,
  };
}
