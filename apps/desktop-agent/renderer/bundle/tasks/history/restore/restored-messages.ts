import { isFilledText, isOneOf, isRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { isAskedAs } from '#shared/tasks/asked-text.ts';
import type { AnswerSource } from '#shared/turns/history.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type {
  ConversationMessage,
  MessageAction,
  MessageOptions,
} from '../../../../contracts/tasks/conversation/conversation.ts';
import type {
  RestoredMessage,
  TaskRestorePage,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { approvalPreviewUnavailable } from '../../../../page/results/approval-preview.ts';
import { retry, takesUpConnection, VIEW_AUTOMATIONS } from '../../../../page/results/recovery-actions.ts';
import { signInOf } from '../../../../page/results/sign-in-message.ts';
import { actionsForFile, writtenFileActions } from '../../answers/actions/written-file-actions.ts';
import { askedStepOf, reviewToken } from '../../answers/approvals/pending-approval.ts';
import { proposals, savedDecision } from '../../answers/approvals/proposals.ts';
import { dynamicApiAccessFailureMessage } from '../../engine/results/api-access-failure.ts';
import { START_RECORDING } from '../../engine/results/result-actions.ts';

export interface RestoredConversation {
  readonly messages: readonly RestoredMessage[];
  readonly result: TaskResult;
  /** The task's first message as it was saved, and as it is shown. */
  readonly savedCommand: string;
  readonly command: string;
  /** What the last answer answers. */
  readonly lastRequest: string;
  readonly title: string;
  /** The turn of the last answer. */
  readonly turnId?: string;
}

type MessagePage = Pick<TaskRestorePage, 'conversation' | 'resultFormat'>;

const OLDER_ATTEMPT =
  'This older attempt can now use the built-in action. Try it again—no browser recording is needed.';

/** Reasons to wait for the user that have buttons to go on with. */
const REASONS_WITH_ACTIONS: readonly Reason[] = [
  'google_calendar_login_required',
  'google_workspace_login_required',
  'gmail_login_required',
  'oauth_restart_required',
  'provider_login_required',
  'provider_authentication_required',
  'provider_authorization_required',
  'provider_results_partial',
  'provider_setup_required',
  'provider_connection_required',
  'jira_credential_required',
  'permission_required',
];

/**
 * Draws up the conversation of a restored task. Only its last answer offers what can be done next; all offer their
 * files and another try, and ask for the leave that they still wait for.
 */
export function buildRestoredConversationMessages(
  page: MessagePage,
  { messages, result, savedCommand, command, lastRequest, title, turnId }: RestoredConversation,
): ConversationMessage[] {
  const { conversation, resultFormat } = page;
  const { execution } = result;
  const openSignIns = result.serverState?.signIns;
  const said = conversation.redactSensitiveTaskText(conversation.resultConversationMessage(result)).trim();
  const lastAnswer = answerOfResult(messages, said);
  const laidOut = (text: string) => resultFormat.formatMovieResponseForDisplay(execution, text);
  // All answers of an agent's own conversation are the agent's.
  const speaker = execution?.presentation === 'conversation' && { agentName: execution.agentName };

  function textOfLastAnswer({ text }: RestoredMessage): string {
    const refusal = dynamicApiAccessFailureMessage(result);
    if (refusal) return refusal;
    if (resultFormat.isTypedActionRetryResult(result)) return OLDER_ATTEMPT;
    const isPlan = execution?.action === 'task_plan';
    return laidOut((!isPlan && text) || conversation.resultConversationMessage(result));
  }

  const cards = messages.map((message) => waitingCard(message, resultFormat));
  const isCardShown = ({ permission }: MessageAction) =>
    permission &&
    (messages[lastAnswer]?.decision ||
      // The result of the task still is that of an earlier answer while a turn runs.
      proposals.decision({ permission }) ||
      cards.flat().some((card) => card.permission?.approvalToken === permission.approvalToken));
  // The saved result may have lost a part of what a card still shows: then it offers no way round the card.
  const isLostButShown =
    approvalPreviewUnavailable(execution?.approvalPreview) &&
    cards.flat().some((card) => card.permission?.approvalToken === reviewToken(execution));

  return messages.map((message, index) => {
    const { role, text } = message;
    if (role === 'user') {
      return conversation.buildConversationMessage(role, text === savedCommand ? command : text);
    }
    const isLast = index === lastAnswer;
    const ofFile = actionsForFile(message.writtenFile);
    const ofResult =
      isLast && ofFile.length === 0 && !isLostButShown
        ? actionsOf(result, lastRequest, resultFormat).filter((action) => !isCardShown(action))
        : [];
    const later = messages.slice(index + 1);
    const ofTask =
      ofResult.length > 0
        ? ofResult
        : [...openRetry(message, later, openSignIns), ...openConnection(message, later)];
    const signInTurn =
      signInOf(ofTask) && (ofResult.length > 0 ? (result.serverState?.turnId ?? turnId) : message.signInTurn);
    return conversation.buildConversationMessage(
      role,
      isLast ? textOfLastAnswer(message) : laidOut(text),
      [
        ...ofFile,
        ...(cards[index] ?? []),
        ...ofTask,
        ...(message.opensAutomations === true ? [VIEW_AUTOMATIONS] : []),
      ],
      {
        ...(isLast ? { execution, status: String(result.status ?? '') } : speaker && { execution: speaker }),
        // It may go on waiting beside what is asked next.
        ...(signInTurn && { turnId: signInTurn, signIns: [signInTurn] }),
        ...savedOptions(message),
        sources: sourcesOf(message, isLast ? execution : null),
        pdfTitle: title,
      },
    );
  });
}

/**
 * The place of the answer that the result belongs to. What came of a recording is told behind the last one,
 * and has nothing to do with the task's result.
 */
function answerOfResult(messages: readonly RestoredMessage[], said: string): number {
  const own = messages.findLastIndex(({ role, text }) => role === 'assistant' && text.trim() === said);
  const isLastAnswered = own > messages.findLastIndex(({ role }) => role === 'user');
  return isLastAnswered ? own : messages.findLastIndex(({ role }) => role === 'assistant');
}

/**
 * The buttons to ask an earlier question again. One that failed can be until it was; one that waits for a
 * sign-in, until it went on.
 */
function openRetry(
  { retried, signInTurn }: RestoredMessage,
  later: readonly RestoredMessage[],
  openSignIns: readonly string[] | undefined,
): MessageAction[] {
  const command = textOf(retried);
  const isAsked = later.some(({ role, text }) => role === 'user' && isAskedAs(text, command));
  if (!command || isAsked) return [];
  if (!signInTurn) return [retry(command)];
  const hasGoneOn = openSignIns?.includes(signInTurn) === false;
  return hasGoneOn ? [] : [{ ...retry(command), continuation: 'login_complete' }];
}

/**
 * The buttons to go on with a request that stopped for a connection, until it has, whatever was asked in
 * between.
 */
function openConnection(
  { connectionCard }: RestoredMessage,
  later: readonly RestoredMessage[],
): MessageAction[] {
  const hasGoneOn = later.some(({ text, connectionCard: next }) => takesUpConnection(text, next));
  return isRecord(connectionCard) && !hasGoneOn ? [connectionCard] : [];
}

/** The buttons that decide the step which an answer asked leave for, whatever was said after it. */
function waitingCard(
  message: RestoredMessage,
  resultFormat: MessagePage['resultFormat'],
): readonly MessageAction[] {
  const asked = message.decision ? null : askedStepOf(message);
  if (!asked || !proposals.get(reviewToken(asked.execution))) return [];
  return resultFormat
    .answerActionsForExecution({ ...asked.execution, executableCommand: asked.command })
    .slice(0, 1);
}

function actionsOf(result: TaskResult, lastRequest: string, resultFormat: MessagePage['resultFormat']) {
  const { execution, executableCommand } = result;
  const ofFile = writtenFileActions(execution);
  if (ofFile.length > 0) return ofFile;
  if (!execution) return [];
  // What a question offers to answer with, and what is left to do after a failure.
  const isOpen = result.status === 'needs_input' || (execution.ok === false && !isAnsweredQuestion(result));
  const next = isOpen ? listOf(execution.nextActions) : [];
  const isTypedRetry = resultFormat.isTypedActionRetryResult(result);
  const isToBeShown = result.status === 'needs_input' && execution.reason === 'workflow_recording_required';
  // Nobody records by asking again.
  if (isToBeShown && !isTypedRetry) return [START_RECORDING, ...next];
  if (!offersActions(result, isTypedRetry)) {
    // A draft that was tested can be saved nowhere else.
    const isDraft = Boolean(membersOf(membersOf(execution.run).workflow).authoringDraftId);
    const saves = ({ action }: MessageAction) => action === 'save_task_as_workflow';
    return isDraft ? resultFormat.answerActionsForExecution(execution).filter(saves) : next;
  }
  const offered = resultFormat.answerActionsForExecution({
    ...execution,
    executableCommand: execution.executableCommand || executableCommand || lastRequest,
  });
  return [...offered, ...next.filter(({ command }) => !offered.some((one) => one.command === command))];
}

function offersActions(result: TaskResult, isTypedRetry: boolean): boolean {
  const { execution, status } = result;
  if (execution?.nativeSetup || execution?.codexHandoff || execution?.action === 'direct_answer') return true;
  // Its buttons would do nothing while somebody works on the reply.
  if (isAnsweredQuestion(result)) return false;
  if (status !== 'needs_input') return execution?.ok === false;
  return (
    execution?.needsLogin === true ||
    membersOf(execution?.recovery).kind === 'authorization' ||
    isOneOf(execution?.reason, REASONS_WITH_ACTIONS) ||
    isTypedRetry
  );
}

/**
 * Whether the result is that of a question which is being answered. Until the reply is worked out it still
 * is, and has not failed.
 */
function isAnsweredQuestion({ execution, status }: TaskResult): boolean {
  return status === 'working' && execution?.needsUserInput === true;
}

function savedOptions({
  generatedImage,
  browserActionTrace,
  planSteps,
  pdfExportable,
  decision,
  waitingRunId,
  calendarEvent,
}: RestoredMessage): MessageOptions {
  return {
    decision: savedDecision(decision),
    waitingRunId: textOf(waitingRunId),
    ...(isRecord(calendarEvent) && { calendarEvent }),
    generatedImage: generatedImage as MessageOptions['generatedImage'],
    ...(Array.isArray(browserActionTrace) && { browserActionTrace }),
    ...(Array.isArray(planSteps) && { planSteps }),
    pdfExportable: pdfExportable === true,
  };
}

function sourcesOf({ sources }: RestoredMessage, execution: TaskResult['execution']): AnswerSource[] {
  const own = listOf(sources);
  const found = own.length > 0 ? own : listOf(execution?.sources);
  return found.filter((source): source is AnswerSource =>
    isFilledText(membersOf(source as Unread<AnswerSource>).url),
  );
}
