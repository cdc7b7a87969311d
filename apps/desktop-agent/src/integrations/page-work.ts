import type { Runtime } from '../area.ts';
import type { WithBrowserPageLock } from '../browser/contract.ts';
import type { BrowserRuntime } from '../runtime/browser-runtimes.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';

/** The browser that an action works in, and how it gets its turn at a page. */
export interface PageWork {
  readonly browserRuntime: BrowserRuntime;
  readonly withBrowserPageLock: WithBrowserPageLock;
}

const PAGE_WAIT_MS = 15_000;

/**
 * The browser and its turns as the action's turn has them. Outside one: the shared browser, and a page is not waited
 * for long.
 */
export async function pageWork(
  { browser, services }: Pick<Runtime, 'browser' | 'services'>,
  { browserRuntime, turn }: Pick<ActionRequest, 'browserRuntime' | 'turn'>,
): Promise<PageWork> {
  const briefly: WithBrowserPageLock = (page, work) =>
    services().browserAutomation.browserPageOperations.run(page, work, {
      signal: AbortSignal.timeout(PAGE_WAIT_MS),
    });
  return {
    browserRuntime: browserRuntime ?? (await (turn.resolveRuntime ?? browser.getRuntime)()),
    withBrowserPageLock: turn.withBrowserPageLock ?? briefly,
  };
}
