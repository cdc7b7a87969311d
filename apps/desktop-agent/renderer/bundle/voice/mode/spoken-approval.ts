// A yes or no that was spoken to the step which waits for it.
import { isOneOf } from '#shared/checks.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type { SpokenReplyQuestion } from '../../../contracts/voice/voice-mode.ts';
import { resultApprovalToken } from '../../../page/results/result-approval.ts';
import type { ApprovedStep } from '../../../page/voice/beside-step.ts';
import { userMessageIdFor, userMessageIdHeader } from '../../core/user-message-id.ts';
import { type ApprovalOutcome, proposals } from '../../tasks/contract.ts';

const DECISIONS = ['approve', 'reject', 'other'] as const;

/** "other" is a change or a new request. "stale": the conversation has moved on while the question was open. */
export type SpokenReply = (typeof DECISIONS)[number] | 'unclear' | 'expired' | 'stale';

const UNCLEAR =
  'I still need your approval. Please say whether to approve this action as shown, cancel it, or tell me what to change.';
const REJECTED = 'Cancelled. I haven’t run the proposed action.';
const EXPIRED = 'This review is no longer current. Request a fresh review before approving.';
const UNCONFIRMED = 'The approval result could not be confirmed. Check the task before trying again.';

/** Asks what a reply means for the step that waits. It decides only about exactly what was asked. */
export async function requestVoiceApprovalDecision(question: SpokenReplyQuestion): Promise<SpokenReply> {
  const { result, threadId, transcript, userMessageId, isCurrent } = question;
  const approvalToken = result ? resultApprovalToken(result) : '';
  if (!approvalToken) return 'other';
  try {
    const response = await window.OrvanApi.request('/api/voice/approval-decision', {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...userMessageIdHeader(userMessageId) },
      body: jsonText({ approvalToken, threadId, transcript }),
    });
    const reply = await response.json();
    if (!isCurrent()) return 'stale';
    if (reply.reason === 'approval_expired') return 'expired';
    const decision = 'decision' in reply ? reply.decision : undefined;
    return response.ok && reply.ok && isOneOf(decision, DECISIONS) ? decision : 'unclear';
  } catch {
    return isCurrent() ? 'unclear' : 'stale';
  }
}

/**
 * Answers the step that waits in a task. Undefined for words that decide nothing, which are the task's next message.
 */
export async function answerStep(
  pending: TaskResult,
  question: Omit<SpokenReplyQuestion, 'result' | 'userMessageId'>,
  approve: () => Promise<TaskResult>,
): Promise<TaskResult | undefined> {
  const userMessageId = userMessageIdFor({ hasMessage: true });
  const reply = await requestVoiceApprovalDecision({ ...question, userMessageId, result: pending });
  if (reply === 'approve') return approve();
  return reply === 'reject' || reply === 'unclear' ? approvalTurnResult(reply, pending) : undefined;
}

/** Whether the step that waited for a word was decided by a press elsewhere. */
export const isDecided = (approvalToken: string) =>
  !isOneOf(proposals.get(approvalToken)?.state ?? 'waits', ['waits', 'expired']);

/** Whether it was approved there, and is being carried out. */
export const isUnderWay = (approvalToken: string) => proposals.get(approvalToken)?.state === 'runs';

export const approvedStep = (approvalToken: string, stop: () => void): ApprovedStep => ({
  isUnderWay: () => isUnderWay(approvalToken),
  stop,
  subscribe: proposals.subscribe,
});

/** What a reply has come to, as the execution that is shown and spoken. */
export function voiceApprovalOutcome(
  reply: Exclude<SpokenReply, 'other' | 'stale'>,
  pending: TaskResult,
  granted?: ApprovalOutcome,
): Partial<TaskExecution> {
  if (stillWaits(reply, granted)) {
    const note = granted && 'busy' in granted && granted.note;
    return { ...pending.execution, message: note || UNCLEAR, needsUserInput: true };
  }
  if (reply === 'reject') return { ok: true, reason: 'approval_cancelled', message: REJECTED };
  if (reply === 'expired') return { ok: false, reason: 'approval_expired', message: EXPIRED };
  if (granted && 'ok' in granted && granted.ok && granted.execution) return granted.execution;
  const { reason = '', error = '' } = granted && 'error' in granted ? granted : {};
  return { ok: false, reason: reason || 'approval_result_unavailable', message: error || UNCONFIRMED };
}

const stillWaits = (reply: SpokenReply, granted?: ApprovalOutcome) =>
  reply === 'unclear' || (granted !== undefined && 'busy' in granted);

/** What a reply has come to, as the result of a turn. */
export function approvalTurnResult(
  reply: Exclude<SpokenReply, 'other' | 'stale'>,
  pending: TaskResult,
  granted?: ApprovalOutcome,
): TaskResult {
  const execution = voiceApprovalOutcome(reply, pending, granted);
  const { message: assistantMessage } = execution;
  if (stillWaits(reply, granted)) return { ...pending, assistantMessage, execution };
  const ok = execution.ok === true;
  const status = execution.needsUserInput ? 'needs_input' : ok ? 'completed' : 'blocked';
  return { ok, mode: 'agent_turn', status, assistantMessage, execution };
}
