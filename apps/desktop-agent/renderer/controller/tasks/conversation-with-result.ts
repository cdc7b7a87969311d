import { isAskedByForm } from '#shared/tasks/asked-by-form.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import type { PageParts } from '../page-parts.ts';

/** The conversation as it is saved when a result is there whose answer may not be on screen yet. */
export function conversationWithResult(
  { conversation }: Pick<PageParts, 'conversation'>,
  { status, assistantMessage, execution, message, error }: TaskResult,
): SavedMessage[] {
  const messages = conversation.currentConversationSnapshot();
  const isSaid = messages.at(-1)?.role === 'assistant' || isAskedByForm(execution, messages);
  if (status === 'working' || isSaid) return messages;
  const answer = [assistantMessage, execution?.message, message, error].find(Boolean)?.trim();
  if (!answer) return messages;
  return [...messages, { role: 'assistant', text: conversation.redactSensitiveTaskText(answer) }];
}
