import type { JsonRecord } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { BrowserPage, BrowserRuntime } from '../runtime/browser-runtimes.ts';
import {
  type BrowserOperationCoordinator,
  createBrowserOperationCoordinator,
  runTargetedBrowserOperation,
} from './locks/coordinator.ts';
import { createBrowserTargetBinding, requireBrowserTarget } from './locks/target-binding.ts';
import { selectActiveRuntimePage } from './native/launcher.ts';
import { resolveNativeBrowserPage } from './native/page-targets.ts';
import type { BrowserTaskContext, ReadBrowserPageSource, WithBrowserPageLock } from './types.ts';

/** The pages that tasks work on, and the rules that keep two tasks, or a task and the user, off one page. */
export interface BrowserAutomation {
  readonly browserPageOperations: BrowserOperationCoordinator;
  readonly readBrowserPageSource: ReadBrowserPageSource;
  readonly resolveNativeBrowserPage: typeof resolveNativeBrowserPage;
  readonly selectActiveRuntimePage: typeof selectActiveRuntimePage;
  readonly requireBrowserTarget: typeof requireBrowserTarget;
  readonly createBrowserTargetBinding: typeof createBrowserTargetBinding;
  readonly runTargetedBrowserOperation: typeof runTargetedBrowserOperation;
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

export function createBrowserAutomation(): BrowserAutomation {
  return Object.freeze({
    browserPageOperations: createBrowserOperationCoordinator(),
    resolveNativeBrowserPage,
    selectActiveRuntimePage,
    requireBrowserTarget,
    createBrowserTargetBinding,
    runTargetedBrowserOperation,
    readBrowserPageSource: async () => ({
      ok: false,
      action: 'read_page_content',
      reason: 'source_page_unavailable',
      needsUserInput: true,
      message: 'The source page is no longer available. Open the original item and try again.',
    }),
    runApprovedSandboxPlan: pageIsGone,
    runProvidedSandboxPlan: pageIsGone,
  } satisfies BrowserAutomation);
}

async function pageIsGone(): Promise<never> {
  throw codedError('BROWSER_PAGE_CLOSED', 'The browser task page is unavailable.');
}
