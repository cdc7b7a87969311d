import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';
import { ignoreSecondEnter } from '../../page/utilities/ignore-second-enter.ts';

const FOCUSABLE = 'a[href], button, input, select, textarea, summary, [tabindex]';

/** Puts the focus where the user left off, unless that is gone or cannot take it. Nothing scrolls. */
export function focusWhenUsable(element: HTMLElement | null): void {
  const isUsable = element?.isConnected && !element.matches(':disabled') && element.checkVisibility();
  if (isUsable) element.focus({ preventScroll: true });
}

/** Gives the focus back to where it was once the question is gone, unless it is elsewhere by then. */
export function useReturnedFocus(isActive: boolean, card: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const page = card.current?.ownerDocument;
    if (!isActive || !page) return;
    const before = page.activeElement as HTMLElement | null;
    return () => {
      const focused = page.activeElement;
      const isLost = !focused || focused === page.body || card.current?.contains(focused);
      if (!isLost || !before || before === page.body) return;
      focusWhenUsable(before);
      ignoreSecondEnter(before);
    };
  }, [isActive]);
}

/** Whether somebody has written into the field that has the keyboard, which nothing may take from them. */
export function isTyping(card: HTMLElement | null): boolean {
  const field = card?.ownerDocument.activeElement;
  return Boolean(field?.matches('input, textarea') && (field as HTMLInputElement).value);
}

/** Lets Tab go round within a card instead of behind it. */
export function keepFocusWithin(card: HTMLElement, event: KeyboardEvent): void {
  if (event.key !== 'Tab') return;
  const stops = [...card.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility(),
  );
  const active = card.ownerDocument.activeElement;
  const [ahead, start] = event.shiftKey
    ? [Node.DOCUMENT_POSITION_PRECEDING, stops.at(-1)]
    : [Node.DOCUMENT_POSITION_FOLLOWING, stops[0]];
  const isWithin = active !== card && card.contains(active);
  if (isWithin && stops.some((stop) => active && active.compareDocumentPosition(stop) & ahead)) return;
  event.preventDefault();
  start?.focus();
}
