/** Pixels in which header and composer lie over a conversation. */
const COVERED = 240;

/**
 * Brings the card that asks for something below a conversation into view. Above one that is too tall for the window the
 * last message stays there, if it is short: it may be the answer to a question about the card. One that is known to be
 * an answer also stays above a card that would have room without it.
 */
export function showCard(card: HTMLElement, isBelowAnswer = false): void {
  const messages = [...(card.parentElement?.querySelectorAll<HTMLElement>('#messages > *') ?? [])];
  // The line that only tells of the work comes after it.
  const message = messages.findLast((one) => !one.matches('[data-transient]')) ?? messages.at(-1);
  const above =
    isBelowAnswer && message ? card.getBoundingClientRect().top - message.getBoundingClientRect().top : 0;
  const isTall = above + card.offsetHeight > innerHeight - COVERED;
  const isShort = message && message.offsetHeight > 0 && message.offsetHeight < innerHeight / 4;
  if (isTall && isShort) message.scrollIntoView({ block: 'start' });
  else card.scrollIntoView?.({ block: 'nearest' });
}
