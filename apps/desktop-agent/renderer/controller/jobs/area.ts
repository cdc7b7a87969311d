/*
 * Makes the job search controller out of the page's own parts and offers it as a local agent. A
 * request to that agent goes to the controller, which comes back to the page for the task's state,
 * the streamed text and follow-up turns. The callbacks look most of these parts up when they are
 * called, not when the controller is made.
 */
import type { JobSearchChatController } from '../../contracts/jobs/job-search-chat.ts';
import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';
import { askNext } from '../tasks/contract.ts';

export interface JobsParts {
  readonly jobSearch: JobSearchChatController;
}

export const jobsArea: ControllerArea<JobsParts> = {
  parts: { jobSearch: createJobSearch },
  localAgents: (page) => ({
    jobSearch: (body, signal, { onAnswerDelta, userMessageId }) =>
      page.jobSearch.request(body, { signal, onAnswerDelta, userMessageId }),
  }),
  start(page) {
    if (!page.document.isInternal) page.lifetime.add(window.OrvanResumeInput.startNotifications());
  },
};

function createJobSearch(page: PageParts): JobSearchChatController {
  const { task, privacy } = page.stores;
  return feature('jobSearchChat').createController({
    task: {
      capture: () => page.taskLifecycle.captureTaskInteraction(),
      isCurrent: (owner) => page.taskLifecycle.isCurrentTaskInteraction(owner),
      snapshot: task.snapshot,
      hasPendingTurn: (taskId) => task.resources.workspaceTurns.has(taskId),
      isPrivate: privacy.isCurrent,
    },
    chat: {
      // The headers of this request are spread last, so they win over a header of the same name
      // that `requestChat` has set.
      request: (body, onProgress, { signal, headers }) =>
        window.OrvanResumeInput.requestChat(
          (path, options) =>
            window.OrvanApi.request(path, { ...options, headers: { ...options?.headers, ...headers } }),
          body,
          onProgress,
          signal,
        ),
      renderStreamDelta: (text, agentName) => page.streaming.renderWorkspaceStreamDelta(text, agentName),
      runTurn: (message, options) => askNext(page, message, options),
    },
    api: window.OrvanApi,
    openDialog: page.dialogs.openOrvanDialog,
  });
}
