import { membersOf, textOf } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { endOfTask, type ProposalChange } from '#shared/turns/proposal.ts';
import type { TaskTabSnapshot } from '../../../contracts/globals/task-tabs.ts';
import type { ConversationMessage } from '../../../contracts/tasks/conversation/conversation.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { brandText } from '../../../page/utilities/brand-text.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { hasPendingTurn } from '../pending-turn.ts';
import { showApprovedWork } from './approved-work.ts';
import { captureOutcome } from './decided-outcome.ts';

/** Follows what becomes of the steps that were put before the person, in whichever window they decide. */
export function followProposals(page: PageParts): void {
  const proposals = feature('proposals');
  const questions = feature('taskInput');
  const { taskTabs } = page.stores;

  /** Tasks whose last answer was a question. Nobody may have looked at their tabs since the application was started. */
  let askedBefore: readonly string[] = [];
  const asks = (taskId: string) => {
    // The question is answered, and what was approved has no outcome yet.
    if (proposals.isRunning(taskId)) return false;
    const { snapshot } = taskTabs.get(taskId) ?? {};
    return snapshot ? snapshot.result?.status === 'needs_input' : askedBefore.includes(taskId);
  };

  /** The conversation beside the page on screen, while it waits for the person. Other tabs may share it. */
  function waitingInView(): string {
    const { threadId } = page.askSession.thread();
    return page.askPanel.isShown() && proposals.isWaiting(threadId) ? threadId : '';
  }
  let wasInView = '';
  function followView(): void {
    const inView = waitingInView();
    if (inView !== wasInView) queueMicrotask(() => page.browserChrome.renderOpenBrowserPages());
    wasInView = inView;
  }

  page.chromeSources.provide({
    needsAnswer: (taskId, viewId) =>
      asks(taskId) ||
      (taskId !== '' && questions.describe(taskId) !== null) ||
      [taskId, page.askSession.threads.get(viewId).threadId].some(
        (id) => id && id !== waitingInView() && proposals.isWaiting(id),
      ),
  });
  const panel = window.OrvanRenderer.surfaceState('browserAssistantPanel');
  page.lifetime.add(panel.subscribe('browser-assistant-panel', followView));
  page.lifetime.add(page.askSession.threads.subscribe(followView));

  /** What was approved in another window, by task, and what ends its being shown at work here. */
  const workElsewhere = new Map<string, () => void>();

  function followWork({ threadId, turnId, state }: ProposalChange): void {
    if (state === 'runs') {
      // What was approved here is shown already.
      if (taskTabs.get(threadId) && !hasPendingTurn(page, threadId))
        workElsewhere.set(threadId, showApprovedWork(page, threadId, turnId, { isElsewhere: true }));
    } else if (!proposals.isRunning(threadId)) {
      workElsewhere.get(threadId)?.();
      workElsewhere.delete(threadId);
    }
    page.turns.syncWorkspaceGenerationControl();
  }

  function follow(change: ProposalChange): void {
    proposals.hear(change);
    if (change.isDone) return;
    followWork(change);
    if (change.state === 'waits') void announce(page, change);
    else if (change.state !== 'runs') {
      showDecision(page, change.approvalToken);
      if (!settleTask(page, change)) tellRefusal(page, change);
      settlePageChat(page, change);
      void askWhatWaited(page, change.threadId);
      // One that waited for this is open again.
      void feature('todos').refresh();
    }
    page.browserChrome.renderOpenBrowserPages();
  }
  const stop = window.orvanBrowser?.onProposalChanged?.(follow);
  if (stop) page.lifetime.add(stop);
  page.lifetime.add(questions.subscribe(() => page.browserChrome.renderOpenBrowserPages()));
  // What was asked before the application was started again.
  void proposals.load().then(
    () => page.browserChrome.renderOpenBrowserPages(),
    () => undefined,
  );
  void loadQuestions();
  // Another window may have answered.
  const stopReloading = window.orvanBrowser?.onConversationChanged?.(() => void loadQuestions());
  if (stopReloading) page.lifetime.add(stopReloading);

  async function loadQuestions(): Promise<void> {
    const answer = await window.OrvanApi.json('/api/task-history').catch(() => null);
    if (!answer) return;
    askedBefore = answer.tasks.filter(({ status }) => status === 'needs_input').map(({ id }) => id);
    page.browserChrome.renderOpenBrowserPages();
  }
}

/** Goes on with what was asked while a step ran. Asked without its outcome, it would be saved without that, too. */
async function askWhatWaited({ followUps, conversationChanges }: PageParts, taskId: string): Promise<void> {
  if (followUps.waiting(taskId).length === 0) return;
  await conversationChanges.catchUp(taskId).catch(() => undefined);
  followUps.drain(taskId);
}

export function showDecision({ conversation }: PageParts, approvalToken: string): void {
  const messages = conversation.conversationMessages();
  const asks = ({ actions = [] }: ConversationMessage) =>
    actions.some(({ permission }) => permission?.approvalToken === approvalToken);
  if (messages.some(asks))
    conversation.setConversationMessages(
      messages.map((message) => (asks(message) ? withDecision(message) : message)),
    );
}

/** The message with what was decided in the place of what it offered. */
function withDecision(message: ConversationMessage): ConversationMessage {
  const asked = message.actions?.find((action) => action.permission);
  const decision = asked && feature('proposals').decision(asked);
  return { ...message, actions: [], ...(decision && { decision }) };
}

