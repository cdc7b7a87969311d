// Asks the runtime to replay a recorded automation, by itself or as a task of its own.
import { codedError, errorMessage, failureFacts } from '#shared/coded-error.ts';
import type { ApiFailure } from '#shared/contracts/routes.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { WorkflowRefusal } from '#shared/workflows/contract.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type { RecordedWorkflow, ReplayOperations } from '../../../contracts/workflows/operations.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

const REPLAY_TIMEOUT_MS = 150_000;
const BESIDE_PAGE = { preserveBrowser: true, activePageContext: true } as const;
export const ALREADY_RUNNING = 'This automation is still running. Start it again once it has finished.';

/** What a route's refusal is thrown as. */
export function workflowRecordingRequestError(
  reply: ApiFailure | WorkflowRefusal,
  fallback: string,
  fallbackCode = 'WORKFLOW_RECORDING_INVALID',
): Error {
  const code = 'errorCode' in reply ? reply.errorCode : fallbackCode;
  return codedError(code, reply.error || fallback, { retryable: reply.retryable !== false });
}

export const replayRecordedWorkflow: ReplayOperations['replayRecordedWorkflow'] = async (
  id,
  options = {},
) => {
  const late = AbortSignal.timeout(REPLAY_TIMEOUT_MS);
  const signal = AbortSignal.any([late, ...(options.signal ? [options.signal] : [])]);
  const { pageId: activeBrowserPageId, submitForReview = false, startsAnew } = options;
  const body = { id, submitForReview, startsAnew, activeBrowserPageId };
  try {
    const reply = await (
      await window.OrvanApi.request('/api/workflows/run-recorded', { method: 'POST', body, signal })
    ).json();
    if (reply.ok) return { ...reply.result, taskResult: reply.taskResult };
    throw workflowRecordingRequestError(
      reply,
      'Could not replay the recorded automation.',
      'WORKFLOW_REPLAY_FAILED',
    );
  } catch (error) {
    if (!late.aborted) throw error;
    const message = 'The replay took too long and couldn’t complete. Check the page, then retry.';
    throw codedError('WORKFLOW_REPLAY_TIMEOUT', message, { retryable: true });
  }
};

