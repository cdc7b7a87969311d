// The ways into reading pages: as a source, for a question, at an address, and for a review of their design.
import type { Page } from 'playwright-core';

import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import { compactAskPageEvidence } from '#shared/policy/context/compact-page.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import { shownPageUrl } from '#shared/web/page-context-url.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import { requireFeatureContext } from '../../hosted/ai/context-budgets.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import type { ActionRequest } from '../../turns/executors/action-executor.ts';
import { addressOf } from '../../turns/executors/open-url.ts';
import { explainMissingAnswer } from '../../turns/results/ai-failure.ts';
import type { BrowserOperationCoordinator } from '../locks/coordinator.ts';
import { withoutFragment } from '../locks/target-binding.ts';
import { appendDevToolsEvidence, collectAskDevToolsContext } from '../native/devtools-context.ts';
import { selectActiveRuntimePage } from '../native/launcher.ts';
import { whileRendering } from '../native/render-lease.ts';
import { captureBrowserViewport } from '../native/viewport-capture.ts';
import { visiblePdfViewerPage } from '../pdf/viewer-page.ts';
import { pictureForModel } from '../pictures/picture-for-model.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { notOpened, openAddress } from '../steps/task-pages.ts';
import { watchOpenDocuments } from '../task/own-words.ts';
import type { AskedPage, BrowserWork, PageContent, PageReading } from '../types.ts';
import { collectAskPageContent } from './ask-page.ts';
import { inspectOpenPageDocument, type PolicyReader, readOpenPageDocument } from './open-document.ts';
import {
  type CapturePage,
  captureRenderedPage,
  documentRefusal,
  notLoaded,
  type PageSourceRequest,
  readOpenPageSource,
  refusal,
  sourceAddress,
} from './page-source.ts';
import { formatUxCritiqueMarkdown } from './ux-critique.ts';

export interface PageReadingTools {
  readonly ai: Pick<HostedAI, 'critiqueUxWithAI'>;
  readonly browser: Pick<BrowserRuntimes, 'getRuntime' | 'currentRuntime' | 'createPage'>;
  readonly operations: BrowserOperationCoordinator;
  readonly productPolicy: PolicyReader;
  /** What reads the page of an app that is more than its text, such as a mailbox or a sheet. */
  readonly captureFor: (url: string) => CapturePage | undefined;
  /** What reads the page of an app that draws its content, so that the page's text holds none of it. */
  readonly drawnCaptureFor: (url: string) => CapturePage | undefined;
}

