// Where teaching an automation begins in the browser.
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { TeachingEntry } from '../../../contracts/tabs/beside-tasks/operations.ts';
import { brandText } from '../../../page/utilities/brand-text.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

const RECORDING_STARTED =
  'Recording started. Demonstrate the workflow, then stop before the final submit, payment, send, or publish action.';

export function createTeachingEntry(page: PageParts): TeachingEntry {
  const { browser } = page.stores;
  const canRecord = () => page.recording.getRecordingState().workflowRecordingAvailable;

  return {
    async openWorkflowTeachingBrowser({ preserveCurrentPage }) {
      if (!canRecord()) return;
      if (!preserveCurrentPage || !browser.snapshot().activeBrowserViewId) {
        const title = brandText('Choose the website to teach {{BRAND_NAME}}');
        await page.browser.openInAppBrowser(BLANK_URL, title, { taskContext: true });
      }
      page.recording.prepareAuthenticatedWorkflowRecording({ ready: preserveCurrentPage });
    },
    async startWorkflowRecordingFromCurrentPage() {
      const { activeBrowserViewId, activeBrowserIncognito, browserPanelVisible } = browser.snapshot();
      if (!canRecord() || activeBrowserIncognito || !activeBrowserViewId || !browserPanelVisible) return;
      page.recording.prepareAuthenticatedWorkflowRecording({ ready: true });
      page.assistant.setBrowserComposerOpen(true, { focus: false });
      await page.recording.toggleWorkflowRecording();
    },
  };
}

/** Starts a recording of the page on screen, or goes on with the one that is under way. */
export async function recordSteps(page: PageParts, announce?: () => unknown): Promise<void> {
  const state = page.recording.getRecordingState();
  if (state.workflowRecordingActive || state.workflowRecordingAwaitingLogin || state.pendingBrowserRecording)
    return void (await page.recording.toggleWorkflowRecording());
  await page.browser.startWorkflowRecordingFromCurrentPage();
  // Not every page can be recorded.
  if (page.recording.getRecordingState().workflowRecordingActive) announce?.();
}

/** Has both Teach controls start a recording, or stop the one that is under way. */
export function wireTeaching(page: PageParts): void {
  const menu = feature('browserMoreMenuState');
  page.lifetime.add(menu.setRecordCurrentHandler(() => page.browser.startWorkflowRecordingFromCurrentPage()));
  page.lifetime.add(menu.setTeachHandler(() => recordSteps(page)));
  const recordForTask = () => {
    const output = page.taskLifecycle.captureTaskOutput();
    return recordSteps(page, () => output?.append('assistant', RECORDING_STARTED));
  };
  page.lifetime.add(feature('taskChatRecording').setTeachHandler(recordForTask));
}
