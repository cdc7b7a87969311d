// Which page a task works on, and how it gets to its address.

import type { Page } from 'playwright-core';
import { textOf } from '#shared/checks.ts';
import { codedError, errorCode } from '#shared/coded-error.ts';
import { isSignInAddress } from '#shared/tasks/task-recovery.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { isSameSite, registrableSite } from '#shared/web/registrable-site.ts';
import { parseWebUrl, plainHostname, webHost } from '#shared/web/web-url.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import type { BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import type { AgentTurnOptions } from '../../turns/core/types.ts';
import { isPlainlySignInUrl } from '../evidence/sign-in-addresses.ts';
import { collectAuthenticationFormSignals, isSignIn } from '../evidence/sign-in-forms.ts';
import {
  type BrowserExecutionProgress,
  browserPreparationProgress,
  sendBrowserExecution,
} from '../execution/progress.ts';
import { currentBrowserExecutionOwner } from '../execution-owner.ts';
import { isFilledIn } from '../native/filled-in.ts';
import { selectActiveRuntimePage } from '../native/launcher.ts';
import { findPageOfTask } from '../native/page-targets.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { hasWrittenSince } from '../task/own-words.ts';

export interface TaskPages {
  /** `isThere` is false when the page has yet to go to the address. */
  choose(
    browserRuntime: BrowserRuntime,
    url: URL,
    wish?: PageWish,
  ): Promise<{ page: Page; isThere: boolean }>;
  /** Notes where a conversation left its page, so that its next task finds it. One that never opened is closed. */
  leave(page: Page): void;
}

export interface PageWish
  extends Partial<
    Pick<
      AgentTurnOptions,
      'activePageContext' | 'activeBrowserPage' | 'continuation' | 'message' | 'pendingTask'
    >
  > {
  /** The task has waited for the user, with its page half done. */
  readonly goesOn?: boolean;
  /** Whether a page of the conversation may be led elsewhere. */
  readonly mayTake?: (page: Page) => boolean;
  /** Whether the same words, said again, have already brought a page to where it stands. */
  readonly isBegun?: (page: Page) => boolean;
  /** A part of it was sent from there, which loading the page anew could begin again. */
  readonly isPartlySent?: boolean;
}

const OPEN_TIMEOUT_MS = 30_000;
/**
 * How long a page may take to load. Scripts may still be drawing it, but an advertisement must not hold the
 * task up.
 */
const LOAD_PATIENCE_MS = 3000;
const NAVIGATION_FAILED = 'browser_navigation_failed';

