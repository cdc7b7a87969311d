/*
 * Receives the actions that internal documents send to their window and carries each out with the
 * window's own parts. A failure on the way ends as a toast. Actions that begin a task also hold
 * back what is typed until the task's composer has the keyboard, the task proves not to be on
 * screen, or the attempt ends. The listener and the waiting are both ended through functions
 * handed back by what started them.
 */
import { errorMessage } from '#shared/coded-error.ts';
import type { InternalDocumentAction } from '#shared/windows/internal-actions.ts';
import { browserDisplayDomain } from '../../page/utilities/url-utils.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { countChoices } from '../tabs/contract.ts';

/** Lets a window's page do what the internal documents in its tabs ask for. */
export function listenForDocumentActions(page: PageParts): void {
  if (page.document.isInternal) return;
  const end = window.orvanBrowser?.onInternalDocumentAction?.((action) => {
    carryOut(page, action).catch((failure) => feature('toast').show(errorMessage(failure)));
  });
  if (end) page.lifetime.add(end);
}

async function carryOut(page: PageParts, action: InternalDocumentAction): Promise<unknown> {
  switch (action.type) {
    case 'navigate-internal':
      if (!action.inPlace) return page.documents.openInternalAddress(action.url);
      // The address is taken over only while an internal document is selected; with another tab in
      // front, it would overwrite that tab's address. The open pages are refreshed either way.
      if (page.stores.workspace.snapshot().selectedTabDocumentKind === 'internal') {
        page.stores.browser.patch({ currentBrowserUrl: action.url });
        page.browser.setBrowserPanelUrl(action.url, action.title);
      }
      return page.browser.refreshOpenBrowserPages();
    case 'open-url': {
      const { url, title, options } = action;
      // `taskContext` comes after the spread so that the sender's options cannot turn it on.
      return page.browser.openInAppBrowser(url, title || browserDisplayDomain(url), {
        ...options,
        taskContext: false,
      });
    }
    case 'open-urls':
      // Opened one after another to keep their order. If one fails, those after it are not opened.
      for (const url of action.urls) await page.browser.openNewBrowserTab({ url, taskContext: false });
      return;
    case 'open-task-history':
      return page.browser.openTaskDocument(action.taskId, {
        historyEntry: true,
        pageChatOnly: action.options?.pageChatOnly === true,
      });
    case 'start-task':
      return startTask(page, action);
    case 'run-workflow': {
      const { pendingTabId, selectedTabId } = page.stores.workspace.snapshot();
      // A tab that is about to be shown counts before the selected one. If page `a` asks while `b`
      // is pending, it has been left even though `a` is still selected. An empty page id never
      // counts as left.
      const isLeft = action.pageId !== '' && action.pageId !== (pendingTabId || selectedTabId);
      return page.workflows.launchSavedWorkflow({ id: action.workflowId }, { isLeft });
    }
    case 'resume-workflow-run':
      return page.workflows.viewWorkflowRun(action.runId, { resume: true });
    case 'record-workflow':
      return page.recording.startBrowserWorkflowRecording();
    case 'connect-app': {
      // The connection task lasts as long as the agent's talk, so `onBegun` ends the waiting
      // early. The `finally` covers a failure before that. Ending twice does no harm, as a signal
      // aborts once.
      const endWaiting = keepKeysForTask();
      try {
        await page.navigation.openNewTaskWorkspace();
        return await page.connections.beginMcpConnectionTask({
          provider: action.provider,
          onBegun: endWaiting,
        });
      } finally {
        endWaiting();
      }
    }
    case 'launch-agent': {
      const agents = feature('agentDocument');
      countChoices(1);
      // The count is taken back whether opening succeeds or fails.
      return agents.open(agents.url(action.agentId, action.taskId)).finally(() => countChoices(-1));
    }
    case 'open-guided-tour':
      page.onboarding.close();
      return page.replayGuidedTour();
    case 'open-meeting-notes':
      return feature('meetingNotes').open();
    // Fails the type check when an action type is added without a case here.
    default:
      action satisfies never;
  }
}

/**
 * Has what is typed wait for the composer of the task that begins now. On the way Home's has the keyboard, and its draft
 * must not be sent with that. Gives what ends the waiting, should that composer never get the keyboard.
 */
function keepKeysForTask(): () => void {
  // One abort does two things: it takes the count back, exactly once however often it is called,
  // and it removes the focus listener through the shared signal.
  const opening = new AbortController();
  const { signal } = opening;
  const endWaiting = () => opening.abort();
  countChoices(1);
  signal.addEventListener('abort', () => countChoices(-1));
  document.addEventListener(
    'focusin',
    ({ target }) => {
      if ((target as HTMLElement).id === 'command') endWaiting();
    },
    { signal },
  );
  return endWaiting;
}

async function startTask(
  page: PageParts,
  { command, contextUrl, options }: Extract<InternalDocumentAction, { readonly type: 'start-task' }>,
): Promise<unknown> {
  // A task with a context address does not hold the keys back, so its function for ending the wait
  // does nothing.
  const endWaiting = contextUrl ? () => {} : keepKeysForTask();
  /** Stops waiting if another task is on screen: whoever has turned to another tab types there. */
  function onTaskCreated(taskId: string): void {
    if (page.stores.task.snapshot().currentTaskId !== taskId) endWaiting();
  }
  try {
    await page.navigation.openNewTaskWorkspace();
    return await page.turns.startNewTask(command, contextUrl, { ...options, onTaskCreated });
  } finally {
    // Needed for when the composer never got the keyboard or the start failed; otherwise the count
    // would stay raised.
    endWaiting();
  }
}
