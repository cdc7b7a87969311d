import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { TaskExecutionCollaborators } from '../../../contracts/features/task-execution-collaborators.ts';
import type {
  ExecutionScopeEntry,
  LaunchLease,
  WorkspaceTurn,
} from '../../../contracts/features/task-session.ts';
import type { TaskResult, TaskTurnOptions } from '../../../contracts/features/task-turn.ts';
import type { TaskTabSnapshot } from '../../../contracts/globals/task-tabs.ts';
import { brandText } from '../../core/brand-text.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { userMessageIdFor } from '../../core/user-message-id.ts';
import {
  claimPreTaskLaunch,
  finishPreTaskLaunch,
  isCurrentPreTaskLaunch,
} from '../session/pre-task-launch.ts';
import { sendAgentTurnRequest } from './agent-turn-request.ts';
import type { GenerationControl } from './generation-control.ts';
import type { TaskStatusServices } from './task-status.ts';

export interface TurnRunnerParts {
  readonly status: TaskStatusServices;
  readonly generation: GenerationControl;
  readonly renderResult: (result: TaskResult) => void;
}

interface BegunTurn {
  readonly message: string;
  readonly options: TaskTurnOptions;
  readonly displayMessage: string;
  readonly isFollowUp: boolean;
  readonly privateSession: boolean;
  readonly epoch: number;
  readonly lease: LaunchLease | null;
}

interface RunningTurn extends BegunTurn {
  readonly taskId: string;
  readonly turnId: string;
  readonly entry: TaskHistoryEntry;
  readonly scope: ExecutionScopeEntry;
  readonly record: WorkspaceTurn;
}

const TRANSITION_MS = 260;

