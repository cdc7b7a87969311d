/*
 * Stores the result of a turn whose task is not being watched, first in the task's tab and then,
 * unless the session is private, in the history. If the user has meanwhile come back to the task,
 * it is restored on screen from there. A turn that is no longer the latest of its task changes
 * nothing, and in each case the caller gets its result back unchanged.
 */
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { askedStep } from '../../answers/approvals/pending-approval.ts';
import { withAnswer } from '../../conversation/messages/with-answer.ts';
import type { RunningTurn } from './turn-types.ts';

/** Keeps how a turn ended while the user is elsewhere: the answer waits in the task's tab and in the history. */
export function createBackgroundSettlement(page: TaskExecutionCollaborators) {
  const { conversation, history, taskTabs, taskLifecycle } = page;
  // A later turn writes its own id into the tab's snapshot, and a closed tab has none; both make
  // this false.
  const isLatest = ({ taskId, turnId }: RunningTurn) => taskTabs.get(taskId)?.snapshot?.lastTurnId === turnId;

  return async function settleInBackground(turn: RunningTurn, result: TaskResult): Promise<TaskResult> {
    const { taskId, privateSession, options } = turn;
    if (!isLatest(turn)) return result;
    const settled = settledSnapshot(turn, result);
    taskTabs.setSnapshot(taskId, settled);
    const safe = { ...settled, result: history.historySafeResult(result) };
    if (!privateSession) await history.saveTaskHistory(safe).catch(() => null);
    // Asked again because a newer turn may have begun while the history was being saved.
    if (isLatest(turn) && isProjectedAgain(turn)) {
      const isShown = await history.restoreTaskHistory(taskId, { taskTab: true, preserveBrowser: true });
      if (isShown && !options.execute) page.continueWorkflowRun?.(result, taskId);
    }
    // For a private turn neither a to-do nor the task list is updated.
    if (privateSession) return result;
    if (options.execute) await page.todos.taskEnded(taskId, result).catch(() => null);
    await history.refreshTaskSwitcher();
    return result;
  };

  function settledSnapshot(
    { taskId, entry, privateSession, displayText }: RunningTurn,
    result: TaskResult,
  ): TaskTabSnapshot {
    const stored = taskTabs.get(taskId)?.snapshot;
    const presentation = stored?.presentation ?? entry.presentation;
    const text = conversation.resultConversationMessage(result).trim();
    const asked = askedStep(displayText, history.historySafeResult(result));
    // The order of the spreads counts: what the tab holds now wins over what the turn began with,
    // and the fields below win over both.
    return {
      ...entry,
      ...stored,
      privateSession,
      updatedAt: new Date().toISOString(),
      result,
      presentation: taskLifecycle.taskPresentationContract(result, presentation) ?? presentation,
      streamingText: '',
      messages: withAnswer(stored?.messages ?? entry.messages, text, asked),
    };
  }

  /** Whether the user has come back to the task meanwhile. */
  function isProjectedAgain({ taskId, output }: RunningTurn): boolean {
    // Without a captured output, being back is judged from the session's current task together
    // with the open task chrome or the task's document in the browser.
    if (output) return output.isProjected();
    const isCurrent = page.taskSessionState.snapshot().currentTaskId === taskId;
    const isShown =
      page.workspaceState.snapshot().historyTaskChromeOpen ||
      page.browserSessionState.snapshot().currentBrowserUrl === taskTabs.documentUrl(taskId);
    return isCurrent && isShown;
  }
}