export function createTaskPages({ createPage }: Pick<BrowserRuntimes, 'createPage'>): TaskPages {
  /** The pages that tasks have opened for themselves. */
  const owned = new WeakMap<Page, { readonly taskId: string; readonly leftAt: string }>();
  /** The person's tabs that still have the document in which a task has worked. */
  const lent = new WeakMap<Page, { readonly taskId: string; readonly until: number }>();
  const currentTaskId = () => currentBrowserExecutionOwner()?.taskId ?? '';

  /** The page that the task has opened for itself. One that the user has taken elsewhere since is theirs. */
  async function ownPage(
    taskId: string,
    pages: readonly Page[],
    url: URL,
    hasSignedIn: boolean,
  ): Promise<Page | undefined> {
    if (!taskId) return undefined;
    const noted = pages.findLast((page) => {
      const note = owned.get(page);
      return note?.taskId === taskId && note.leftAt && (hasSignedIn || note.leftAt === page.url());
    });
    if (noted) return noted;
    // The notes end with the browser runtime. A page that it leaves behind is on screen, so the task goes on there.
    const unnoted = pages.filter((page) => !owned.has(page) && isAtSite(page, url));
    const left = await findPageOfTask(unnoted, taskId);
    return left && !(await isFilledIn(left)) ? left : undefined;
  }

  /**
   * An open page that a task may use, though it hasn't opened it. What stands there is the person's, unless this
   * conversation has filled it in.
   */
  async function freePage(
    taskId: string,
    pages: readonly Page[],
    goesOn: (page: Page) => boolean,
  ): Promise<Page | undefined> {
    async function isFree(page: Page): Promise<boolean> {
      const loan = lent.get(page);
      const isOurs = loan?.taskId === taskId && (goesOn(page) || !(await hasWrittenSince(page, loan.until)));
      return isOurs || !(await isFilledIn(page));
    }
    const open = pages.filter((page) => !owned.has(page));
    const areFree = await Promise.all(open.map(isFree));
    return open.findLast((_, at) => areFree[at]);
  }

  return Object.freeze({
    async choose(browserRuntime, url, wish = {}) {
      const { activePageContext, activeBrowserPage, continuation, isPartlySent } = wish;
      const pages = browserRuntime.context.pages();
      const hasSignedIn = continuation === 'login_complete';
      // A page that asked for a sign-in shows it until it is loaded again.
      const isThere = !hasSignedIn || isPartlySent === true;
      const shows = (page: Page) => selectActiveRuntimePage([page], url.href) !== null;
      const isNamed = isNamedAnew(url, wish, pages);
      // "Never mind, look at that page instead": the page at which the task waits is no longer wanted.
      const waitsAt = textOf(wish.pendingTask?.url_or_query);
      const isLeft = isNamed && !hasSignedIn && waitsAt !== '' && !isSamePlace(waitsAt, url.href);
      const goesOn = (page: Page) =>
        isAtSite(page, url) && ((wish.goesOn && !isLeft) || wish.isBegun?.(page) === true);
      const mayStay = (page: Page) => goesOn(page) || (isAtSite(page, url) && (!isNamed || shows(page)));
      if (activePageContext && activeBrowserPage && mayStay(activeBrowserPage))
        return { page: activeBrowserPage, isThere: true };

      const taskId = currentTaskId();
      const own = await ownPage(taskId, pages, url, hasSignedIn);
      if (own && hasSignedIn && hasLeftSignIn(own, owned.get(own)?.leftAt, url))
        return { page: own, isThere: true };
      if (own && (goesOn(own) || shows(own))) return { page: own, isThere };
      const free = await freePage(taskId, pages.filter(shows), goesOn);
      if (free) return { page: free, isThere };

      const isFreeToGo = own && wish.mayTake?.(own) !== false;
      const page = isFreeToGo ? own : await createPage(browserRuntime, { owner: 'task' });
      owned.set(page, { taskId, leftAt: '' });
      return { page, isThere: false };
    },

    leave(page) {
      if (!owned.has(page)) {
        if (!lent.has(page)) page.once('domcontentloaded', () => lent.delete(page));
        lent.set(page, { taskId: currentTaskId(), until: Date.now() });
      } else if (owned.get(page)?.leftAt || parseWebUrl(page.url())) {
        owned.set(page, { taskId: currentTaskId(), leftAt: page.url() });
      } else page.close().catch(() => {});
    },
  } satisfies TaskPages);
}

const isAtSite = (page: Page, { origin }: URL) => URL.parse(page.url())?.origin === origin;

/**
 * Whether the task's address is one that the person means now. The planner may have it from earlier, when the page has
 * long gone on from there.
 */
function isNamedAnew(
  url: URL,
  { message = '', activeBrowserPage }: PageWish,
  pages: readonly Page[],
): boolean {
  const isOther = (page: Page) => page !== activeBrowserPage && isSamePlace(page.url(), url.href);
  return url.pathname !== '/' && (message.includes(url.host + url.pathname) || pages.some(isOther));
}

/**
 * Whether a page has gone on from a sign-in that is the task's own address, and would only ask once more. Another site is
 * where the person went.
 */
function hasLeftSignIn(page: Page, leftAt: string | undefined, url: URL): boolean {
  return (
    isSamePlace(leftAt, url.href) &&
    !isSamePlace(page.url(), url.href) &&
    isSameSite(webHost(page.url()), webHost(url))
  );
}

/** Whether two addresses differ at most in what a site itself adds or takes away on the way there. */
function isSamePlace(...addresses: readonly (string | undefined)[]): boolean {
  const [one, other] = addresses.map((address = '') => {
    const { host, pathname, hash } = URL.parse(address) ?? {};
    return host && `${host}${pathname?.replace(/\/$/, '')}${hash}`;
  });
  return one !== undefined && one === other;
}

/** Shows the user how far the work on a page is. It is never waited for, and never fails the work. */
export function showProgress(
  browserRuntime: BrowserRuntime,
  page: Page,
  progress: BrowserExecutionProgress,
): void {
  sendBrowserExecution(browserRuntime, page, progress.title, progress).catch(() => {});
}

