import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import { withTurnAgent } from '#shared/turns/turn-agent.ts';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { registry } from '../../../core/registry.ts';
import { surfaceState } from '../../../core/surface-state.ts';
import { agentOfTurn } from '../agent-turn-request.ts';
import { isCompletedSuccess } from '../results/result-agent.ts';
import { createBackgroundSettlement } from './settle-in-background.ts';
import { checkedExport, unpresentedResult } from './turn-results.ts';
import type { RunningTurn, TurnParts } from './turn-types.ts';

/** Shows and keeps how a turn ended, as long as nothing newer has taken its place. */
export function createTurnResultView(page: TaskExecutionCollaborators, parts: TurnParts) {
  const { conversation, history, taskSessionState: session, taskTabs, taskView, view } = page;
  const settleInBackground = createBackgroundSettlement(page);
  const place = surfaceState('task-result');

  async function showTurnResult(turn: RunningTurn, outcome: TaskResult): Promise<TaskResult> {
    turn.record.stopResponse();
    let result = outcome;
    try {
      result = await finalResult(turn, outcome);
      const isShown = isCurrent(turn) && (await show(turn, result));
      return isShown ? result : await settleInBackground(turn, result);
    } catch (failure) {
      const unpresented = unpresentedResult(failure, turn.execution?.presentation);
      const failed = withTurnAgent(unpresented, agentOfTurn(turn));
      return showFailure(turn, failed);
    }
  }

  async function finalResult(turn: RunningTurn, outcome: TaskResult): Promise<TaskResult> {
    const { clientTimings } = outcome;
    // Whatever the runtime still answered, the user's stop stands, unless something may have been done.
    const isTold = isUserStoppedResult(outcome) || outcome.execution?.outcomeUnknown === true;
    const ended =
      turn.record.cancelled && !isTold
        ? { ...parts.stoppedTaskResult(outcome.execution ?? turn.execution), clientTimings }
        : checkedExport(outcome, turn.entry.messages);
    // A request that failed as a whole, as on a full disk, tells no status, and the task would go on as "Working".
    const settled = ended.ok === false && !ended.status ? { ...ended, status: 'blocked' as const } : ended;
    const answered = withTurnAgent(settled, agentOfTurn(turn));
    const { presentation } = page;
    const execution =
      answered.execution && presentation.applyPresentationContract(answered.execution, turn.contract);
    const identified = { ...answered, execution: execution ?? answered.execution };
    const { agentBrief, agentDetails: visibility } = turn.options;
    const details = { agentBrief, visibility, asked: turn.execution };
    const detailed = presentation.applyAgentDetails(identified, details) ?? identified;
    return page.billing.resolveAskBillingResult(page.resultFormat.normalizeUserFacingResult(detailed));
  }

  /** Shows a turn's result. False when the user turned away before the answer was there. */
  async function show(turn: RunningTurn, result: TaskResult): Promise<boolean> {
    const { taskId, isFollowUp, brief } = turn;
    // A job search only tells how it gets on, so its answer is still to be read.
    const isRead = isCompletedSuccess(result) && !turn.execution?.jobSearchState;
    const returnToPlace = isRead ? conversation.placeOfReader() : null;
    taskView.stopWorkingActivity();
    view.messages?.removeAttribute('aria-busy');
    if (!isFollowUp && !returnToPlace) taskView.resetViewportPosition();
    storeOnTab(taskId, { result, streamingText: '' });

    await parts.prepareBrowserForResult(result);
    if (!isCurrent(turn)) return false;
    parts.renderResult(result);
    if (returnToPlace) {
      returnToPlace();
      // A new message scrolls into view with the next frame.
      requestAnimationFrame(returnToPlace);
    }
    if (brief) {
      parts.setTaskAgentName(turn.execution?.agentName);
      registry.getFeature('agentPreferences')?.render(turn.execution?.agentBrief);
    }
    storeOnTab(taskId, {
      result,
      messages: conversation.currentConversationSnapshot(),
    });

    const saved = save(turn, result);
    if (page.resultFormat.shouldReturnCompletedTaskToWorkspace(result)) {
      await page.browserNavigationActions.closeInAppBrowser();
      if (isCurrent(turn)) void taskView.showHistoryTaskChrome(view.taskTitle?.textContent || 'Task');
    }
    await saved;
    if (!isCurrent(turn)) return true;
    showAround(result);
    if (!turn.options.execute) page.continueWorkflowRun?.(result, taskId);
    if (!returnToPlace) settleViewport(turn);
    return true;
  }

  async function save({ privateSession, taskId, options }: RunningTurn, result: TaskResult): Promise<void> {
    if (privateSession) return;
    await history.saveCurrentTaskHistory(result).catch(() => null);
    await history.refreshTaskSwitcher();
    if (options.execute) await page.todos.taskEnded(taskId, result).catch(() => null);
  }

  function settleViewport({ isFollowUp, execution }: RunningTurn): void {
    requestAnimationFrame(() => {
      conversation.settleCompletedConversationViewport(isFollowUp, Boolean(execution?.jobSearchState));
    });
  }

  function showAround(result: TaskResult): void {
    void history.refreshPromotedWorkflows();
    place.patch('details', { hidden: false });
    place.patch('output', { children: JSON.stringify(result, null, 2) });
  }

  /**
   * Keeps and shows the failure of an answer that cannot be shown. It is neither lost nor taken for one that never
   * came.
   */
  function showFailure(turn: RunningTurn, result: TaskResult): TaskResult {
    const { taskId, entry, privateSession } = turn;
    if (!isLatest(turn)) return result;
    const text = String(result.assistantMessage);
    const failed: TaskTabSnapshot = {
      ...entry,
      ...taskTabs.get(taskId)?.snapshot,
      updatedAt: new Date().toISOString(),
      result,
      streamingText: '',
      messages: [...entry.messages, { role: 'assistant', text }],
    };
    taskTabs.setSnapshot(taskId, failed);
    const safe = { ...failed, result: history.historySafeResult(result) };
    if (!privateSession) void history.saveTaskHistory(safe).catch(() => null);
    if (!isProjected(turn)) return result;

    let isRendered = false;
    parts.runUiRecoverySteps(
      () => {
        parts.renderResult(result);
        isRendered = true;
      },
      () => taskView.stopWorkingActivity(),
      () => view.messages?.removeAttribute('aria-busy'),
      () => taskView.setTaskPresentation({ conversationalWait: false, directAnswer: true }),
      () => parts.setWorkspaceGenerationRunning(false),
      () => {
        if (isRendered) return;
        conversation.removeTransientWorkingMessage();
        conversation.appendMessage('assistant', text);
      },
      () => {
        view.statusEl.textContent = 'Response interrupted — retry the task';
      },
    );
    return result;
  }

  function isLatest({ taskId, turnId }: RunningTurn): boolean {
    return taskTabs.get(taskId)?.snapshot?.lastTurnId === turnId;
  }

  function isProjected({ taskId, epoch, output }: RunningTurn): boolean {
    const { currentTaskId, sessionEpoch } = session.snapshot();
    return epoch === sessionEpoch && taskId === currentTaskId && output?.isVisible() !== false;
  }

  function isCurrent(turn: RunningTurn): boolean {
    return isLatest(turn) && isProjected(turn);
  }

  function storeOnTab(taskId: string, fields: Partial<TaskTabSnapshot>): void {
    const updatedAt = new Date().toISOString();
    taskTabs.updateSnapshot(taskId, (stored) => ({ ...stored, ...fields, updatedAt }));
  }

  return showTurnResult;
}
