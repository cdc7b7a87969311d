// What the runtime is told of a turn of Ask, and what it means when that fails.
import { membersOf, textOf } from '#shared/checks.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import { typedText } from '#shared/tasks/asked-text.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { AgentTurnRequest } from '#shared/turns/request.ts';
import type { AskSessionPage, AskTask, AskTurnOptions } from '../../../contracts/ask/session.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { lostTurnResult } from '../../../page/turns/interrupted-result.ts';
import { readTurnReply } from '../../../page/turns/read-turn-reply.ts';
import { isRuntimeLost } from '../../../page/utilities/runtime-lost.ts';
import { normalizedHttpUrl } from '../../../page/utilities/url-utils.ts';
import { feature } from '../../core/registry.ts';
import { userMessageIdFor, userMessageIdHeader } from '../../core/user-message-id.ts';

const PAYMENT_REQUIRED = 402;

/** A turn as it began. Nothing in it changes when the user turns to another page. */
export interface AskTurn {
  readonly task: AskTask;
  readonly viewId: string;
  readonly startedAt: string;
  /** As it was typed, secrets included. */
  readonly message: string;
  readonly displayText: string;
  readonly options: AskTurnOptions;
  readonly earlierMessages: readonly SavedMessage[];
  /** With this turn's question, unless that isn't shown. */
  readonly messages: readonly SavedMessage[];
}

/** The turn's entry in the task history, without what it has come to. */
export function historyEntryOf({ history }: AskSessionPage, turn: AskTurn) {
  const { id, revision, lastTurnId, browserContext } = turn.task;
  const first = turn.messages.find(({ role }) => role === 'user');
  const command = first ? typedText(first.text).text : turn.displayText;
  const title = history.titleFromCommand(command);
  return { id, revision, lastTurnId, browserContext, command, title, startedAt: turn.startedAt };
}

export async function sendAskRequest(
  page: AskSessionPage,
  turn: AskTurn,
  signal: AbortSignal,
): Promise<TaskResult> {
  const { task, message, options } = turn;
  const hasMessage = message.trim() !== '' || Boolean(options.attachments?.length);
  const streamed = { threadId: task.id, streamTurnId: task.lastTurnId, browserAssistant: true };
  const response = await window.OrvanApi.request('/api/agent-turn', {
    method: 'POST',
    signal,
    headers: {
      'content-type': 'application/json',
      ...userMessageIdHeader(userMessageIdFor({ hasMessage, options })),
    },
    onProgress: (progress) => page.streaming.applyAgentResponseProgress(progress, streamed),
    body: jsonText(requestBody(page, turn)),
  });

  if (isRuntimeLost(response)) {
    signal.throwIfAborted();
    return lostTurnResult(window.OrvanApi.request, {}, { ...task, messages: [...turn.messages] });
  }
  return readTurnReply(response);
}

function requestBody(page: AskSessionPage, turn: AskTurn): AgentTurnRequest {
  const { task, options } = turn;
  const { continuation } = options;
  // In the place of a form's answer there may be only the offer to load the page without the form.
  const { loadState } = page.stores.browser.listedPage(turn.viewId) ?? {};
  const activePageContext = task.activePageContext && loadState?.phase !== 'form-answer';
  const context = activePageContext ? task.browserContext : null;
  const route = options.providerRouteChoice ?? (context && feature('domainMcp').routeChoiceFor(context.url));
  const messages = [...turn.earlierMessages];
  return {
    threadId: task.id,
    streamTurnId: task.lastTurnId,
    message: turn.message,
    ...(options.displayMessage && { displayMessage: turn.displayText }),
    ...(options.suppressInitialUserMessage && { withoutQuestion: true }),
    ...(continuation && { continuation }),
    ...(continuation === 'native_setup_complete' && { nativeWorkspace: options.nativeWorkspace }),
    ...(continuation === 'connection_setup_complete' && { connectionSelection: options.connectionSelection }),
    ...(route === 'browser' && { providerRouteChoice: route }),
    activeBrowserUrl: context?.url ?? null,
    activeBrowserPageId: context && turn.viewId,
    activePageContext,
    sourceWebsiteUrl: context && normalizedHttpUrl(context.siteUrl),
    entrySurface: task.isOfDock ? 'assistant_dock' : 'browser_assistant',
    applicationFill: options.applicationFill === true,
    attachments: [...(options.attachments ?? [])],
    privateSession: task.privateSession,
    messages,
    taskHistory: { ...historyEntryOf(page, turn), messages },
  };
}

/** The result of a request that failed, with what the buttons for credits need to know. */
export async function failedAskResult(
  { billing, resultFormat }: AskSessionPage,
  error: unknown,
): Promise<TaskResult> {
  const { status, code } = membersOf(error);
  const account = billing.isCreditExhaustionError(error)
    ? await billing.loadAccountIdentity().catch(() => null)
    : null;
  return {
    ok: false,
    status: 'blocked',
    assistantMessage: resultFormat.assistantTurnErrorMessage(error, account),
    ...(status === PAYMENT_REQUIRED && { status, errorCode: textOf(code) || 'CREDITS_INSUFFICIENT' }),
    ...(code === 'EMAIL_VERIFICATION_REQUIRED' && { creditAccountVerified: false }),
    ...(account && { creditAccountVerified: account.verified === true }),
  };
}
