import type { BrowserTaskContext } from '#shared/ai/facts/browser-decision.ts';
import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { BrowserPage, BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import type { ExecuteAction } from '../../turns/executors/action-executor.ts';
import type { WithBrowserPageLock } from '../types.ts';
import type { BrowserTaskTools } from './browser-tasks.ts';
import { createTaskPages } from './task-pages.ts';

export interface BrowserPlans {
  /** Runs the browser steps that the user approved. */
  runApprovedSandboxPlan(
    browserRuntime: BrowserRuntime,
    command: string,
    plan: SandboxBrowserPlan,
    options: { readonly withBrowserPageLock: WithBrowserPageLock },
  ): Promise<TaskExecution>;
  /** Runs browser steps that the hosted planner wrote, on a page whose lock the caller holds. */
  runProvidedSandboxPlan(
    browserRuntime: BrowserRuntime,
    message: string,
    plan: SandboxBrowserPlan,
    options: { readonly browserPage: BrowserPage; readonly taskContext?: BrowserTaskContext | null },
  ): Promise<TaskExecution>;
}

export interface BrowserSteps extends BrowserPlans {
  /** The executor of `sandboxed_browser_steps`. */
  readonly execute: ExecuteAction;
}

/** The ways into the work on pages. What does the work is loaded at its first use: no start should wait for it. */
export function createBrowserSteps(given: Omit<BrowserTaskTools, 'pages'>): BrowserSteps {
  const tools = { ...given, pages: createTaskPages(given.browser) };
  return Object.freeze({
    execute: async (request) => (await import('./browser-tasks.ts')).startBrowserTask(tools, request),

    async runApprovedSandboxPlan(browserRuntime, command, plan, { withBrowserPageLock }) {
      return (await import('./run-plans.ts')).runApprovedPlan(
        tools,
        browserRuntime,
        command,
        plan,
        withBrowserPageLock,
      );
    },

    async runProvidedSandboxPlan(browserRuntime, message, plan, { browserPage }) {
      return (await import('./run-plans.ts')).runProvidedPlan(
        tools,
        browserRuntime,
        message,
        plan,
        browserPage,
      );
    },
  } satisfies BrowserSteps);
}
