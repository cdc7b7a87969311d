import { membersOf, textOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SavedMessage, TaskHistoryEntry } from '#shared/turns/history.ts';
import { endOfTask, type ProposalStanding } from '#shared/turns/proposal.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { withEarlierAgent } from '#shared/turns/turn-agent.ts';
import { withAnswer } from './with-answer.ts';

/**
 * A saved task once a step that it asked about was not carried out, or perhaps was. Else its saved result would ask
 * again. Null when the task has moved on, unless the step was under way when the process ended: nobody else tells of it.
 */
export function withSettledProposal(
  entry: TaskHistoryEntry,
  standing: ProposalStanding,
  wasUnderWay = false,
): TaskHistoryEntry | null {
  const asked = askedIn(entry, standing.approvalToken);
  if (!asked)
    return wasUnderWay ? { ...entry, messages: withAnswer(entry.messages, standing.note ?? '') } : null;
  const result = settledResult(standing, asked);
  const messages: SavedMessage[] = withAnswer(entry.messages, result.assistantMessage);
  return { ...entry, result, messages };
}

/** A saved task once the person has changed its step by hand: from then on it asks about that. */
export function withRevisedProposal(
  entry: TaskHistoryEntry,
  approvalToken: string,
  execution: TaskExecution,
): TaskHistoryEntry | null {
  const { message: assistantMessage } = execution;
  const result = { ...membersOf(entry.result), assistantMessage, execution } as AgentTurnResult;
  return askedIn(entry, approvalToken) && { ...entry, result };
}

type Asked = UnreadMembers<TaskExecution>;

/** What the task asks, if it is about this step. */
function askedIn({ result }: TaskHistoryEntry, approvalToken: string): Asked | null {
  const asked = membersOf(membersOf(result as unknown as Unread<AgentTurnResult>).execution);
  return membersOf(asked.permission).approvalToken === approvalToken ? asked : null;
}

function settledResult(standing: ProposalStanding, asked: Asked): AgentTurnResult {
  const { state, note } = standing;
  const { ok: isGoodEnd, retryable } = endOfTask(standing);
  const ok = isGoodEnd || state === 'done';
  const message = note ?? '';
  const outcomeUnknown = state === 'unknown';
  const reason = outcomeUnknown ? 'execution_outcome_unknown' : (`proposal_${state}` as const);
  return {
    ok,
    status: ok ? 'completed' : 'blocked',
    assistantMessage: message,
    pendingTask: null,
    ...(outcomeUnknown && { outcomeUnknown, retryable: false }),
    execution: withEarlierAgent<TaskExecution>(
      {
        ok,
        action: actionFrom(asked.action),
        source: textOf(asked.source) || undefined,
        reason,
        message,
        presentation: 'conversation',
        retryable,
        ...(outcomeUnknown && { outcomeUnknown }),
      },
      asked,
    ),
  };
}
