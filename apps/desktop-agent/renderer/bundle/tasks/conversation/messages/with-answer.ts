import type { ConversationMessage } from '#shared/turns/history.ts';

/** A saved conversation with the answer that came while nobody looked, unless it is there already. */
export function withAnswer(
  messages: readonly ConversationMessage[],
  text: string,
  /** The step that it asks leave for. */
  asked: object = {},
): readonly ConversationMessage[] {
  const last = messages.at(-1);
  const isSaid = last?.role === 'assistant' && last.text === text;
  return text === '' || isSaid ? messages : [...messages, { role: 'assistant', text, ...asked }];
}
