import { membersOf } from '#shared/checks.ts';
import { waitingText, withTakenBack } from '#shared/tasks/unsent-text.ts';
import { callsOff } from '#shared/turns/plain-no.ts';
import { waitsForDecision } from '#shared/turns/proposal.ts';
import type { FollowUpQueue } from '../../contracts/tasks/task-execution.ts';
import type { TaskResult, TaskTurnOptions } from '../../contracts/tasks/task-turn.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { automationAgain } from './automation-again.ts';
import { isApprovedWorkGoingOn } from './conversation/approved-work.ts';
import { leaveUsedButton } from './conversation/leave-used-button.ts';
import { hasPendingTurn } from './pending-turn.ts';
import { WEBSITE_QUESTION } from './website-question.ts';

/**
 * Asks the task on screen, after the turn that still runs: a new one at once would end it. That of another window may be
 * so new that only the line of follow-ups knows of it.
 */
export async function askNext(
  page: PageParts,
  message: string,
  given: TaskTurnOptions = {},
  isLineTaken = false,
): Promise<unknown> {
  leaveUsedButton(document.getElementById('command'));
  const options = { ...pageContext(page), ...given };
  const task = page.stores.task.snapshot();
  const { currentTaskId } = task;
  if (!given.execute && !given.attachments?.length) {
    const { runId, workflowId } = automationAgain(task, message);
    if (runId) return page.workflows.retryWorkflowRun(runId, message);
    if (workflowId)
      return page.workflows.runComposedWorkflow(workflowId, { taskId: task.currentTaskId ?? undefined });
  }
  nameAfterQuestion(page, given.displayMessage || message);
  // Behind a turn that waits for these very words, they would wait for ever.
  if (currentTaskId && !given.execute && feature('taskInput').canAnswer(currentTaskId, message))
    return page.turns.runAgentTurn(message, options);
  // The first turn of an agent is no follow-up.
  const isAgentFirst = !given.execute && currentTaskId !== null && isAgentBeginning(currentTaskId);
  const isWorking = currentTaskId !== null && (isLineTaken || isAgentFirst || isBusy(page, currentTaskId));
  const approval = currentTaskId
    ? page.stores.taskTabs.session(currentTaskId)?.inlineApproval?.options
    : null;
  // A card that has come back below a later question is not what a "no" is meant for.
  const heard = isWorking || !asksUser(task.currentExecution) ? approval?.onReply?.(message) : undefined;
  const mustWait = currentTaskId !== null && (heard || isWorking);
  // Heard only after the end, a no would come too late. What else it says is asked then.
  if (isWorking && callsOff(message) && isApprovedWorkGoingOn(page, currentTaskId))
    page.turns.stopWorkspaceGeneration();
  if (!mustWait) return runTurn(page, message, options);
  const hasJoinedQueue = page.followUps.enqueue(currentTaskId, message, options);
  if (isLineTaken) page.followUps.drain(currentTaskId);
  if (heard) void followHeard(page, currentTaskId, [message], heard);
  return hasJoinedQueue;
}

/** Has the card that has just opened hear what was typed before: nobody could have approved it against those words. */
export function hearWaiting(page: PageParts, taskId: string): void {
  const waiting = page.followUps.waiting(taskId).filter(({ awaitsDecision }) => !awaitsDecision);
  const messages = waiting.map(({ message }) => message);
  const approval = page.stores.taskTabs.session(taskId)?.inlineApproval?.options;
  const heard = messages.length > 0 && approval?.onReply?.(messages.join('\n\n'));
  if (heard) void followHeard(page, taskId, messages, heard);
}

/** Takes what a card has heard from the questions that wait: it is asked no more. */
async function followHeard(
  page: PageParts,
  taskId: string,
  messages: readonly string[],
  heard: Promise<boolean>,
): Promise<void> {
  if (!(await heard)) return void page.followUps.drain(taskId);
  for (const message of messages) page.followUps.drop(taskId, message);
}

/** Runs a turn. What needs the page of a step that waits for approval is asked again after the decision. */
async function runTurn(page: PageParts, message: string, options: TaskTurnOptions) {
  const taskId = options.taskId ?? page.stores.task.snapshot().currentTaskId;
  // Of what has waited here the runtime knows.
  const mayChange = taskId !== null && !options.hasWaited && feature('proposals').isWaiting(taskId);
  if (mayChange) expectWords(page.followUps, taskId, true);
  const result = await page.turns.runAgentTurn(message, options);
  // An agent of the page may have answered.
  if (mayChange) expectWords(page.followUps, taskId);
  if (taskId && waitsForDecision(result?.execution)) {
    page.followUps.enqueue(taskId, message, options, true);
    // They may have decided by now.
    page.followUps.drain(taskId);
  }
  return result;
}

