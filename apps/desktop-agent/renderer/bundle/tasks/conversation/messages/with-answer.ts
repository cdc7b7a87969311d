import type { SavedMessage } from '#shared/turns/history.ts';

/** A saved conversation with the answer that came while nobody looked, unless it is there already. */
export function withAnswer(
  messages: readonly SavedMessage[],
  text: string,
  /** The step that it asks leave for. */
  asked: object = {},
): readonly SavedMessage[] {
  const last = messages.at(-1);
  const isSaid = last?.role === 'assistant' && last.text === text;
  return text === '' || isSaid ? messages : [...messages, { role: 'assistant', text, ...asked }];
}
