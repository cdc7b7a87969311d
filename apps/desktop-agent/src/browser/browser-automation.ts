import {
  type BrowserOperationCoordinator,
  createBrowserOperationCoordinator,
  runTargetedBrowserOperation,
} from './locks/coordinator.ts';
import { createBrowserTargetBinding, requireBrowserTarget } from './locks/target-binding.ts';
import { selectActiveRuntimePage } from './native/launcher.ts';
import { resolveNativeBrowserPage } from './native/page-targets.ts';
import type { BrowserPlans } from './steps/browser-steps.ts';
import type { ReadBrowserPageSource } from './types.ts';

/** The pages that tasks work on, and the rules that keep two tasks, or a task and the user, off one page. */
export interface BrowserAutomation extends BrowserPlans {
  readonly browserPageOperations: BrowserOperationCoordinator;
  readonly readBrowserPageSource: ReadBrowserPageSource;
  readonly resolveNativeBrowserPage: typeof resolveNativeBrowserPage;
  readonly selectActiveRuntimePage: typeof selectActiveRuntimePage;
  readonly requireBrowserTarget: typeof requireBrowserTarget;
  readonly createBrowserTargetBinding: typeof createBrowserTargetBinding;
  readonly runTargetedBrowserOperation: typeof runTargetedBrowserOperation;
}

export function createBrowserAutomation(
  { runApprovedSandboxPlan, runProvidedSandboxPlan }: BrowserPlans,
  browserPageOperations = createBrowserOperationCoordinator(),
): BrowserAutomation {
  return Object.freeze({
    browserPageOperations,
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
    runApprovedSandboxPlan,
    runProvidedSandboxPlan,
  } satisfies BrowserAutomation);
}
