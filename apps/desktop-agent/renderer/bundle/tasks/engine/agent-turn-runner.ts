/*
 * Sends each request one of three ways: to a task named by its id, to a new task in a tab behind
 * the screen, or through the turn on screen. On the last way a turn is placed, presented, begun,
 * dispatched and shown, in that order, by helpers that share one page and one set of parts. A
 * lease guards the time before a new task exists, and a hold accompanies a begun turn; both are
 * released in finally blocks, however the turn ends.
 */
import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult, TaskTurnOptions } from '../../../contracts/tasks/task-turn.ts';
import { registry } from '../../core/registry.ts';
import { userMessageIdFor } from '../../core/user-message-id.ts';
import {
  claimPreTaskLaunch,
  finishPreTaskLaunch,
  isCurrentPreTaskLaunch,
} from '../session/pre-task-launch.ts';
import { createDocumentTurns } from './document/run-document-turn.ts';
import { createTurnBeginning } from './turn/begin-turn.ts';
import { createTurnDispatch } from './turn/dispatch-turn.ts';
import { localExecutor } from './turn/local-executor.ts';
import { createTurnPlacement } from './turn/place-turn.ts';
import { createTurnPresentation } from './turn/present-turn.ts';
import { createTurnResultView } from './turn/show-turn-result.ts';
import { createTurnHold } from './turn/turn-hold.ts';
import type { PlacedTurn, RunningTurn, TurnParts } from './turn/turn-types.ts';

/** Runs one turn after the other: of the task on screen, or the first of a new task. */
export function createAgentTurnRunner(page: TaskExecutionCollaborators, parts: TurnParts) {
  const { taskSessionState: session } = page;
  const hold = createTurnHold(page, parts);
  const runDocumentTurn = createDocumentTurns(page, parts, hold);
  const placeTurn = createTurnPlacement(page, parts);
  const presentTurn = createTurnPresentation(page, parts);
  const beginTurn = createTurnBeginning(page, parts, hold);
  const dispatchTurn = createTurnDispatch(page, hold);
  const showTurnResult = createTurnResultView(page, parts);

  async function runAgentTurn(
    message: string,
    given: TaskTurnOptions = {},
  ): Promise<TaskResult | null | undefined> {
    // The task id is looked at first and so wins over startsUnseen. Neither of these ways claims a
    // lease or offers the text to the task input.
    if (given.taskId) return runDocumentTurn(given.taskId, message, given);
    if (given.startsUnseen) return runUnseen(message, given);
    const { currentTaskId, currentExecution } = session.snapshot();
    const hasMessage = message.trim() !== '' || Boolean(given.attachments?.length);
    const userMessageId = userMessageIdFor({ hasMessage, options: given }) ?? undefined;
    const taskInput = registry.getFeature('taskInput');
    // Text that the task input accepts is left to it, and the caller gets undefined instead of a
    // result. A turn with an execute of its own is never offered.
    if (!given.execute && taskInput?.submitText(message, currentTaskId ?? undefined, userMessageId)) {
      return undefined;
    }

    // Only a launch without a current task claims a lease. One that a newer launch has overtaken
    // ends with null before anything is placed.
    const lease = given.preTaskLaunchLease ?? (currentTaskId ? null : claimPreTaskLaunch(session));
    if (lease && !isCurrentPreTaskLaunch(session, lease)) return null;
    const execute = given.execute ?? localExecutor(currentExecution, message, page.localAgents);
    try {
      const options = { ...given, userMessageId, execute };
      const placed = await placeTurn({ message, options, lease });
      // The await keeps the finally block back until the turn has ended; a bare promise would
      // release the lease while the turn still runs.
      if ('turn' in placed) return await runTurn(placed.turn);
      if ('ended' in placed) return placed.ended;
      finishPreTaskLaunch(session, lease);
      return await runUnseen(message, options);
    } finally {
      finishPreTaskLaunch(session, lease);
    }
  }

  /** Begins a task in a tab of its own, beside the one that the user has turned to. */
  function runUnseen(message: string, options: TaskTurnOptions): Promise<TaskResult | null> {
    const { taskTabs, history, view } = page;
    const taskId = history.createTaskHistoryId();
    const title = history.titleFromCommand(
      parts.redactSensitiveMessage(options.taskTitle || options.displayMessage || message),
    );
    const { presentation, privateSession = false, pendingExecution } = options;
    view.app?.classList.remove('is-home-transitioning', 'is-task-transitioning');
    taskTabs.open(taskId, title, { privateSession, presentation, spaceId: page.activeNativeSpaceId() });
    taskTabs.setSnapshot(taskId, { id: taskId, title, messages: [], privateSession });
    page.browserNavigationActions.renderOpenBrowserPages();
    options.onTaskCreated?.(taskId);
    return runDocumentTurn(taskId, message, { ...options, pendingExecution: pendingExecution ?? {} });
  }

  async function runTurn(placed: PlacedTurn): Promise<TaskResult | null> {
    let turn: RunningTurn | null = null;
    try {
      const presented = presentTurn(placed);
      if (!presented) return null;
      turn = beginTurn(placed, presented);
      const { result, isDetached } = await dispatchTurn(turn);
      // A detached result is returned without being shown. Awaiting the view brings its failures
      // into the catch below, before the hold is released.
      return isDetached ? result : await showTurnResult(turn, result);
    } catch (failure) {
      return parts.workspaceTurnFailure(failure, turn?.output);
    } finally {
      if (turn) hold.release(turn);
    }
  }

  return Object.freeze({ runAgentTurn });
}
