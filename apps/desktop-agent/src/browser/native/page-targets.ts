import type { CDPSession, Frame, Page } from 'playwright-core';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import {
  getRequestCancellationSignal,
  raceRequestCancellation,
} from '../../execution/request-cancellation.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { showsAddress } from '../locks/target-binding.ts';
import { type BoundedRead, readBrowserContext } from '../safety/bounded-read.ts';
import { type HostTransport, hostOf } from './attached-pages.ts';

/** What the debugging protocol says of a tab. */
export interface PageTarget {
  readonly targetId: string;
  /** The storage partition, which only the host's endpoint tells. */
  readonly partition?: string;
}

const TASK_PAGE_TIMEOUT_MS = 3000;

const targetIds = new WeakMap<Page, Promise<string | null>>();

/**
 * The id under which the host knows the page, or null. Callers share one read, and only an id is kept. Whoever has a
 * session with the page open saves that of the read, which costs several round trips.
 */
export function nativeBrowserTargetId(
  page: Page,
  {
    refresh = false,
    session,
    timeoutMs,
  }: { readonly refresh?: boolean; readonly session?: CDPSession; readonly timeoutMs?: number } = {},
): Promise<string | null> {
  const known = refresh ? undefined : targetIds.get(page);
  if (known) return known;
  const read: Promise<string | null> = readPageTarget(page, { timeoutMs }, session)
    .catch(() => null)
    .then((target) => {
      if (!target && targetIds.get(page) === read) targetIds.delete(page);
      return target?.targetId ?? null;
    });
  targetIds.set(page, read);
  return read;
}

/**
 * The page of a tab of the host. Null when the tab is gone or no host is there. The host says which page it is:
 * another tab with the same address never stands in.
 */
export async function resolveNativeBrowserPage(
  browserRuntime: BrowserRuntime | null,
  tabId: string,
  options: Omit<BoundedRead<null>, 'fallback'> & { readonly transport?: HostTransport } = {},
): Promise<Page | null> {
  const {
    transport = browserRuntime?.host,
    timeoutMs = 5000,
    signal = getRequestCancellationSignal(),
  } = options;
  const pageId = tabId.trim();
  if (!pageId) return null;
  if (!browserRuntime) throw runtimeNotReady();
  if (browserRuntime.sessionMode !== 'native_cdp' || !transport?.present) return null;

  const contexts = [browserRuntime.context, ...browserRuntime.browser.contexts()];
  const pages = [...new Set(contexts.flatMap((context) => context.pages()))].filter(
    (page) => !page.isClosed(),
  );
  const candidates = await pagesByTarget(pages, { timeoutMs, signal });
  const pageCount = pages.length;
  if (!candidates.size) {
    const browserConnected = browserRuntime.browser.isConnected();
    warn('native_browser_target_unavailable', { phase: 'metadata', pageCount, browserConnected });
  }

  const question = { pageId, targetIds: [...candidates.keys()] };
  const answer = await raceRequestCancellation(signal, () =>
    transport.request('orvan-browser:resolve-page-target', question, timeoutMs).catch(() => null),
  );
  const page = candidates.get(answer?.targetId?.trim() ?? '');
  if (page) return page;
  if (!answer || answer.available) throw targetNotReady(answer?.crashed);
  warn('native_browser_target_unavailable', {
    phase: 'ownership',
    pageCount,
    candidateCount: candidates.size,
  });
  return null;
}

/** How long a site may take to answer whoever asks about its page already. */
const ANSWERS_WITHIN_MS = 30_000;

/**
 * Waits for the page that the person asks about while their tab still holds the one before. Gives the address that the tab
 * must show then: a site may lead on within itself.
 */