/** Takes the page to an address. `notOpened` tells the user of its failure. */
export async function openAddress(browserRuntime: BrowserRuntime, page: Page, url: URL): Promise<void> {
  try {
    await runExternalOperation({ stage: 'navigate', timeoutMs: OPEN_TIMEOUT_MS }, async (signal, renew) => {
      await page.goto(url.href, { waitUntil: 'commit', signal });
      renew();
      showProgress(browserRuntime, page, browserPreparationProgress('navigate'));
      await page.waitForLoadState('domcontentloaded');
      await page.waitForLoadState('load', { timeout: LOAD_PATIENCE_MS }).catch(() => {});
    });
  } catch (cause) {
    throwIfRequestCancelled();
    const message = `I couldn’t open ${plainHostname(url)}. Check the address and your connection, then try again.`;
    throw codedError(NAVIGATION_FAILED, message, { cause });
  }
}

/** The result for an address that did not open. Any other error is thrown on. */
export function notOpened(action: ActionName, error: unknown): TaskExecution {
  if (errorCode(error) !== NAVIGATION_FAILED) throw error;
  return { ok: false, action, reason: NAVIGATION_FAILED, message: (error as Error).message, retryable: true };
}

/**
 * How long to look for a sign-in. That is long enough for a slow page: without an answer the person is told
 * that the task failed.
 */
const SIGN_IN_LOOK_MS = 8_000;

/** What a planner says that finds a sign-in beside the page's content, and needs it. */
const NEEDS_SIGN_IN = /\b(?:sign(?:ed)?|log(?:ged)?)[ -]?in\b|\banmelden|\bangemeldet|\beingeloggt/i;

/** The beginning of an answer after a step on the way was sent. */
export const SENT_EARLIER = 'What you approved earlier was sent.';

/**
 * The execution with a request to sign in, if the task stopped at the protected fields of a sign-in: it waits for the
 * user then. `visited` are the addresses that have led there: by way of another provider the sign-in leads back to them.
 */
export async function withSignInRequest(
  execution: TaskExecution,
  page: Page,
  visited: readonly string[],
): Promise<TaskExecution> {
  const isStuck = execution.reason === 'browser_task_blocked' && NEEDS_SIGN_IN.test(execution.message ?? '');
  const isStopped = execution.reason === 'browser_protected_page' || isStuck;
  if (!isStopped || execution.outcomeUnknown) return execution;
  const forms = await readBrowserContext(() => collectAuthenticationFormSignals(page), {
    timeoutMs: SIGN_IN_LOOK_MS,
  }).catch(() => null);
  // The largest providers ask for the name first, or let one choose an account, and for the password on a page of its own.
  const asksForName = isStuck && isPlainlySignInUrl(page.url());
  if (!asksForName && !isSignIn(forms)) {
    const setsSecret = forms?.some(({ newPasswordCount }) => newPasswordCount > 0);
    if (!setsSecret && !(await asksForCard(page))) return execution;
    const what = setsSecret ? 'a field for a password or a key' : 'fields for a payment card';
    const message = `This page has ${what}, and I don’t work on such pages. Please do this step yourself.`;
    return { ...execution, message, retryable: false };
  }
  const loginService = plainHostname(new URL(page.url()));
  const goesOn = isSignInAddress(page.url()) ? 'and I’ll go on from there' : 'then reply here to continue';
  const sent = execution.message?.startsWith(SENT_EARLIER) ? `${SENT_EARLIER} ` : '';
  return {
    ...execution,
    reason: 'browser_login_required',
    needsLogin: true,
    needsUserInput: true,
    loginService,
    signInSites: [...new Set([...visited, page.url()].map(webHost).filter(Boolean).map(registrableSite))],
    message: `${sent}Sign in to ${loginService} yourself, ${goesOn}. I don’t enter passwords on sign-in pages.`,
  };
}

/**
 * Whether a page asks for a card. Filled in or not, its fields keep a task away, so a retry would change nothing. They are
 * often in a frame of the payment service.
 */
async function asksForCard(page: Page): Promise<boolean> {
  const counts = await Promise.all(
    page.frames().map((frame) => {
      const fields = frame.locator('input[autocomplete*="cc-" i]').filter({ visible: true });
      return readBrowserContext(() => fields.count()).catch(() => null);
    }),
  );
  return counts.some(Boolean);
}