export function createReplaying(page: PageParts): ReplayOperations {
  const launching = new Set<string>();

  const runRecordedWorkflow: ReplayOperations['runRecordedWorkflow'] = async (workflow, submission = {}) => {
    if (launching.has(workflow.id)) {
      feature('toast').show(ALREADY_RUNNING);
      return null;
    }
    launching.add(workflow.id);
    try {
      const command = workflow.command || workflow.name || 'Run automation';
      const taskTitle = (workflow.name || command).trim();
      const startUrl = parseWebUrl(workflow.recording?.startUrl || workflow.browserStartUrl)?.href;
      return await page.turns.runAgentTurn(command, {
        ...submission,
        ...(isOnScreen(submission.taskId)
          ? { taskId: undefined, continueTaskId: submission.taskId, ...BESIDE_PAGE }
          : { startsUnseen: submission.startsUnseen || (!submission.taskId && !(await clearTheWay())) }),
        displayMessage: `@${taskTitle}`,
        taskTitle,
        // By this a task that a restart broke off knows what to run again.
        pendingExecution: { action: 'recorded_workflow_replay', workflowId: workflow.id },
        async execute(signal, { taskId }) {
          const { browser, taskTabs } = page.stores;
          // Tried again, it begins anew in the page beside it, which the replay itself takes to the start.
          if (startUrl && !browser.isPageShown(taskTabs.nativeIdFor(taskId)))
            await openStart(taskId, startUrl);
          const pageId = taskTabs.nativeIdFor(taskId);
          // Beside the page the line still tells what came of the last one.
          if (page.stores.task.snapshot().currentTaskId === taskId)
            feature('browserExecutionStatus').setText('Working…', '');
          const result = await replayAsTask(workflow, { signal, pageId });
          await takeBack(pageId, taskId, result).catch(() => {});
          return result;
        },
      });
    } catch (error) {
      const detail = errorMessage(error) || 'Could not open this automation as a task.';
      await page.dialogs.openOrvanDialog({
        title: 'Automation could not start',
        detail,
        confirmLabel: 'Close',
      });
      return null;
    } finally {
      launching.delete(workflow.id);
    }
  };

  /**
   * Whether the task is on screen. Then the replay goes on there like any other: drawn anew at its end, it
   * would give its page the keyboard.
   */
  function isOnScreen(taskId: string | undefined): boolean {
    const { task, taskTabs } = page.stores;
    const isShown = taskId !== undefined && taskId === task.snapshot().currentTaskId;
    return isShown && page.browser.selectedTaskStays() && !taskTabs.get(taskId)?.agentDocument;
  }

  /** Makes room for a new task. False when the user has turned to something newer. */
  async function clearTheWay(): Promise<boolean> {
    const { navigation, turns, browser, browserPresentation: presentation } = page;
    if (navigation.hasFullPageWorkspaceSurface() && !(await navigation.enterExclusiveWorkspaceSurface()))
      return false;
    if (!(await browser.closeInAppBrowser())) return false;
    const epoch = presentation.current();
    const isReset = await turns.resetSession({ preserveConversation: true, skipBrowserClose: true });
    const opensTab = page.stores.browser.snapshot().pendingAddressEntry !== null;
    return isReset && !opensTab && presentation.current() === epoch;
  }

  /** Opens the automation's page beside its own task, wherever the user looks by then. */
  const openStart = (taskId: string, url: string) =>
    page.browser.openShortcutUrl(url, {
      taskContext: true,
      forceTaskChatOpen: true,
      taskOwnerId: taskId,
      isUnseen: !page.browser.selectedTaskStays(),
    });

  /**
   * Puts back what was filled in, where the replay ended: in its first page, or in one that was opened from
   * there.
   */
  async function takeBack(pageId: string, taskId: string, { execution }: TaskResult): Promise<void> {
    if (!pageId) return;
    await page.browser.refreshOpenBrowserPages();
    const { browser, taskTabs } = page.stores;
    const own = taskTabs.nativeIdFor(taskId);
    const listed = browser.snapshot().openBrowserPageState;
    const opened = listed.filter(({ openerId }) => openerId === pageId).map(({ id }) => id);
    const end = [pageId, own, ...opened.reverse()].find(
      (id) => browser.listedPage(id)?.url === execution?.url,
    );
    if (end && end !== own) await window.orvanBrowser?.setPageTaskOwner?.(end, taskId);
  }

  return {
    replayRecordedWorkflow,
    runRecordedWorkflow,
    recordedWorkflowLaunchMatch: (command) =>
      window.OrvanApi.json('/api/workflows/match-recorded', { method: 'POST', body: { command } }).then(
        ({ workflow }) => workflow ?? null,
        () => null,
      ),
  };
}

/** Runs a replay as the turn of a task. One that fails blocks the task, and does not fail the turn. */
async function replayAsTask(
  { id }: RecordedWorkflow,
  { signal, pageId }: { readonly signal: AbortSignal; readonly pageId: string },
): Promise<TaskResult> {
  const begin = performance.now();
  try {
    return (await replayRecordedWorkflow(id, { signal, pageId })).taskResult;
  } catch (error) {
    signal.throwIfAborted();
    const said = errorMessage(error);
    const detail = said || 'The recorded steps no longer match the site.';
    return {
      ok: false,
      mode: 'agent_turn',
      status: 'blocked',
      assistantMessage: said || 'The saved automation could not be replayed.',
      planSteps: [{ title: 'Replay saved automation', detail, status: 'blocked' }],
      execution: {
        ok: false,
        action: 'recorded_workflow_replay',
        workflowId: id,
        reason: 'recorded_workflow_replay_failed',
        retryable: failureFacts(error).retryable !== false,
        timings: { totalMs: Math.round(performance.now() - begin) },
      },
    };
  }
}