export function createPageReading(tools: PageReadingTools) {
  const { ai, browser, operations, productPolicy, captureFor, drawnCaptureFor } = tools;

  function readBrowserPageSource(request: PageSourceRequest) {
    const capture = captureFor(sourceAddress(request));
    return readOpenPageSource(request, capture ?? ((page) => captureRenderedPage(page, productPolicy)));
  }

  const withPageLock = <Result>(page: Page, work: () => Promise<Result>) =>
    operations.run(page, work, { signal: getRequestCancellationSignal() });

  const readPageForQuestion: PageReading['readPageForQuestion'] = (page, url, question) =>
    readShownPage(page, url, async () => (await askedDocument(page, question)) ?? askedWebPage(page));

  const readPageText: PageReading['readPageText'] = (page, url) =>
    readShownPage(page, url, () => collectContent(page));

  async function readShownPage(
    page: Page,
    url: string,
    read: () => Promise<EvidenceCache>,
  ): Promise<AskedPage> {
    const isShown = () =>
      !page.isClosed() && withoutFragment(shownPageUrl(page.url())) === withoutFragment(url);
    // Only whoever answers knows whether the question needs the page.
    const unread = notLoaded(page);
    if (unread)
      return { ok: true, evidence: { url, title: '', visibleText: unread.message }, isUnread: true };
    if (!isShown()) return refusal('source_page_unavailable');
    try {
      const content = await read();
      if (!isShown()) return refusal('source_page_changed');
      if (!content.visibleText && !content.imageDataUrl) return refusal('source_page_empty');
      const title = (await readBrowserContext(() => page.title())) ?? '';
      const capturedAt = new Date().toISOString();
      return { ok: true, evidence: { action: 'read_page_content', url, title, ...content, capturedAt } };
    } catch (error) {
      throwIfRequestCancelled();
      if (errorCode(error) === 'PRODUCT_POLICY_UNAVAILABLE') throw error;
      return documentRefusal(error) ?? refusal('source_page_read_failed');
    }
  }

  async function askedDocument(page: Page, query: string): Promise<EvidenceCache | null> {
    const expectedSource = await inspectOpenPageDocument(page);
    // A page with something embedded that is not ours to read still has its own text.
    if (!expectedSource || 'error' in expectedSource) return null;
    // The question is about what was on screen when it was asked, wherever the user scrolls meanwhile.
    const seen = (await visiblePdfViewerPage(page)) ?? 1;
    const read = { productPolicy, expectedSource, query, visiblePage: async () => seen };
    const document = await readOpenPageDocument(page, { ...read, scope: 'visible_page' });
    if (!document) return null;
    const around = expectedSource.url === page.url() ? null : await askedWebPage(page);
    const texts = ['text' in document && document.text, around?.visibleText];
    return {
      title: document.filename,
      visibleText: texts.filter(Boolean).join('\n\n[The page around the document]\n'),
      ...('imageDataUrl' in document && { imageDataUrl: document.imageDataUrl }),
    };
  }

  async function collectContent(page: Page): Promise<EvidenceCache> {
    const drawn = await drawnCaptureFor(page.url())?.(page);
    if (!drawn?.content) return collectAskPageContent(page, productPolicy);
    const limits = requireFeatureContext(productPolicy, 'askPage');
    return compactAskPageEvidence({ visibleText: drawn.content }, limits);
  }

  async function askedWebPage(page: Page): Promise<EvidenceCache> {
    const [content, devTools] = await Promise.all([
      collectContent(page),
      browser.currentRuntime().then((browserRuntime) => collectAskDevToolsContext(browserRuntime, page)),
    ]);
    return appendDevToolsEvidence(content, devTools);
  }

  /** Works on the one of these tabs that shows the address, or on a page that is opened for it and closed again. */
  async function onPageAt<Result>(
    browserRuntime: BrowserRuntime,
    url: URL,
    work: (page: Page) => Promise<Result>,
    tabs: readonly Page[] = browserRuntime.context.pages(),
  ) {
    const open = selectActiveRuntimePage(tabs, url.href);
    if (open) return withPageLock(open, () => whileRendering(open, work));
    const page = await browser.createPage(browserRuntime, { owner: 'task' });
    try {
      return await whileRendering(page, () => openAddress(browserRuntime, page, url).then(() => work(page)));
    } finally {
      await page.close().catch(() => {});
    }
  }

  /** The caller holds the lock of the page that it gives. */
  async function capturePageContentAtUrl(
    browserRuntime: BrowserRuntime,
    { url: address, browserPage, shownPage }: Parameters<BrowserWork['capturePageContentAtUrl']>[1],
  ): Promise<PageContent> {
    const url = addressOf(address);
    if (!url) return refusal('source_page_required');
    async function capture(page: Page): Promise<PageContent> {
      const { output, ...result } = await readBrowserPageSource({ lockedPage: page });
      if (!output) return result;
      const text = output.captureScope === 'document_text' ? 'documentText' : 'visibleText';
      return { ok: true, url: output.sourceUrl, title: output.title, [text]: output.content };
    }
    try {
      // A tab that was left open may show the news of last week.
      if (!browserPage) return await onPageAt(browserRuntime, url, capture, shownPage ? [shownPage] : []);
      return await whileRendering(browserPage, async (page) => {
        if (!selectActiveRuntimePage([page], url.href)) await openAddress(browserRuntime, page, url);
        return capture(page);
      });
    } catch (error) {
      return notOpened('read_page_content', error);
    }
  }

  /** The action `read_page_content`. */
  async function readPageContent({
    parameters,
    browserRuntime,
    turn,
  }: ActionRequest): Promise<TaskExecution> {
    const { activeBrowserPage, activeBrowserUrl, withBrowserPageLock = withPageLock } = turn;
    const requestedUrl = addressOf(parameters.url_or_query)?.href;
    const request = {
      requestedUrl,
      sourceContextUrl: activeBrowserUrl,
      pages: browserRuntime?.context.pages(),
    };
    const address = sourceAddress(request);
    const isOfTurn = address === sourceAddress({ sourceContextUrl: activeBrowserUrl });
    const unread = isOfTurn && activeBrowserPage && notLoaded(activeBrowserPage);
    if (unread) return unread;
    const isActive = activeBrowserPage && address === shownPageUrl(activeBrowserPage.url());
    const pages = isActive ? [activeBrowserPage] : request.pages;
    return readBrowserPageSource({ ...request, pages, withPageLock: withBrowserPageLock });
  }

  /** The action `critique_url_ux`. */
  async function critiqueUrlUx({
    action,
    parameters,
    browserRuntime,
    turn,
  }: ActionRequest): Promise<TaskExecution> {
    const url = addressOf(parameters.url || parameters.url_or_query || turn.activeBrowserUrl);
    if (!url) return { ok: false, action, needsUserInput: true, message: 'Which page should I review?' };
    try {
      const seen = await onPageAt(
        browserRuntime ?? (await (turn.resolveRuntime ?? browser.getRuntime)()),
        url,
        look,
      );
      const { reviewGoal, targetAudience } = parameters;
      const reply = await ai.critiqueUxWithAI({ ...seen, reviewGoal, targetAudience });
      if (reply.ok !== true || !isRecord(reply.data)) {
        const message = textOf(reply.error) || 'The page could not be reviewed. Try again in a moment.';
        return { ok: false, action, reason: 'answer_unavailable', retryable: true, message };
      }
      const message = formatUxCritiqueMarkdown(membersOf(reply.data), productPolicy);
      const source = { url: seen.page.url, title: seen.page.title };
      return { ok: true, action, ...source, message, verified: true, output: reply.data, sources: [source] };
    } catch (error) {
      const failure = explainMissingAnswer(error);
      return failure ? { ...failure, action } : notOpened(action, error);
    }
  }

  async function look(page: Page) {
    const content = await collectAskPageContent(page, productPolicy);
    const signal = getRequestCancellationSignal();
    const picture = await pictureForModel(page, 'jpeg', () =>
      captureBrowserViewport(page, signal, { format: 'jpeg' }),
    );
    return {
      page: { url: page.url(), title: await page.title(), ...content },
      screenshotBase64: picture.toString('base64'),
    };
  }

  const reading: PageReading = {
    readBrowserPageSource,
    readPageForQuestion,
    readPageText,
    watchOpenDocuments,
  };
  return Object.freeze({ reading, capturePageContentAtUrl, readPageContent, critiqueUrlUx });
}