/** Tells the runtime of the messages that wait: no window may approve what their words may change. */
function expectWords({ waiting }: Pick<FollowUpQueue, 'waiting'>, taskId: string, isOneSent = false): void {
  // What itself waits for the decision has been understood, and changes nothing there.
  const count = () => waiting(taskId).filter(({ awaitsDecision }) => !awaitsDecision).length;
  feature('proposals').expectWords(taskId, count, isOneSent);
}

function withRuntimeTold(queue: FollowUpQueue): FollowUpQueue {
  const told =
    <Args extends readonly unknown[], Result>(change: (taskId: string, ...more: Args) => Result) =>
    (taskId: string, ...more: Args): Result => {
      const result = change(taskId, ...more);
      expectWords(queue, taskId);
      return result;
    };
  const { enqueue, takeBack, drop } = queue;
  return Object.freeze({
    ...queue,
    enqueue: told(enqueue),
    takeBack: told(takeBack),
    drop: told(drop),
  });
}

/**
 * Whether the task is at work, also on something that is no turn of this window: a step approved in another
 * one, or an app that is being connected. A question asked beside them would know nothing of them.
 */
const isBusy = (page: PageParts, taskId: string) =>
  hasPendingTurn(page, taskId) ||
  feature('proposals').isRunning(taskId) ||
  page.connections.isConnecting(taskId);

/** Whether the task on screen is a new chat that doesn't have its page yet. */
function isTakingOverPage({ stores: { task, taskTabs, browser } }: PageParts, taskId: string): boolean {
  const { activeBrowserViewId } = browser.snapshot();
  const isOnScreen = task.snapshot().currentTaskId === taskId;
  return isOnScreen && taskTabs.nativeOwnershipTransferPending(activeBrowserViewId ?? '');
}

const isAgentBeginning = (taskId: string) => feature('agentDocument').isBeginning(taskId);

const asksUser = (answer: ReturnType<PageParts['stores']['task']['snapshot']>['currentExecution']) =>
  answer?.needsUserInput === true || answer?.reason === 'permission_required';

/** Whether the task on screen will be asked this once its turn has ended. */
export function isQueued({ stores, followUps }: PageParts, message: string): boolean {
  const { currentTaskId } = stores.task.snapshot();
  return followUps.waiting(currentTaskId ?? '').some((next) => next.message === message);
}

/** Whether the last thing that happened in the task on screen is that an app was connected. */
function hasConnected({ task }: PageParts['stores']): boolean {
  const { mcpConnectionState } = membersOf(task.snapshot().currentExecution);
  return membersOf(mcpConnectionState).stage === 'connected';
}

/** The address of the next server to connect, typed after "… is connected". */
export function nextServerAddress({ stores }: PageParts, text: string): string {
  const url = hasConnected(stores) && !/\s/.test(text.trim()) ? URL.parse(text.trim()) : null;
  return url?.protocol === 'https:' && /\bmcp\b|\/sse\/?$/i.test(url.hostname + url.pathname) ? url.href : '';
}

/** Names a task after its first question, if it began with a website or an app's connection. */
function nameAfterQuestion({ stores, conversation, history }: PageParts, message: string): void {
  if (!hasConnected(stores) && stores.view.taskTitle?.textContent !== WEBSITE_QUESTION.title) return;
  const question = conversation.redactSensitiveMessage(message);
  const title = history.titleFromCommand(question);
  window.OrvanRenderer.surfaceState('taskHeader').patch('task-title', { children: title });
  stores.task.patch({ currentTaskInitialCommand: question });
}

/** Options for a turn about the page beside the task, which stays in view. */
function pageContext({ stores: { workspace, browser } }: PageParts): TaskTurnOptions {
  const isBesidePage = workspace.presentation().taskOwnsBrowserDocument && browser.isBrowserPanelVisible();
  return isBesidePage ? { preserveBrowser: true, activePageContext: true } : {};
}

