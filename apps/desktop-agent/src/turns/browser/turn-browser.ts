import type { BrowserLocks, BrowserTargetBinding } from '../../browser/contract.ts';
import { executionProgress } from '../../execution/scope.ts';
import {
  type BrowserPage,
  type BrowserRuntime,
  getRuntimeWithTimeout,
} from '../../runtime/browser-runtimes.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { ActivePage } from '../inputs/active-page.ts';
import type { Turn } from '../run/turn.ts';

type BrowserServices = Pick<RuntimeServices, 'browser' | 'browserAutomation'>;

/** The browser as one turn may use it. Waiting for a page ends only with the turn. */
export interface TurnBrowser extends BrowserLocks {
  /** Null when the browser was not ready in time. */
  readonly browserRuntime: BrowserRuntime | null;
  /** The page of the tab that the turn names. */
  readonly activeBrowserPage: BrowserPage | null;
  readonly resolveRuntime: () => Promise<BrowserRuntime>;
  /** For work that moves from page to page. Returns what lets the page go. */
  acquireBrowserPageLock(page: BrowserPage): Promise<() => void>;
  /** Works on the page that shows the address, or on a new one. */
  withBrowserTargetLock<Result>(
    url: string,
    operation: (page: BrowserPage) => Promise<Result>,
  ): Promise<Result>;
}

/**
 * How long to wait for the browser. An answer that needs none must not wait for a cold one. An action on the
 * open page waits: told that there is no browser, the user would lose the page.
 */
const PATIENCE_MS = { page: 30_000, conversation: 5000 };

export async function openTurnBrowser(
  turn: Turn,
  page: ActivePage,
  services: BrowserServices,
): Promise<TurnBrowser> {
  const { browser, browserAutomation } = services;
  const resolveRuntime = turn.privateSession ? browser.getPrivateRuntime : browser.getRuntime;
  const patience = page.activePageContext ? PATIENCE_MS.page : PATIENCE_MS.conversation;
  const browserRuntime = await turn.clock.time('Browser runtime startup', () =>
    getRuntimeWithTimeout(resolveRuntime, patience).catch(() => null),
  );
  executionProgress('browser_context');
  // Where no browser can be driven, nothing can touch the tab either, and the conversation goes on.
  const binding = browser.available ? await bindTab(turn, page, browserRuntime, browserAutomation) : null;
  return {
    browserRuntime,
    resolveRuntime,
    activeBrowserPage: binding?.page ?? null,
    ...createPageLocks(turn, page, services, { browserRuntime, resolveRuntime, binding }),
  };
}

/** Ties the turn to what the tab shows now. Fails when that is not what the user saw. */
async function bindTab(
  { signal }: Turn,
  { activeBrowserPageId, activePageContext, activeBrowserUrl }: ActivePage,
  browserRuntime: BrowserRuntime | null,
  automation: BrowserServices['browserAutomation'],
): Promise<BrowserTargetBinding | null> {
  if (!activeBrowserPageId) return null;
  const tab = await automation.resolveNativeBrowserPage(browserRuntime, activeBrowserPageId, { signal });
  const url = activePageContext ? activeBrowserUrl : null;
  const asked = { tabId: activeBrowserPageId, url: url ?? '', signal };
  return automation.createBrowserTargetBinding(tab, {
    expectedUrl: tab && url ? await automation.awaitExpectedPage(tab, asked) : url,
    identify: automation.browserPageOperations.identity,
  });
}

function createPageLocks(
  { signal }: Turn,
  { activePageContext }: ActivePage,
  { browser, browserAutomation }: BrowserServices,
  {
    browserRuntime,
    resolveRuntime,
    binding,
  }: Pick<TurnBrowser, 'browserRuntime' | 'resolveRuntime'> & {
    readonly binding: BrowserTargetBinding | null;
  },
) {
  const { browserPageOperations: operations, requireBrowserTarget } = browserAutomation;
  const waiting = { signal };
  const bindingOf = (page: BrowserPage) => (binding?.page === page ? binding : null);

  const withBrowserProfileLock: TurnBrowser['withBrowserProfileLock'] = (work) =>
    browserRuntime ? operations.runExclusive(browserRuntime.context, work, waiting) : work();

  const withBrowserPageLock: TurnBrowser['withBrowserPageLock'] = (page, work) =>
    operations.run(
      page,
      async () => {
        const bound = bindingOf(page);
        bound?.beginOperation();
        try {
          return await work();
        } finally {
          bound?.settle();
        }
      },
      waiting,
    );

  async function acquireBrowserPageLock(page: BrowserPage): Promise<() => void> {
    const release = await operations.acquire(page, waiting);
    const bound = bindingOf(page);
    try {
      bound?.beginOperation();
    } catch (error) {
      release();
      throw error;
    }
    return () => {
      try {
        bound?.settle();
      } finally {
        release();
      }
    };
  }

  const captureStableBrowserPage: TurnBrowser['captureStableBrowserPage'] = (page, read) => {
    const bound = bindingOf(page);
    const readBound = async () => {
      bound?.validateCapture();
      return read();
    };
    return operations.capture(page, readBound, {
      ...waiting,
      maxAttempts: 2,
      onStable: ({ identity }) => bound?.acceptCapture(identity),
    });
  };

  /**
   * The page for an address: the user's when the turn is about it, else one that shows the address already
   * and holds nothing of theirs.
   */
  async function pageFor(url: string): Promise<BrowserPage | null> {
    if (binding && activePageContext) return binding.page;
    const open = browserAutomation.selectActiveRuntimePage(browserRuntime?.context.pages() ?? [], url);
    return open && !(await browserAutomation.isFilledIn(open)) ? open : null;
  }

  const withBrowserTargetLock: TurnBrowser['withBrowserTargetLock'] = async (url, operation) => {
    if (binding) requireBrowserTarget(binding.page);
    return browserAutomation.runTargetedBrowserOperation({
      page: await pageFor(url),
      createPage: async () =>
        browser.createPage(browserRuntime ?? (await resolveRuntime()), { owner: 'task' }),
      withProfileLock: withBrowserProfileLock,
      withPageLock: withBrowserPageLock,
      operation,
    });
  };

  return {
    withBrowserProfileLock,
    withBrowserPageLock,
    acquireBrowserPageLock,
    captureStableBrowserPage,
    withBrowserTargetLock,
  };
}
