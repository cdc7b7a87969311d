/*
 * Brings a placed turn onto the screen in a fixed order: the view is cleared for it, a task is
 * selected, its tab and document are opened, and then the messages and the working state appear. A
 * follow-up keeps the current task, while a first turn creates one and can be refused by the
 * session, which ends the presentation with null. Later steps read state that earlier ones set,
 * such as the task's privacy and the title on screen, so the order matters. The task id and the
 * captured output are handed on to whatever runs the turn.
 */
import { askedText } from '#shared/tasks/asked-text.ts';
import type { TaskOutput } from '../../../../contracts/tasks/conversation/task-output.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import { messagePlaceholder } from '../../../../page/turns/message-placeholder.ts';
import { registry } from '../../../core/registry.ts';
import { surfaceState } from '../../../core/surface-state.ts';
import { showJobSearch } from './place-turn.ts';
import type { PlacedTurn, TurnParts } from './turn-types.ts';

/**
 * How long, in milliseconds, the app element keeps its transition class.
 */
const TRANSITION_MS = 260;

export interface PresentedTurn {
  readonly taskId: string;
  readonly output: TaskOutput | null;
}

/** Shows a turn that begins: its task, what the user said, and that somebody works on it. */
export function createTurnPresentation(page: TaskExecutionCollaborators, parts: TurnParts) {
  const { conversation, history, taskSessionState: session, taskTabs, taskView, view } = page;
  const header = surfaceState('taskHeader');
  const result = surfaceState('task-result');

  /** Shows a turn in its task. Null when something newer has taken the place of that before there was one. */
  function presentTurn(turn: PlacedTurn): PresentedTurn | null {
    // Runs before a task is selected, so the view has already changed when a refused selection
    // returns null.
    takeUpView(turn);
    const taskId = turn.isFollowUp ? session.snapshot().currentTaskId : selectNewTask(turn);
    if (!taskId) return null;
    const output = openTaskTab(taskId, turn);
    showDocument(taskId, turn);
    // Not before the task is on screen: elsewhere the list hides.
    if (!turn.isFollowUp && !turn.privateSession) void history.refreshTaskSwitcher();
    showMessages(turn);
    showWorking(turn);
    return { taskId, output };
  }

  function takeUpView({ isFollowUp, page: { keepsBrowser, url }, execution }: PlacedTurn): void {
    page.overlays.closeToolbarPopovers();
    taskView.setTodoQueueCollapsed(true);
    session.patch({ draftOpen: false, agentConversation: execution?.presentation === 'conversation' });
    // Classes of other transitions are removed first, so that only one of them applies at a time.
    view.app?.classList.remove('is-home-transitioning', 'is-new-task-entering');
    view.app?.classList.add('is-task-transitioning');
    setTimeout(() => view.app?.classList.remove('is-task-transitioning'), TRANSITION_MS);
    if (!isFollowUp) {
      taskView.resetViewportPosition();
      // Focus is left where it is; the composer is opened beside the page only for a new task that
      // keeps its browser.
      if (keepsBrowser && url) page.assistantActions.setBrowserComposerOpen(true, { focus: false });
    }
    taskView.setPrimaryNavigation('');
    page.assistantActions.updateAssistantDockVisibility();
  }

  function selectNewTask({ displayText, options, lease, epoch, privateSession }: PlacedTurn): string | null {
    const taskId = history.createTaskHistoryId();
    const startedAt = Date.now();
    const selection = { taskId, initialCommand: displayText, startedAt, lease, sessionEpoch: epoch };
    // The session may refuse the selection. Nothing of the new task, neither its privacy nor its
    // header, has been set by then.
    if (!session.beginSelectedTask(selection)) return null;
    // A saved task that is still being opened would take its place.
    session.patch({ taskRestoreEpoch: session.snapshot().taskRestoreEpoch + 1 });
    // Must precede showWorking, which reads the current privacy for the placeholder of the
    // composer.
    page.taskPrivacy.setCurrent(privateSession);
    // The display text was redacted when the turn was placed; a title from the options has not
    // been, so that happens here.
    const title = options.taskTitle ? parts.redactSensitiveMessage(options.taskTitle) : displayText;
    header.patch('task-title', { children: history.titleFromCommand(title) });
    header.patch('started-at', { children: page.formatClockTime(startedAt) });
    return taskId;
  }

  function openTaskTab(taskId: string, { options, privateSession, isFollowUp, execution }: PlacedTurn) {
    // The tab is opened before its output is captured and before onTaskCreated hears of the id, so
    // a listener finds the tab in place.
    taskTabs.open(taskId, shownTitle(), {
      privateSession,
      presentation: options.presentation,
      spaceId: page.activeNativeSpaceId(),
    });
    const output = page.taskLifecycle.captureTaskOutput(taskId);
    options.onTaskCreated?.(taskId);
    registry.getFeature('taskInput')?.activate(taskId);
    // For a follow-up the job search was already shown during placement, when its questions were
    // cleared.
    if (!isFollowUp && execution?.jobSearchState) showJobSearch(page, execution);
    return output;
  }

  function showDocument(taskId: string, { page: { keepsBrowser, url, pageId } }: PlacedTurn): void {
    // A turn that keeps the browser leaves the page in view, unless the task chrome is already
    // open and has to show this task.
    if (!keepsBrowser || page.workspaceState.snapshot().historyTaskChromeOpen) {
      void taskView.showHistoryTaskChrome(shownTitle());
    }
    // Needs both the address and the page id; a turn without a page binds nothing.
    if (url && pageId) taskTabs.bindBrowserContext(taskId, pageId, url);
  }

  function showMessages({ displayText, options, isFollowUp, execution }: PlacedTurn): void {
    taskView.setDuration();
    // Taken before any message is appended, because appending moves what the reader was looking
    // at.
    const returnToPlace = options.hasWaited ? conversation.placeOfReader() : null;
    if (!options.suppressInitialUserMessage) {
      conversation.appendMessage('user', askedText(displayText, options.attachments));
    }
    conversation.appendRespondingMessage(execution?.agentName);
    // Scrolling waits for the next frame, when the appended messages are in the document. A
    // reader's kept place comes first, then the top for a new task, then the latest message for a
    // follow-up.
    requestAnimationFrame(() => {
      if (returnToPlace) returnToPlace();
      else if (!isFollowUp) taskView.resetViewportPosition();
      else {
        const latest = registry.getFeature('conversation')?.lastMessageElement();
        conversation.scrollConversationMessageIntoView(latest);
      }
    });
  }

  function showWorking({ isFollowUp, options, page: { url } }: PlacedTurn): void {
    // It may still ask for what has come. Of a question that had waited it tells how many others do.
    if (!options.hasWaited) {
      const placeholder = messagePlaceholder(page.taskPrivacy.isCurrent());
      surfaceState('taskComposer').patch('command', { placeholder });
    }
    // A turn without a page address counts as conversational: it shows no working activity and
    // expects a direct answer.
    const isConversational = url === '';
    taskView.setTaskPresentation({
      awaitingLogin: false,
      agentInputPending: false,
      workflowTeaching: false,
      conversationalWait: isConversational,
      ...((isConversational || !isFollowUp) && { directAnswer: isConversational }),
    });
    view.messages?.setAttribute('aria-busy', 'true');
    taskView.setTaskState('Working', 'is-working');
    registry.getFeature('agentPreferences')?.setStatus('Working', { busy: true });
    taskView.setTaskRoute('');

    if (isConversational) taskView.stopWorkingActivity();
    else {
      taskView.renderWorkingActivity([['active', 'Working…']]);
      taskView.startWorkingActivity([['active', 'Working…']]);
    }
    registry.getFeature('debugTimings')?.collapse();
    registry.getFeature('debugTimings')?.clear();
    // From here on, what the turn before left behind is emptied: plan, performed steps, details
    // and output.
    taskView.renderPlan([]);
    taskView.renderPerformedSteps(null, 'working');
    result.patch('details', { hidden: true });
    result.patch('output', { children: '' });
  }

  function shownTitle(): string {
    // Falls back to a plain word while the title element is missing or empty.
    return view.taskTitle?.textContent || 'Task';
  }

  return presentTurn;
}
