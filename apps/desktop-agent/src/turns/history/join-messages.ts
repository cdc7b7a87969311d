import type { ConversationMessage } from '#shared/turns/history.ts';

/** Puts each message that the conversation lacks behind the one it followed. */
export function insertMissingMessages(
  conversation: readonly ConversationMessage[] = [],
  messages: readonly ConversationMessage[],
): ConversationMessage[] {
  const joined = [...conversation];
  for (const [index, message] of messages.entries()) {
    if (joined.some(isSame(message))) continue;
    const previous = messages[index - 1];
    const place = previous ? joined.findLastIndex(isSame(previous)) + 1 : 0;
    joined.splice(place, 0, message);
  }
  return joined;
}

/** Adds a turn that knew only a part of the conversation. A question asked before is a new one once it was answered. */
export function continueConversation(
  conversation: readonly ConversationMessage[] = [],
  messages: readonly ConversationMessage[],
): ConversationMessage[] {
  const start = Math.max(
    0,
    messages.findLastIndex(({ role }) => role === 'user'),
  );
  const [question, ...answer] = messages.slice(start);
  const missing = messages.slice(0, start).filter((message) => !conversation.some(isSame(message)));
  const joined = [...conversation, ...missing];
  if (!question) return joined;

  const asked = joined.findLastIndex(isSame(question));
  const isOpen = asked >= 0 && joined[asked + 1]?.role !== 'assistant';
  return isOpen ? joined.toSpliced(asked + 1, 0, ...answer) : [...joined, question, ...answer];
}

const isSame =
  ({ role, text }: ConversationMessage) =>
  (other: ConversationMessage) =>
    other.role === role && other.text === text;