export async function awaitExpectedPage(
  page: Page,
  { tabId, url, signal }: { readonly tabId: string; readonly url: string; readonly signal: AbortSignal },
  timeoutMs = ANSWERS_WITHIN_MS,
): Promise<string> {
  if (showsAddress(page, url)) return url;
  let hasCome = false;
  const coming = Promise.withResolvers<void>();
  const onNavigated = (frame: Frame) => {
    if (frame !== page.mainFrame()) return;
    hasCome = true;
    coming.resolve();
  };
  page.on('framenavigated', onNavigated);
  try {
    const until = Date.now() + timeoutMs;
    // Asked again and again, as a page that was there already tells nobody when it has all its parts.
    while (!hasCome && (await isLoading(page, tabId))) {
      if (Date.now() >= until) {
        const message = 'The page in this tab is still loading. Retry your request once it is there.';
        throw codedError('BROWSER_TARGET_NOT_READY', message, { retryable: true });
      }
      await readBrowserContext(() => coming.promise, { timeoutMs: 200, signal });
    }
    const [host, asked] = [page.url(), url].map((address) => URL.parse(address)?.hostname ?? '');
    return hasCome && isSameSite(host!, asked!) ? page.url() : url;
  } finally {
    page.off('framenavigated', onNavigated);
  }
}

async function isLoading(page: Page, tabId: string): Promise<boolean> {
  const question = { pageId: tabId, targetIds: [] };
  const asking = hostOf(page)?.request('orvan-browser:resolve-page-target', question, TASK_PAGE_TIMEOUT_MS);
  return (await asking?.catch(() => null))?.loading === true;
}

/** Of these pages the one that was opened for the task. The host remembers it when a runtime ends. */
export async function findPageOfTask(pages: readonly Page[], taskId: string): Promise<Page | null> {
  const host = pages[0] && hostOf(pages[0]);
  if (!host?.present) return null;
  const answer = await host
    .request('orvan-browser:task-page', { taskId }, TASK_PAGE_TIMEOUT_MS)
    .catch(() => null);
  if (!answer?.targetId) return null;
  const targets = await Promise.all(pages.map((page) => nativeBrowserTargetId(page)));
  return pages[targets.indexOf(answer.targetId)] ?? null;
}

export function targetNotReady(hasCrashed = false): Error {
  const message = hasCrashed
    ? 'The page in this tab stopped working. Reload it, then retry.'
    : 'The browser tab is still open, but could not be connected for this request. Wait for it to finish loading and retry.';
  return codedError('BROWSER_TARGET_NOT_READY', message, { retryable: true });
}

/**
 * The error when the browser was late, or could not start, as after the program was uninstalled while it
 * runs.
 */
function runtimeNotReady(): Error {
  const message = `${BRAND_NAME} could not reach your tabs. Try again. If that does not help, restart ${BRAND_NAME}.`;
  return codedError('BROWSER_TARGET_NOT_READY', message, { retryable: true });
}

async function pagesByTarget(pages: readonly Page[], bounds: BoundedRead<null>): Promise<Map<string, Page>> {
  const found = await Promise.all(
    pages.map(async (page) => {
      const target = await readPageTarget(page, bounds).catch((error) => {
        if (bounds.signal?.aborted) throw error;
      });
      return target ? [[target.targetId, page] as const] : [];
    }),
  );
  return new Map(found.flat());
}

/** Null for what is no top-level page, and when the page does not answer in time. */
export async function readPageTarget(
  page: Page,
  bounds: BoundedRead<null> = {},
  open?: CDPSession,
): Promise<PageTarget | null> {
  const unavailable = (category: string) => {
    warn('native_browser_metadata_unavailable', { category, pageClosed: page.isClosed() });
    return null;
  };
  let opening: Promise<CDPSession> | undefined;
  let ended = false;

  function openSession(): Promise<CDPSession> {
    opening = page.context().newCDPSession(page);
    return opening;
  }

  async function read() {
    const session = open ?? (await openSession());
    return ended ? null : (await session.send('Target.getTargetInfo')).targetInfo;
  }

  try {
    const target = await readBrowserContext(read, bounds);
    if (!target) return unavailable('timeout');
    if (target.type !== 'page') return unavailable('non_page');
    return target.targetId.trim() ? { ...target, targetId: target.targetId.trim() } : null;
  } catch (error) {
    if (errorMessage(error).includes('has been closed')) unavailable('closed');
    else if (errorCode(error) === 'REQUEST_CANCELLED' || bounds.signal?.aborted) unavailable('cancelled');
    else unavailable('protocol_error');
    throw error;
  } finally {
    ended = true;
    opening?.then((session) => session.detach()).catch(() => {});
  }
}

/** Technical categories only: never an address, a title or an error's text. */
function warn(event: string, facts: object): void {
  runtimeLog.event({ event, ...facts }, 'warn');
}
