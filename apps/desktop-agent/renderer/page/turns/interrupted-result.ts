import { textOf } from '#shared/checks.ts';
import { typedText } from '#shared/tasks/asked-text.ts';
import type { ConversationMessage, TaskHistoryEntry } from '#shared/turns/history.ts';
import { INTERRUPTED, unfinishedAnswer } from '#shared/turns/interrupted.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';

/** What stands where the answer of a turn would be that ended with the runtime. */
export function interruptedResult(
  result: TaskResult,
  { draft, lastTurnId, messages = [] }: Partial<Pick<TaskHistoryEntry, 'draft' | 'lastTurnId' | 'messages'>>,
): TaskResult {
  const written = draft?.turnId === lastTurnId ? textOf(draft?.text) : '';
  const message = unfinishedAnswer(written, INTERRUPTED);
  // Of a step that had begun, nobody knows what it has done.
  const isOnlyAnswer = !result.execution || result.execution.action === 'direct_answer';
  const isOfBefore = isOfAnswerBefore(result.execution ?? {}, messages);
  const isRepeatable = written !== '' || isOnlyAnswer || isOfBefore;
  const execution = isRepeatable
    ? {
        ...result.execution,
        // What the answer before it may have done isn't done again by asking this anew.
        ...(isOfBefore && { reason: undefined, outcomeUnknown: undefined }),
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

/** A follow-up begins with what the answer before it was: that has ended, and waits for nothing. */
function isOfAnswerBefore(
  { ok, needsUserInput, needsLogin }: NonNullable<TaskResult['execution']>,
  messages: readonly ConversationMessage[],
): boolean {
  const asksAnew = messages.at(-1)?.role === 'user' && messages.some(({ role }) => role === 'assistant');
  return asksAnew && typeof ok === 'boolean' && !needsUserInput && !needsLogin;
}
