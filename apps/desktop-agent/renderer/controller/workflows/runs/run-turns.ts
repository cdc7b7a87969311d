// A run as the work of a task's turn, and the way back to a stored one.

import { errorMessage } from '#shared/coded-error.ts';
import { createStoppedTaskResult } from '#shared/tasks/stopped-result.ts';
import { isPendingApproval, type WorkflowRun } from '#shared/workflows/contract.ts';
import type { TaskTurnOptions } from '../../../contracts/tasks/task-turn.ts';
import type { WorkflowRunOperations } from '../../../contracts/workflows/operations.ts';
import { isRuntimeLost } from '../../../page/utilities/runtime-lost.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { askNext, hearWaiting, RUN_INTERRUPTED, showApprovedWork } from '../../tasks/contract.ts';
import { keepDecision, keepUnanswered, keepWords, settleUnanswered, tellSetback } from './kept-cards.ts';
import { createRunConversation, type RunTurn } from './run-conversation.ts';
import { failedRunResult, hasEnded, isWaiting, runMessage, workflowRunTaskResult } from './run-result.ts';

type RunConversation = ReturnType<typeof createRunConversation>;

const STATUS_TITLES: Partial<Record<WorkflowRun['status'], string>> = {
  completed: 'Automation completed',
  failed: 'Automation failed',
};

function converse(page: PageParts, turn: RunTurn): RunConversation {
  const { taskLifecycle, taskQuestions, connections, inlineJira, workflows } = page;
  const { openExternalAuthorizationUrl } = page.turns;
  const api = window.OrvanApi;
  return createRunConversation(
    { api, taskLifecycle, taskQuestions, connections, inlineJira, workflows, openExternalAuthorizationUrl },
    {
      ...turn,
      onAsked: () => hearWaiting(page, turn.owner().taskId),
      onAnswered: (said, openCard) => keepWords(page, turn.owner().taskId, said, openCard),
      onDecided: (isApproved, what, card) =>
        keepDecision(page, turn.owner().taskId, isApproved, { what, card }),
      onSetback: (setback) => tellSetback(page, turn.owner().taskId, setback),
      onPutOff: (run, what, card) => keepUnanswered(run, { what, card }),
      async isAllHeard() {
        const { taskId } = turn.owner();
        return !taskId || feature('proposals').isAllHeard(taskId);
      },
      onGoingOn: (stop) => letRunGoOn(page, turn.owner().taskId, stop),
    },
  );
}

/**
 * Shows that a run goes on, within the turn that drives it, or without one: after a restart, or a change in
 * words.
 */
function letRunGoOn(page: PageParts, taskId: string, stop: () => void): () => void {
  const { automationRuns } = page.stores.task.resources;
  automationRuns.set(stop, taskId);
  const end = showApprovedWork(page, taskId);
  return () => {
    automationRuns.delete(stop);
    end();
    // What was asked meanwhile comes after the outcome, which whoever waits for the run tells first.
    page.schedulePageTimeout(() => void page.followUps.drain(taskId), 0);
  };
}

/** What a turn executes to get a run and drive it. A failure blocks the task, and does not fail the turn. */
export function runExecutor(
  page: PageParts,
  name: string | undefined,
  obtain: (conversation: RunConversation) => WorkflowRun | Promise<WorkflowRun>,
): NonNullable<TaskTurnOptions['execute']> {
  return async (signal, { taskId, onAnswerDelta }) => {
    const conversation = converse(page, {
      // The signal tells whether the turn still speaks for its task, also after the user has been elsewhere.
      owner: () => page.taskLifecycle.captureTaskInteraction(taskId),
      onResuming: () => page.taskView.setTaskState('Working', 'is-working'),
      // A page that is loaded meanwhile finds the run by this, and asks again. The to-do leads there.
      async onWaiting(run) {
        const result = workflowRunTaskResult(run);
        await page.history.saveCurrentTaskHistory(result);
        await page.todos.taskEnded(taskId, result).catch(() => null);
      },
      signal,
      onAnswerDelta: (text) => onAnswerDelta(text, name),
    });
    let isStoppedByUser = false;
    // Stop also takes back what the run asks, and the conversation keeps that as a no.
    const withdraw = () => {
      const { scopes, taskTabs } = page.stores;
      isStoppedByUser = scopes.current(taskId)?.lifecycle.cancelRequested === true;
      if (isStoppedByUser) taskTabs.session(taskId)?.inlineApproval?.options.onRefuse?.();
      page.taskLifecycle.closeInlineTaskApproval(false, taskId);
      feature('taskInput').close(taskId);
    };
    signal.addEventListener('abort', withdraw);
    try {
      const driven = await conversation.drive(await obtain(conversation));
      const { id, pending } = driven;
      // Left waiting, it would ask again with the next look at the task. A turn that only gives way leaves it so.
      const run =
        isStoppedByUser && isPendingApproval(pending)
          ? await conversation.resume(id, { refused: true, approvalToken: pending.token })
          : driven;
      if (!hasEnded(run)) signal.throwIfAborted();
      const result = workflowRunTaskResult(run);
      // What was done until then, or perhaps done, has to be told.
      const { execution } = result;
      const isStopped = signal.aborted && !execution?.outcomeUnknown;
      return isStopped ? createStoppedTaskResult({ execution, message: runMessage(run) }) : result;
    } catch (failure) {
      signal.throwIfAborted();
      return failedRunResult(isRuntimeLost(failure) ? RUN_INTERRUPTED : errorMessage(failure));
    } finally {
      signal.removeEventListener('abort', withdraw);
      void feature('todos').refresh();
    }
  };
}

