import { typedText } from '#shared/tasks/asked-text.ts';
import type { ConversationMessage } from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskRestoreOptions } from '../../../../contracts/tasks/conversation/operations.ts';
import type {
  TaskRestorePage,
  TaskRestoreSources,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { AT_END, conversationPlace } from '../../../../page/utilities/conversation-place.ts';
import { formatClockTime } from '../../../../page/utilities/format-utils.ts';
import { registry } from '../../../core/registry.ts';
import { surfaceState } from '../../../core/surface-state.ts';
import { reviewToken } from '../../answers/approvals/pending-approval.ts';
import { proposals, withDecisions } from '../../answers/approvals/proposals.ts';
import { isTurnRunHere, type LoadedTask, type RestorableTask, tabOptions } from './load-task.ts';
import { createResultReconciler, type ReconciledTask } from './reconcile-result.ts';
import { createInteractionRestore } from './restore-interactions.ts';
import { normalizeRestoredConversationHistory } from './restored-conversation.ts';
import { buildRestoredConversationMessages } from './restored-messages.ts';
import { createResultPage } from './result-page.ts';
import { createViewportPositionMemory } from './viewport-memory.ts';

interface Restore {
  readonly loaded: LoadedTask;
  readonly options: TaskRestoreOptions;
  readonly isCurrent: () => boolean;
  readonly wasOnScreen: boolean;
  /** The task that was on screen until now, when it is another one. */
  readonly leftTaskId: string | null;
  readonly isCompact: boolean;
  /** Where the user left the conversation, if it was seen before. */
  readonly place: number | null;
  /** Takes along who reads at the end of an answer that has grown until now. */
  readonly followReader: (() => void) | null;
  /** The answer on screen, when somebody has seen its end. */
  readonly answerRead: string | undefined;
}

const HOME_CLASSES = ['is-internal-home', 'is-browsing', 'is-browser-assistant-open'];
const BOUNDS_SETTLED_MS = 180;

/** Puts a saved task into the workspace: its header, conversation, result and page, as they were left. */
export function createWorkspaceRestore(page: TaskRestorePage, sources: TaskRestoreSources) {
  const { stores, browser, conversation, taskView, turns } = page;
  const { task, taskTabs, workspace, privacy, view } = stores;
  const header = surfaceState('taskHeader');
  const reconcile = createResultReconciler(page);
  const openResultPage = createResultPage(page);
  const restoreInteractions = createInteractionRestore(page, sources);
  const positions = createViewportPositionMemory();

  async function restoreWorkspace(
    loaded: LoadedTask,
    options: TaskRestoreOptions,
    isCurrent: () => boolean,
  ): Promise<boolean> {
    const { selectedTabDocumentKind: kind } = workspace.snapshot();
    const isFromHome = !options.preserveBrowser && (kind === 'home' || kind === 'internal');
    // A turn that ends brings its task back, too.
    const wasOnScreen = task.snapshot().currentTaskId === loaded.entry.id;
    // Nobody reads what a page has taken the place of.
    const isRead = wasOnScreen && Boolean(taskView.taskViewportScroller()?.clientHeight);
    const followReader = isRead ? conversation.placeOfReader() : null;
    const answerRead = isRead && !followReader ? shownAnswer() : undefined;
    const leftTaskId = leaveTask(loaded.entry.id, options);
    // Now: while the window is laid out, the conversation stands at its top, and that is noted like any other place.
    const place = placeOf(loaded.entry.id);
    const retainBrowserChrome = options.taskTab === true;
    if (!options.preserveBrowser && !isFromHome) await browser.closeInAppBrowser({ retainBrowserChrome });
    if (!isCurrent() || loaded.isOutdated()) return false;

    const isCompact = options.compactBrowser === true && stores.browser.isBrowserPanelVisible();
    if (isCompact) browser.enterCompactBrowserTaskMode({ instant: options.instantTabSwitch === true });
    const entry = asItEnded(loaded.entry);
    selectTask(entry);
    const restored = keepPresentation(reconcile({ ...loaded, entry }));
    if (isFromHome) {
      await browser.closeInAppBrowser({ preserveRendererCanvas: true, retainBrowserChrome });
      if (!isCurrent()) return false;
      view.app?.classList.remove(...HOME_CLASSES);
    }
    const restore = {
      loaded,
      options,
      isCurrent,
      wasOnScreen,
      leftTaskId,
      isCompact,
      place,
      followReader,
      answerRead,
    };
    showResult(restored, restore);
    showConversation(restored, restore);
    // Before anybody sees it: the rest may take its time.
    if (wasOnScreen) returnToPlace(restore);
    // Now, while nobody can have begun to type: the rest may take its time. Whoever writes the next message goes on.
    if (!wasOnScreen && !options.leavesKeyboard) focusTask();
    return settle(restored, restore);
  }

  /** The task as its turn has ended, if it did so in this page since the task was loaded. */
  function asItEnded(entry: RestorableTask): RestorableTask {
    const now = taskTabs.get(entry.id)?.snapshot;
    const isSameTurn = entry.result?.status === 'working' && now?.lastTurnId === entry.lastTurnId;
    return isSameTurn && now?.result && now.result.status !== 'working' ? { ...now, id: entry.id } : entry;
  }

  /**
   * Gives the task's field the keyboard. What people type on a task's tab is the next message. Without a
   * field for it the keyboard waits at the title.
   */
  function focusTask(): void {
    if (!taskView.goOnTyping()) view.taskTitle?.focus({ preventScroll: true });
  }

  function leaveTask(nextId: string, options: TaskRestoreOptions): string | null {
    const { currentTaskId: taskId, sessionEpoch } = task.snapshot();
    const scroller = taskView.taskViewportScroller();
    const tab = taskTabs.get(taskId);
    // A switch to a tab with a page has laid the window out anew, and noted the place before.
    const isNoted = options.instantTabSwitch === true && options.compactBrowser === true;
    // One that is hidden reports the top, which is not where the user was.
    if (taskId && scroller?.clientHeight && !isNoted) {
      const left = conversationPlace(scroller);
      positions.remember(taskId, left);
      if (tab) tab.viewportScrollTop = left;
    }
    if (taskId !== nextId) {
      task.patch({ sessionEpoch: sessionEpoch + 1 });
      registry.getFeature('taskInput')?.deactivate(taskId ?? undefined);
      page.taskLifecycle.deactivateTaskInteractionSurface(taskId);
      page.taskLifecycle.clearTaskInteractions({ preserveTaskInteractions: true });
    }
    task.patch({ draftOpen: false });
    view.app?.classList.remove('is-new-task-entering');
    taskView.setPrimaryNavigation('');
    page.overlays.closeTaskHistory();
    workspace.setTaskSwitcherCollapsed(true);
    return taskId === nextId ? null : taskId;
  }

  function selectTask(entry: RestorableTask): void {
    const command = conversation.redactSensitiveTaskText(shownCommand(entry));
    const startedAt = Date.parse(entry.startedAt ?? '') || Date.now();
    task.patch({
      currentTaskId: entry.id,
      agentConversation: false,
      currentTaskRevision: Number(entry.revision) || 0,
      currentTaskCommand: lastRequest(entry) ?? command,
      currentTaskInitialCommand: command,
      clientTaskStartedAt: startedAt,
    });
    turns.syncWorkspaceGenerationControl();
    privacy.setCurrent(entry.privateSession === true);
    header.patch('task-title', { children: shownTitle(entry) });
    header.patch('started-at', { children: formatClockTime(startedAt) });
  }

  /** The task with the look that it had, also where its result alone would not say so. */
  function keepPresentation({ entry, result }: ReconciledTask): ReconciledTask {
    const saved = entry.presentation ?? taskTabs.presentation(entry.id);
    const contract = sources.presentation.effectivePresentationContract({
      contract: saved,
      execution: result.execution ?? (result as TaskResult['execution']),
      route: entry.browserContext?.kind === 'task' ? 'browser' : '',
      status: String(result.status ?? ''),
    });
    const shown = { ...entry, presentation: contract ?? saved };
    taskTabs.open(entry.id, shownTitle(entry), tabOptions(page, shown));
    task.resumePresentation(entry.id);
    taskTabs.setSnapshot(entry.id, shown);
    if (!shown.presentation) return { entry: shown, result };
    const execution = sources.presentation.applyPresentationContract(result.execution, shown.presentation);
    return { entry: shown, result: { ...result, execution: execution ?? result.execution } };
  }

  function showResult({ entry, result }: ReconciledTask, restore: Restore): void {
    const { options, leftTaskId, isCompact } = restore;
    // The agent's panel comes with the result; the same one stays as the user has it.
    const { agentBrief, jobSearchState } = result.execution ?? {};
    if (!agentBrief && !jobSearchState) registry.getFeature('agentPreferences')?.clear();
    whileRestoring(() => turns.renderResult(result));
    const isAsked = result.status === 'needs_input' && !reviewToken(result.execution);
    if (entry.browserContext?.kind === 'task' && isAsked) {
      surfaceState('taskComposer').patch('command', { placeholder: 'Ask about this website…' });
      taskView.resizeFollowupComposer();
    }
    if (result.status === 'working') {
      const isTalk = !isCompact && !task.snapshot().agentConversation;
      if (isTalk) taskView.setTaskPresentation({ directAnswer: true, conversationalWait: true });
      taskView.setTaskState('Working', 'is-working');
    }
    if (leftTaskId && !options.taskTab) {
      taskTabs.close(leftTaskId);
      task.deletePresentation(leftTaskId);
    }
    if (options.taskTab && !options.preserveBrowser) void taskView.showHistoryTaskChrome(shownTitle(entry));
    if (leftTaskId) browser.renderOpenBrowserPages();
  }

  function showConversation({ entry, result }: ReconciledTask, { loaded, wasOnScreen }: Restore): void {
    const { currentTaskInitialCommand: command, currentTaskCommand: lastRequest } = task.snapshot();
    const messages = withDecisions(
      normalizeRestoredConversationHistory(
        entry.messages,
        command,
        result,
        entry.browserContext,
        conversation,
      ),
    );
    const restored = {
      messages,
      result,
      savedCommand: entry.command ?? '',
      command,
      lastRequest,
      title: shownTitle(entry),
      turnId: entry.lastTurnId,
    };
    const shown = wasOnScreen ? conversation.conversationMessages() : [];
    whileRestoring(() => {
      const built = buildRestoredConversationMessages(page, restored);
      conversation.setConversationMessages(withKnownIds(built, shown));
    });
    view.messages?.toggleAttribute('aria-busy', false);
    if (result.status === 'working') followTurn(entry, loaded.execution, result.execution?.agentName);
    else if (isStepRunning(entry.id, result)) {
      taskView.setTaskState('Working', 'is-working');
      conversation.appendRespondingMessage(result.execution?.agentName);
    }
    taskView.setTaskPresentation({ threadHistory: hasFollowUps() });
  }

  /**
   * Whether the task's step is being carried out. It may have been approved in another window, or before this
   * page took the place of one that died.
   */
  const isStepRunning = (taskId: string, { execution }: TaskResult) =>
    proposals.get(reviewToken(execution))?.state === 'runs' ||
    (isTurnRunHere(page, taskId) && proposals.isRunning(taskId));

  const hasFollowUps = () =>
    conversation.conversationMessages().filter(({ role }) => role === 'user').length > 1;

  /**
   * Whether there are answers before the last one. Also a first request has several, when something had to be
   * approved for it.
   */
  const hasEarlierAnswers = () =>
    conversation
      .conversationMessages()
      .slice(0, -1)
      .some(({ role }) => role === 'assistant');

  function followTurn(entry: RestorableTask, execution: LoadedTask['execution'], agentName?: string): void {
    view.messages?.setAttribute('aria-busy', 'true');
    conversation.appendRespondingMessage(agentName);
    if (entry.streamingText) page.streaming.renderWorkspaceStreamDelta(entry.streamingText);
    // A turn of this page brings its own end, and whole: the history, from which others take it, has no secrets.
    if (execution?.state === 'running' && !isTurnRunHere(page, entry.id)) {
      page.streaming.resumeServiceExecution(entry, execution, { surface: 'workspace' });
    }
  }

  async function settle({ entry, result }: ReconciledTask, restore: Restore): Promise<boolean> {
    const { loaded, options, isCurrent, isCompact } = restore;
    const { reopenEvidence = true, instantTabSwitch } = options;
    if (!options.preserveBrowser) {
      await openResultPage(result, { reopenEvidence, instantTabSwitch, pageContext: loaded.pageContext });
    }
    if (!isCurrent()) return false;
    if (options.taskTab && !options.preserveBrowser && loaded.pageContext?.kind !== 'task') {
      void taskView.showHistoryTaskChrome(shownTitle(entry));
    }
    const details = surfaceState('task-result');
    details.patch('output', { children: JSON.stringify(result, null, 2) });
    details.patch('details', { hidden: false });
    if (!(await restoreInteractions(entry, isCurrent))) return false;
    // A turn that runs here asks for what its automation needs, and goes on with it.
    if (!isTurnRunHere(page, entry.id)) {
      void page.taskWorkflowRecovery.restorePendingWorkflowApproval(result, entry.id);
      void page.taskWorkflowRecovery.restoreJiraWorkflowRun(result, entry.id);
    }
    if (isCompact) {
      requestAnimationFrame(() => browser.syncEmbeddedBrowserBounds());
      setTimeout(() => browser.syncEmbeddedBrowserBounds(), BOUNDS_SETTLED_MS);
    }
    void page.history.refreshTaskSwitcher();
    // Before the place is sought: a longer unsent text leaves less of the conversation in view.
    taskView.resizeFollowupComposer();
    if (!returnToPlace(restore)) {
      // Who comes back with the application, perhaps after a failure, wants to see how the task ended.
      const hasControls = Boolean(task.snapshot().currentExecution?.jobSearchState);
      const isRead = restore.answerRead !== undefined && shownAnswer() === restore.answerRead;
      conversation.settleCompletedConversationViewport(hasEarlierAnswers(), hasControls, isRead);
    }
    return true;
  }

  /** The answer on screen. Another window's may be here, and read, before its turn is told to have ended. */
  const shownAnswer = () =>
    registry.getFeature('conversation')?.lastMessageElement()?.querySelector('.message-markdown')
      ?.textContent ?? undefined;

  const placeOf = (taskId: string) =>
    taskTabs.get(taskId)?.viewportScrollTop ?? (positions.position(taskId) || null);

  /** Scrolls to where the reader was. False for who has no place to return to. */
  function returnToPlace({ loaded, wasOnScreen, place, followReader }: Restore): boolean {
    const scroller = taskView.taskViewportScroller();
    // Whoever left an answer at its end goes on there while it is written. One that is done is read from its start.
    const isWritten = !wasOnScreen && loaded.entry.result?.status === 'working';
    const isThere = place !== null && (place !== AT_END || isWritten) && scroller;
    const takeThere = isThere ? () => scroller.scrollTo(0, place) : followReader;
    if (!takeThere) return false;
    view.messages?.classList.add('is-measured');
    takeThere();
    // The engine notes the heights at the end of a frame.
    requestAnimationFrame(() => requestAnimationFrame(() => view.messages?.classList.remove('is-measured')));
    return true;
  }

  /** Shows something again, which is neither new nor to be counted once more. */
  function whileRestoring(show: () => void): void {
    task.patch({ restoringTaskHistory: true });
    try {
      show();
    } finally {
      task.patch({ restoringTaskHistory: false });
    }
  }

  const shownTitle = (entry: RestorableTask) => page.recentTasks.displayTaskTitle(switcherTask(entry));
  const shownCommand = (entry: RestorableTask) =>
    page.recentTasks.displayTaskCommand(switcherTask(entry)) || entry.command || '';

  /** What the result answers, and what is sent when it is tried again. Undefined for the task's first message. */
  function lastRequest({ messages = [], command }: RestorableTask): string | undefined {
    const { text } = typedText(messages.findLast(({ role }) => role === 'user')?.text ?? '');
    return text && text !== command ? conversation.redactSensitiveTaskText(text) : undefined;
  }

  return Object.freeze({ restoreWorkspace, openResultPage });
}

/**
 * The messages with the ids that they have on screen. One that is there already stays, with the cards that
 * the user has opened in it.
 */
function withKnownIds(
  messages: readonly ConversationMessage[],
  shown: readonly ConversationMessage[],
): readonly ConversationMessage[] {
  const known = shown.filter(({ transient }) => !transient);
  return messages.map((message) => {
    const at = known.findIndex(({ role, text }) => role === message.role && text === message.text);
    const same = known.splice(0, at + 1).at(-1);
    return same ? { ...message, id: same.id } : message;
  });
}

function switcherTask({ id, title, command, result }: RestorableTask) {
  return { id, title, command, result };
}
