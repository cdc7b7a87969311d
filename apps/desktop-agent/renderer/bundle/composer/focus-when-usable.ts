/** Puts the focus where the user left off, unless that is gone or cannot take it. Nothing scrolls. */
export function focusWhenUsable(element: HTMLElement | null): void {
  const isUsable = element?.isConnected && !element.matches(':disabled') && element.checkVisibility();
  if (isUsable) element.focus({ preventScroll: true });
}
