// A turn of Ask from its message to its saved answer. It is tied to its view when it begins, and writes to the store
// by its id: which page is on screen by then doesn't matter.
import { membersOf, textOf } from '#shared/checks.ts';
import { askedText } from '#shared/tasks/asked-text.ts';
import { createStoppedTaskResult, isStoppedElsewhere, stoppedAnswer } from '#shared/tasks/stopped-result.ts';
import { waitingText, withTakenBack } from '#shared/tasks/unsent-text.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import { unfinishedAnswer } from '#shared/turns/interrupted.ts';
import { callsOff } from '#shared/turns/plain-no.ts';
import { waitsForDecision } from '#shared/turns/proposal.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type {
  AskSessionPage,
  AskTask,
  AskTurnOptions,
  AskTurns,
  QueuedMessage,
} from '../../../contracts/ask/session.ts';
import type { ExecutionScopeEntry } from '../../../contracts/tasks/task-session.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { generatedImageForResult } from '../../../page/results/generated-image-reference.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import { normalizedHttpUrl } from '../../../page/utilities/url-utils.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { brandText } from '../../core/brand-text.ts';
import { feature, registry } from '../../core/registry.ts';
import {
  askedStep,
  asksInWords,
  checkedExport,
  isNextInLine,
  joinLine,
  leaveLine,
  proposals,
  withDecisions,
  writtenFileOf,
} from '../../tasks/contract.ts';
import type { PageThreadSources } from '../conversations/page-threads.ts';
import { statusOf } from '../conversations/saved-chats.ts';
import { threadKeyForUrl } from '../conversations/thread-keys.ts';
import { NO_CONVERSATION } from '../conversations/thread-store.ts';
import { type AskTurn, failedAskResult, historyEntryOf, sendAskRequest } from './ask-request.ts';
import { revealTextProgressively } from './reveal-text.ts';

const WORKING: TaskResult = { ok: true, status: 'working', assistantMessage: 'Working…' };
const NOT_SENT = 'This request wasn’t sent, because its conversation was closed first.';
const PAGE_LEFT =
  'Your follow-up wasn’t sent, because this is another page now. Send it to ask about this one.';
const BROKEN = '{{BRAND_NAME}} hit an unexpected error, but the task controls are ready again. Please retry.';

