import { listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { executionBrowserEvidenceUrl } from '#shared/tasks/evidence-url.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskHistoryEntry, TaskHistorySummary } from '#shared/turns/history.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { canonicalSiteHost, canonicalSiteKey } from '#shared/web/site-key.ts';

export function taskSummary(task: TaskHistoryEntry): TaskHistorySummary {
  const { id, title, command, startedAt, updatedAt, browserContext = null } = task;
  const { ok, status, assistantMessage } = membersOf(task.result);
  const page = taskPage(task);
  return {
    id,
    browserSiteKey: task.browserSiteKey || canonicalSiteKey(page),
    browserHost: canonicalSiteHost(page),
    browserDomain: discoveryDomain(page),
    browserContext,
    title,
    command,
    startedAt,
    updatedAt,
    ok: Boolean(ok),
    status: status as TaskHistorySummary['status'],
    ...(isUserStoppedResult(task.result) && { stopped: true }),
    ...endOf(task),
    preview: textOf(task.messages?.at(-1)?.text || assistantMessage || 'Open conversation'),
  };
}

/** How a task ended that went well without all that it was to do. */
function endOf(task: TaskHistoryEntry): Pick<TaskHistorySummary, 'partlyDone' | 'discarded'> {
  const { reason } = membersOf(membersOf(task.result).execution);
  if (reason === 'workflow_partly_done') return { partlyDone: true };
  if (!isRefused(task.result)) return {};
  return hasApprovedSteps(task) ? { partlyDone: true } : { discarded: true };
}

/**
 * Whether the person has said no to what the task proposed: by the button, or in words, when the answer to them was all
 * that was left to do.
 */
function isRefused(result: unknown): boolean {
  const { execution, details } = membersOf(result as Unread<AgentTurnResult>);
  const { reason, action } = membersOf(execution);
  const { refuses_pending: inWords } = membersOf(membersOf(details).data);
  return reason === 'proposal_refused' || (inWords === true && actionFrom(action) === 'direct_answer');
}

/**
 * Whether some step was approved before. A no ends what is left of a task, and takes back nothing that was done with
 * leave.
 */
function hasApprovedSteps({ messages }: TaskHistoryEntry): boolean {
  return listOf(messages).some((message) => membersOf(message?.decision).isApproved === true);
}

/** The page on which the task began. Early entries did not say so. */
function taskPage(task: TaskHistoryEntry): string {
  if (Object.hasOwn(task, 'browserContext')) return textOf(task.browserContext?.url);
  return executionBrowserEvidenceUrl(membersOf(task.result).execution);
}
