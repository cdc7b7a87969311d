/*
 * Puts the outcome of a turn on screen. A result is normalized and then takes one path: a stopped
 * turn is shown at once, a billing result or a possible revenue summary is put off until more is
 * known and then rendered again, and the rest goes on to the task document. Put-off renders share
 * a generation counter and the session and workspace epochs, by which an outdated one is dropped.
 * On the last path the waits are worked out first, then the session is updated, the result
 * presented, and a browser opened if a login or recording needs it.
 */
import { textOf } from '#shared/checks.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../../contracts/tasks/task-execution-controller.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { sendPageEvent } from '../../../../page/utilities/page-events.ts';
import { registry } from '../../../core/registry.ts';
import { showDraftHeader } from '../draft-header.ts';
import { createConversationResult } from './conversation-result.ts';
import { resultWaits } from './result-waits.ts';

export type ResultParts = Pick<TaskExecutionController, 'setTaskAgentName' | 'openLoginForExecution'>;

interface RenderOptions {
  /**
   * Set on the second pass, so that the same result does not wait for the summary format again.
   */
  readonly chartmogulFormatReady?: boolean;
}

/** Shows how a turn of the task on screen ended. What must be found out first, is; unless something newer comes. */
export function createResultApplication(page: TaskExecutionCollaborators, parts: ResultParts) {
  const { conversation, resultFormat, taskView, taskSessionState: session, workspaceState } = page;
  const { present } = createConversationResult(page, parts);
  // Counts the calls of renderResult, so a newer result makes put-off renders of older ones
  // outdated.
  let generation = 0;

  function renderResult(given: TaskResult, { chartmogulFormatReady = false }: RenderOptions = {}): void {
    generation++;
    taskView.setDuration(taskView.durationMsFromResult(given));
    // A put-off result passes through here a second time, already normalized.
    const result = resultFormat.normalizeUserFacingResult(given);
    if (isUserStoppedResult(result)) {
      renderStopped(result);
      return;
    }
    session.patch({ workflowSaveSuggestionVisible: isWorthSaving(result) });
    // The presence of the key counts, not its value. A failed lookup sets it to null, which also
    // ends the asking. A resolved billing result must carry the key, or it would be looked up
    // again.
    if (page.billing.isAskBillingResult(result) && !Object.hasOwn(result, 'creditAccountVerified')) {
      void renderWithAccount(result);
      return;
    }
    if (!chartmogulFormatReady && mayBeRevenueSummary(result)) {
      renderLater(resultFormat.ensureChartmogulSummaryFormat(), () => {
        renderResult(result, { chartmogulFormatReady: true });
      });
      return;
    }
    taskView.renderJobSearchChat(
      result.execution?.jobSearchState,
      result.status === 'working' ? 'Working' : undefined,
    );
    registry.getFeature('sidebar')?.tooltip.hide();
    taskView.resetViewportPosition();
    // While the user browses directly, the result is only recorded as the current execution. Its
    // text is not presented and no page is opened over the one in view.
    if (isBrowsingDirectly()) {
      taskView.setTaskPresentation({
        awaitingLogin: false,
        agentInputPending: false,
        workflowTeaching: false,
      });
      session.patch({ currentExecution: executionOf(result) });
      return;
    }
    showTaskDocument();
    applyToTask(result, page.browserSessionState.resources.browserPreparedExecutions);
  }

  // Takes the result before withCommand may copy it, because the prepared set knows executions by
  // identity.
  function applyToTask(given: TaskResult, prepared: WeakSet<object>): void {
    const waits = resultWaits(given, page);
    const { waitingForLogin, waitingForWorkflowRecording, providerConnectionNeedsAttention } = waits;
    // Comes before the check for restored history, so a task that is shown again sends it too.
    if (providerConnectionNeedsAttention) sendPageEvent('mcp-refresh');
    taskView.setTaskPresentation({
      awaitingLogin: waitingForLogin,
      workflowTeaching: waitingForWorkflowRecording,
    });
    // Must happen before the patch and before present, so that both see an execution that knows
    // which request to try again.
    const result = withCommand(given, session.snapshot().currentTaskCommand);
    const { execution } = result;
    session.patch({ currentExecution: executionOf(result) });
    if (execution?.personalAgentDraftId) showDraftHeader();
    taskView.setTaskRoute(taskView.taskRouteForResult(result));
    if (waitingForLogin) {
      // Scheduled for restored tasks as well, unlike the opening of a page further down.
      page.browserNavigationActions.scheduleLoginContinuationCheck({
        loading: false,
        url: page.browserSessionState.snapshot().currentBrowserUrl,
        title: textOf(page.view.browserPanelTitle?.textContent),
      });
    }
    page.widgets.showMusicExecution(execution);
    page.widgets.showCalendarExecution(execution);
    present(result, waits);
    taskView.renderObservations(result);
    // A task restored from history is shown but opens no browser; what follows is for live turns.
    if (session.snapshot().restoringTaskHistory) return;

    // Looks up the given execution, not the one from withCommand: a copy is a different object and
    // would never be found in a WeakSet, so the login page would open again.
    const isPrepared = Boolean(given.execution && prepared.has(given.execution));
    if (waitingForLogin && execution?.url && !isPrepared) {
      void parts.openLoginForExecution(execution, `${execution.loginService || 'Service'} login`);
    }
    if (waitingForWorkflowRecording) {
      const preserveCurrentPage = execution?.preserveCurrentPage === true;
      void page.browserNavigationActions.openWorkflowTeachingBrowser({ preserveCurrentPage });
    }
  }

  /** Shows a turn that the user stopped: it says so, and asks for nothing. */
  function renderStopped(result: TaskResult): void {
    // No waits are worked out on this path, so a stopped login or recording cannot open a page.
    const { execution } = result;
    taskView.stopWorkingActivity();
    conversation.removeTransientWorkingMessage();
    taskView.setTaskState('');
    taskView.setTaskPresentation({ conversationalWait: false, agentInputPending: false, directAnswer: true });
    session.patch({ agentConversation: true, currentExecution: executionOf(result) });
    if (execution?.jobSearchState) taskView.renderJobSearchChat(execution.jobSearchState);
    if (execution?.agentBrief) registry.getFeature('agentPreferences')?.render(execution.agentBrief);
    parts.setTaskAgentName(textOf(execution?.agentName).trim());
    // Keeps a stop that is rendered twice from being said twice: the second time, the assistant's
    // message already stands last.
    const last = conversation.conversationMessages().at(-1);
    // What the person has approved is no answer yet.
    if (last?.role !== 'assistant' || last.decision) {
      conversation.appendMessage('assistant', conversation.resultConversationMessage(result), [], {
        execution,
        status: textOf(result.status),
      });
    }
    showTaskDocument();
    page.assistantActions.updateAssistantDockVisibility();
  }

  /** Shows a result once it is known what the account may do, which decides what it says. */
  async function renderWithAccount(result: TaskResult): Promise<void> {
    // Taken before the await, so that it describes the moment of asking and not that of the
    // answer.
    const isCurrent = rememberMoment();
    // Used if the lookup fails: the user then reads the general message for status 402 instead of
    // nothing.
    const unresolved = {
      ...result,
      creditAccountVerified: null,
      assistantMessage: resultFormat.assistantTurnErrorMessage({ status: 402 }, null),
    };
    const resolved = await page.billing.resolveAskBillingResult(result).catch(() => unresolved);
    if (isCurrent()) renderResult(resolved);
  }

  function renderLater(preparation: Promise<unknown>, render: () => void): void {
    const isCurrent = rememberMoment();
    // The catch comes before the then, so a preparation that fails still leads to a render, just
    // without what it would have brought.
    void preparation
      .catch(() => undefined)
      .then(() => {
        if (isCurrent()) render();
      });
  }

  // Returns a check that holds as long as nothing has moved on. With generation 4, task 'a' and
  // epochs 2 and 7 the moment is '4|a|2|7'; another result makes it '5|a|2|7', and the older
  // render is dropped. Switching tasks has the same effect.
  function rememberMoment(): () => boolean {
    const moment = () => {
      const { currentTaskId, sessionEpoch } = session.snapshot();
      return [generation, currentTaskId, sessionEpoch, workspaceState.snapshot().selectionEpoch].join('|');
    };
    const remembered = moment();
    return () => moment() === remembered;
  }

  /**
   * Whether the user may be offered to save the task as a workflow. Asking counts the repetition, so private and
   * restored tasks must not ask.
   */
  function isWorthSaving(result: TaskResult): boolean {
    const isCounted = !session.snapshot().restoringTaskHistory && !page.taskPrivacy.isCurrent();
    const isAgentsOwn = Boolean(result.execution?.jobSearchState);
    // The counting call stands last, so the conditions before it can keep it from running.
    return isCounted && !isAgentsOwn && resultFormat.shouldSuggestWorkflowForResult(result);
  }

  function mayBeRevenueSummary({ execution, ok, assistantMessage, message, error }: TaskResult): boolean {
    const text = assistantMessage || message || error || '';
    // A result with an execution is never taken for a summary, whatever its text says.
    return !execution && ok !== false && resultFormat.mayBeChartmogulSummary(text);
  }

  function isBrowsingDirectly(): boolean {
    const { browserSessionState: browser } = page;
    const isShown = browser.isBrowserPanelVisible() && browser.snapshot().directBrowseMode;
    return workspaceState.presentation().directBrowserOwnsDocument && isShown;
  }

  function showTaskDocument(): void {
    const isOpen = workspaceState.snapshot().historyTaskChromeOpen;
    // With the browser panel in view and the task chrome closed, the document is not brought up.
    if (page.browserSessionState.isBrowserPanelVisible() && !isOpen) return;
    const title = page.view.taskTitle?.textContent || session.snapshot().currentTaskCommand || 'Task';
    void taskView.showHistoryTaskChrome(title, { givesWay: true });
  }

  return Object.freeze({ renderResult });
}

/** The result with the request that brought it about. What has failed can be tried again with the last one. */
function withCommand(result: TaskResult, lastRequest: string): TaskResult {
  const { execution, status } = result;
  // The last request is used for a failed execution that is not waiting for input. A 'blocked' one
  // after 'Move card 12' gets that as its command; a 'needs_input' one does not, because the
  // user's next reply belongs to it.
  const hasFailed = execution?.ok === false && status !== 'needs_input';
  const executableCommand = result.executableCommand || (hasFailed && lastRequest);
  // A command already on the execution wins. With nothing to add, the same object comes back;
  // otherwise the result and its execution are copied and the given ones stay as they were.
  if (!execution || execution.executableCommand || !executableCommand) return result;
  return { ...result, execution: { ...execution, executableCommand } };
}

/** The execution of a result. A result without one is kept in its place, as it has the same members. */
function executionOf(result: TaskResult): NonNullable<TaskResult['execution']> {
  return result.execution ?? (result as NonNullable<TaskResult['execution']>);
}
