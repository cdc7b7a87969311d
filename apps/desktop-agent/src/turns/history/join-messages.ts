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

/**
 * Adds a turn to the conversation. The turn's own messages may bring any part of what was said before, and its
 * last question is new even when it was asked before.
 */
export function continueConversation(
  conversation: readonly ConversationMessage[] = [],
  messages: readonly ConversationMessage[],
): ConversationMessage[] {
  const question = Math.max(
    0,
    messages.findLastIndex(({ role }) => role === 'user'),
  );
  const missing = messages.slice(0, question).filter((message) => !conversation.some(isSame(message)));
  return [...conversation, ...missing, ...messages.slice(question)];
}

const isSame =
  ({ role, text }: ConversationMessage) =>
  (other: ConversationMessage) =>
    other.role === role && other.text === text;
