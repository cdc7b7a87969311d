import type { JsonRecord } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { BrowserPage, BrowserRuntime } from '../runtime/browser-runtimes.ts';
import type { BrowserTaskContext, ReadBrowserPageSource, WithBrowserPageLock } from './types.ts';

/** The pages that tasks work on, and the rules that keep two tasks, or a task and the user, off one page. */
export interface BrowserAutomation {
  readonly browserPageOperations: BrowserPageOperations;
  readonly readBrowserPageSource: ReadBrowserPageSource;
  /** The page of a tab of the application. Null when the tab is gone or there is no browser. */
  resolveNativeBrowserPage(
    runtime: BrowserRuntime | null,
    tabId: string,
    options: { readonly signal: AbortSignal },
  ): Promise<BrowserPage | null>;
  /** Fails when the page is gone. */
  requireBrowserTarget(page: BrowserPage | null): BrowserPage;
  /** Fails when the page is gone or no longer shows the expected address. */
  createBrowserTargetBinding(
    page: BrowserPage | null,
    options: {
      readonly expectedUrl: string | null;
      readonly identify: BrowserPageOperations['identity'];
    },
  ): BrowserTargetBinding;
  /** Works on the page, or on one that it creates, under the locks it is given. */
  runTargetedBrowserOperation<Result>(options: {
    readonly page: BrowserPage | null;
    readonly createPage: () => Promise<BrowserPage>;
    readonly withProfileLock: <Made>(work: () => Promise<Made>) => Promise<Made>;
    readonly withPageLock: <Made>(page: BrowserPage, work: () => Promise<Made>) => Promise<Made>;
    readonly operation: (page: BrowserPage) => Promise<Result>;
  }): Promise<Result>;
  /** Runs the browser steps that the user approved. */
  runApprovedSandboxPlan(
    runtime: BrowserRuntime,
    command: string,
    plan: JsonRecord,
    options: { readonly withBrowserPageLock: WithBrowserPageLock },
  ): Promise<TaskExecution>;
  /** Runs browser steps that the hosted planner wrote. */
  runProvidedSandboxPlan(
    runtime: BrowserRuntime,
    message: string,
    plan: JsonRecord,
    options: { readonly browserPage: BrowserPage; readonly taskContext: BrowserTaskContext },
  ): Promise<TaskExecution>;
}

interface Waiting {
  /** Ends the wait for the page, never the work on it. */
  readonly signal?: AbortSignal;
}

export interface BrowserPageOperations {
  run<Result>(page: BrowserPage, operation: () => Promise<Result>, waiting?: Waiting): Promise<Result>;
  /** While no page of the browser context is worked on. */
  runExclusive<Result>(
    context: BrowserRuntime['context'],
    operation: () => Promise<Result>,
    waiting?: Waiting,
  ): Promise<Result>;
  acquire(page: BrowserPage, waiting?: Waiting): Promise<() => void>;
  /** Repeats the reading until the page held still meanwhile. */
  capture<Result>(
    page: BrowserPage,
    operation: () => Promise<Result>,
    options: Waiting & {
      readonly maxAttempts: number;
      readonly onStable: (capture: { readonly identity: PageIdentity }) => void;
    },
  ): Promise<Result>;
  identity(page: BrowserPage): PageIdentity;
}

export interface PageIdentity {
  readonly pageId: string;
  readonly navigationEpoch: number;
  readonly url: string;
  readonly closed: boolean;
}

/** The document that a turn may act on. When somebody else navigates the tab, the turn may not go on there. */
export interface BrowserTargetBinding {
  readonly page: BrowserPage;
  beginOperation(): void;
  /** Takes over where the turn's own operation left the page. */
  settle(): void;
  validateCapture(): void;
  acceptCapture(identity: PageIdentity): void;
}

/** Without a browser there is no page, so whatever needs one says that it is gone. */
export const noBrowserAutomation: BrowserAutomation = Object.freeze({
  browserPageOperations: Object.freeze({
    run: (_page, operation) => operation(),
    runExclusive: (_context, operation) => operation(),
    acquire: async () => () => {},
    capture: (_page, operation) => operation(),
    identity: (page) => ({ pageId: '', navigationEpoch: 0, url: page.url(), closed: false }),
  } satisfies BrowserPageOperations),
  readBrowserPageSource: async () => ({
    ok: false,
    action: 'read_page_content',
    reason: 'source_page_unavailable',
    needsUserInput: true,
    message: 'The source page is no longer available. Open the original item and try again.',
  }),
  resolveNativeBrowserPage: async () => null,
  requireBrowserTarget: tabIsGone,
  createBrowserTargetBinding: tabIsGone,
  runTargetedBrowserOperation: pageIsGone,
  runApprovedSandboxPlan: pageIsGone,
  runProvidedSandboxPlan: pageIsGone,
} satisfies BrowserAutomation);

function tabIsGone(): never {
  const message = 'The requested browser tab is unavailable. Reopen it and retry your request.';
  throw codedError('BROWSER_TARGET_UNAVAILABLE', message, { retryable: true });
}

async function pageIsGone(): Promise<never> {
  throw codedError('BROWSER_PAGE_CLOSED', 'The browser task page is unavailable.');
}
