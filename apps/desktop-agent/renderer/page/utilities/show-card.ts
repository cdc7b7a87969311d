/** Pixels in which header and composer lie over a conversation. */
const COVERED = 240;

/**
 * Brings the card that asks for something below a conversation into view. Above one that is too tall for the window the
 * last message stays there, if it is short: it may be the answer to a question about the card.
 */
export function showCard(card: HTMLElement): void {
  const message = card.parentElement?.querySelector<HTMLElement>('#messages > :last-child');
  const isTall = card.offsetHeight > innerHeight - COVERED;
  const isShort = message && message.offsetHeight > 0 && message.offsetHeight < innerHeight / 4;
  if (isTall && isShort) message.scrollIntoView({ block: 'start' });
  else card.scrollIntoView?.({ block: 'nearest' });
}
