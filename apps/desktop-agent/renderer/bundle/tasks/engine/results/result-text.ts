/*
 * Decides the sentence shown for a result. An authorization recovery comes first, then the waits
 * in a fixed order, and last a refusal by a provider, the text already said, or a general line.
 * Mostly the text passed in as said is preferred and the wording here fills a silence, but a few
 * branches replace it on purpose.
 */
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { AuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { isPageSignIn } from '../../../../page/workspace/sign-in-pages.ts';
import { brandText } from '../../../core/brand-text.ts';
import { dynamicApiAccessFailureMessage } from './api-access-failure.ts';
import { isCompletedSuccess } from './result-agent.ts';
import type { ResultWaits } from './result-waits.ts';

const JIRA_SETUP =
  'I’ll need a Jira connection to create your report. Add it below, and I’ll continue from here.';

/** What the assistant says of a result: what came out, or what the user must do next. */
export function resultText(
  result: TaskResult,
  said: string,
  waits: ResultWaits,
  recovery: AuthorizationRecovery | null,
): string {
  const { execution, assistantMessage } = result;
  // Goes before the waits, since a recovery usually comes with a login wait whose sentence would
  // be less exact.
  if (recovery) return authorizationText(execution, said, recovery);
  if (waits.hostedAccessNeedsAttention) {
    const unreachable = 'I couldn’t connect to {{BRAND_NAME}} AI. Retry your request in a moment.';
    // Uses the result's own message and not the text passed in as said.
    return assistantMessage || brandText(unreachable);
  }
  if (waits.waitingForLogin) {
    return said || `Sign in to ${execution?.loginService || 'the website'}, then reply here to continue.`;
  }
  // Replaces even what was said: 'Connect Jira API credentials.' gives way to the sentence that
  // points to the form below.
  if (pendingIntegration(execution) === 'jira') return JIRA_SETUP;
  if (waits.waitingForWorkflowRecording) {
    return said || 'Record the missing steps, then review the automation before running it.';
  }
  if (waits.waitingForWebsite) return said || 'Which website should I use?';
  if (waits.waitingForResearchRetry) {
    return said || 'The verified results are preserved. You can retry the unfinished research below.';
  }
  // Either false or an empty string when no access was refused, so the next line falls through to
  // what was said.
  const refused = waits.providerConnectionNeedsAttention && dynamicApiAccessFailureMessage(result);
  return refused || said || silentText(result, waits);
}

function authorizationText(
  execution: TaskResult['execution'],
  said: string,
  { state, service, authorization }: AuthorizationRecovery,
): string {
  if (state === 'restart') {
    return said || `Continue with ${service} to generate a fresh authorization request.`;
  }
  // What was said is kept where it fits the step: a sign-in on a page, or a list of permissions
  // that are needed.
  if (said && (isPageSignIn(execution) || listOf(execution?.requiredPermissions).length > 0)) return said;
  // With a code, the instructions replace what was said, and name the place where the
  // authorization takes place. Mode 'external' gives 'your regular browser'; any other mode gives
  // the brand's tab.
  if (execution?.userCode) {
    const place =
      execution.authorizationMode === 'external'
        ? 'your regular browser'
        : brandText('the {{BRAND_NAME}} tab');
    return `Authorize ${service} in ${place} using the verification code shown here. Then return to this task and choose “I’ve authorized”.`;
  }
  // An app that was disconnected is connected again first, and what was approved has not been sent.
  if (said && !authorization && execution?.source === 'connected_provider') return said;
  const wanted = execution?.loginService || 'this service';
  // A workflow run continues by itself in this wording, so the user is not asked to report back.
  if (execution?.workflowRunId) return `Connect ${wanted} to continue. The automation waits for it.`;
  return `Connect ${wanted} to continue. After authorizing access, return here and tell me when you’re done.`;
}

/**
 * Gives a result without words a line of its own, so the message is never empty.
 */
function silentText(result: TaskResult, { executionFailureConversation }: ResultWaits): string {
  if (result.status === 'working') return 'Working on your request…';
  if (isCompletedSuccess(result)) return 'Task completed.';
  return executionFailureConversation
    ? 'I couldn’t complete that request. Please retry in a moment.'
    : 'What would you like me to know?';
}

function pendingIntegration(execution: TaskResult['execution']): string {
  // The run is consulted only if the execution's own field is null or undefined; an empty string
  // there is kept.
  return textOf(execution?.pendingIntegration ?? membersOf(membersOf(execution?.run).pending).integration);
}