/** Runs one turn after the other: of the task on screen, or the first of a new task. */
export function createAgentTurnRunner(page: TaskExecutionCollaborators, parts: TurnRunnerParts) {
  const { conversation, history, taskTabs, taskView, taskSessionState: session, view } = page;
  const header = surfaceState('taskHeader');
  const snapshot = () => session.snapshot();

  async function runAgentTurn(message: string, options: TaskTurnOptions = {}) {
    const given = options.preTaskLaunchLease ?? null;
    const lease = given ?? (snapshot().currentTaskId ? null : claimPreTaskLaunch(session));
    if (lease && !isCurrentPreTaskLaunch(session, lease)) return null;
    try {
      const begun = await begin(message, withUserMessageId(message, options), lease);
      return begun && (await present(begun));
    } finally {
      finishPreTaskLaunch(session, lease);
    }
  }

  async function begin(
    message: string,
    options: TaskTurnOptions,
    lease: LaunchLease | null,
  ): Promise<BegunTurn | null> {
    const isFollowUp = Boolean(snapshot().currentTaskId) && !lease;
    const epoch = snapshot().sessionEpoch + 1;
    session.patch({
      sessionEpoch: epoch,
      currentTaskRevision: isFollowUp ? snapshot().currentTaskRevision + 1 : 1,
      currentTaskCommand: parts.status.redactSensitiveMessage(message),
      currentExecution: isFollowUp ? snapshot().currentExecution : (options.pendingExecution ?? null),
      liveExecutionActivity: [],
    });
    if (!isFollowUp && !options.preserveBrowser) {
      await page.browserNavigationActions.closeInAppBrowser({
        preserveRendererCanvas: options.fromHome === true,
      });
      const isOvertaken =
        epoch !== snapshot().sessionEpoch || (lease && !isCurrentPreTaskLaunch(session, lease));
      if (isOvertaken) return null;
    }
    return {
      message,
      options,
      displayMessage: parts.status.redactSensitiveMessage(options.displayMessage || message),
      isFollowUp,
      privateSession: isFollowUp ? page.taskPrivacy.isCurrent() : options.privateSession === true,
      epoch,
      lease,
    };
  }

  async function present(begun: BegunTurn): Promise<TaskResult | null> {
    let turn: RunningTurn | null = null;
    try {
      const taskId = begun.isFollowUp ? snapshot().currentTaskId : selectNewTask(begun);
      if (!taskId) return null;
      showWorking(begun, taskId);
      turn = startTurn(begun, taskId);
      return await settle(turn, await dispatch(turn));
    } catch (failure) {
      return parts.generation.workspaceTurnFailure(failure);
    } finally {
      if (turn) finish(turn);
    }
  }

  function selectNewTask({
    displayMessage,
    options,
    lease,
    epoch,
    privateSession,
  }: BegunTurn): string | null {
    const taskId = history.createTaskHistoryId();
    const startedAt = Date.now();
    const selection = { taskId, initialCommand: displayMessage, startedAt, lease, sessionEpoch: epoch };
    if (!session.beginSelectedTask(selection)) return null;
    conversation.clearConversation();
    page.taskPrivacy.setCurrent(privateSession);
    const title = history.titleFromCommand(options.taskTitle || displayMessage);
    header.patch('task-title', { children: title });
    header.patch('started-at', { children: page.formatClockTime(startedAt) });
    taskTabs.open(taskId, title, {
      privateSession,
      presentation: options.presentation,
      spaceId: page.activeNativeSpaceId(),
    });
    options.onTaskCreated?.(taskId);
    return taskId;
  }

  function showWorking({ displayMessage, options, isFollowUp }: BegunTurn, taskId: string): void {
    session.patch({ draftOpen: false });
    view.app?.classList.remove('is-home-transitioning', 'is-new-task-entering');
    view.app?.classList.add('is-task-transitioning');
    setTimeout(() => view.app?.classList.remove('is-task-transitioning'), TRANSITION_MS);

    taskView.setPrimaryNavigation('');
    void taskView.showHistoryTaskChrome(taskTabs.get(taskId)?.title ?? displayMessage);
    if (!options.suppressInitialUserMessage) {
      conversation.appendMessage('user', userMessageText(displayMessage, options));
    }
    conversation.appendRespondingMessage();
    taskView.setTaskPresentation({
      awaitingLogin: false,
      agentInputPending: false,
      workflowTeaching: false,
      conversationalWait: true,
      directAnswer: true,
    });
    if (!isFollowUp) taskView.resetViewportPosition();
    view.messages?.setAttribute('aria-busy', 'true');
    taskView.setTaskState('Working', 'is-working');
  }

  function startTurn(begun: BegunTurn, taskId: string): RunningTurn {
    const turnId = history.createTaskHistoryId();
    const entry = historyEntry(taskId, turnId);
    const working = parts.status.workingTaskResult(null, undefined, snapshot().currentExecution);
    storeSnapshot(taskId, { ...entry, privateSession: begun.privateSession, streamingText: '' }, working);
    if (!begun.privateSession) void history.saveTaskHistory({ ...entry, result: working }).catch(() => null);

    const scope = page.taskExecutionScopes.start(taskId, 'workspace', { turnId });
    const record: WorkspaceTurn = { execution: scope, cancelled: false, stopResponse: () => false };
    page.taskRuntime.workspaceTurns.set(taskId, record);
    parts.generation.syncWorkspaceGenerationControl();
    return { ...begun, taskId, turnId, entry, scope, record };
  }

  async function dispatch(turn: RunningTurn): Promise<TaskResult> {
    const { options, taskId, turnId, record } = turn;
    const { signal } = turn.scope.controller;
    try {
      if (options.execute) {
        record.stopResponse = page.streaming.claimAgentResponseTurn(taskId, turnId, { workspace: true });
        const onAnswerDelta = (text: string, agentName?: string) =>
          page.streaming.applyAgentResponseDelta({
            threadId: taskId,
            streamTurnId: turnId,
            workspace: true,
            text,
            agentName,
          });
        const context = { taskId, streamTurnId: turnId, userMessageId: options.userMessageId, onAnswerDelta };
        return await options.execute(signal, context);
      }
      record.stopResponse = page.streaming.startAgentResponseStream(taskId, turnId, { workspace: true });
      const requested = { ...turn, taskHistory: turn.entry, streamTurnId: turnId };
      return await sendAgentTurnRequest(page, turn.message, options, requested, signal);
    } catch {
      return signal.aborted ? parts.status.stoppedTaskResult() : interruptedResult();
    } finally {
      record.stopResponse?.();
    }
  }

  async function settle(turn: RunningTurn, outcome: TaskResult): Promise<TaskResult> {
    const { taskId, turnId, record } = turn;
    const ended = record.cancelled ? parts.status.stoppedTaskResult(outcome.execution) : outcome;
    const result = await page.billing.resolveAskBillingResult(
      page.resultFormat.normalizeUserFacingResult(ended),
    );
    if (taskTabs.get(taskId)?.snapshot?.lastTurnId !== turnId) return result;

    const isShown = () => snapshot().currentTaskId === taskId && snapshot().sessionEpoch === turn.epoch;
    if (!isShown()) return settleUnseen(turn, result);

    taskView.stopWorkingActivity();
    view.messages?.removeAttribute('aria-busy');
    parts.renderResult(result);
    taskView.setDuration(Date.now() - snapshot().clientTaskStartedAt);
    storeSnapshot(
      taskId,
      { messages: conversation.currentConversationSnapshot(), streamingText: '' },
      result,
    );
    if (!turn.privateSession) {
      await history.saveCurrentTaskHistory(result);
      await history.refreshTaskSwitcher();
    }
    if (isShown()) {
      requestAnimationFrame(() => conversation.settleCompletedConversationViewport(turn.isFollowUp));
    }
    return result;
  }

  /** The user is elsewhere: the answer waits in the task's tab. */
  function settleUnseen({ taskId, entry, privateSession }: RunningTurn, result: TaskResult): TaskResult {
    const text = conversation.resultConversationMessage(result).trim();
    const messages = [...entry.messages, ...(text ? [{ role: 'assistant' as const, text }] : [])];
    storeSnapshot(taskId, { messages, streamingText: '' }, result);
    const safe = { ...entry, messages, result: history.historySafeResult(result) };
    if (!privateSession) void history.saveTaskHistory(safe).catch(() => null);
    return result;
  }

  function finish({ taskId, scope, record }: RunningTurn): void {
    const { workspaceTurns } = page.taskRuntime;
    if (workspaceTurns.get(taskId) === record) workspaceTurns.delete(taskId);
    page.taskExecutionScopes.finish(scope);
    parts.generation.syncWorkspaceGenerationControl();
    queueMicrotask(() => page.taskLifecycle.drainQueuedFollowUps(taskId));
  }

  function historyEntry(taskId: string, turnId: string): TaskHistoryEntry {
    const { clientTaskStartedAt, currentTaskInitialCommand, currentTaskRevision } = snapshot();
    const tab = taskTabs.get(taskId);
    return {
      id: taskId,
      revision: currentTaskRevision,
      lastTurnId: turnId,
      title: tab?.title ?? '',
      command: currentTaskInitialCommand,
      startedAt: new Date(clientTaskStartedAt || Date.now()).toISOString(),
      updatedAt: new Date().toISOString(),
      messages: conversation.currentConversationSnapshot(),
      browserContext: tab?.browserContext ?? null,
      presentation: tab?.presentation ?? null,
    };
  }

  function storeSnapshot(taskId: string, fields: TaskTabSnapshot, result: TaskResult): void {
    const stored = taskTabs.get(taskId)?.snapshot;
    const next = { ...stored, ...fields, updatedAt: new Date().toISOString(), result };
    taskTabs.setSnapshot(taskId, next as TaskTabSnapshot);
  }

  return Object.freeze({ runAgentTurn });
}

function withUserMessageId(message: string, options: TaskTurnOptions): TaskTurnOptions {
  const hasMessage = message.trim() !== '' || Boolean(options.attachments?.length);
  return { ...options, userMessageId: userMessageIdFor({ hasMessage, options }) ?? undefined };
}

function userMessageText(displayMessage: string, { attachments = [] }: TaskTurnOptions): string {
  if (attachments.length === 0) return displayMessage;
  const names = attachments.map(({ filename }) => filename).join(' · ');
  return `${displayMessage || 'Review these attached files.'}\n\n📎 ${names}`;
}

function interruptedResult(): TaskResult {
  return {
    ok: false,
    status: 'blocked',
    assistantMessage: brandText('{{BRAND_NAME}} restarted before this task finished. Please try again.'),
    planSteps: [
      {
        title: 'Task interrupted',
        detail: brandText('{{BRAND_NAME}} stopped responding before the task finished.'),
        status: 'blocked',
      },
    ],
  };
}
