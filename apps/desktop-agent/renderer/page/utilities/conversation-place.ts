/** Stands for the end of a conversation, wherever that is by the time somebody comes back. */
export const AT_END = Number.MAX_SAFE_INTEGER;
/** Rounding, and what a growing answer leaves free below itself. */
const UNNOTICED = 24;

/** Where a conversation is scrolled to. Whoever has seen its end wants to see what has come since. */
export function conversationPlace({
  scrollTop,
  clientHeight,
  scrollHeight,
}: Pick<Element, 'scrollTop' | 'clientHeight' | 'scrollHeight'>): number {
  return scrollTop + clientHeight >= scrollHeight - UNNOTICED ? AT_END : scrollTop;
}
