// Reads a Google Doc in the built-in browser as the source of a task, and never changes it.
import type { Page } from 'playwright-core';

import { textOf } from '#shared/checks.ts';
import { googleDocsExportUrl, googleDocumentId } from '#shared/integrations/google-docs-url.ts';
import type { ContentImageAsset } from '#shared/publishing/contract.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { isWithinDomain, parseSecureUrl, parseWebUrl } from '#shared/web/web-url.ts';
import type { WithBrowserPageLock } from '../../browser/contract.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { contentMediaReference, LARGEST_CONTENT_IMAGE, saveContentImage } from '../../publishing/contract.ts';
import { GOOGLE } from '../google/addresses.ts';
import { imagePlaceholder, normalizeGoogleDocExport, type RichExport } from './doc-html.ts';
import { loadInSession, readGoogleDocText } from './page-exports.ts';

export interface DocumentRequest {
  readonly pages?: readonly Page[];
  /** The page whose lock the caller holds. */
  readonly lockedPage?: Page | null;
  readonly requestedUrl?: unknown;
  readonly sourceContextUrl?: unknown;
  readonly openPage?: () => Promise<Page>;
  readonly withPageLock?: WithBrowserPageLock;
}

const ACTION = 'read_google_doc';
const MOST_IMAGES = 30;

const REFUSALS = {
  google_doc_required: 'Open the source Google Doc before reading it.',
  document_open_unavailable:
    'I could not reopen the source document in a background tab. No document was changed.',
  source_document_ambiguous: 'Choose which open Google Doc to use as the source.',
  document_media_unavailable:
    'I could not prepare every document image. No incomplete article was sent to WordPress, and the source document has not been changed.',
  document_read_unavailable:
    'I could not extract the document text from this signed-in tab. The document has not been changed.',
};

export function documentRefusal(reason: keyof typeof REFUSALS): TaskExecution {
  return { ok: false, action: ACTION, reason, message: REFUSALS[reason] };
}

/** Works on the document that a request means, under its page's lock. Only a page opened for it is ever navigated. */
export async function withGoogleDoc(
  request: DocumentRequest,
  work: (page: Page) => Promise<TaskExecution>,
): Promise<TaskExecution> {
  const { pages = [], lockedPage, openPage, withPageLock = (_page, run) => run() } = request;
  const name = documentName(request.requestedUrl);
  const named = name ? await openDocumentNamed(name, lockedPage ? [lockedPage, ...pages] : pages) : null;
  if (named && typeof named !== 'string') return named;
  const target = named ?? [request.requestedUrl, request.sourceContextUrl].find(googleDocumentId);
  const idOf = (page: Page) => (page.isClosed() ? null : googleDocumentId(page.url()));
  const isMeant = (page: Page) => idOf(page) !== null && (!target || idOf(page) === googleDocumentId(target));
  if (lockedPage && isMeant(lockedPage)) return work(lockedPage);

  const open = pages.filter(isMeant);
  if (new Set(open.map(idOf)).size > 1)
    return { ...documentRefusal('source_document_ambiguous'), needsUserInput: true };
  let page = open.find((one) => one.url() === target) ?? open[0];
  if (!page && target && openPage) {
    try {
      page = await openPage();
      await page.goto(String(target), { waitUntil: 'domcontentloaded', timeout: 30_000 });
    } catch {
      await page?.close().catch(() => {});
      throwIfRequestCancelled();
      return documentRefusal('document_open_unavailable');
    }
  }
  const chosen = page;
  const missing = documentRefusal('google_doc_required');
  return chosen ? withPageLock(chosen, async () => (isMeant(chosen) ? work(chosen) : missing)) : missing;
}

