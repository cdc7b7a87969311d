import { errorMessage } from '#shared/coded-error.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult, TaskTurnOptions } from '../../../../contracts/tasks/task-turn.ts';
import { sendAgentTurnRequest } from '../agent-turn-request.ts';
import type { TurnHold } from '../turn/turn-hold.ts';
import type { TurnParts } from '../turn/turn-types.ts';
import { createDocumentSettlement } from './document-settlement.ts';
import { createDocumentStorage } from './document-storage.ts';
import { type DocumentTurn, openDocumentTurn } from './open-document-turn.ts';

/** Runs turns of tasks in document tabs. Such a task is shown from what its tab keeps, whenever it is on screen. */
export function createDocumentTurns(page: TaskExecutionCollaborators, parts: TurnParts, hold: TurnHold) {
  const { taskTabs } = page;
  const storage = createDocumentStorage(page);
  const settle = createDocumentSettlement(page, parts, storage);

  async function runDocumentTurn(
    taskId: string,
    message: string,
    options: TaskTurnOptions,
  ): Promise<TaskResult | null> {
    const tab = taskTabs.get(taskId);
    if (!tab?.snapshot) return null;
    if (page.taskExecutionScopes.current(taskId)) throw new Error('This task already has a running turn.');

    const turn = openDocumentTurn(page, { ...parts, take: hold.take }, tab, tab.snapshot, message, options);
    try {
      if (!(await start(turn))) return null;
      hold.followAnswer(turn);
      const outcome = await dispatch(turn);
      if (!outcome) return turn.working;
      const result = await settle(turn, outcome);
      if (!turn.privateSession && options.execute)
        await page.todos.taskEnded(taskId, result).catch(() => null);
      return result;
    } finally {
      hold.release(turn);
    }
  }

  /** False when the document was closed before anything was asked. */
  async function start(turn: DocumentTurn): Promise<boolean> {
    const { taskId, entry, working, privateSession, options } = turn;
    if (!privateSession && options.execute)
      void page.todos.taskBegan(taskId, options.todoId).catch(() => null);
    page.taskLifecycle.clearTaskInteractions({ taskId, preserveAgentPreferences: true });
    // What can't be saved is asked all the same: its answer tells of the trouble.
    if (turn.isDocumentOpen())
      await storage.store(turn, { ...entry, result: working as typeof entry.result }).catch(() => null);
    await storage.project(turn);
    await page.bridge?.claimTaskSession?.(taskId, { privateSession }).catch(() => null);
    return turn.isDocumentOpen();
  }

  /** Null when the page let go of the turn, which goes on in the runtime. */
  async function dispatch(turn: DocumentTurn): Promise<TaskResult | null> {
    const { signal } = turn.scope.controller;
    try {
      return await (turn.options.execute ? hold.execute(turn, turn.options.execute) : request(turn));
    } catch (failure) {
      if (signal.aborted && !turn.record.cancelled && !turn.options.execute) {
        hold.followFromRuntime(turn);
        return null;
      }
      return {
        ok: false,
        status: 'blocked',
        assistantMessage: errorMessage(failure) || 'This task could not finish. Try again.',
        execution: turn.execution,
      };
    }
  }

  function request(turn: DocumentTurn): Promise<TaskResult> {
    const { tab, options } = turn;
    const activePageContext = options.activePageContext === true;
    const context = activePageContext ? tab.browserContext : undefined;
    return sendAgentTurnRequest(page, turn, {
      activePageContext,
      activeBrowserUrl: context?.url ?? null,
      activeBrowserPageId: (activePageContext && tab.nativeId) || null,
      sourceWebsiteUrl: context?.siteUrl ?? null,
    });
  }

  return runDocumentTurn;
}