/** The follow-ups that wait for the task on screen, and how the composer tells of them. */
export function createFollowUps(page: PageParts): FollowUpQueue {
  const { task, taskTabs, view } = page.stores;
  let told = { taskId: task.snapshot().currentTaskId, status: '' };
  const tell = (phase: 'queued' | 'running') => (count: number) => {
    const { status } = feature('taskComposer').renderFollowUp({ phase, count });
    told = { taskId: task.snapshot().currentTaskId, status };
    view.statusEl.textContent = status;
    showWaiting();
    page.unsentText.keep();
  };
  const composer = window.OrvanRenderer.surfaceState('taskComposer');
  /** The questions that had waited and are answered below the place where the person reads. */
  let unseen: { readonly taskId: string | null; readonly question: Element; readonly text: string }[] = [];

  function showWaiting(): void {
    const { currentTaskId } = task.snapshot();
    const waiting = queue.waiting(currentTaskId ?? '');
    const isAsked =
      queue.waitsForAnswer(currentTaskId ?? '') && !page.connections.isConnecting(currentTaskId ?? '');
    const state = isAsked ? 'After your answer' : 'Queued';
    const texts = waiting.map(({ message, options: { displayMessage, attachments = [] } }) => {
      const names = attachments.map(({ filename }) => filename).join(' · ');
      return `${state}: ${displayMessage || message}${names && ` (${names})`}`;
    });
    const isWaiting = waiting.length > 0;
    unseen = unseen.filter(({ taskId, question }) => question.isConnected && taskId === currentTaskId);
    if (!isWaiting) texts.push(...unseen.map(({ text }) => `Further down: ${text}`));
    const children = page.conversation.redactSensitiveTaskText(texts.join('\n'));
    const label = isWaiting ? 'Edit queued follow-ups' : 'Show the answer';
    const hidden = texts.length === 0;
    composer.patch('followup-queue', { children, hidden });
    const action = isWaiting ? 'Edit' : 'Show';
    composer.patch('followup-take-back', { children: action, 'aria-label': label, title: label, hidden });
  }

  /**
   * Tells that a question was asked, to who reads further up. They are not moved, but would take it for
   * forgotten.
   */
  function tellWhenUnseen(taskId: string | null, text: string): void {
    const asked = page.conversation.conversationMessages().findLast(({ role }) => role === 'user');
    const question = asked && feature('conversation').messageElement(asked.id);
    if (!question || task.snapshot().currentTaskId !== taskId) return;
    const answered = { taskId, question, text };
    const forget = () => {
      unseen = unseen.filter((one) => one !== answered);
      showWaiting();
    };
    // The view gets its place with the next frame.
    requestAnimationFrame(() => {
      const isTold = unseen.some((one) => one.question === question);
      if (isTold || !page.conversation.isFurtherDown(question, forget)) return;
      unseen.push(answered);
      showWaiting();
    });
  }

  function showUnseen(): void {
    page.conversation.scrollConversationMessageStartIntoView(unseen[0]?.question);
    document.getElementById('command')?.focus({ preventScroll: true });
  }

  /** Clears what was told of another task, which says nothing about this one. */
  function forgetFormerTask(): void {
    const isFormer = task.snapshot().currentTaskId !== told.taskId;
    if (isFormer && view.statusEl.textContent === told.status) view.statusEl.textContent = '';
  }

  /**
   * Puts what waits into the field again, before what has been written there since, and its files with it.
   */
  function takeBack(): void {
    const taken = queue.takeBack(task.snapshot().currentTaskId ?? '');
    const texts = taken.map(({ message, options }) => waitingText(message, options.displayMessage));
    composer.patch('command', { value: withTakenBack(texts, composer.get('command').value) });
    feature('chatAttachments').putBack(taken.flatMap(({ options }) => options.attachments ?? []));
    feature('taskComposer').renderFollowUp({ phase: 'running', count: 0 });
    view.statusEl.textContent = '';
    showWaiting();
    page.unsentText.keep();
    page.taskView.resizeFollowupComposer();
    document.getElementById('command')?.focus();
  }

  const queue: FollowUpQueue = withRuntimeTold(
    feature('taskExecution').createFollowUpQueue({
      task: {
        currentId: () => task.snapshot().currentTaskId,
        isShown: () => page.browser.selectedTaskStays(),
        isWorking: (taskId) =>
          isAgentBeginning(taskId) || isBusy(page, taskId) || isTakingOverPage(page, taskId),
        isUndecided: (taskId) => feature('proposals').isWaiting(taskId),
        isBeforeGreeting(taskId) {
          const { agentDocument, snapshot } = taskTabs.get(taskId) ?? {};
          return agentDocument !== undefined && !snapshot?.messages?.some(({ role }) => role === 'assistant');
        },
        session: (taskId) => taskTabs.session(taskId),
        result: (taskId) => (taskTabs.get(taskId)?.snapshot?.result ?? null) as TaskResult | null,
      },
      turn: {
        async run(message, options) {
          // It is no longer left to be sent.
          page.unsentText.keep();
          const taskId = options?.taskId ?? task.snapshot().currentTaskId;
          const before = view.statusEl.textContent;
          const tellUnlessSeen = () => tellWhenUnseen(taskId, options?.displayMessage || message);
          await runTurn(page, message, {
            ...options,
            onTaskCreated(id) {
              options?.onTaskCreated?.(id);
              // By then the question is there.
              requestAnimationFrame(tellUnlessSeen);
            },
          });
          // Nobody else has had anything to say since.
          if (view.statusEl.textContent === before) view.statusEl.textContent = '';
          // The person may have scrolled up, or come back to the task, while it was answered.
          tellUnlessSeen();
        },
      },
      view: { queued: tell('queued'), running: tell('running') },
    }),
  );
  page.lifetime.add(() => queue.dispose());
  page.lifetime.add(task.subscribe(showWaiting));
  page.lifetime.add(task.subscribe(forgetFormerTask));
  page.lifetime.add(
    composer.on('followup-take-back', 'click', () => {
      if (queue.waiting(task.snapshot().currentTaskId ?? '').length > 0) takeBack();
      else showUnseen();
    }),
  );
  return queue;
}
