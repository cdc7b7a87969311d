/** Gives the composer the keyboard once a button of an answer has asked: the next message's blanks would press it again. */
export function leaveUsedButton(composer: HTMLElement | null | undefined): void {
  if (document.activeElement?.matches('.message-actions button')) composer?.focus({ preventScroll: true });
}
