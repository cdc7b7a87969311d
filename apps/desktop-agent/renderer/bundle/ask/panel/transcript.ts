// What the panel says for a conversation: its messages, and under the latest answer what the user can do next.

import { hasRepeats, isFilledText, isOneOf, isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { taskRecoveryForExecution } from '#shared/tasks/task-recovery.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { AskPanelView, InputChoices } from '../../../contracts/ask/panel.ts';
import type { AskTask } from '../../../contracts/ask/session.ts';
import type { ApprovalEntry } from '../../../contracts/tasks/answers/chat-action-approval.ts';
import type {
  ConversationMessage,
  MessageAction,
} from '../../../contracts/tasks/conversation/conversation.ts';
import { directAnswerFollowUpActions } from '../../../page/results/answer-actions.ts';
import {
  missingGooglePermissions,
  reconnectGoogleActions,
} from '../../../page/results/authorization-actions.ts';
import { generatedImageForResult } from '../../../page/results/generated-image-reference.ts';
import { isLongAnswer } from '../../../page/results/is-long-answer.ts';
import {
  browserDestinationActions,
  browserFallbackOffered,
  codexHandoffActions,
  recoveryActionsWithApiOption,
} from '../../../page/results/recovery-actions.ts';
import { isPageSignIn } from '../../../page/workspace/sign-in-pages.ts';
import { actionsForFile, askedStepOf, reviewToken, savedDecision } from '../../tasks/contract.ts';

/** Tells the handler of a button that it stands in Ask, not in a task. */
const SURFACE = 'browser_ask';
const RESTORE_ACCESS: MessageAction = {
  label: 'Restore account access',
  action: 'recover_hosted_access',
  primary: true,
};
const FOLLOWED_UP: readonly ActionName[] = ['direct_answer', 'answer_current_page'];

type Execution = Partial<TaskExecution>;
type Actions = readonly MessageAction[];

export interface AskMessageViewModel extends ConversationMessage {
  readonly route?: string;
  /** The text tells how a sign-in stands, and is read out when that changes. */
  readonly authorizationStatus?: boolean;
  readonly accessGuide?: unknown;
  readonly inputChoices?: InputChoices | null;
  readonly approvalOwner?: ApprovalEntry | null;
}

const saidIn = ({ thread }: AskPanelView) => thread.messages.filter(({ text }) => text.trim());
const messageId = ({ thread }: AskPanelView, index: number) => `${thread.threadId}:${index}`;

/** The id by which the answer that is being written will be known. */
export const nextMessageId = (view: AskPanelView) => messageId(view, saidIn(view).length);

/** The settled messages. Only the latest answer depends on how the task stands. */
export function settledMessages(view: AskPanelView): AskMessageViewModel[] {
  const { task } = view.thread;
  const said = saidIn(view);
  return said.map((message, index) => {
    const id = messageId(view, index);
    if (message.role === 'user') return { id, role: 'user', text: message.text.trim() };
    const answer = answerViewModel(id, message, view);
    const isLatest = index === said.length - 1 && task && task.status !== 'working';
    return isLatest ? { ...answer, ...latestAnswer(answer, task, view) } : answer;
  });
}

function answerViewModel(id: string, message: SavedMessage, view: AskPanelView): AskMessageViewModel {
  const text = message.text.trim();
  const pdfExportable = message.pdfExportable !== false;
  return {
    id,
    role: 'assistant',
    text,
    pdfExportable,
    agentName: view.agentName,
    route: message.route,
    downloadPdf: message.downloadPdf === true || (pdfExportable && isLongAnswer(text)),
    pdfSource: message.pdfSource === 'previous' ? 'previous' : 'self',
    // Only what was asked for is saved with an answer.
    isPdfAsked: message.downloadPdf === true,
    pdfTitle: view.pageTitle || 'Page response',
    browserActionTrace: listOf(message.browserActionTrace),
    generatedImage: generatedImageForResult(null, message.generatedImage),
    decision: savedDecision(message.decision),
    actions: [...actionsForFile(message.writtenFile), ...listOf(message.actions).filter(isRecord)],
    approvalOwner: earlierApproval(message, view),
  };
}

/** An earlier answer whose question can still be answered, whatever was said after it. */
function earlierApproval(message: SavedMessage, { thread, viewId }: AskPanelView): ApprovalEntry | null {
  const { task, messages, startedAt } = thread;
  const asked = message.decision ? null : askedStepOf(message);
  if (!task || !asked) return null;
  const { command, execution } = asked;
  return { task: { ...task, command, result: { execution } }, messages, startedAt, viewId };
}

function latestAnswer(
  answer: AskMessageViewModel,
  task: AskTask,
  view: AskPanelView,
): Partial<AskMessageViewModel> {
  const execution = task.result?.execution ?? {};
  const needsConnection = execution.reason === 'provider_connection_required';
  const isGuided = needsConnection || browserFallbackOffered(execution);
  const guide = membersOf(membersOf(execution).accessGuide);
  const accessGuide = isGuided && Date.parse(textOf(guide.expiresAt)) > Date.now() ? guide : null;
  const authorization = pageAuthorizationStatus(task);
  const recovery = recoveryActionsWithApiOption(execution, task.command, (url) => `Open ${url}`, SURFACE);
  const { messages, startedAt } = view.thread;
  const needsAccount = execution.reason === 'hosted_access_unavailable' && execution.authRequired === true;

  const text = authorization
    ? [authorization.message, textOf(fallbackOf(execution).notice)].filter(Boolean).join('\n\n')
    : (accessText(execution, accessGuide !== null) || answer.text) + hint(execution, recovery?.[0]);
  const actions = [
    ...codexHandoffActions(execution),
    ...reconnectGoogleActions(execution),
    ...view.creditActions,
    ...(needsAccount ? [RESTORE_ACCESS] : []),
    ...(authorization
      ? [...authorization.actions, ...apiOption(execution, recovery)]
      : (recovery ?? ownActions(answer, execution, task.command))),
  ];
  return {
    text,
    accessGuide,
    actions: actions.map((action) => ({ surface: SURFACE, ...action })),
    route: needsConnection ? '' : answer.route,
    authorizationStatus: authorization !== null,
    inputChoices: providerInputChoices(task),
    generatedImage: generatedImageForResult(execution, answer.generatedImage),
    browserActionTrace: answer.browserActionTrace?.length
      ? answer.browserActionTrace
      : execution.browserActionTrace,
    approvalOwner:
      reviewToken(execution) && !isAskedAbove(execution, view)
        ? { task, messages, startedAt, viewId: view.viewId }
        : answer.approvalOwner,
  };
}

/**
 * Whether a step was asked about further up. A saved task is known by the one that it waits with, which need
 * not be what was said last.
 */
function isAskedAbove(execution: Execution, view: AskPanelView): boolean {
  const above = saidIn(view).slice(0, -1);
  return above.some((message) => reviewToken(askedStepOf(message)?.execution) === reviewToken(execution));
}

/** Says what stands in the way of a service, in place of the answer. */
function accessText(execution: Execution, hasGuide: boolean): string {
  const { reason, providerLabel, accessObservation, accessGuide } = membersOf(execution);
  if (reason !== 'provider_connection_required') return hasGuide ? textOf(accessObservation) : '';
  const observed = textOf(accessObservation || membersOf(accessGuide).connectionSummary);
  if (providerLabel) return observed || `I need access to ${textOf(providerLabel)} to continue.`;
  return hasGuide ? observed : '';
}

const fallbackOf = (execution: Execution) => membersOf(membersOf(execution).providerFallback);
const usesBrowserInstead = (execution: Execution) => fallbackOf(execution).route === 'browser';

function hint(execution: Execution, first: MessageAction | undefined): string {
  if (!first || usesBrowserInstead(execution) || execution.retryable || first.action === 'connect_service')
    return '';
  if (first.action === 'connect_google') return '';
  const purpose = first.authorizationUrl
    ? 'open authorization. Approve the requested access, then return here and choose “I’ve authorized”'
    : 'continue setup';
  return `\n\nChoose “${first.label}” below to ${purpose}.`;
}

function apiOption(execution: Execution, recovery: Actions | null): Actions {
  return usesBrowserInstead(execution)
    ? (recovery ?? []).filter(({ action }) => action === 'connect_mcp')
    : [];
}

function ownActions({ actions = [] }: AskMessageViewModel, execution: Execution, command: string): Actions {
  const isFollowedUp = isOneOf(execution.action, FOLLOWED_UP) || execution.source === 'connected_provider';
  // "Yes, replace it", "Send the rest": how a task that isn't done can go on.
  const goOn: Actions = execution.ok === false ? listOf(execution.nextActions) : [];
  const followUps = goOn.length === 0 && isFollowedUp ? directAnswerFollowUpActions(execution) : goOn;
  const own = actions.length === 0 ? followUps : actions;
  if (!browserFallbackOffered(execution)) return own;
  return [
    ...(command ? browserDestinationActions(execution, command, SURFACE) : []),
    ...own.filter(({ action }) => action !== 'continue_in_browser'),
  ];
}

/** What is said and offered while a sign-in is done in a tab. One in the system's browser has ordinary buttons. */
function pageAuthorizationStatus({ result, command, authorization }: AskTask) {
  const execution = result?.execution;
  const recovery =
    execution?.needsLogin || execution?.recovery ? taskRecoveryForExecution(execution, command) : null;
  if (!recovery?.authorization) return null;
  const { service, continuation, state } = recovery;
  const phase = authorization?.phase ?? 'required';
  const open = (label: string, primary = true): MessageAction => ({
    label,
    action: 'open_page_authorization',
    primary,
  });
  const goOn = (label: string, primary = true): Actions =>
    continuation ? [{ label, action: 'continue_page_authorization', primary }] : [];
  const status = (message: string, ...actions: Actions) => ({ message, actions });

  if (phase === 'opening') return status(`Opening ${service} authorization…`);
  if (phase === 'connected')
    return status(
      `${service} connected. Continue your request when you’re ready.`,
      ...goOn('Continue request'),
    );
  if (recovery.authorization.mode !== 'browser' || missingGooglePermissions(execution).length > 0)
    return null;
  if (phase === 'waiting') {
    const message = `Waiting for ${service} authorization. Finish in the opened tab, then continue here.`;
    return status(message, ...goOn('Check and continue'), open('Open authorization again', false));
  }
  if (phase === 'failed') {
    const message = `${service} authorization wasn’t completed. Try again when you’re ready.`;
    return status(message, open('Try authorization again'), ...goOn('Continue request', false));
  }
  // It is a page with a password, where no access is approved.
  if (isPageSignIn(execution) && execution?.message) {
    return status(execution.message, open(`Sign in to ${service}`), ...goOn('I’ve signed in', false));
  }
  const label = `${state === 'reconnect' ? 'Reconnect' : 'Authorize'} ${service}`;
  const steps = `Choose “${label}” below to open the sign-in tab. Select your account and approve the requested access, then return here${continuation ? ' and choose “Continue request”' : ''}.`;
  return status(
    [execution?.message, steps].filter(Boolean).join('\n\n'),
    open(label),
    ...goOn('Continue request', false),
  );
}

/**
 * What the user may pick for an app's input. The choices come from an outside service: one that is malformed spoils
 * them all.
 */
export function providerInputChoices(task: AskTask | null): InputChoices | null {
  const { source, needsUserInput, inputChoices } = membersOf(task?.result?.execution);
  const { field, choices: given } = membersOf(inputChoices);
  if (source !== 'connected_provider' || needsUserInput !== true || !isFilledText(field, 200)) return null;
  const choices = listOf(given).flatMap((choice) => {
    const { value, label, description } = membersOf(choice);
    const isDescribed = typeof description === 'string' && description.length <= 500;
    return isFilledText(value, 500) && isFilledText(label, 500) && isDescribed
      ? { value, label, description }
      : [];
  });
  const isWhole = choices.length === listOf(given).length && !hasRepeats(choices.map(({ value }) => value));
  return isWhole && choices.length >= 2 && choices.length <= 100 ? { field, choices } : null;
}
