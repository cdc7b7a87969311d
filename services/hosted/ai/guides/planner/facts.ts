// What the planner is told, and what that says of the conversation.
import type { AIOperationFacts, AnyFacts } from '#shared/ai/operations.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { isPlainNo } from '#shared/turns/plain-no.ts';
import { ONLY_ADDRESS } from '../addresses.ts';

/** What the planner is told. */
export type Facts = Pick<AnyFacts, keyof AIOperationFacts<'planConversationTurn'>>;

/**
 * Whether the planner may answer by itself. It sees neither page, screen nor files, so with one of them at hand it can
 * only answer a no to what waits.
 */
export function mayAnswer(facts: Facts): boolean {
  const { activePageContext, screenContext, availableAttachments, pendingTask, message } = facts;
  const isSeen = Boolean(activePageContext || screenContext) || listOf(availableAttachments).length > 0;
  return !isSeen || (Boolean(pendingTask) && isPlainNo(textOf(message)));
}

/** What the agent said last. */
export function lastSaid({ conversationMessages }: Facts): string {
  const said = listOf(conversationMessages).map(membersOf);
  return textOf(said.findLast(({ role }) => role === 'assistant')?.text);
}

/** Whether that was a question. */
export const isAskedLast = (facts: Facts): boolean => /[?？؟]\s*$/.test(lastSaid(facts));

/** What the person wants. An address that was asked for says nothing of that, but the message before the question does. */
export function wishIn(facts: Facts): string {
  const message = textOf(facts.message);
  const said = listOf(facts.conversationMessages).map(membersOf);
  const asked = said.findLastIndex(({ role }) => role === 'assistant');
  const before = said.slice(0, Math.max(asked, 0)).findLast(({ role }) => role === 'user');
  return ONLY_ADDRESS.test(message) && isAskedLast(facts) ? textOf(before?.text) : message;
}
