/*
 * Creates the browser launcher for the process and wires up the browser area of a runtime. Steps,
 * page reading and the automation object are built around one operation coordinator, so they share
 * its state. Services and other areas are looked up inside callbacks when they are needed, not
 * while this area is being built. Without an available browser the area offers its automation
 * object, but no browser work and no executors.
 */
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { Runtime, RuntimeArea } from '../area.ts';
import type { CreateBrowserLauncher } from '../runtime/process-services.ts';
import { withdrawFromPage } from '../turns/approvals/move-on.ts';
import { onRefusedApproval, onVoidApproval } from '../turns/approvals/void-approvals.ts';
import { createBrowserAutomation } from './browser-automation.ts';
import { collectCompactBrowserEvidence } from './execution/compact-evidence.ts';
import { createBrowserOperationCoordinator } from './locks/coordinator.ts';
import { createBrowserLauncher } from './native/launcher.ts';
import { createPageReading } from './reading/page-reading.ts';
import { createBrowserSteps } from './steps/browser-steps.ts';
import type { BrowserWork } from './types.ts';

/** Runs once for the process, before a profile is open. */
export const createLauncher: CreateBrowserLauncher = ({ host }) => {
  const { ORVAN_CDP_URL }: EnvironmentVariables = process.env;
  return createBrowserLauncher(ORVAN_CDP_URL, host);
};

export function create(runtime: Runtime): RuntimeArea {
  const { ai, browser, productPolicy, siteAddresses, rootDir } = runtime;
  // Must be the same instance in all three calls below, because operations held in separate
  // coordinators would not know of each other.
  const operations = createBrowserOperationCoordinator();
  // A function, so the steps are gathered anew at each call. If both sources use the same key, the
  // one from documents wins, as it is spread last.
  const appSteps = () => ({
    ...runtime.services().googleApps.planSteps,
    ...runtime.areas.documents.planSteps,
  });
  const steps = createBrowserSteps({
    ai,
    browser,
    operations,
    productPolicy,
    siteAddresses,
    rootDir,
    beginApplicationDraft: (page) => runtime.areas.documents.beginApplicationDraft(page),
    appSteps,
  });
  const captures = {
    captureFor: (url: string) => runtime.services().googleApps.pageCaptureFor(url),
    drawnCaptureFor: (url: string) => runtime.services().googleApps.drawnPageCapture(url),
  };
  const pages = createPageReading({ ai, browser, operations, productPolicy, ...captures });
  const browserAutomation = createBrowserAutomation(steps, pages.reading, operations);
  // Leaves before the approval listeners are registered, so a runtime without a browser has
  // nothing of theirs to stop.
  if (!browser.available) return { turn: { browserAutomation, browserWork: null } };

  // The listener does not wait for the withdrawal, hence the void. What the registration returns
  // goes to onStop, which ties the listener to the runtime's life.
  runtime.onStop(onVoidApproval((...news) => void withdrawFromPage(news, runtime.services())));
  runtime.onStop(
    onRefusedApproval(async (mcpApproval) =>
      (await import('./task/approvals.ts')).refuseApproval({ mcpApproval }),
    ),
  );

  const browserWork: BrowserWork = {
    collectInteractivePageContext: (page) => collectCompactBrowserEvidence(page, productPolicy),
    capturePageContentAtUrl: pages.capturePageContentAtUrl,
    // The module is loaded at the first replay, and the two dependencies are put in front of the
    // caller's own arguments.
    adaptRecordedWorkflowReplay: async (...request) =>
      (await import('./steps/adapt-replay.ts')).adaptRecordedWorkflowReplay(
        { ai, productPolicy },
        ...request,
      ),
  };
  return {
    turn: { browserAutomation, browserWork },
    executors: {
      sandboxed_browser_steps: steps.execute,
      read_page_content: pages.readPageContent,
      critique_url_ux: pages.critiqueUrlUx,
    },
  };
}