/** What a request calls the document, where it gives no address. Empty when it means the one that is open. */
function documentName(requested: unknown): string {
  const name = textOf(requested).replace(/\bgoogle docs?\b/gi, '');
  return parseWebUrl(requested) || !plainTitle(name) ? '' : name.replace(/^[\s“”"']+|[\s“”"']+$/g, '');
}

/** A title without case, quotes and the like, which people don't repeat. */
const plainTitle = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

/** The address of the open document with that name, or why there is none: another one is never taken for it. */
async function openDocumentNamed(name: string, pages: readonly Page[]): Promise<string | TaskExecution> {
  const documents = new Map<string, { readonly url: string; readonly title: string }>();
  for (const page of pages) {
    const id = page.isClosed() ? null : googleDocumentId(page.url());
    if (id) documents.set(id, { url: page.url(), title: await titleOf(page) });
  }
  const open = [...documents.values()];
  const sought = plainTitle(name);
  const exact = open.filter(({ title }) => plainTitle(title) === sought);
  const alike = open.filter(({ title }) => ` ${plainTitle(title)} `.includes(` ${sought} `));
  const [found, another] = exact.length > 0 ? exact : alike;
  if (another) return { ...documentRefusal('source_document_ambiguous'), needsUserInput: true };
  if (found) return found.url;
  const others = open.map(({ title }) => `“${title || 'Google Doc'}”`).join(', ');
  const instead = others && ` Open now: ${others}.`;
  const message = `I can’t see a Google Doc named “${name}” in your tabs.${instead} Open the one you mean, then try again. No document was read or changed.`;
  return { ...documentRefusal('google_doc_required'), message };
}

/** The document's name in the title of its tab. That ends with the name of the application, whatever the language. */
async function titleOf(page: Page): Promise<string> {
  const title = await page.title().catch(() => '');
  return title.replace(/\s+[-–]\s+[^-–]*google[^-–]*$/i, '').trim();
}

/** Waits for a document's editor. A restored tab tells its address while that is still loading. */
export async function waitForEditor(page: Page): Promise<void> {
  await page
    .locator('.kix-appview-editor')
    .first()
    .waitFor({ state: 'attached', timeout: 10_000 })
    .catch(() => {});
}

export async function readRichExport(page: Page): Promise<RichExport> {
  const url = googleDocsExportUrl(page.url(), 'html');
  // Google writes the pictures into the export itself.
  const exported = url && (await loadInSession(page, url, { maxBytes: 4 * LARGEST_CONTENT_IMAGE }));
  return normalizeGoogleDocExport(String(exported ?? ''));
}

export async function readGoogleDocContent(page: Page, rootDir: string): Promise<TaskExecution> {
  await waitForEditor(page);
  const isEmpty = ({ text, images }: RichExport) => !text && images.length === 0;
  let rich = await readRichExport(page);
  if (isEmpty(rich)) {
    await page.waitForLoadState('load', { timeout: 10_000 }).catch(() => {});
    rich = await readRichExport(page);
  }
  const url = page.url();
  const title = rich.title || (await page.title().catch(() => '')) || 'Google Doc';
  const read = (
    output: object,
    visibleText: string,
    extractedData: object,
    message: string,
  ): TaskExecution => ({
    ok: true,
    action: ACTION,
    url,
    title,
    output,
    message,
    evidence: { verified: true },
    evidenceCache: { url, title, visibleText, extractedData },
  });
  const document = { kind: 'document', title, sourceUrl: url };

  if (isEmpty(rich)) {
    const content = await readGoogleDocText(page, { allowClipboard: false });
    if (!content) return documentRefusal('document_read_unavailable');
    const message =
      'Read the source document as plain text without changing it. Rich formatting was unavailable.';
    return read(
      { ...document, content, format: 'text', formattingAvailable: false },
      content,
      { title, content },
      message,
    );
  }
  const withImages = await readGoogleDocImages(page, rich, rootDir).catch(() => null);
  throwIfRequestCancelled();
  if (!withImages) return documentRefusal('document_media_unavailable');
  const output = { ...document, ...withImages, format: 'html', text: rich.text };
  const message =
    'Read the source document with its headings, tables, lists, and inline formatting without changing it.';
  return read(output, rich.text, output, message);
}

/** Reads a document's pictures. Fails as a whole: a document is never passed on with some of its pictures. */
async function readGoogleDocImages(page: Page, { body, images }: RichExport, rootDir: string) {
  if (images.length > MOST_IMAGES) throw new Error(`A document may place at most ${MOST_IMAGES} images.`);
  const stored = new Map<string, ContentImageAsset>();
  let content = body;
  for (const [index, { url, alt }] of images.entries()) {
    const image = stored.get(url) ?? (await saveContentImage(rootDir, await imageBytes(page, url), { alt }));
    stored.set(url, image);
    content = content.replace(
      `<img src="${imagePlaceholder(index)}"`,
      `<img src="${contentMediaReference(image.id)}"`,
    );
  }
  return { content, media: [...new Map([...stored.values()].map((image) => [image.id, image])).values()] };
}

async function imageBytes(page: Page, source: string): Promise<Buffer> {
  const [head] = /^data:image\/(?:png|jpeg|webp|gif);base64,/.exec(source) ?? [];
  if (head) return Buffer.from(source.slice(head.length), 'base64');
  const url = parseSecureUrl(URL.parse(source, googleDocsExportUrl(page.url(), 'html') ?? '')?.href);
  const isGoogles = (host: string) =>
    host === GOOGLE.docsHost || GOOGLE.imageDomains.some((domain) => isWithinDomain(host, domain));
  if (!url || !isGoogles(url.host)) throw new Error('The document contains an unsupported image address.');
  const bytes = await loadInSession(page, url.href, { maxBytes: LARGEST_CONTENT_IMAGE });
  if (!bytes?.length) throw new Error('A source image could not be read from the signed-in document.');
  return bytes;
}
