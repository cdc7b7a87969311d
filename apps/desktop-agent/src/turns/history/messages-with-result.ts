import { isFilledText, isRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { SavedMessage, TaskHistoryResult } from '#shared/turns/history.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';

/**
 * The conversation with the result's answer, unless it already ends with one. Only a turn that has just ended gives the
 * same answer again: anybody else may hold the result of an earlier question, which has its answer.
 */
export function messagesWithResult(
  messages: unknown,
  result: unknown,
  isFinishedTurn: boolean,
): SavedMessage[] {
  const conversation = listOf(messages as SavedMessage[]).filter(isRecord);
  const text = answerText(result);
  if (!text || membersOf(result as Unread<TaskHistoryResult>).status === 'working') return conversation;

  const route = answerRoute(result);
  const last = conversation.at(-1);
  if (last?.role !== 'assistant') {
    const isSaid = conversation.some((message) => message.role === 'assistant' && message.text === text);
    return isSaid && !isFinishedTurn ? conversation : [...conversation, { role: 'assistant', text, route }];
  }
  if (last.text !== text || 'route' in last) return conversation;
  return conversation.with(-1, { ...last, route });
}

function answerText(result: unknown): string {
  const { assistantMessage, execution, message, error } = membersOf(
    result as Unread<AgentTurnResult & { readonly error?: string }>,
  );
  const texts = [assistantMessage, membersOf(execution).message, message, error];
  return textOf(texts.find((text) => isFilledText(text))).trim();
}

function answerRoute(result: unknown): string {
  const { execution, route } = membersOf(result as Unread<AgentTurnResult & { readonly route?: string }>);
  const { route: taken, action } = membersOf(execution);
  const fallback = actionFrom(action) === 'sandboxed_browser_steps' ? 'browser' : '';
  return textOf((isRecord(taken) ? taken.route : taken) ?? route ?? fallback);
}
