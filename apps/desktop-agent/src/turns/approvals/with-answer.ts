import type { SavedMessage } from '#shared/turns/history.ts';

/** A conversation with what became of a proposal, unless a page has said it already. */
export function withAnswer(
  messages: readonly SavedMessage[],
  text = '',
  beside: Partial<SavedMessage> = {},
): SavedMessage[] {
  const isSaid = !text || messages.at(-1)?.text === text;
  return isSaid ? [...messages] : [...messages, { ...beside, role: 'assistant', text }];
}
