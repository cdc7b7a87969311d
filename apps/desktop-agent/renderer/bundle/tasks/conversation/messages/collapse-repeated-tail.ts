import type {
  ConversationMessage,
  MessageRole,
} from '../../../../contracts/tasks/conversation/conversation.ts';

type Compared = Pick<ConversationMessage, 'role' | 'text' | 'generatedImage'>;

/** The messages without an exchange at their end that only repeats the one before it. */
export function collapseRepeatedTail<Message extends Compared>(
  messages: readonly Message[],
): readonly Message[] {
  if (!Array.isArray(messages)) return [];
  for (let size = 2; size <= messages.length / 2; size++) {
    const tail = messages.slice(-size);
    const before = messages.slice(-2 * size, -size);
    const isExchange = hasRole(before, 'user') && hasRole(before, 'assistant');
    if (isExchange && before.every((message, index) => isSame(message, tail[index]))) {
      return messages.slice(0, -size);
    }
  }
  return messages;
}

function hasRole(messages: readonly Compared[], role: MessageRole): boolean {
  return messages.some((message) => message.role === role);
}

function isSame(one: Compared, other: Compared | undefined): boolean {
  return (
    one.role === other?.role &&
    one.text === other.text &&
    (one.generatedImage?.assetId ?? '') === (other.generatedImage?.assetId ?? '')
  );
}
