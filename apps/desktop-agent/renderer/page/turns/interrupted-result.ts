import { textOf } from '#shared/checks.ts';
import { typedText } from '#shared/tasks/asked-text.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SavedMessage, TaskHistoryEntry } from '#shared/turns/history.ts';
import { INTERRUPTED, INTERRUPTED_AT_WORK, unfinishedAnswer } from '#shared/turns/interrupted.ts';
import type { ApiRequest } from '../../contracts/globals/api.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';

/** Takes out of an execution how the answer before stood, and what that offered. */
const WITHOUT_STANDING = {
  reason: undefined,
  outcomeUnknown: undefined,
  needsUserInput: undefined,
  nextActions: undefined,
  waitsAsApproved: undefined,
  needsLogin: undefined,
  recovery: undefined,
  nativeSetup: undefined,
  codexRepository: undefined,
} satisfies Partial<TaskExecution>;

/** What stands where the answer of a turn would be that ended with the runtime. */
export function interruptedResult(
  result: TaskResult,
  {
    draft,
    deeds = [],
    lastTurnId,
    messages = [],
  }: Partial<Pick<TaskHistoryEntry, 'draft' | 'deeds' | 'lastTurnId' | 'messages'>>,
): TaskResult {
  const written = draft?.turnId === lastTurnId ? textOf(draft?.text) : '';
  const hasBegun = deeds.some(({ turnId }) => turnId === lastTurnId);
  const message = unfinishedAnswer(written, hasBegun ? INTERRUPTED_AT_WORK : INTERRUPTED);
  // Of a step that had begun, nobody knows what it has done.
  const isOnlyAnswer = !result.execution || result.execution.action === 'direct_answer';
  const isOfBefore = isOfAnswerBefore(result.execution ?? {}, messages);
  const isRepeatable = written !== '' || isOnlyAnswer || isOfBefore;
  // What the answer before it may have done isn't done again by asking this anew, nor does this go on with that.
  const known = { ...result.execution, ...(isOfBefore && WITHOUT_STANDING) };
  const unknown = { reason: 'execution_outcome_unknown', outcomeUnknown: true, retryable: false } as const;
  const execution = hasBegun
    ? { ...known, ...unknown, message }
    : isRepeatable
      ? {
          ...known,
          message,
          retryable: true,
          executableCommand: typedText(messages.findLast(({ role }) => role === 'user')?.text ?? '').text,
        }
      : result.execution;
  const { jobSearchState } = execution;
  return {
    ...result,
    ok: false,
    status: 'blocked',
    assistantMessage: message,
    execution: {
      ...execution,
      ok: false,
      state: 'interrupted',
      // From there the same search can be started again.
      ...(jobSearchState && { jobSearchState: { ...jobSearchState, stage: 'review' } }),
    },
  };
}

/** The same for a page that has waited for the answer. What the turn had begun, only the runtime has written down. */
export async function lostTurnResult(
  request: ApiRequest,
  result: TaskResult,
  { id, ...entry }: Pick<TaskHistoryEntry, 'id' | 'lastTurnId' | 'messages'>,
): Promise<TaskResult> {
  const response = await request(`/api/task-history/${encodeURIComponent(id)}`).catch(() => null);
  const body = response?.ok ? await response.json().catch(() => null) : null;
  return interruptedResult(result, { ...entry, deeds: body?.ok ? body.task.deeds : [] });
}

/**
 * Whether an execution is still that of the answer before, with which a follow-up begins. That answer has ended, or
 * waits for a button or a sign-in: what waits for words may have got its go-ahead by the follow-up.
 */
function isOfAnswerBefore(
  { ok, needsUserInput, needsLogin, reason }: NonNullable<TaskResult['execution']>,
  messages: readonly SavedMessage[],
): boolean {
  const isOpen = needsUserInput && !needsLogin && reason !== 'permission_required';
  const asksAnew = messages.at(-1)?.role === 'user' && messages.some(({ role }) => role === 'assistant');
  return asksAnew && typeof ok === 'boolean' && !isOpen;
}
