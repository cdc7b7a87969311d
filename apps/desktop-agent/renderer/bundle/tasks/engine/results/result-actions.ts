/*
 * Gathers the buttons offered under a task result. Several helpers and collaborators each
 * contribute a group, and the groups are spread into one list in a fixed order, so a group with
 * nothing to offer leaves no gap. The waits worked out beforehand, the authorization recovery and
 * the execution's own flags decide which groups apply. Nothing here runs an action or changes
 * state: the buttons made here only carry a command or an action name.
 */
import { isOneOf, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { AuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import type { MessageAction } from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { authorizationRecoveryActions } from '../../../../page/results/authorization-actions.ts';
import { writtenFileActions } from '../../answers/actions/written-file-actions.ts';
import type { ResultWaits } from './result-waits.ts';

type Actions = readonly MessageAction[];

export interface ActionSources
  extends Pick<TaskExecutionCollaborators, 'resultFormat' | 'billing' | 'openCommand'> {
  /**
   * Stands in for the retry command when the execution names none of its own.
   */
  readonly currentCommand: string;
}

export const START_RECORDING: MessageAction = {
  label: 'Start recording',
  action: 'start_workflow_recording',
  primary: true,
};
const RESTORE_ACCESS: MessageAction = { label: 'Restore account access', action: 'recover_hosted_access' };
/**
 * One of these waits being true is enough to let all the execution's answer actions through. The
 * keyof type makes a renamed wait fail to compile here.
 */
const OFFERS_ANSWER_ACTIONS: readonly (keyof ResultWaits)[] = [
  'providerConnectionNeedsAttention',
  'waitingForApproval',
  'waitingForResearchRetry',
  'waitingForTypedActionRetry',
  'executionFailureConversation',
];
const CONNECTION_REASONS = [
  'provider_setup_required',
  'provider_connection_required',
  'jira_credential_required',
  'approval',
] as const;
const STORAGE_CODES = [
  'SECURE_STORAGE_SETUP_REQUIRED',
  'SECURE_STORAGE_DENIED',
  'SECURE_STORAGE_UNAVAILABLE',
  'SECURE_STORAGE_FAILED',
] as const;

/** The buttons under a result, in their order. */
export function resultActions(
  result: TaskResult,
  waits: ResultWaits,
  recovery: AuthorizationRecovery | null,
  sources: ActionSources,
): Actions {
  const { execution, mode, status } = result;
  // Approval may be noted on the run alone. A chat result with status 'completed' whose run says
  // 'needs_approval' still counts as waiting, so it gets the execution's next actions and no
  // follow-ups.
  const isWaiting = status === 'needs_input' || runStatus(execution) === 'needs_approval';
  const isChat = mode === 'chat';
  // The last two groups exclude each other: a chat that waits for nothing gets follow-ups, and
  // anything else gets nextActions.
  return [
    ...writtenFileActions(execution),
    ...answerActions(execution, waits, recovery, sources),
    ...(waits.hostedAccessNeedsAttention ? hostedAccessActions(execution, sources.currentCommand) : []),
    ...(sources.billing.isAskBillingResult(result) ? sources.billing.creditRecoveryActions(result) : []),
    ...(isChat && !isWaiting ? sources.resultFormat.directAnswerFollowUpActions(result) : []),
    ...(!isChat || isWaiting ? listOf(execution?.nextActions) : []),
  ];
}

/**
 * The first matching branch wins, so the order matters: setup and handoff come before login, login
 * before recording, recording before a missing website.
 */
function answerActions(
  execution: TaskResult['execution'],
  waits: ResultWaits,
  recovery: AuthorizationRecovery | null,
  { resultFormat, openCommand }: ActionSources,
): Actions {
  // Kept as a function so that the recording and website branches return without asking the
  // formatter.
  const ofExecution = () => resultFormat.answerActionsForExecution(execution);
  if (execution?.nativeSetup || execution?.codexHandoff) return ofExecution();
  if (waits.waitingForLogin) {
    const actions = ofExecution();
    // The recovery's buttons are a fallback, used when the formatter has none for this login.
    return actions.length > 0 ? actions : authorizationRecoveryActions(recovery, execution, openCommand);
  }
  // Returns an empty list rather than falling through, so no general answer action appears while a
  // recording is awaited.
  if (waits.waitingForWorkflowRecording) return execution?.preserveCurrentPage ? [START_RECORDING] : [];
  if (waits.waitingForWebsite) return [{ label: 'Open a site', action: 'open_site', primary: true }];
  const isOffered =
    recovery !== null ||
    (execution?.ok === false && execution.retryable === true) ||
    isOneOf(execution?.reason, CONNECTION_REASONS) ||
    OFFERS_ANSWER_ACTIONS.some((wait) => waits[wait]) ||
    runStatus(execution) === 'needs_approval';
  // With no reason to offer everything, one kind of action remains. Of 'retry' and
  // 'save_task_as_workflow', the second alone would be kept.
  return isOffered ? ofExecution() : ofExecution().filter(({ action }) => action === 'save_task_as_workflow');
}

function hostedAccessActions(execution: TaskResult['execution'], currentCommand: string): Actions {
  const { retryable, attachmentsRequired, authRequired, executableCommand } = execution ?? {};
  // When files are needed, repeating the command is not offered; the button leads to attaching
  // them instead.
  const again: MessageAction = attachmentsRequired
    ? { label: 'Attach files again', action: 'attach_files', primary: true }
    : { label: 'Retry', command: textOf(executableCommand || currentCommand), primary: true };
  // Only an explicit false removes the first button. An execution that leaves retryable undefined
  // still gets it, next to 'Restore account access' if authRequired is set.
  const actions = [
    ...(retryable === false ? [] : [again]),
    ...(authRequired ? [RESTORE_ACCESS] : []),
    ...storageActions(execution),
  ];
  // Removes a Retry button whose command came out empty because neither the execution nor the
  // session had one.
  return actions.filter(({ command, action }) => command || action);
}

function storageActions(execution: TaskResult['execution']): Actions {
  const { code, secureStorageRecoveryAction } = execution ?? {};
  if (!isOneOf(code, STORAGE_CODES)) return [];
  // The recovery action changes the wording alone; both labels trigger the same action.
  const label =
    secureStorageRecoveryAction === 'restart' ? 'Restart to restore access' : 'Restore secure storage';
  return [{ label, action: 'recover_secure_storage', primary: true }];
}

/**
 * Tolerates a missing execution or run. The status stays unknown, so callers may compare it but
 * not rely on its type.
 */
function runStatus(execution: TaskResult['execution']): unknown {
  return membersOf(execution?.run).status;
}