export function createAskTurns(
  page: AskSessionPage,
  { view, threads, bindings }: PageThreadSources,
): AskTurns {
  const { scopes } = page.stores;
  const inLine = new Set<QueuedMessage>();

  /**
   * Takes messages out of line that are no longer in any queue. Some go with their tab, or with the
   * conversation.
   */
  function leaveLineWhenGone(): void {
    if (inLine.size === 0) return;
    const waiting = new Set(threads.views().flatMap((viewId) => threads.get(viewId).queue));
    for (const message of inLine) if (!waiting.has(message) && inLine.delete(message)) leaveLine(message);
  }

  /** The turn as it stands now; as it began once no view holds it. */
  function latest({ task }: AskTurn): AskTask {
    const holder = threads.viewOf(task);
    return (holder !== undefined && threads.get(holder).task) || task;
  }

  function beginTurn(viewId: string, message: string, options: AskTurnOptions): AskTurn {
    const redact = page.conversation.redactSensitiveMessage;
    const before = options.newSession ? NO_CONVERSATION : threads.get(viewId);
    const url = options.activePageContext ? view.readablePageUrl(viewId) : '';
    const earlier = before.task?.browserContext ?? null;
    const siteUrl = normalizedHttpUrl(earlier?.siteUrl || earlier?.url || url) || url;
    const task: AskTask = {
      id: before.threadId || page.history.createTaskHistoryId(),
      lastTurnId: page.history.createTaskHistoryId(),
      revision: (before.task?.revision ?? 0) + 1,
      command: redact(message),
      status: 'working',
      result: null,
      turnStartedAt: Date.now(),
      privateSession:
        Boolean(options.privateSession || before.task?.privateSession) || view.isPrivate(viewId),
      browserContext: url ? { kind: 'page_chat', url, siteUrl } : earlier,
      activePageContext: url !== '',
      isOfDock: !options.assistantPane && !url,
    };
    const displayText = redact(options.displayMessage || message);
    const question: SavedMessage[] = options.suppressInitialUserMessage
      ? []
      : [{ role: 'user', text: askedText(displayText, options.attachments) }];
    const earlierMessages = before.messages;
    const messages = [...earlierMessages, ...question];
    const startedAt = before.startedAt || new Date().toISOString();
    return { task, viewId, startedAt, message, displayText, options, earlierMessages, messages };
  }

  /** Tells the runtime that words are on their way: no window may approve what these may change. */
  function expectWords(viewId: string, isOneSent = false): void {
    const { threadId } = threads.get(viewId);
    const isOfTask = () => threads.get(viewId).threadId === threadId;
    const count = () =>
      isOfTask() ? threads.get(viewId).queue.filter(({ awaitsDecision }) => !awaitsDecision).length : 0;
    if (threadId) proposals.expectWords(threadId, count, isOneSent);
  }

  async function runTurn(turn: AskTurn): Promise<TaskResult> {
    const { task, viewId, startedAt, messages } = turn;
    // From the first moment, so that the turn can be stopped while it is being saved.
    const scope = scopes.start(task.id, 'assistant', { turnId: task.lastTurnId });
    try {
      threads.show(viewId, { threadId: task.id, startedAt, messages, task });
      if (viewId !== HOME_TAB_ID && !task.privateSession) void bindings.set(viewId, task.id);
      await save(turn, messages, WORKING);
      const result = await workOut(turn, scope);
      const resolved = result === WORKING ? result : await page.billing.resolveAskBillingResult(result);
      // Only now may the view show what others have added: from here on it holds this answer, too.
      scopes.finish(scope);
      // What is queued behind it begins as soon as it has settled.
      if (waitsForDecision(resolved.execution)) askAfterDecision(turn);
      if (result === WORKING) followFromRuntime(turn);
      else await settle(turn, resolved);
      return result;
    } catch (failure) {
      reportError(failure);
      if (scopes.isCurrent(scope)) scopes.abort(task.id, 'assistant', failure);
      const text = brandText(BROKEN);
      const result = ownResult(false, text, 'assistant_ui_recovered');
      const fields = { status: 'blocked', streamingText: '', result, displayMessage: text } as const;
      threads.updateTurn(task, fields, [...messages, { role: 'assistant', text, pdfExportable: false }]);
      return result;
    }
  }

  async function workOut(turn: AskTurn, scope: ExecutionScopeEntry): Promise<TaskResult> {
    const { task, options } = turn;
    const { signal } = scope.controller;
    const fixed = options.fixedResponse?.trim() && options.fixedResponse;
    if (threads.viewOf(task) === undefined) return ownResult(false, NOT_SENT, 'request_not_sent');
    let stopFollowing: (() => unknown) | undefined;
    try {
      signal.throwIfAborted();
      if (fixed) {
        const onProgress = (streamingText: string) => threads.updateTurn(task, { streamingText });
        await revealTextProgressively(fixed, { signal, onProgress });
        return ownResult(true, fixed, 'fixed_response');
      }
      stopFollowing = page.streaming.startAgentResponseStream(task.id, task.lastTurnId, {
        browserAssistant: true,
      });
      const exportable = turn.earlierMessages.map((said) => ({
        ...said,
        pdfExportable: said.pdfExportable !== false,
      }));
      return checkedExport(await sendAskRequest(page, turn, signal), exportable);
    } catch (failure) {
      if (!signal.aborted && !isStoppedElsewhere(failure)) return failedAskResult(page, failure);
      if (signal.aborted && stopFollowing && !scope.lifecycle.cancelRequested) return WORKING;
      const { streamingText } = latest(turn);
      return createStoppedTaskResult({ message: stoppedAnswer(streamingText) });
    } finally {
      stopFollowing?.();
    }
  }

  /** Follows a turn whose request was let go without the user's stop. It goes on in the runtime. */
  function followFromRuntime(turn: AskTurn): void {
    const { task, viewId, messages } = turn;
    page.streaming.resumeServiceExecution(
      { ...historyEntryOf(page, turn), messages: [...messages], privateSession: task.privateSession },
      { threadId: task.id, turnId: task.lastTurnId, state: 'running', status: 'working' },
      { surface: 'page_chat', viewId, url: task.browserContext?.url },
    );
  }

  async function settle(turn: AskTurn, result: TaskResult): Promise<void> {
    const { streamingText, browserContext } = latest(turn);
    const status = statusOf(result) === 'working' ? 'completed' : statusOf(result);
    const said = result.execution
      ? page.conversation.finalMessage(result.execution, result.assistantMessage)
      : textOf(result.assistantMessage || membersOf(result).message || result.error) || 'The task finished.';
    const draft = (status === 'blocked' && streamingText) || '';
    const text = page.conversation.userFacingAssistantMessage(unfinishedAnswer(draft, said));
    const messages = [...withDecisions(turn.messages), answerOf(turn, result, text)];
    threads.updateTurn(turn.task, { status, result, streamingText: '', displayMessage: text }, messages);
    // The agent may have led the page elsewhere: that is where the conversation is found again.
    await save({ ...turn, task: { ...turn.task, browserContext } }, messages, result);
    if (threads.viewsOf(turn.task).includes(view.viewId())) speak(turn.options, result).catch(reportError);
  }

  function answerOf({ task }: AskTurn, result: TaskResult, text: string): SavedMessage {
    const { execution } = result;
    const isCompleted = ['completed', 'working'].includes(statusOf(result));
    const isExport = execution?.action === 'export_conversation_pdf';
    const suggests = execution?.nextActions || execution?.followUpSuggestions;
    return {
      role: 'assistant',
      text,
      route: page.taskView.taskRouteForResult(result),
      pdfExportable: isCompleted && !isExport,
      downloadPdf: isCompleted && (isExport || execution?.pdfSource !== undefined),
      pdfSource: isExport ? 'previous' : (execution?.pdfSource ?? 'self'),
      browserActionTrace: execution?.browserActionTrace,
      generatedImage: generatedImageForResult(execution, null) ?? undefined,
      ...askedStep(task.command, page.history.historySafeResult(result)),
      writtenFile: writtenFileOf(execution) || undefined,
      actions: suggests ? page.resultFormat.directAnswerFollowUpActions(result) : [],
    };
  }

  async function save(turn: AskTurn, messages: readonly SavedMessage[], result: TaskResult): Promise<void> {
    if (turn.task.privateSession) return;
    const { history } = page;
    const entry = { ...historyEntryOf(page, turn), messages, updatedAt: new Date().toISOString() };
    const stored = await history
      .saveTaskHistory({ ...entry, result: history.historySafeResult(result) })
      .catch(() => null);
    if (result !== WORKING && stored?.browserContext?.kind === 'page_chat')
      sendPageEvent('domain-thread-history-updated');
  }

  async function speak({ speakResult, onSpeechStart, onSpeechEnd }: AskTurnOptions, result: TaskResult) {
    try {
      if (!speakResult) return;
      onSpeechStart?.(result);
      await page.voice.speakResult(result);
    } finally {
      onSpeechEnd?.();
    }
  }

  function askAfterDecision({ task, message, options }: AskTurn): void {
    const viewId = threads.viewOf(task);
    if (viewId === undefined) return;
    const { queue } = threads.get(viewId);
    const url = view.readablePageUrl(viewId);
    const again = { command: message, options: { ...options, newSession: false }, url, awaitsDecision: true };
    threads.patch(viewId, { queue: [...queue, again] });
  }

  /**
   * The waiting messages that were meant for another page. Whoever has followed a link since meant the page
   * before, and decides anew. The agent's own steps are no such move.
   */
  function meantForOtherPages(viewId: string): readonly QueuedMessage[] {
    const { task, queue } = threads.get(viewId);
    if (task?.browserState?.id === viewId) return [];
    return queue.filter(
      ({ options, url, awaitsDecision }) =>
        // What was approved may have led the page on.
        !awaitsDecision &&
        options.activePageContext &&
        !options.suppressInitialUserMessage &&
        url !== view.readablePageUrl(viewId),
    );
  }

  function startNext(viewId: string): boolean {
    const { task, chatKey, queue } = threads.get(viewId);
    const isOnScreen = viewId === view.viewId();
    const isThere = isOnScreen || page.stores.browser.listedPage(viewId) !== undefined;
    if (!isThere || queue.length === 0 || task?.status === 'working' || asksInWords(task?.result))
      return false;
    // While tabs change, the address may for a moment still be that of the page before.
    if (chatKey !== threadKeyForUrl(view.readablePageUrl(viewId))) return false;
    const handedBack = meantForOtherPages(viewId);
    if (handedBack.length > 0) {
      // The person decides when they are back.
      if (!isOnScreen) return false;
      takeBack(viewId, handedBack);
      feature('toast').show(PAGE_LEFT);
    }
    const left = threads.get(viewId).queue;
    const isUndecided = task !== null && (proposals.isWaiting(task.id) || proposals.isRunning(task.id));
    const next = left.find(({ awaitsDecision }) => !awaitsDecision || !isUndecided);
    if (!next || !isNextInLine(next)) return false;
    inLine.delete(next);
    threads.patch(viewId, { queue: left.filter((message) => message !== next) });
    void runTurn(beginTurn(viewId, next.command, next.options)).finally(() => leaveLine(next));
    return true;
  }

  /** Puts what waited into the field again, with its files. */
  function takeBack(viewId: string, messages: readonly QueuedMessage[]): void {
    const { queue, draft } = threads.get(viewId);
    const texts = messages.map(({ command, options }) => waitingText(command, options.displayMessage));
    threads.patch(viewId, {
      queue: queue.filter((message) => !messages.includes(message)),
      draft: withTakenBack(texts, draft),
    });
    registry
      .getFeature('chatAttachments')
      ?.putBack(messages.flatMap(({ options }) => options.attachments ?? []));
    expectWords(viewId);
  }

  function stopAssistantGeneration(): boolean {
    const { task } = threads.get(view.viewId());
    const scope = scopes.current(task?.id, 'assistant');
    if (!scope) return false;
    page.turns.cancelServiceExecution(scope);
    page.turns.stopApprovedWork(scope.taskId, scope.turnId);
    return scopes.cancel(scope.taskId, 'assistant');
  }

  threads.subscribe(leaveLineWhenGone);
  return {
    async runAssistantTask(message, options = {}) {
      const viewId = view.viewId();
      const { task, queue } = threads.get(viewId);
      if (task?.status !== 'working') {
        const mayChange = !options.newSession && task !== null && proposals.isWaiting(task.id);
        if (mayChange) expectWords(viewId, true);
        return runTurn(beginTurn(viewId, message, options));
      }
      const url = view.readablePageUrl();
      const waiting = { command: message, options: { ...options, newSession: false }, url };
      threads.patch(viewId, { queue: [...queue, waiting] });
      inLine.add(waiting);
      joinLine(waiting, task.id, () => startNext(viewId));
      expectWords(viewId);
      // Heard only after the end, a no would come too late. What else it says is asked then.
      if (callsOff(message) && proposals.isRunning(task.id)) stopAssistantGeneration();
      return { queued: true };
    },

    drainBrowserAssistantFollowUps: () => threads.views().map(startNext).includes(true),

    takeBackFollowUp(message) {
      const viewId = view.viewId();
      if (threads.get(viewId).queue.includes(message)) takeBack(viewId, [message]);
    },

    stopAssistantGeneration,
  };
}

/** A result that the page makes without the runtime. */
function ownResult(ok: boolean, assistantMessage: string, reason: Reason): TaskResult {
  const execution = { ok, action: 'direct_answer', presentation: 'conversation', reason } as const;
  return { ok, status: ok ? 'completed' : 'blocked', assistantMessage, execution };
}