/** A saved task with the decision about its step, which its last answer has asked for. */
export function withSavedDecision(snapshot: TaskTabSnapshot, approvalToken: string): TaskTabSnapshot {
  const { messages = [], result } = snapshot;
  const asked = messages.findLastIndex(({ role }) => role === 'assistant');
  const message = messages[asked];
  if (!message || waitingToken(result) !== approvalToken) return snapshot;
  const decision = feature('proposals').decision(askedBy(result));
  return decision ? { ...snapshot, messages: messages.with(asked, { ...message, decision }) } : snapshot;
}

/** Ends the waiting of a task whose question was answered elsewhere, or not in time. Tells whether it had waited. */
export function settleTask(page: PageParts, change: ProposalChange): boolean {
  const { threadId, approvalToken } = change;
  const { result } = page.stores.taskTabs.get(threadId)?.snapshot ?? {};
  const execution = abandonedStep(change, result);
  // The answer of the turn or of the approved step is what the task ends with.
  if (!execution || waitingToken(result) !== approvalToken || hasPendingTurn(page, threadId)) return false;
  page.outputs.commitResult(page.outputs.capture(threadId), {
    ok: execution.ok === true,
    mode: 'agent_turn',
    status: execution.ok ? 'completed' : 'blocked',
    assistantMessage: execution.message,
    execution,
  });
  return true;
}

/** Settles a task whose step was decided while the turn that asked for it was still ending. */
export function settleEndedTask(page: PageParts, taskId: string): void {
  const { result } = page.stores.taskTabs.get(taskId)?.snapshot ?? {};
  const standing = feature('proposals').get(waitingToken(result));
  if (standing) settleTask(page, standing);
}

/** Tells what was left out with a refused step, if the task no longer ends with that. One window says it. */
function tellRefusal(page: PageParts, { state, note, approvalToken, threadId }: ProposalChange): void {
  if (state !== 'refused' || !note || !feature('proposals').isRefusedHere(approvalToken)) return;
  captureOutcome(page, threadId).tell(note);
}

/**
 * The same for a conversation beside a page, which several tabs may show. An approved step whose end is not known is
 * told of by whoever approved it there.
 */
function settlePageChat({ askSession, stores }: PageParts, change: ProposalChange): void {
  if (change.state === 'unknown') return;
  const pages = stores.browser.snapshot().openBrowserPageState.map(({ id }) => id);
  for (const viewId of [feature('browserAssistantSession').homeViewId, ...pages]) {
    const { task, messages, startedAt } = askSession.threads.get(viewId);
    const execution = abandonedStep(change, task?.result);
    if (!task || !execution || waitingToken(task.result) !== change.approvalToken) continue;
    if (task.status !== 'working')
      void feature('pageChatApproval').publishApprovedExecution(
        { task, messages, startedAt, viewId },
        execution,
      );
    return;
  }
}

function askedBy(result: TaskResult | null | undefined) {
  const { permission, approvalPreview } = result?.execution ?? {};
  return { permission: membersOf<unknown>(permission), approvalPreview };
}

function waitingToken(result: TaskResult | null | undefined): string {
  return textOf(askedBy(result).permission.approvalToken);
}

/** How a step ended that was not carried out. Undefined for one that was, or that another has replaced. */
function abandonedStep(
  change: ProposalChange,
  result: TaskResult | null | undefined,
): Partial<TaskExecution> | undefined {
  const { state, note } = change;
  if (!note || !['refused', 'expired', 'unknown'].includes(state)) return undefined;
  const action = actionFrom(result?.execution?.action);
  const { ok, retryable } = endOfTask(change);
  return {
    ok,
    action,
    message: note,
    presentation: 'conversation',
    ...(state === 'unknown'
      ? { reason: 'execution_outcome_unknown', outcomeUnknown: true, retryable: false }
      : { reason: `proposal_${state}`, retryable }),
  };
}

/** Tells somebody who looks elsewhere that the agent waits for them. */
async function announce(page: PageParts, change: ProposalChange): Promise<void> {
  const { threadId, approvalToken, privateSession } = change;
  const { taskTabs, task, workspace } = page.stores;
  const isBesidePage = page.askSession.thread().threadId === threadId;
  const isOfPage = page.stores.browser
    .snapshot()
    .openBrowserPageState.some(({ id }) => page.askSession.threads.get(id).threadId === threadId);
  const isTaskShown =
    task.snapshot().currentTaskId === threadId && workspace.snapshot().selectedTabDocumentKind === 'task';
  if (!taskTabs.get(threadId) && !isBesidePage && !isOfPage) return;
  const what = privateSession ? '' : await stepOf(change);
  await window.orvanBrowser
    ?.notifyTask?.({
      taskId: threadId,
      approvalToken,
      isOnScreen: isTaskShown || isBesidePage,
      title: brandText('{{BRAND_NAME}} needs your approval'),
      ...(what && { body: what }),
    })
    .catch(() => undefined);
}

async function stepOf({ threadId, approvalToken }: ProposalChange): Promise<string> {
  const answer = await window.OrvanApi.json(`/api/proposals?threadId=${encodeURIComponent(threadId)}`).catch(
    () => null,
  );
  const known = answer?.proposals.find((proposal) => proposal.approvalToken === approvalToken);
  return known ? [known.subject.what, known.subject.where].filter(Boolean).join(' · ') : '';
}
