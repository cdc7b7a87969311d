import type { HeldTask, TaskTabRecord } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { normalizedHttpUrl } from '../../../../page/utilities/url-utils.ts';
import type { PresentedTurn } from './present-turn.ts';
import type { TurnHold } from './turn-hold.ts';
import type { PlacedTurn, RunningTurn, TurnParts } from './turn-types.ts';

/** Gives a turn the hold on its task, and keeps what it began with wherever the task is kept. */
export function createTurnBeginning(page: TaskExecutionCollaborators, parts: TurnParts, hold: TurnHold) {
  const { conversation, history, taskSessionState: session, taskTabs, taskLifecycle } = page;

  function beginTurn(turn: PlacedTurn, { taskId, output }: PresentedTurn): RunningTurn {
    const tab = taskTabs.get(taskId);
    const turnId = history.createTaskHistoryId();
    const siteUrl = siteOf(tab) || turn.page.url || null;
    const entry = historyEntry(turn, taskId, turnId, siteUrl, tab);
    const previous = tab?.snapshot?.result as TaskResult | null | undefined;
    const working = parts.workingTaskResult(previous, turn.execution?.jobSearchState, turn.execution);
    const persisted = persistWorkingTurn(turn, entry, working);

    return {
      ...turn,
      ...hold.take(taskId, turnId),
      taskId,
      turnId,
      entry,
      working,
      siteUrl,
      output,
      persisted,
    };
  }

  function historyEntry(
    { displayText, page: { url } }: PlacedTurn,
    taskId: string,
    turnId: string,
    siteUrl: string | null,
    tab: TaskTabRecord | undefined,
  ): HeldTask {
    const { clientTaskStartedAt, currentTaskInitialCommand, currentTaskRevision } = session.snapshot();
    const title = page.view.taskTitle?.textContent || history.titleFromCommand(displayText);
    return {
      browserContext: url ? { kind: 'task', url, siteUrl: siteUrl || url } : (tab?.browserContext ?? null),
      id: taskId,
      agentDocument: tab?.agentDocument,
      revision: currentTaskRevision,
      lastTurnId: turnId,
      title: parts.redactSensitiveMessage(title),
      command: parts.redactSensitiveMessage(currentTaskInitialCommand || displayText),
      startedAt: new Date(clientTaskStartedAt || Date.now()).toISOString(),
      updatedAt: new Date().toISOString(),
      messages: conversation.currentConversationSnapshot(),
      // What the person answers now.
      result: tab?.snapshot?.result,
      presentation: tab?.presentation ?? taskLifecycle.currentTaskPresentationContract(),
    };
  }

  /**
   * Keeps a turn that has begun in its tab, the history and its to-do. Neither a lost entry nor a to-do that does not
   * answer keeps it from running.
   */
  function persistWorkingTurn(
    { privateSession, options }: PlacedTurn,
    entry: HeldTask,
    working: TaskResult,
  ): Promise<unknown> {
    const saved = { ...entry, result: working };
    taskTabs.setSnapshot(entry.id, { ...saved, streamingText: '', privateSession });
    return Promise.allSettled([
      // How a private turn ends is told to nobody, so neither is its beginning.
      !privateSession && options.execute && page.todos.taskBegan(entry.id, options.todoId),
      !privateSession && history.saveTaskHistory({ ...saved, result: history.historySafeResult(working) }),
    ]);
  }

  return beginTurn;
}

function siteOf(tab: TaskTabRecord | undefined): string {
  const { siteUrl, url } = tab?.browserContext ?? {};
  return normalizedHttpUrl(siteUrl || url);
}
