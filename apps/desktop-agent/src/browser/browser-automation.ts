/*
 * Gathers the page operations that tasks need into one frozen object. The plan runners and page
 * reading come from the caller, while the target and page helpers are passed on unchanged from
 * their modules. The coordinator in it should be the one that the given plans and reading already
 * use, as their operations are tracked there.
 */
import {
  type BrowserOperationCoordinator,
  createBrowserOperationCoordinator,
  runTargetedBrowserOperation,
} from './locks/coordinator.ts';
import { createBrowserTargetBinding, requireBrowserTarget } from './locks/target-binding.ts';
import { isFilledIn } from './native/filled-in.ts';
import { selectActiveRuntimePage } from './native/launcher.ts';
import { awaitExpectedPage, resolveNativeBrowserPage } from './native/page-targets.ts';
import type { BrowserPlans } from './steps/browser-steps.ts';
import type { PageReading } from './types.ts';

/** The pages that tasks work on, and the rules that keep two tasks, or a task and the user, off one page. */
export interface BrowserAutomation extends BrowserPlans, PageReading {
  readonly browserPageOperations: BrowserOperationCoordinator;
  readonly resolveNativeBrowserPage: typeof resolveNativeBrowserPage;
  readonly awaitExpectedPage: typeof awaitExpectedPage;
  readonly selectActiveRuntimePage: typeof selectActiveRuntimePage;
  readonly isFilledIn: typeof isFilledIn;
  readonly requireBrowserTarget: typeof requireBrowserTarget;
  readonly createBrowserTargetBinding: typeof createBrowserTargetBinding;
  readonly runTargetedBrowserOperation: typeof runTargetedBrowserOperation;
}

/**
 * Only the two plan runners are taken from the first argument, so other members, such as the
 * execute function of the browser steps, do not end up in the result. Leaving out the coordinator
 * creates a new one, unknown to the plans and the reading.
 */
export function createBrowserAutomation(
  { runApprovedSandboxPlan, runProvidedSandboxPlan }: BrowserPlans,
  reading: PageReading,
  browserPageOperations = createBrowserOperationCoordinator(),
): BrowserAutomation {
  return Object.freeze({
    browserPageOperations,
    resolveNativeBrowserPage,
    awaitExpectedPage,
    selectActiveRuntimePage,
    isFilledIn,
    requireBrowserTarget,
    createBrowserTargetBinding,
    runTargetedBrowserOperation,
    ...reading,
    runApprovedSandboxPlan,
    runProvidedSandboxPlan,
  } satisfies BrowserAutomation);
}