export function createRunOperations(page: PageParts): WorkflowRunOperations {
  function here(): RunConversation {
    const owner = page.taskLifecycle.captureTaskInteraction();
    const onResuming = () => page.taskView.setTaskState('Working', 'is-working');
    return converse(page, { owner: () => owner, onResuming });
  }

  const showStatus = (run: WorkflowRun) =>
    page.dialogs.openOrvanDialog({
      title: STATUS_TITLES[run.status] ?? 'Automation running',
      detail: runMessage(run),
      confirmLabel: 'Done',
    });

  /**
   * Goes on with a run in a task. Work, questions and results need a conversation, and the list of to-dos is
   * none.
   */
  function continueInTask(run: WorkflowRun, how: { retry?: boolean } | null): Promise<unknown> {
    const { id, todoId, workflowName: name } = run;
    const drive = runExecutor(page, name, ({ resume }) => (how ? resume(id, how) : run));
    const execute: typeof drive = async (signal, context) => {
      if (how && todoId) await page.todos.taskBegan(context.taskId, todoId).catch(() => null);
      return drive(signal, context);
    };
    return page.turns.startNewTask(name, '', { taskTitle: name, displayMessage: `@${name}`, execute });
  }

  return {
    workflowRunTaskResult,
    tellWhatBecame: (run, taskId) => settleUnanswered(page, taskId, run),

    retryWorkflowRun(runId, said = 'Try again') {
      const execute = runExecutor(page, undefined, ({ resume }) => resume(runId, { retry: true }));
      return askNext(page, said, { displayMessage: said, execute });
    },

    async handleWorkflowRun(given, { showStatusDialog, since }) {
      const run = await here().drive(given, since);
      if (showStatusDialog && !isWaiting(run)) await showStatus(run);
      return run;
    },

    async viewWorkflowRun(runId, { resume, retry }) {
      if (page.document.isInternal)
        return window.orvanBrowser?.internalAction?.({ type: 'resume-workflow-run', runId });
      try {
        const { run, interrupted } = await window.OrvanApi.json(
          `/api/workflow-runs/${encodeURIComponent(runId)}`,
          {
            cache: 'no-store',
          },
        );
        const isGoing = run.status === 'running' || run.status === 'pending';
        if (isGoing && !interrupted) return await showStatus(run);
        const isRetry = retry === true && run.status === 'failed';
        // It is never continued. Another run asks before it writes anything, and tells of a post that may be there.
        if (isRetry && run.failure?.outcomeUnknown)
          return await page.workflows.runComposedWorkflow(run.workflowId, { inputs: run.inputs });
        const goesOn = interrupted || isRetry || (resume && run.status === 'needs_input');
        return await continueInTask(run, goesOn ? { retry: isRetry } : null);
      } catch (failure) {
        const detail = errorMessage(failure) || 'Could not load this automation run.';
        return await page.dialogs.openOrvanDialog({
          title: 'Automation run unavailable',
          detail,
          confirmLabel: 'Close',
        });
      } finally {
        void feature('todos').refresh();
      }
    },
  };
}
